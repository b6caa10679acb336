/*
 * Writes the C++ initializer text of opcode table entries from rows of the opcode maps. FormText
 * settles the operand size for a variant, translates each operand code into formatter names and an
 * AT&T suffix, and lets Spell pick the spelling for that size. Sizes are the indexes 0, 1 and 2
 * for 16, 32 and 64 bits. DependsOnOperandSize works by comparing two such texts.
 */
#include "Forms.h"

#include <algorithm>
#include <map>

namespace TableMaker
{
namespace
{
// Holds borrowed pointers: for a code that is not in the map, FormText points into the row's own
// string.
struct OperandCode
{
  const char* formatters;       // as a name: one, or one for each operand size
  const char* att_suffix = "";  // likewise
};

// clang-format off
/// Every other code is the name of its formatter, and brings no suffix.
const std::map<std::string, OperandCode> OPERAND_CODES = {
    {"Eb", {"Eb", "b"}},        {"Gb", {"Gb", "b"}},        {"Zb", {"Zb", "b"}},
    {"Xb", {"Xb", "b"}},        {"Yb", {"Yb", "b"}},        {"AL", {"AL", "b"}},
    {"Ev", {"Ew|Ed|Eq", "*"}},  {"Gv", {"Gw|Gd|Gq", "*"}},  {"Zv", {"Zw|Zd|Zq", "*"}},
    {"Xv", {"Xw|Xd|Xq", "*"}},  {"Yv", {"Yw|Yd|Yq", "*"}},  {"rAX", {"AX|EAX|RAX", "*"}},
    {"Xz", {"Xw|Xd", "w|l"}},   {"Yz", {"Yw|Yd", "w|l"}},   {"eAX", {"AX|EAX", "w|l"}},
    {"Iz", {"Iw|Id|sIdq", "*"}}, {"sIb", {"sIbw|sIbd|sIbq", "*"}}, {"Iv", {"Iw|Id|Iq"}},
    {"Mv", {"Mw|Md|Mq"}},       {"Ov", {"Ow|Od|Oq"}},       {"Ez", {"Ew|Ed"}},
    {"Jz", {"Jw|Jd"}},          {"Ap", {"Apw|Apd"}},
    {"Ma", {"M"}},              {"Mp", {"M"}},              {"Ms", {"M"}},
    {"Rd/Mb", {"RdMb"}},        {"Rd/Mw", {"RdMw"}},

    {"Vps", {"Vx"}},   {"Vpd", {"Vx"}},   {"Vss", {"Vdq"}},  {"Vsd", {"Vdq"}},  {"Vq", {"Vdq"}},
    {"Hps", {"Hx"}},   {"Hpd", {"Hx"}},   {"Hss", {"Hdq"}},  {"Hsd", {"Hdq"}},  {"Hq", {"Hdq"}},
    {"Wps", {"Wx"}},   {"Wpd", {"Wx"}},   {"Wss", {"UxMd"}}, {"Wsd", {"UxMq"}},
    {"Wb", {"UxMb"}},  {"Ww", {"UxMw"}},  {"Wd", {"UxMd"}},  {"Wq", {"UxMq"}},
    {"W/2", {"WHalf"}}, {"W/4", {"WQuarter"}}, {"W/8", {"WEighth"}}, {"Wdup", {"WDuplicated"}},
};
// clang-format on

int EffectiveOperandSize(const Row& row, Variant variant)
{
  // In 64-bit mode, f64 widens every size, while d64 widens only 32 bits and leaves a 16-bit
  // operand as it is.
  const bool is_widened = row.mode == "f64" || (row.mode == "d64" && variant.operand_size == 1);
  return variant.is_64bit_mode && is_widened ? 2 : variant.operand_size;
}

/// Resolves `|`, `*` and `~`. The last alternative also serves the larger sizes.
std::string Spell(const std::string& pattern, int operand_size)
{
  const std::vector<std::string> alternatives = Split(pattern, '|');
  if (alternatives.empty())
    return {};
  // "Xw|Xd" at size 2 gives "Xd", and "*" gives "q". The size must stay within 0 to 2, the letters
  // of "wlq".
  std::string name = alternatives[std::min<std::size_t>(operand_size, alternatives.size() - 1)];
  std::ranges::replace(name, '*', "wlq"[operand_size]);
  std::ranges::replace(name, '~', ' ');
  return name;
}
}  // namespace

bool ExistsIn(const Row& row, Variant variant)
{
  return row.mode != (variant.is_64bit_mode ? "i64" : "o64");
}

bool DependsOnOperandSize(const Row& row)
{
  // An f64 row gives equal texts, since both sizes become 2.
  return FormText(row, {true, 0}) != FormText(row, {true, 2});
}

std::string FormText(const Row& row, Variant variant)
{
  const int size = EffectiveOperandSize(row, variant);
  std::string formatters, suffix;
  for (const std::string& operand : row.operands)
  {
    const auto known = OPERAND_CODES.find(operand);
    const OperandCode code =
        known == OPERAND_CODES.end() ? OperandCode{operand.c_str()} : known->second;
    formatters += "&D::" + Spell(code.formatters, size) + ", ";
    // The first operand that brings a suffix decides it; later ones are ignored.
    if (suffix.empty())
      suffix = Spell(code.att_suffix, size);
  }

  const std::string intel = Spell(row.intel_name, size);
  // An explicit AT&T name gets no suffix. Otherwise "add" with Eb and Gb becomes "addb".
  const std::string att = row.att_name.empty() ? intel + suffix : Spell(row.att_name, size);
  return "{\"" + intel + "\", \"" + att + "\", {" + formatters + "}, Extension::" + row.extension +
         "}";
}
}  // namespace TableMaker
