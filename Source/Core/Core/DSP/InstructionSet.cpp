/*
 * Builds the instruction templates from InstructionList.inc and a table that decodes any 16-bit
 * word with one lookup. The list is included twice, for main and for extended rows; TemplateList
 * then expands each conditional main row into sixteen templates. OpcodeLookupTable walks these and
 * enters each word that they cover, keeping the original row number for the engines' tables.
 * Entries point into the template list, which therefore must not change once built.
 */
#include "Core/DSP/InstructionSet.h"

#include <algorithm>
#include <deque>
#include <string>
#include <string_view>
#include <vector>

namespace DSP
{
namespace
{
using enum ParamKind;

// Separate bits, so that a row can combine them; MakeTemplate turns each into its bool.
constexpr u32 E = 1, B = 2, U = 4, P = 8, S = 16;

constexpr ParamDescriptor Field(ParamKind kind, u16 mask, s8 shift)
{
  return {.kind = kind, .size = 1, .word = 0, .shift = shift, .mask = mask};
}

constexpr ParamDescriptor Second(ParamKind kind)
{
  return {.kind = kind, .size = 2, .word = 1, .shift = 0, .mask = 0xFFFF};
}

constexpr DSPOpcodeTemplate MakeTemplate(const char* name, u16 opcode, u16 mask, u8 size, u32 flags,
                                         std::initializer_list<ParamDescriptor> params)
{
  DSPOpcodeTemplate result = {.name = name,
                              .opcode = opcode,
                              .mask = mask,
                              .size = size,
                              .param_count = u8(params.size()),
                              .params = {},
                              .has_extension = (flags & E) != 0,
                              .is_branch = (flags & B) != 0,
                              .is_unconditional = (flags & U) != 0,
                              .uses_pc = (flags & P) != 0,
                              .writes_sr = (flags & S) != 0};
  // The array holds eight parameters. Since the rows are constant expressions, a row with more
  // fails to compile.
  std::ranges::copy(params, result.params.begin());
  return result;
}

constexpr DSPOpcodeTemplate MAIN_ROWS[] = {
#define MAIN(name, opcode, mask, size, flags, handler, ...) \
  MakeTemplate(name, opcode, mask, size, flags, {__VA_ARGS__}),
#define EXTENDED(...)
#include "Core/DSP/InstructionList.inc"
};
// Row numbers index other tables, so a row added to the list needs the count in the header changed
// as well.
static_assert(std::size(MAIN_ROWS) == MAIN_ROW_COUNT);

constexpr DSPOpcodeTemplate EXTENDED_ROWS[] = {
#define MAIN(...)
#define EXTENDED(name, opcode, mask, handler, ...) \
  MakeTemplate(name, opcode, mask, 1, 0, {__VA_ARGS__}),
#include "Core/DSP/InstructionList.inc"
};
static_assert(std::size(EXTENDED_ROWS) == EXTENDED_ROW_COUNT);

constexpr u16 ALWAYS = 15;
// Indexed by the condition code in the low four bits of the word; the last, empty one belongs to
// ALWAYS.
constexpr std::string_view CONDITION_SUFFIXES[] = {"GE", "L",  "G",  "LE", "NZ",  "Z",  "NC", "C",
                                                   "X8", "X9", "XA", "XB", "LNZ", "LZ", "O",  ""};

std::string ConditionalName(std::string_view family, u16 code)
{
  // Cuts off the "cc". From "Jcc", code 5 gives "JZ", 8 gives "JMPX8" and 15 gives "JMP"; from
  // "JRcc", 15 gives "JMPR".
  std::string name(family.substr(0, family.size() - 2));
  const std::string_view suffix = CONDITION_SUFFIXES[code];
  // J and JR are spelled out where no suffix follows, or one without a meaning.
  if (name.starts_with('J') && (suffix.empty() || suffix.starts_with('X')))
    name.insert(1, "MP");
  return name.append(suffix);
}

/// The main rows with their conditions written out.
struct TemplateList
{
  TemplateList()
  {
    for (u8 row = 0; row < MAIN_ROW_COUNT; ++row)
    {
      if (std::string_view(MAIN_ROWS[row].name).ends_with("cc"))
        AddFamily(MAIN_ROWS[row]);
      else
        templates.push_back(MAIN_ROWS[row]);
      // Gives the current row to whatever was just added: one entry for a plain row, sixteen for a
      // family.
      rows.resize(templates.size(), row);
    }
  }

