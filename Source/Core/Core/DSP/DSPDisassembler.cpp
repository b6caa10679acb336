/*
 * Decodes words through the shared opcode table and prints address, raw words, mnemonic and
 * operands as the options ask. DisassembleWords walks a block by calling DisassembleOne, which
 * appends to the caller's string and moves pc by the instruction's size. Operands go through
 * FormatParameters, which takes each field out of the words before FormatParameter picks its
 * notation. An extended operation shares the word of its main instruction and is printed behind a
 * colon.
 */
#include "Core/DSP/DSPDisassembler.h"

#include "Common/Log.h"
#include "Common/Text.h"
#include "Core/DSP/HwRegisters.h"
#include "Core/DSP/InstructionSet.h"
#include "Core/DSP/Registers.h"

namespace DSP
{
namespace
{
/// Shows a word that is no instruction.
constexpr DSPOpcodeTemplate CONSTANT_WORD = []
{
  // The whole word is the operand and goes through FormatAddress, so 0xFFC9 is shown as DSCR when
  // addresses are named.
  DSPOpcodeTemplate result{};
  result.name = "CW";
  result.size = 1;
  result.param_count = 1;
  result.params[0] = {.kind = ParamKind::Value, .size = 2, .mask = 0xFFFF};
  return result;
}();

constexpr u16 SHIFT_COUNT_MASK = 0x003F;
}  // namespace

bool DSPDisassembler::DisassembleWords(std::span<const u16> words, std::string& out) const
{
  if (words.size() > 0xFFFF)
  {
    out += "; code too large for 16-bit addressing\n";
    return false;
  }
  // Counted apart from pc, which a last instruction of two words can wrap.
  for (std::size_t done = 0; done < words.size();)
  {
    u16 pc = u16(done);
    const bool success = DisassembleOne(words, pc, out);
    out += '\n';
    if (!success)
      return false;
    // With done at 0xFFFE, a two-word instruction wraps pc to 0, and the cut to 16 bits still
    // gives a step of 2.
    done += u16(pc - done);
  }
  return true;
}

bool DSPDisassembler::DisassembleOne(std::span<const u16> words, u16& pc, std::string& out) const
{
  const std::size_t index = pc & 0x7FFF;
  if (index >= words.size())
  {
    // pc has not moved yet here, whereas the failure for a missing second word comes after the
    // step.
    out += "; outside memory";
    return false;
  }

  const u16 first = words[index];
  const OpcodeLookupTable::Entry& decoded = Decode(first);
  const DSPOpcodeTemplate& main = decoded.main ? *decoded.main : CONSTANT_WORD;
  const DSPOpcodeTemplate* ext = decoded.is_extended ? &ExtTemplates()[decoded.ext_row] : nullptr;
  pc += main.size;

  if (m_options.show_address)
    out += fmt::format("{:04x} ", index);
  if (index + main.size > words.size())
  {
    if (m_options.show_words)
      out += fmt::format("{:04x} ???? ", first);
    out += "; Insufficient data for large immediate";
    return false;
  }

  const u16 second = main.size == 2 ? words[index + 1] : 0;
  if (m_options.show_words)
  {
    // Both forms take ten columns, so that the mnemonics line up.
    out += main.size == 2 ? fmt::format("{:04x} {:04x} ", first, second)
                          : fmt::format("{:04x}      ", first);
  }
  out += FormatMnemonic(main, ext);
  out += FormatParameters(main, first, second);
  if (ext)
  {
    out += main.param_count != 0 ? " : " : ": ";
    out += FormatParameters(*ext, first, second);
  }
  if (!decoded.main)
    out += "\t\t; *** UNKNOWN OPCODE ***";
  // A word without an instruction counts as success, so a listing runs on through data.
  return true;
}

std::string DSPDisassembler::FormatMnemonic(const DSPOpcodeTemplate& main,
                                            const DSPOpcodeTemplate* ext) const
{
  std::string mnemonic = main.name;
  if (ext)
    mnemonic.append(1, m_options.ext_separator).append(ext->name);
  if (m_options.lowercase)
    Common::ToLowerInPlace(&mnemonic);
  return m_options.tab_after_mnemonic ? fmt::format("{}\t", mnemonic)
                                      : fmt::format("{:<12}", mnemonic);
}

std::string DSPDisassembler::FormatParameters(const DSPOpcodeTemplate& instruction, u16 first,
                                              u16 second) const
{
  std::string text;
  for (const ParamDescriptor& param : instruction.Params())
  {
    if (&param != instruction.params.data())
      text += ", ";
    text += FormatParameter(param, param.Extract(first, second));
  }
  return text;
}

std::string DSPDisassembler::FormatParameter(const ParamDescriptor& param, u16 value) const
{
  if (param.IsRegister())
  {
    const std::string name = m_options.name_registers ? RegisterName(value) : std::to_string(value);
    return param.kind == ParamKind::Pointer ? fmt::format("@${}", name) : fmt::format("${}", name);
  }

  switch (param.kind)
  {
    case ParamKind::Value:
    case ParamKind::CodeAddress:
      return FormatAddress(value);
    case ParamKind::DataAddress:
      // A one-byte address is sign-extended to reach the top of the address space: 0xC9 becomes
      // 0xFFC9, shown as @DSCR when addresses are named.
      return fmt::format("@{}", FormatAddress(param.size == 2 ? value : u16(s8(value))));
    case ParamKind::Immediate:
      if (param.size == 2)
        return fmt::format("#0x{:04x}", value);
      // This mask marks a signed six-bit count: 0x3F is shifted up to 0xFC, which is -4 as s8, and
      // back down to -1.
      if (param.mask == SHIFT_COUNT_MASK)
        return fmt::format("#{}", s8(value << 2) >> 2);
      return fmt::format("#0x{:02x}", value);
    default:
      LogError(LogType::DSP, "Unknown parameter type: {:x}", u32(param.kind));
      return {};
  }
}

std::string DSPDisassembler::FormatAddress(u16 address) const
{
  return m_options.name_addresses ? HwRegName(address) : fmt::format("0x{:04x}", address);
}
}  // namespace DSP
