/*
 * Builds a guest program that runs the instructions of each case on a whole table of operand rows,
 * and turns what it prints into records that can be hashed and compared. BuildProgram emits tables
 * and code as one ELF image; ReadOutput cuts the printed bytes into records and blanks the known
 * differences. The output carries no labels, so both need the same cases in the same order, and
 * GetRows and GetRecordSize must agree with what the Write...Body functions load and store. Cases
 * come from a text file that ReadCases reads and WriteCases writes.
 */
#include "guest/Sweep.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <fstream>
#include <limits>
#include <map>
#include <sstream>
#include <stdexcept>

#include <fmt/format.h>

#include "Common/Swap.h"
#include "Common/Text.h"

namespace Guest::Sweep
{
namespace
{
// Tables and code must end below the output, which leaves them 7 MiB. The output of one case has 2
// MiB before it would run into the scratch memory; the largest, 16384 rows of 16 bytes, takes 256
// KiB.
constexpr u32 LOAD_ADDRESS = 0x00100000;
constexpr u32 OUTPUT_ADDRESS = 0x00800000;
constexpr u32 SCRATCH_ADDRESS = 0x00A00000;
constexpr u32 SCRATCH_WORDS = 24;  // the base register points to its second third

// Indexed by the value of Kind, and searched to get a Kind back, so the order must be that of the
// enumeration.
constexpr std::array<std::string_view, 7> KIND_NAMES = {"integer", "memory",  "aligned", "double",
                                                        "single",  "double3", "single3"};

using Rows = std::vector<std::vector<u32>>;

// A row holds r3, r4, r5, XER and CR, in the order in which WriteIntegerBody loads them. 16 values
// for each of two operands and 4 settings of SO, OV and CA make 1024 rows. The values crowd around
// the ends of the signed range and around shift counts of 32.
Rows MakeIntegerRows()
{
  constexpr u32 values[] = {0,          1,          2,          4,          31,         32,
                            40,         0x7FFFFFFF, 0x80000000, 0x80000001, 0xFFFFFFFF, 0xFFFFFFFE,
                            0x0000FFFF, 0xFFFF8000, 0x12345678, 0xDEADBEEF};
  Rows rows;
  for (const u32 a : values)
  {
    for (const u32 b : values)
    {
      for (const u32 flags : {0x00000000u, 0x20000000u, 0x80000000u, 0xE0000000u})
        rows.push_back({0x0F1E2D3C, a, b, flags, a * 0x9E3779B1u ^ b});
    }
  }
  return rows;
}

// A row holds r3, the base in r4, the index in r5, XER and two words for f1. All combinations make
// 320 rows; `aligned` keeps misalignments 0 and 8 and indices 0, 4 and -8, which makes 96.
Rows MakeMemoryRows(bool aligned)
{
  Rows rows;
  for (const u32 misalignment : {0, 1, 2, 3, 8})
  {
    if (aligned && misalignment % 4)
      continue;
    for (const u32 index : {0, 4, -8, 3})
    {
      if (aligned && index % 4)
        continue;
      // The low seven bits of the XER are the byte count of the indexed string instructions: here
      // 0, 5, 20 and 1.
      for (const u32 flags : {0x00000000u, 0x80000005u, 0x20000014u, 0xC0000001u})
      {
        for (const double value :
             {1.0, -0x1.8p-130, 0x1.fffffp+100, -std::numeric_limits<double>::infinity()})
        {
          const u64 bits = std::bit_cast<u64>(value);
          rows.push_back({0x87A5C3E1, SCRATCH_ADDRESS + 32 + misalignment, index, flags,
                          u32(bits >> 32), u32(bits)});
        }
      }
    }
  }
  return rows;
}

// Combines every value with every other, so `three` works with a shorter list to keep the cube
// small: 16 patterns give 16 * 16 * 16 * 4 = 16384 rows, where two operands with 28 patterns give
// 3136. `singles` leaves out the values that a single can't hold exactly.
Rows MakeFloatRows(bool three, bool singles)
{
  const double infinity = std::numeric_limits<double>::infinity();
  std::vector<double> values = {0.0,       -0.0,     1.0,         -1.5,           infinity,
                                -infinity, 0x1p-149, -0x1.8p-127, 0x1.fffffep127, 0x1.000002p0};
  if (!three)
    values.insert(values.end(), {3.0, -0x1p31, 0.5, 0x1.fffffep30, 0x1p-126});
  if (!singles)
  {
    values.insert(values.end(), {0x1p-1074, 0x1.fffffffffffffp1023, 1.0 / 3, 0x1.0000010000001p0});
    if (!three)
      values.insert(values.end(), {-0x1p-1022, 2147483647.5, -2147483648.5, 0x1.000001p0,
                                   -0x1.000003p0, 0x1.8p-150, 0x1.fffffffp127});
  }
  // From here on operands are bits, since passing a signalling NaN along as a double may quiet it
  // on some hosts.
  std::vector<u64> patterns;
  for (const double value : values)
    patterns.push_back(std::bit_cast<u64>(value));
  patterns.push_back(0x7FF8000020000000);  // quiet NaN
  patterns.push_back(0xFFF4000040000000);  // signalling NaN
  Rows rows;
  for (const u64 a : patterns)
  {
    for (const u64 b : patterns)
    {
      for (const u64 c : patterns)
      {
        // The mode is the rounding field of the FPSCR: 0 to nearest, 1 towards zero, 2 up, 3 down.
        for (u32 mode = 0; mode < 4; ++mode)
          rows.push_back({u32(a >> 32), u32(a), u32(b >> 32), u32(b), u32(c >> 32), u32(c), mode});
        // With two operands the third stays at the first pattern, 0.0, so that rows keep their
        // seven words.
        if (!three)
          break;
      }
    }
  }
  return rows;
}

// The tables are made at the first call and then stay, so BuildProgram and ReadOutput see the same
// rows. Their order is that of Kind.
const Rows& GetRows(Kind kind)
{
  static const std::array<Rows, 7> rows = {MakeIntegerRows(),          MakeMemoryRows(false),
                                           MakeMemoryRows(true),       MakeFloatRows(false, false),
                                           MakeFloatRows(false, true), MakeFloatRows(true, false),
                                           MakeFloatRows(true, true)};
  return rows[std::size_t(kind)];
}

// In words. Integer: r3, XER, CR. Memory: r3, r4, XER, CR, two for f1 and eight for r24 to r31,
// which makes 14, then the scratch memory. Floating point: two for f1, then CR and FPSCR.
std::size_t GetRecordSize(Kind kind)
{
  switch (kind)
  {
    case Kind::Integer:
      return 3;
    case Kind::Memory:
    case Kind::Aligned:
      return 14 + SCRATCH_WORDS;
    default:
      return 4;
  }
}

/// Writes guest code. Register use of the sweep's own code: r14 operands, r15 output, r16 rows
/// left, r17 scratch memory, r18 its first content; r6 passes values on.
class Writer
{
public:
  std::vector<u32> words;

