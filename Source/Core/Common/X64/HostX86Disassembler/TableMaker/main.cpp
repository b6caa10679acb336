// Run by the build: make-opcode-tables OUTPUT.cpp MAP.txt...

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <functional>
#include <map>

#include "Forms.h"
#include "Row.h"

namespace TableMaker
{
namespace
{
using Rows = std::vector<const Row*>;

// The position in this list is the first index of the one-byte and two-byte maps. 32-bit mode has
// no pair with 64-bit operands.
constexpr Variant MAP_PAIRS[] = {{false, 0}, {false, 1}, {true, 0}, {true, 1}, {true, 2}};
/// For the maps that all operand sizes share.
constexpr int SIZE_IN_TABLES = -1;
// These are positions in FORMS, which hold because the constructor of TableWriter registers these
// two forms before any row.
constexpr int INVALID_FORM = 0, ERROR_FORM = 1;

// Indexed by Condition, so both must keep the same order. The size is the number of values that
// the condition can take.
constexpr struct
{
  const char* kind;
  int size;
} TABLE_FOR[CONDITION_COUNT] = {
    {"ByMod", 2}, {"ByReg", 8}, {"ByRm", 8}, {"ByMandatoryPrefix", 4}, {"ByW", 2}};
// Indexed by the value of the PREFIX condition.
constexpr const char* FORM_WITH_PREFIX[] = {"FormWithoutPrefix", "FormWith66", "FormWithF3",
                                            "FormWithF2"};

Rows Select(Rows rows, const std::function<bool(const Row&)>& wanted)
{
  std::erase_if(rows, [&](const Row* row) { return !wanted(*row); });
  return rows;
}

// A row that does not ask about the condition fits every value, so it can reach several branches
// of the same table.
Rows Fitting(const Rows& rows, int condition, int value)
{
  return Select(rows, [&](const Row& row)
                { return row.conditions[condition] == ANY || row.conditions[condition] == value; });
}

bool AnyAsks(const Rows& rows, int condition)
{
  return !Select(rows, [&](const Row& row) { return row.conditions[condition] != ANY; }).empty();
}

// Asks for the items in ascending order, which fixes the order in which forms and tables first met
// inside them are numbered.
std::string List(int count, const std::function<std::string(int)>& item)
{
  std::string text = "{\n";
  for (int i = 0; i < count; ++i)
    text += item(i) + ",\n";
  return text + "}";
}

/// Turns rows into source text. Equal forms and equal tables are written once.
class TableWriter
{
public:
  // Keeps pointers into `rows`, so the vector must outlive the writer and must not grow meanwhile.
  // A row for eight opcodes is entered in eight slots, and each slot keeps its rows in reading
  // order.
  explicit TableWriter(const std::vector<Row>& rows)
  {
    for (const char* name : {"(invalid)", "(error)"})
      FormNumber(std::string("{\"") + name + "\", \"" + name + "\", {}, Extension::BASE}");
    for (const Row& row : rows)
    {
      for (int i = 0; i < row.opcode_count; ++i)
        m_slots[{row.map, row.first_opcode + i}].push_back(&row);
      // The forms stand in the order of their rows.
      for (const Variant variant : MAP_PAIRS)
      {
        if (ExistsIn(row, variant))
          FormNumber(FormText(row, variant));
      }
    }
  }

