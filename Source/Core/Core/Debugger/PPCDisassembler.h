#pragma once

#include <string>

#include "Common/Types.h"

namespace PPCDisassembler
{
/// The mnemonic, a tab and the operands of one instruction word. The address is that of the word
/// and serves relative branch targets. A word that is no instruction prints as "(ill)" with its
/// value, the word 0 as "---". With `big_endian` false the word's bytes are reversed first.
std::string Disassemble(u32 word, u32 address, bool big_endian);
}  // namespace PPCDisassembler