  // Cuts the immediate to 16 bits, so a negative number may come as a u32: u32(-1) becomes 0xFFFF,
  // which addi reads as -1. LoadWord(3, 14, 8) gives 0x806E0008.
  void D(u32 opcode, u32 d, u32 a, u32 immediate)
  {
    words.push_back(opcode << 26 | d << 21 | a << 16 | (immediate & 0xFFFF));
  }
  void LoadWord(u32 d, u32 a, u32 offset) { D(32, d, a, offset); }
  void StoreWord(u32 s, u32 a, u32 offset) { D(36, s, a, offset); }
  void LoadDouble(u32 d, u32 a, u32 offset) { D(50, d, a, offset); }
  void StoreDouble(u32 s, u32 a, u32 offset) { D(54, s, a, offset); }
  // With 0 for `a`, addi takes the number zero and not r0, so Add(3, 0, 1) sets r3 to 1.
  void Add(u32 d, u32 a, u32 immediate) { D(14, d, a, immediate); }
  // The lower half goes in with ori, which doesn't extend the sign, so the upper half needs no
  // correction.
  void LoadImmediate(u32 d, u32 value)
  {
    D(15, d, 0, value >> 16);
    D(24, d, d, value);
  }
  void MoveToXer(u32 s) { words.push_back(0x7C0103A6 | s << 21); }
  void MoveFromXer(u32 d) { words.push_back(0x7C0102A6 | d << 21); }
  void MoveToCr(u32 s) { words.push_back(0x7C0FF120 | s << 21); }
  void MoveFromCr(u32 d) { words.push_back(0x7C000026 | d << 21); }
  void MoveToFpscr(u32 f) { words.push_back(0xFDFE058E | f << 11); }
  void MoveFromFpscr(u32 f) { words.push_back(0xFC00048E | f << 21); }
  void SystemCall() { words.push_back(0x44000002); }
  void Append(const std::vector<u32>& more) { words.insert(words.end(), more.begin(), more.end()); }
};

// The instruction under test finds its inputs in r3 to r5, XER and CR, and leaves its result in
// r3. It must spare r14 to r18, which carry the loop from row to row; r6 is lost right after it.
void WriteIntegerBody(Writer& code, const Case& c)
{
  for (u32 i = 0; i < 3; ++i)
    code.LoadWord(3 + i, 14, 4 * i);
  code.LoadWord(6, 14, 12);
  code.MoveToXer(6);
  code.LoadWord(6, 14, 16);
  code.MoveToCr(6);
  code.Append(c.words);
  code.StoreWord(3, 15, 0);
  code.MoveFromXer(6);
  code.StoreWord(6, 15, 4);
  code.MoveFromCr(6);
  code.StoreWord(6, 15, 8);
}

void WriteMemoryBody(Writer& code, const Case& c)
{
  // Refilled for every row, or a store would show up in the records of the rows after it.
  for (u32 i = 0; i < SCRATCH_WORDS; ++i)
  {
    code.LoadWord(6, 18, 4 * i);
    code.StoreWord(6, 17, 4 * i);
  }
  for (u32 i = 0; i < 3; ++i)
    code.LoadWord(3 + i, 14, 4 * i);
  // Known contents for instructions that move several registers: r24 gets word 4 of the pattern,
  // r31 word 11.
  for (u32 i = 24; i < 32; ++i)
    code.LoadWord(i, 18, 4 * (i - 20));
  code.LoadWord(6, 14, 12);
  code.MoveToXer(6);
  // r5 still holds the index, which thus serves as the CR's first content, too.
  code.MoveToCr(5);
  code.LoadDouble(1, 14, 16);
  code.Append(c.words);
  // r4 is recorded because the forms with update change the base.
  code.StoreWord(3, 15, 0);
  code.StoreWord(4, 15, 4);
  code.MoveFromXer(6);
  code.StoreWord(6, 15, 8);
  code.MoveFromCr(6);
  code.StoreWord(6, 15, 12);
  code.StoreDouble(1, 15, 16);
  for (u32 i = 24; i < 32; ++i)
    code.StoreWord(i, 15, 24 + 4 * (i - 24));
  for (u32 i = 0; i < SCRATCH_WORDS; ++i)
  {
    code.LoadWord(6, 17, 4 * i);
    code.StoreWord(6, 15, 56 + 4 * i);
  }
}

void WriteFloatBody(Writer& code, const Case& c)
{
  code.Add(6, 0, 0);
  code.MoveToCr(6);
  // f1 starts as 100.0, the first two words of the pattern, so an instruction that writes no
  // result leaves a value that can be told.
  code.LoadDouble(1, 18, 0);
  // Offset 20 spans the low word of the third operand and the mode. Only the low word reaches the
  // FPSCR, which so starts without any exception bits.
  code.LoadDouble(5, 14, 20);  // its low word is the mode
  code.MoveToFpscr(5);
  for (u32 i = 0; i < 3; ++i)
    code.LoadDouble(2 + i, 14, 8 * i);
  code.Append(c.words);
  code.StoreDouble(1, 15, 0);
  code.MoveFromFpscr(5);
  code.StoreDouble(5, 15, 8);
  code.MoveFromCr(6);
  code.StoreWord(6, 15, 8);  // over the high word, which says nothing
}

/// One run of an instruction: what went in and what came out.
struct Run
{
  const Case& instruction;
  const std::vector<u32>& operands;
  // Points into the words of a Records, so take_out changes them in place although it gets a const
  // Run.
  u32* record;

