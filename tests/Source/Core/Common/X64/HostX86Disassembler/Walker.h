/*
 * Turns machine code into instruction text by adding the reading of whole instructions to the
 * operand formatters of the base class. Disassemble resets the decoding state each time, so one
 * object can take instruction after instruction; List walks a buffer and puts the real address
 * before each line.
 */
#pragma once

#include <span>
#include <string>

#include "Common/X64/HostX86Disassembler/OpcodeTables.h"

namespace HostX86
{
/// Reads whole instructions with the core's tables and formatters.
class Walker : public HostX86Disassembler
{
public:
  struct Line
  {
    const HostX86OpcodeEntry* form;
    // Can exceed the bytes given when the instruction is cut short.
    std::size_t length;
    std::string mnemonic;
    std::string operands;

    bool IsValid() const { return form != &ALL_FORMS[0]; }
    std::string Text() const { return operands.empty() ? mnemonic : mnemonic + " " + operands; }
  };

  explicit Walker(int mode_bits = 64, bool intel = true);

  Line Disassemble(std::span<const u8> code, u64 at = UNKNOWN_ADDRESS);
  /// Code of this process, one instruction to a line.
  std::string List(std::span<const u8> code);

private:
  // The values match the pp field of VEX and index both the prefix tables and KIND_FOR_PREFIX, so
  // the order is fixed.
  enum MandatoryPrefix : u8
  {
    NO_PREFIX,
    PREFIX_66,
    PREFIX_F3,
    PREFIX_F2,
  };

  /// What the formatters have no use for.
  struct Context
  {
    MandatoryPrefix prefix = NO_PREFIX;
    bool has_66 = false, has_67 = false, has_modrm = false, w = false;
    u8 rex_r = 0, rex_x = 0;  // 0 or 8
  };

  void ReadPrefixes();
  void SetExtensionBits(u8 wrxb);
  const OpcodeElement* ReadVEXAndOpcode();
  const OpcodeElement* ReadOpcode();
  void NeedModRM();
  std::size_t AddressLength() const;
  int OperandSize() const;
  const OpcodeElement* Choose(const OpcodeElement& table);
  const HostX86OpcodeEntry* FindForm();
  std::string FormatOperands(const HostX86OpcodeEntry& form);
  void PrintMemory(Decoded instruction, unsigned size);

  int m_mode_bits;
  DecodedInstruction m_decoded;
  Context m_context;
};
}  // namespace HostX86