  std::string Write()
  {
    const auto for_each_pair = [&](auto element)
    {
      return List(std::size(MAP_PAIRS),
                  [&](int pair) {
                    return List(
                        256, [&](int opcode) { return (this->*element)(opcode, MAP_PAIRS[pair]); });
                  });
    };
    const auto three_maps = [&](std::array<const char*, 3> maps)
    { return List(3, [&](int i) { return SharedMap(maps[i], true); }); };
    // All elements are built before the text is put together, because building them appends to the
    // form and table texts. In the output, forms come before tables and tables before the maps, so
    // that each name is declared before its use.
    const std::pair<const char*, std::string> top_level[] = {
        {"ONE_BYTE_MAPS[MAP_PAIR_COUNT][256]", for_each_pair(&TableWriter::OneByteElement)},
        {"TWO_BYTE_MAPS[MAP_PAIR_COUNT][256]", for_each_pair(&TableWriter::TwoByteElement)},
        {"X87_REGISTER_FORMS[512]", List(512, [&](int i) { return X87RegisterElement(i); })},
        {"VEX_MAPS[3][256]", three_maps({"VEX.0F", "VEX.0F38", "VEX.0F3A"})},
        {"XOP_MAPS[3][256]", three_maps({"XOP.8", "XOP.9", "XOP.A"})},
        {"ALL_INVALID[4]", List(4, [](int) { return FormElement("Form", INVALID_FORM); })},
    };

    std::string text = R"(// Written by make-opcode-tables.
#include "Common/X64/HostX86Disassembler/OpcodeTables.h"
namespace HostX86 {
namespace {
using enum ElementKind;
using D = HostX86Disassembler;
constexpr HostX86OpcodeEntry FORMS[] = {
)" + m_form_text + "};\n" +
                       m_table_text + "}\n";
    text += "constexpr std::span<const HostX86OpcodeEntry> ALL_FORMS = FORMS;\n";
    for (const auto& [name, elements] : top_level)
      text += std::string("constexpr OpcodeElement ") + name + " = " + elements + ";\n";
    return text + "}\n";
  }

private:
  int FormNumber(const std::string& form)
  {
    // The size is taken before the insertion, so a new form gets the next free number, which is
    // also its position in the text. A known form gets its old number back.
    const auto [place, is_new] = m_forms.emplace(form, m_forms.size());
    if (is_new)
      m_form_text += form + ",\n";
    return place->second;
  }

  static std::string FormElement(const std::string& kind, int form)
  {
    return "{" + kind + ", FORMS + " + std::to_string(form) + "}";
  }

  std::string TableElement(const std::string& kind, const std::string& elements)
  {
    // The key is the contents alone: tables with equal elements share one array even if their
    // kinds differ, since the kind stands in the element that refers to the array. Inner tables
    // are already written by now, as their names are part of `elements`.
    const auto [place, is_new] =
        m_tables.emplace(elements, "TABLE_" + std::to_string(m_tables.size()));
    if (is_new)
      m_table_text += "constexpr OpcodeElement " + place->second + "[] = " + elements + ";\n";
    return "{" + kind + ", " + place->second + "}";
  }

  Rows Slot(const std::string& map, int opcode, Variant variant)
  {
    // An opcode without rows yields an empty list, which Decide turns into the invalid form.
    return Select(m_slots[{map, opcode}], [&](const Row& row) { return ExistsIn(row, variant); });
  }

  /// The element that tells `rows` apart by the conditions from `condition` on.
  std::string Decide(const Rows& rows, Variant variant, int condition = 0,
                     const char* kind = "Form")
  {
    if (rows.empty())
      return FormElement("Form", INVALID_FORM);
    // FormText needs a real operand size, so the choice of size comes first and Decide then starts
    // again for each size.
    if (variant.operand_size == SIZE_IN_TABLES)
      return DecideByOperandSize(rows, variant);

    // Conditions that none of the rows asks about cost no table.
    while (condition < CONDITION_COUNT && !AnyAsks(rows, condition))
      ++condition;
    if (condition == CONDITION_COUNT)
    {
      // Several rows may be left, and the most specific wins: one that asks for MOD and REG has
      // three ANY and beats one that asks only for REG, with four. Among equals the first one read
      // wins.
      const Row* const closest = std::ranges::min(
          rows, {}, [](const Row* row) { return std::ranges::count(row->conditions, ANY); });
      return FormElement(kind, FormNumber(FormText(*closest, variant)));
    }

    // Does not pass `kind` on, which is harmless because it differs from "Form" only once PREFIX
    // is settled, and then only W is left.
    const auto branch = [&](int value)
    { return Decide(Fitting(rows, condition, value), variant, condition + 1); };
    if (condition == PREFIX)
    {
      // A single prefix needs no table: the forms ask for it themselves.
      if (const int prefix = rows[0]->conditions[PREFIX];
          prefix != ANY && std::ranges::all_of(rows, [&](const Row* row)
                                               { return row->conditions[PREFIX] == prefix; }))
      {
        return Decide(rows, variant, condition + 1, FORM_WITH_PREFIX[prefix]);
      }
      // The two branches are the values 0 and 1 of PREFIX, none and 66.
      if (IsMMXAndXMMPair(rows))
        return TableElement("By66Prefix", List(2, branch));
    }
    if (condition == W)
    {
      // W is the last condition, so the branches go straight to the choice of the closest row.
      // They keep `kind`, or a prefix demanded by all rows would be lost.
      return TableElement(
          "ByW", List(2, [&](int w)
                      { return Decide(Fitting(rows, W, w), variant, CONDITION_COUNT, kind); }));
    }
    return TableElement(TABLE_FOR[condition].kind, List(TABLE_FOR[condition].size, branch));
  }

  std::string DecideByOperandSize(const Rows& rows, Variant variant)
  {
    const auto sized = [&](int size) { return Decide(rows, {variant.is_64bit_mode, size}); };
    // If no row depends on the size, the form for 32 bits stands for all three.
    if (Select(rows, DependsOnOperandSize).empty())
      return sized(1);
    return TableElement("ByOperandSize", List(3, sized));
  }

  static bool IsMMXAndXMMPair(const Rows& rows)
  {
    return rows.size() == 2 && rows[0]->intel_name == rows[1]->intel_name &&
           Fitting(rows, PREFIX, 0).size() == 1 && Fitting(rows, PREFIX, 1).size() == 1;
  }

  // ExistsIn receives SIZE_IN_TABLES as the operand size here, whereas FormText only ever gets 0,
  // 1 or 2.
  std::string SharedMap(const std::string& map, bool is_64bit_mode)
  {
    const Variant variant{is_64bit_mode, SIZE_IN_TABLES};
    return List(256, [&](int opcode) { return Decide(Slot(map, opcode, variant), variant); });
  }

  std::string OneByteElement(int opcode, Variant variant)
  {
    // 0F leads to the two-byte maps, so its own place holds the error form.
    if (opcode == 0x0F)
      return FormElement("Form", ERROR_FORM);
    const Rows rows = Slot("", opcode, variant);
    if (opcode < 0xD8 || opcode > 0xDF)
      return Decide(rows, variant);
    // This table covers only the memory forms, chosen by REG; the register forms are in
    // X87_REGISTER_FORMS. With MOD and REG settled, the decision goes on at PREFIX.
    return TableElement(
        "X87Escape",
        List(8, [&](int reg)
             { return Decide(Fitting(Fitting(rows, MOD, 1), REG, reg), variant, PREFIX); }));
  }

  std::string TwoByteElement(int opcode, Variant variant)
  {
    // These tables depend on the mode but not on the operand size, so pairs of the same mode
    // produce equal text and share them.
    if (opcode == 0x0F)
      return TableElement("BySuffixByte", SharedMap("0F0F", variant.is_64bit_mode));
    if (opcode == 0x38 || opcode == 0x3A)
      return TableElement("ByThirdByte",
                          SharedMap(opcode == 0x38 ? "0F38" : "0F3A", variant.is_64bit_mode));
    return Decide(Slot("0F", opcode, variant), variant);
  }

  // The index counts 64 register forms for each opcode from D8 to DF. D9 E8 is 64 + 0x28 = 104,
  // which splits into opcode D8 + 1, REG 5 and RM 0.
  std::string X87RegisterElement(int index)
  {
    const Variant variant = MAP_PAIRS[0];
    const Rows rows = Fitting(Slot("", 0xD8 + index / 64, variant), MOD, 0);
    return Decide(Fitting(Fitting(rows, REG, index / 8 % 8), RM, index % 8), variant, PREFIX);
  }

  std::map<std::pair<std::string, int>, Rows> m_slots;  // by map and opcode
  std::map<std::string, int> m_forms;
  std::map<std::string, std::string> m_tables;
  std::string m_form_text, m_table_text;
};
}  // namespace
}  // namespace TableMaker

int main(int argc, char** argv)
try
{
  std::vector<TableMaker::Row> rows;
  for (int i = 2; i < argc; ++i)
    TableMaker::ReadRows(argv[i], rows);
  // Also catches missing arguments: rows exist only if a map was named, and then argv[1] exists
  // too.
  if (rows.empty())
    throw std::runtime_error("usage: make-opcode-tables OUTPUT.cpp MAP.txt...");
  // The flush brings out write errors before the stream is tested.
  if (!(std::ofstream(argv[1]) << TableMaker::TableWriter(rows).Write() << std::flush))
    throw std::runtime_error(std::string("cannot write ") + argv[1]);
}
catch (const std::exception& error)
{
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