  // Finds any part of the text: "divw" is also in divwu, and "fctiw" in fctiwz. ". " with its
  // space finds the record forms.
  bool Is(std::string_view mnemonic) const
  {
    return instruction.text.find(mnemonic) != std::string::npos;
  }
  bool IsFloat() const { return instruction.kind >= Kind::Double; }
  double GetDouble(std::size_t index) const
  {
    return std::bit_cast<double>(u64(operands[2 * index]) << 32 | operands[2 * index + 1]);
  }
  double GetResult() const { return std::bit_cast<double>(u64(record[0]) << 32 | record[1]); }

  // These two fit the records of floating-point cases. An integer record has the CR in the same
  // place but ends there, and in a memory record word 2 is the XER.
  u32& Cr() const { return record[2]; }
  u32& Fpscr() const { return record[3]; }
  void ForgetCR1() const { Cr() &= 0xF0FFFFFF; }
};

constexpr u32 FPSCR_FX = 0x80000000, FPSCR_VX = 0x20000000;
constexpr u32 FPSCR_INEXACT = 0x1A000000;  // overflow, underflow, inexact
constexpr u32 FPSCR_OX_UX = 0x18000000, FPSCR_ZX = 0x04000000, FPSCR_FR = 0x00040000;
constexpr u32 FPSCR_FR_FI = 0x00060000, FPSCR_VXIMZ = 0x00100000, FPSCR_VXSNAN = 0x01000000;
constexpr u32 FPSCR_CLASS = 0x0001F000, FPSCR_CLASS_C = 0x00010000, FPSCR_NI = 4;
// Without FX and VX, which only sum up what the single bits say.
constexpr u32 FPSCR_EXCEPTIONS = 0x1FF80700;

/// What the emulated processor does differently from the one that qemu-ppc models.
struct Difference
{
  const char* what;
  bool (*applies)(const Run& run);
  void (*take_out)(const Run& run);
};

constexpr Difference DIFFERENCES[] = {
    {"quotients that don't exist are undefined",
     [](const Run& run)
     {
       // The dividend is r4 and the divisor r5. Besides division by zero, 0x80000000 / -1 has no
       // signed quotient, as 2^31 doesn't fit. Result and CR0 are dropped, but the XER still
       // counts.
       return run.Is("divw") &&
              (run.operands[2] == 0 || (!run.Is("divwu") && run.operands[1] == 0x80000000 &&
                                        run.operands[2] == 0xFFFFFFFF));
     },
     [](const Run& run)
     {
       run.record[0] = 0;
       run.Cr() &= 0x0FFFFFFF;
     }},
    {"XER keeps bits that have no meaning", [](const Run& run) { return run.Is("mtxer"); },
     [](const Run& run)
     {
       // What stays is SO, OV and CA at the top and the byte count in the low seven bits.
       run.record[0] &= 0xE000007F;
       run.record[1] &= 0xE000007F;
     }},
    {"only frsp and fctiw tell that a result is not exact",
     [](const Run& run)
     { return run.IsFloat() && !run.Is("frsp") && !run.Is("fctiw") && !run.Is("mtfs"); },
     [](const Run& run)
     {
       // The order matters: FX may go only when no exception is left to explain it, and CR1 is
       // then made anew from the top four bits. 0x82064000 loses XX, FR and FI, then FX, and ends
       // as 0x00004000 with CR1 at 0.
       u32& fpscr = run.Fpscr();
       fpscr &= ~(FPSCR_INEXACT | FPSCR_FR_FI);
       if (!(fpscr & FPSCR_EXCEPTIONS))
         fpscr &= ~FPSCR_FX;
       if (run.Is(". "))
         run.Cr() = (run.Cr() & 0xF0FFFFFF) | fpscr >> 28 << 24;
     }},
    {"nothing tells of overflow and underflow, and FR tells how frsp and fctiw round",
     [](const Run& run) { return run.Is("frsp") || run.Is("fctiw"); },
     [](const Run& run)
     {
       run.Fpscr() &= ~(FPSCR_OX_UX | FPSCR_FR);
       run.ForgetCR1();
     }},
    {"infinity divided by zero is a division by zero",
     [](const Run& run)
     { return run.Is("fdiv") && std::isinf(run.GetDouble(0)) && run.GetDouble(1) == 0; },
     [](const Run& run)
     {
       run.Fpscr() &= ~(FPSCR_ZX | FPSCR_FX);
       run.ForgetCR1();
     }},
    {"a denormal single counts as one",
     [](const Run& run)
     { return run.IsFloat() && std::fabs(run.GetResult()) < 0x1p-126 && run.GetResult() != 0; },
     [](const Run& run) { run.Fpscr() &= ~FPSCR_CLASS; }},
    {"infinity times zero is no fault of its own when the addend is a NaN",
     [](const Run& run)
     {
       // Of two factors that are no NaNs, only infinity and zero have a NaN as their product, so
       // this finds the pair in either order.
       return run.instruction.kind >= Kind::Double3 && std::isnan(run.GetDouble(2)) &&
              !std::isnan(run.GetDouble(0)) && !std::isnan(run.GetDouble(1)) &&
              std::isnan(run.GetDouble(0) * run.GetDouble(1));
     },
     [](const Run& run)
     {
       run.Fpscr() &= ~(FPSCR_VXIMZ | FPSCR_VXSNAN | FPSCR_VX | FPSCR_FX);
       run.ForgetCR1();
     }},
    {"a negated sum is rounded before it is negated, which shows when rounding up or down",
     [](const Run& run) { return run.Is("fnm") && run.operands[6] >= 2; },
     [](const Run& run)
     {
       // A sum rounded up and then negated is the exact result rounded down, so in modes 2 and 3
       // the last bit may differ and the whole result is dropped.
       run.record[0] = run.record[1] = 0;
       run.Fpscr() &= ~FPSCR_CLASS;
     }},
    {"an ordered compare of NaNs leaves the class bit alone",
     [](const Run& run) { return run.Is("fcmpo"); },
     [](const Run& run) { run.Fpscr() &= ~FPSCR_CLASS_C; }},
    {"setting an exception bit by hand sets FX, too",
     [](const Run& run) { return run.Is("mtfsb1"); },
     [](const Run& run)
     {
       run.Fpscr() &= ~FPSCR_FX;
       run.ForgetCR1();
     }},
    {"there is a non-IEEE mode", [](const Run& run) { return run.Is("mtfsb1 29"); },
     [](const Run& run) { run.Fpscr() &= ~FPSCR_NI; }},
    {"the upper half of an integer or the FPSCR in a register is undefined",
     [](const Run& run) { return run.Is("fctiw") || run.Is("mffs"); },
     [](const Run& run) { run.record[0] = 0; }},
    {"a number that is no integer leaves the class alone",
     [](const Run& run) { return run.Is("fctiw"); },
     [](const Run& run) { run.Fpscr() &= ~FPSCR_CLASS; }},
};

/// What recompiled code does otherwise than the interpreter, with all accuracy settings on.
constexpr Difference RECOMPILER_DIFFERENCES[] = {
    {"SO of a record form is no copy of the XER's",
     [](const Run& run) { return run.instruction.kind == Kind::Integer && run.Is(". "); },
     [](const Run& run) { run.Cr() &= ~0x10000000; }},
    {"nor is that of a comparison",
     [](const Run& run) { return run.instruction.kind == Kind::Integer && run.Is("cmp"); },
     [](const Run& run) { run.Cr() &= ~(0x10000000 >> 4 * (run.instruction.words[0] >> 23 & 7)); }},
    {"arithmetic tells only the class of its result",
     [](const Run& run) { return run.IsFloat() && !run.Is(". ") && !run.Is("mtfs"); },
     [](const Run& run) { run.Fpscr() &= FPSCR_CLASS | 0xFF; }},
    {"so there are no exceptions to move to the CR",
     [](const Run& run) { return run.Is("mcrfs 2,0") || run.Is("mcrfs 2,1"); },
     [](const Run& run) { run.Cr() &= 0xFF0FFFFF; }},
    {"the reserved bit of the FPSCR can be set", [](const Run& run) { return run.Is("mtfs"); },
     [](const Run& run) { run.Fpscr() &= ~0x800; }},
};

// Entries apply in the order of the table, and each sees the record as the ones before it left it.
void TakeOut(std::span<const Difference> differences, const Run& run)
{
  for (const Difference& difference : differences)
  {
    if (difference.applies(run))
      difference.take_out(run);
  }
}
}  // namespace

// A line has a kind, a hexadecimal number of 64 bits, instruction words joined by commas, and the
// text of the instruction up to the end, as in "integer 0123456789abcdef 7c642a14 add r3,r4,r5".
std::vector<Case> ReadCases(const std::string& path)
{
  std::ifstream file(path);
  if (!file)
    throw std::runtime_error("can't read " + path);
  std::vector<Case> cases;
  for (std::string line; std::getline(file, line);)
  {
    if (line.empty() || line[0] == '#')
      continue;
    std::istringstream columns(line);
    std::string kind, words;
    Case c{};
    columns >> kind >> std::hex >> c.expected >> words >> std::ws;
    std::getline(columns, c.text);
    const auto name = std::find(KIND_NAMES.begin(), KIND_NAMES.end(), kind);
    // A stream that has failed stays so, which lets one check find any missing column, the text
    // included.
    if (!columns || name == KIND_NAMES.end())
      throw std::runtime_error("bad line: " + line);
    c.kind = Kind(name - KIND_NAMES.begin());
    for (const std::string& word : Common::SplitString(words, ','))
      c.words.push_back(u32(std::stoul(word, nullptr, 16)));
    cases.push_back(std::move(c));
  }
  return cases;
}

void WriteCases(const std::string& path, const std::vector<Case>& cases)
{
  // The comment at the top stays.
  std::string text;
  {
    // Read before the file is opened for writing, which empties it. Only the unbroken run of #
    // lines at the top is kept; later comments and empty lines are lost.
    std::ifstream file(path);
    for (std::string line; std::getline(file, line) && !line.empty() && line[0] == '#';)
      text += line + '\n';
  }
  for (const Case& c : cases)
  {
    text += fmt::format("{:<8} {:016x} ", KIND_NAMES[std::size_t(c.kind)], c.expected);
    for (const u32 word : c.words)
      text += fmt::format("{:08x},", word);
    // The last comma becomes the space before the text, which ReadCases needs to tell the two
    // columns apart.
    text.back() = ' ';
    text += c.text + '\n';
  }
  std::ofstream(path) << text;
}

std::vector<u8> BuildProgram(const std::vector<Case>& cases)
{
  // Data first, so that its addresses are known to the code.
  constexpr u32 header_size = 52 + 32;
  // Room for the headers, filled in at the end: 84 bytes become 22 words, an even number, so that
  // the pattern's doubles are aligned to 8 bytes.
  std::vector<u32> data((header_size + 7) / 8 * 2);
  // The file is loaded whole from its first byte, so an index in `data` is also a distance from
  // LOAD_ADDRESS.
  const auto here = [&] { return LOAD_ADDRESS + 4 * u32(data.size()); };
  const u32 pattern_address = here();
  data.insert(data.end(), {0x40590000, 0x00000000, 0x00000001, 0x3F800000, 0x7F800000, 0xFF812345});
  // The bytes count up, 80 81 82 83 and then 84 85 86 87, so a wrong byte in a record tells where
  // it came from.
  for (u32 i = 0; data.size() % 2 || i < SCRATCH_WORDS; ++i)
    data.push_back(0x80818283 + i * 0x04040404);
  std::map<Kind, u32> row_addresses;
  for (const Case& c : cases)
  {
    // Cases of a kind share one table.
    if (row_addresses.contains(c.kind))
      continue;
    row_addresses[c.kind] = here();
    for (const std::vector<u32>& row : GetRows(c.kind))
    {
      data.insert(data.end(), row.begin(), row.end());
    }
  }

  Writer code;
  const u32 entry = here();
  code.LoadImmediate(17, SCRATCH_ADDRESS);
  code.LoadImmediate(18, pattern_address);
  for (const Case& c : cases)
  {
    const Rows& rows = GetRows(c.kind);
    const u32 record_size = 4 * u32(GetRecordSize(c.kind));
    code.LoadImmediate(14, row_addresses[c.kind]);
    // Back to the start for each case, whose records have been written out before the next one
    // begins.
    code.LoadImmediate(15, OUTPUT_ADDRESS);
    code.LoadImmediate(16, u32(rows.size()));
    const std::size_t start = code.words.size();
    if (c.kind == Kind::Integer)
      WriteIntegerBody(code, c);
    else if (c.kind == Kind::Memory || c.kind == Kind::Aligned)
      WriteMemoryBody(code, c);
    else
      WriteFloatBody(code, c);
    code.Add(14, 14, 4 * u32(rows[0].size()));
    code.Add(15, 15, record_size);
    code.Add(16, 16, u32(-1));
    code.D(11, 0, 16, 0);  // cmpwi r16, 0
    // Negative, in bytes, from the branch itself. An integer case of one instruction has 13 words
    // in its body and 4 after it, so the branch goes back 68 bytes and becomes 0x4082FFBC.
    const u32 back = u32(start - code.words.size()) * 4;
    code.words.push_back(0x40820000 | (back & 0xFFFC));  // bne start
    code.Add(0, 0, 4);                                   // write(1, output, size)
    code.Add(3, 0, 1);
    code.LoadImmediate(4, OUTPUT_ADDRESS);
    code.LoadImmediate(5, record_size * u32(rows.size()));
    code.SystemCall();
  }
  code.Add(0, 0, 1);  // exit(0)
  code.Add(3, 0, 0);
  code.SystemCall();
  data.insert(data.end(), code.words.begin(), code.words.end());

  std::vector<u8> file(data.size() * 4);
  for (std::size_t i = 0; i < data.size(); ++i)
    Common::WriteBigEndian<u32>(&file[i * 4], data[i]);
  // ELF header: 32 bits, big-endian, executable, PowerPC, one program header right behind it.
  constexpr u8 identification[] = {0x7F, 'E', 'L', 'F', 1, 2, 1};
  std::copy(std::begin(identification), std::end(identification), file.begin());
  // Offsets and values, where a value may hold two fields of 16 bits: 1 << 16 | 40 is one program
  // header, and 40 bytes for a section header.
  const std::pair<u32, u32> header[] = {
      {16, 2 << 16 | 20}, {20, 1}, {24, entry}, {28, 52}, {40, 52 << 16 | 32}, {44, 1 << 16 | 40}};
  for (const auto& [at, value] : header)
    Common::WriteBigEndian<u32>(&file[at], value);
  // More than the file holds: the loader's zeros reach over the output and a page of scratch
  // memory. Code and data share this one segment, hence the flags 7 for reading, writing and
  // executing.
  const u32 memory_size = SCRATCH_ADDRESS + 0x1000 - LOAD_ADDRESS;
  const u32 segment[] = {1,           0, LOAD_ADDRESS, LOAD_ADDRESS, u32(file.size()),
                         memory_size, 7, 0x1000};
  for (u32 i = 0; i < 8; ++i)
    Common::WriteBigEndian<u32>(&file[52 + 4 * i], segment[i]);
  return file;
}

// FNV-1a, but over whole words instead of bytes. Any change to the rows, the layout of a record or
// the tables of differences can change the hash.
u64 Records::GetHash() const
{
  u64 hash = 0xCBF29CE484222325;
  for (const u32 word : words)
    hash = (hash ^ word) * 0x100000001B3;
  return hash;
}

std::vector<Records> ReadOutput(const std::vector<Case>& cases, std::string_view output,
                                bool for_recompiler)
{
  std::vector<Records> all;
  std::size_t at = 0;
  for (const Case& c : cases)
  {
    const Rows& rows = GetRows(c.kind);
    Records records{rows, GetRecordSize(c.kind), {}};
    records.words.resize(rows.size() * records.size);
    // `at` never passes the end, so the subtraction can't wrap.
    if (output.size() - at < records.words.size() * 4)
      throw std::runtime_error("the output ends within " + c.text);
    for (u32& word : records.words)
    {
      word = Common::ReadBigEndian<u32>(&output[at]);
      at += 4;
    }
    for (std::size_t i = 0; i < rows.size(); ++i)
    {
      const Run run{c, rows[i], &records.words[i * records.size]};
      TakeOut(DIFFERENCES, run);
      if (for_recompiler)
        TakeOut(RECOMPILER_DIFFERENCES, run);
    }
    all.push_back(std::move(records));
  }
  // Bytes left over mean that the program ran other cases or wrote more than these account for.
  if (at != output.size())
    throw std::runtime_error("the output is too long");
  return all;
}

// Both must stem from the same case, since the sizes and operands of `ours` serve for the
// reference as well.
std::string DescribeDifference(const Records& ours, const Records& reference)
{
  const auto append = [](std::string* text, const u32* words, std::size_t count)
  {
    for (std::size_t i = 0; i < count; ++i)
      *text += fmt::format(" {:08x}", words[i]);
  };
  std::string text;
  std::size_t different = 0;
  for (std::size_t i = 0; i < ours.operands.size(); ++i)
  {
    const u32* const a = &ours.words[i * ours.size];
    const u32* const b = &reference.words[i * ours.size];
    // Equal rows are skipped without counting. Of ten different rows the first four are printed,
    // but the count still says ten.
    if (std::equal(a, a + ours.size, b) || ++different > 4)
      continue;
    text += "\n  operands ";
    append(&text, ours.operands[i].data(), ours.operands[i].size());
    text += "\n    ours     ";
    append(&text, a, ours.size);
    text += "\n    reference";
    append(&text, b, ours.size);
  }
  return fmt::format("{} of {} rows differ{}", different, ours.operands.size(), text);
}
}  // namespace Guest::Sweep
