/*
 * Turns DSP assembly text into machine words in two passes. The first splits the text into
 * statements, gives labels their addresses and adds up the sizes of the instructions; the second
 * encodes the statements, so a jump may name a label further down. Registers, hardware registers
 * and labels share one map of names, which has to be complete before the encoding starts.
 */
#include "Source/Core/Core/DSP/Assembler.h"

#include <array>
#include <map>
#include <stdexcept>
#include <string>

#include "Common/Text.h"
#include "Core/DSP/HwRegisters.h"
#include "Core/DSP/InstructionSet.h"
#include "Core/DSP/Registers.h"

using namespace DSP;

namespace
{
using Names = std::map<std::string, u16>;

Names NamesOfRegisters()
{
  Names names;
  for (u16 number = 0; number < LISTED_REGISTER_COUNT; ++number)
    names[RegisterName(number)] = number;
  // The counter is wider than 16 bits because a `u16` could never pass 0xFFFF and the loop would
  // not end.
  for (u32 address = 0xFFA0; address <= 0xFFFF; ++address)
    names[HwRegName(u16(address))] = u16(address);
  return names;
}

std::vector<std::string> Tokens(std::string_view statement)
{
  std::vector<std::string> tokens =
      Common::SplitString(Common::ReplaceAll(std::string(statement), ",", " "), ' ');
  std::erase(tokens, "");
  // A lone colon only sets the extended operands apart. A label has its colon attached and stays.
  std::erase(tokens, ":");
  return tokens;
}

/// The main template, and the extended one if the mnemonic names one.
std::vector<const DSPOpcodeTemplate*> TemplatesOf(const std::string& mnemonic)
{
  std::vector<const DSPOpcodeTemplate*> found;
  const std::vector<std::string> parts = Common::SplitString(mnemonic, '\'');
  for (std::size_t i = 0; i < parts.size(); ++i)
  {
    for (const DSPOpcodeTemplate& candidate : i == 0 ? MainTemplates() : ExtTemplates())
    {
      if (Common::EqualsIgnoringCase(candidate.name, parts[i]))
        found.push_back(&candidate);
    }
  }
  if (found.size() != parts.size())
    throw std::invalid_argument("no instruction " + mnemonic);
  return found;
}

u16 ValueOf(const std::string& token, const Names& names)
{
  // Base 0 takes both decimal and `0x` numbers, and the cast wraps negative ones: -8 becomes
  // 0xFFF8.
  return names.contains(token) ? names.at(token) : u16(std::stoi(token, nullptr, 0));
}

void Encode(const std::vector<std::string>& tokens, const Names& names, std::vector<u16>& code)
{
  if (tokens[0] == "cw")
    return code.push_back(ValueOf(tokens.at(1), names));

  const auto templates = TemplatesOf(tokens[0]);
  std::array<u16, 2> words{};
  std::size_t next = 1;
  for (const DSPOpcodeTemplate* part : templates)
  {
    words[0] |= part->opcode;
    for (const ParamDescriptor& param : part->Params())
    {
      const u16 value = ValueOf(tokens.at(next++), names);
      // A field of 0 may stand for a nonzero operand, so the XOR first removes what an empty word
      // would yield.
      words[param.word] |= (value ^ param.Extract(0, 0)) << param.shift & param.mask;
      // The mask drops bits that don't fit, so only reading the field back shows that a register
      // can't be encoded here.
      if (param.IsRegister() && param.Extract(words[0], words[1]) != value)
        throw std::invalid_argument(tokens[0] + " doesn't take " + tokens[next - 1]);
    }
  }
  code.insert(code.end(), words.begin(), words.begin() + templates[0]->size);
}
}  // namespace

std::vector<u16> Assemble(std::string_view text, u16 origin)
{
  Names names = NamesOfRegisters();
  std::vector<std::vector<std::string>> statements;
  u16 address = origin;
  for (const std::string& statement :
       Common::SplitString(Common::ReplaceAll(std::string(text), "\n", ";"), ';'))
  {
    std::vector<std::string> tokens = Tokens(statement);
    for (; !tokens.empty() && tokens[0].ends_with(':'); tokens.erase(tokens.begin()))
      names[tokens[0].substr(0, tokens[0].size() - 1)] = address;
    if (tokens.empty())
      continue;
    // The main template alone gives the size, since an extension shares its first word.
    address += tokens[0] == "cw" ? 1 : TemplatesOf(tokens[0])[0]->size;
    statements.push_back(std::move(tokens));
  }

  std::vector<u16> code;
  for (const auto& tokens : statements)
    Encode(tokens, names, code);
  return code;
}