  void AddFamily(const DSPOpcodeTemplate& family)
  {
    for (u16 code = 0; code <= ALWAYS; ++code)
    {
      DSPOpcodeTemplate& member = templates.emplace_back(family);
      member.name = names.emplace_back(ConditionalName(family.name, code)).c_str();
      // The code becomes part of the fixed bits, so each member matches one condition only. This
      // needs the low four bits of the family's opcode to be zero.
      member.opcode |= code;
      member.mask |= 0xF;
      member.is_unconditional = code == ALWAYS;
      // A return needs pc only to go on behind it.
      if (const std::string_view name = member.name; name == "RET" || name == "RTI")
        member.uses_pc = false;
    }
  }

  std::vector<DSPOpcodeTemplate> templates;
  std::vector<u8> rows;  // of each template
  // The templates keep c_str() pointers into these strings. A deque doesn't move its elements when
  // it grows at the end, as a vector could.
  std::deque<std::string> names;
};

const TemplateList& GetTemplateList()
{
  // Never deleted, so pointers to templates and names hold until the program ends.
  static const auto& list = *new TemplateList;
  return list;
}

const DSPOpcodeTemplate* FindIn(std::span<const DSPOpcodeTemplate> templates, u16 word)
{
  const auto found = std::ranges::find_if(templates, [=](auto& t) { return t.Matches(word); });
  return found == templates.end() ? nullptr : &*found;
}

/// The instructions at 0x3000 need bit 7 for themselves.
u16 ExtensionMask(const DSPOpcodeTemplate& main)
{
  return !main.has_extension ? 0 : main.opcode < 0x4000 ? 0x7F : 0xFF;
}
}  // namespace

u16 ParamDescriptor::Extract(u16 first_word, u16 second_word) const
{
  // For a register kind the field is ORed with the base number: AcMid has base 0x1E, so field 1
  // gives register 0x1F. The OtherAc kinds flip the field first, so OtherAcMid with field 0 also
  // gives 0x1F.
  const u16 bits = (word == 0 ? first_word : second_word) & mask;
  u16 field = u16(shift < 0 ? bits << -shift : bits >> shift);
  if (kind == OtherAcMid || kind == OtherAcc)
    field = ~field & 1;
  return IsRegister() ? u16((u32(kind) >> 8 & 0x3F) | field) : field;
}

std::span<const DSPOpcodeTemplate> MainTemplates()
{
  return GetTemplateList().templates;
}

std::span<const DSPOpcodeTemplate> ExtTemplates()
{
  return EXTENDED_ROWS;
}

const DSPOpcodeTemplate* FindMainTemplate(u16 word)
{
  return FindIn(MainTemplates(), word);
}

const DSPOpcodeTemplate* FindExtTemplate(u16 bits)
{
  return FindIn(ExtTemplates(), bits);
}

const OpcodeLookupTable& OpcodeLookupTable::Get()
{
  static const OpcodeLookupTable table;
  return table;
}

OpcodeLookupTable::OpcodeLookupTable()
{
  std::array<u8, 256> ext_rows;
  // The subtraction turns a pointer into a row number, so the extended rows must between them
  // match all 256 values.
  for (u16 bits = 0; bits < ext_rows.size(); ++bits)
    ext_rows[bits] = u8(FindExtTemplate(bits) - EXTENDED_ROWS);

  // No word matches two templates, so each can enter its own words.
  const TemplateList& list = GetTemplateList();
  for (std::size_t i = 0; i < list.templates.size(); ++i)
  {
    const DSPOpcodeTemplate& main = list.templates[i];
    u16 operands = 0;
    do
    {
      // Extension bits of zero mean that there is no extended operation, and ext_rows[0] is
      // entered.
      const u16 extension = operands & ExtensionMask(main);
      m_entries[main.opcode | operands] = {&main, list.rows[i], ext_rows[extension], main.size,
                                           extension != 0};
      // Steps through the values of the bits outside the mask: filling the masked bits with ones
      // lets the carry pass over them. With mask 0xFFF5, operands runs 0, 2, 8, 0xA and returns to
      // 0, which ends the loop. A full mask enters just one word.
      operands = u16(((operands | main.mask) + 1) & ~main.mask);
    } while (operands != 0);
  }
}
}  // namespace DSP
