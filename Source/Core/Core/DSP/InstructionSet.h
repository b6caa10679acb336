#pragma once

#include <array>
#include <span>

#include "Common/Types.h"

namespace DSP
{
/// A register kind has bit 15, and in bits 8 to 13 the number that its field is ORed with.
enum class ParamKind : u32
{
  Value = 0x0001,
  Immediate = 0x0002,
  DataAddress = 0x0003,
  CodeAddress = 0x0005,
  AnyReg = 0x8000,
  IndexReg = 0x8400,
  AcHigh = 0x9000,
  AxPart = 0x9800,
  Ax0Half = 0x9810,
  Ax1Half = 0x9910,
  AxHigh = 0x9A80,
  AcLow = 0x9C00,
  AcPart = 0x9C10,
  AcMid = 0x9E00,
  OtherAcMid = 0x9E80,
  Acc = 0xA000,
  OtherAcc = 0xA080,
  Ax = 0xA200,
  Pointer = 0xC000,  // an address register, for the word that it points to
};

struct ParamDescriptor
{
  bool IsRegister() const { return (u32(kind) & 0x8000) != 0; }
  /// The field, or for a register kind the register's number.
  u16 Extract(u16 first_word, u16 second_word) const;

  ParamKind kind{};
  u8 size = 0;  // 2 for a whole word, 1 for a field
  u8 word = 0;
  s8 shift = 0;  // to the right
  u16 mask = 0;
};

struct DSPOpcodeTemplate
{
  bool Matches(u16 word) const { return (word & mask) == opcode; }
  std::span<const ParamDescriptor> Params() const { return {params.data(), param_count}; }

  const char* name;
  u16 opcode;
  u16 mask;
  u8 size;  // in words
  u8 param_count;
  std::array<ParamDescriptor, 8> params;
  bool has_extension;
  bool is_branch;
  bool is_unconditional;
  bool uses_pc;
  bool writes_sr;
};

/// The rows of InstructionList.inc, by which the tables of the engines are indexed.
constexpr std::size_t MAIN_ROW_COUNT = 125;
constexpr std::size_t EXTENDED_ROW_COUNT = 25;

/// With sixteen for each conditional row.
std::span<const DSPOpcodeTemplate> MainTemplates();
std::span<const DSPOpcodeTemplate> ExtTemplates();

/// Null for a word that is no instruction.
const DSPOpcodeTemplate* FindMainTemplate(u16 word);
const DSPOpcodeTemplate* FindExtTemplate(u16 bits);

/// What each word means. Filled at its first use, and from then on read by any thread.
class OpcodeLookupTable
{
public:
  /// A word that is no instruction has the row of NOP, and one without an extended operation has
  /// that of XXX: both are 0.
  struct Entry
  {
    const DSPOpcodeTemplate* main = nullptr;
    u8 row = 0;
    u8 ext_row = 0;
    u8 size = 1;
    bool is_extended = false;
  };

  static const OpcodeLookupTable& Get();

  const Entry& operator[](u16 word) const { return m_entries[word]; }

private:
  OpcodeLookupTable();

  std::array<Entry, 0x10000> m_entries;
};

inline const OpcodeLookupTable::Entry& Decode(u16 word)
{
  return OpcodeLookupTable::Get()[word];
}

inline const DSPOpcodeTemplate* LookupTemplate(u16 word)
{
  return Decode(word).main;
}
}  // namespace DSP
