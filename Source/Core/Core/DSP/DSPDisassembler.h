#pragma once

#include <span>
#include <string>

#include "Common/Types.h"

namespace DSP
{
struct DSPOpcodeTemplate;
struct ParamDescriptor;

/// The defaults are those of dumps and of the debugger's listing.
struct DisasmOptions
{
  bool tab_after_mnemonic = false;  // in the place of blanks up to 12 columns
  bool show_words = true;
  bool show_address = true;
  bool name_addresses = true;  // of hardware registers
  bool name_registers = true;
  char ext_separator = '\'';
  bool lowercase = true;  // the mnemonic
};

/// Turns code words into assembly text. A failure leaves its reason in the text, as a comment.
class DSPDisassembler
{
public:
  explicit DSPDisassembler(const DisasmOptions& options = {}) : m_options(options) {}

  /// Appends a line for each instruction.
  bool DisassembleWords(std::span<const u16> words, std::string& out) const;
  /// Appends the instruction at `pc`, and steps over it. Bit 15 of `pc` doesn't count, so that
  /// `words` may be the ROM.
  bool DisassembleOne(std::span<const u16> words, u16& pc, std::string& out) const;

private:
  std::string FormatMnemonic(const DSPOpcodeTemplate& main, const DSPOpcodeTemplate* ext) const;
  std::string FormatParameters(const DSPOpcodeTemplate& instruction, u16 first, u16 second) const;
  std::string FormatParameter(const ParamDescriptor& param, u16 value) const;
  std::string FormatAddress(u16 address) const;

  DisasmOptions m_options;
};
}  // namespace DSP
