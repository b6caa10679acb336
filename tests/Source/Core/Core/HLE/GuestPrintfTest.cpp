/*
 * Checks how a guest's printf calls are turned into host text. Arguments come from registers, from
 * the stack or from a va_list, and a GuestArgumentReader walks through them while
 * ConvertGuestPrintf works through the format. Numbers and byte strings are compared with the
 * host's own snprintf, while guest peculiarities have fixed expected texts. The tests place
 * recognisable values in registers and memory, so the output shows where an argument was found.
 * The last test goes through HLE::Execute and looks at the log, the alerts and the return to the
 * caller.
 */
#include "Core/HLE/GuestPrintf.h"

#include <bit>
#include <cstdio>
#include <optional>

#include <gtest/gtest.h>

#include "Common/Log.h"
#include "Core/HLE/HLE.h"
#include "Source/Core/Core/DebuggedGuest.h"

namespace
{
constexpr u32 TEXT = 0x4000, OTHER_TEXT = 0x4800, LETTERS = 0x5000, STACK = 0x8000, RECORD = 0x9000;

class GuestPrintf : public testing::Test
{
protected:
  void SetUp() override
  {
    // On the stack the arguments begin behind two words.
    guest.state.gpr[1] = STACK;
    // Stack word i holds 0x100 + i, so a printed 102 means that the third word was taken.
    for (u32 i = 0; i < 8; ++i)
      WriteStack(i, 0x100 + i);
  }

  void WriteStack(u32 index, u32 value) { guest.Write(STACK + 8 + 4 * index, value); }

  void WriteText(u32 address, std::string_view text)
  {
    // The zero bytes end the text even where an earlier, longer one has left letters behind.
    const std::string bytes = std::string(text) + std::string(4, '\0');
    guest.system.GetMemory().CopyToEmu(address, bytes.data(), bytes.size());
  }

  /// With the format in r3.
  std::string Convert(std::string_view format)
  {
    // A new reader for each call starts again behind r3, with r4 and f1 as the first arguments.
    HLE::GuestArgumentReader reader(guard, 3, HLE::ArgumentSource::Registers);
    return HLE::ConvertGuestPrintf(reader, format);
  }

  DebuggedGuest guest;
  // Held for the whole test. As the later member it is released before the guest is destroyed.
  const Core::CPUThreadGuard guard{guest.system};
};

template <typename T>
std::string PrintOnHost(const std::string& format, T value)
{
  // The longest result is -1e300 with %.12f: a sign, 301 digits, the point and 12 decimals make
  // 315 characters.
  char buffer[400];
  std::snprintf(buffer, sizeof(buffer), format.c_str(), value);
  return buffer;
}
}  // namespace

TEST_F(GuestPrintf, FormatsNumbersAsTheHostDoes)
{
  const char* const flags[] = {"", "-", "+", " ", "#", "0", "-0", "+0", " #0", "- +#0"};
  const char* const widths[] = {"", "1", "14"};
  const char* const precisions[] = {"", ".", ".0", ".3", ".12"};
  const u64 integers[] = {0, 7, 0x1FF, 0x12345678, 0xFFFFFFFFFFFFFFFF, 0x8000000080008080};
  // The last two are an infinity and a NaN, which have no digits for precision or zero padding to
  // work on.
  const double doubles[] = {0, -0.0, 3.14159, -1e300, 2.5e-10, 0.5, 123456789, 1 / 0.0, -0 / 0.0};

  for (const char* const flag : flags)
  {
    for (const char* const width : widths)
    {
      for (const char* const precision : precisions)
      {
        const std::string spec = std::string("%") + flag + width + precision;
        for (const std::string length : {"", "hh", "h", "l", "ll"})
        {
          // The guest's long has 32 bits.
          const std::string host_length = length == "l" ? "" : length;
          for (const char conversion : std::string("diouxX"))
          {
            for (const u64 value : integers)
            {
              // A 64-bit argument starts at an odd register, so r4 is skipped and r5 and r6 hold
              // the high and low half. The 0xBAD in r4 would show up if it were read.
              const bool is_long = length == "ll";
              guest.state.gpr[4] = is_long ? 0xBAD : u32(value);
              guest.state.gpr[5] = u32(value >> 32);
              guest.state.gpr[6] = u32(value);
              const std::string host_spec = spec + host_length + conversion;
              EXPECT_EQ(
                  Convert(spec + length + conversion),
                  is_long ? PrintOnHost(host_spec, value) : PrintOnHost(host_spec, u32(value)))
                  << host_spec;
            }
          }
        }
        for (const char conversion : std::string("eEfFgGaA"))
        {
          for (const double value : doubles)
          {
            guest.state.ps[1].WritePs0(value);
            EXPECT_EQ(Convert(spec + conversion), PrintOnHost(spec + conversion, value))
                << spec << conversion;
            // A guest long double is read like a double. The host gets the specifier without the
            // L, because snprintf would then expect a different type from the one passed.
            EXPECT_EQ(Convert(spec + "L" + conversion), PrintOnHost(spec + conversion, value));
          }
        }
      }
    }
  }
}

TEST_F(GuestPrintf, PlacesTextsByTheirBytes)
{
  const std::string tests[] = {"", "kart", "\x83\x65\x83\x58\x83\x67"};  // "test" in katakana
  for (const std::string& text : tests)
  {
    WriteText(TEXT, text);
    guest.state.gpr[4] = TEXT;
    // Width and precision count bytes, not characters: %6.3s of the katakana gives three blanks
    // and then 83 65 83, which ends in half a character.
    for (const char* const format : {"%s|", "%9s|", "%-9s|", "%2s|", "%.2s|", "%6.3s|", "%-6.0s|"})
      EXPECT_EQ(Convert(format), PrintOnHost(format, text.c_str()));
  }

  guest.state.gpr[4] = 'A';
  for (const char* const format : {"%c|", "%4c|", "%-4c|"})
    EXPECT_EQ(Convert(format), PrintOnHost(format, 'A'));

  guest.Write(OTHER_TEXT, 0x30C60073);  // "te" in katakana, and an s
  guest.Write(OTHER_TEXT + 4, 0);
  guest.state.gpr[4] = OTHER_TEXT;
  guest.state.gpr[5] = 0x30C6;
  // The string converts to three bytes and the single character to two, so each field is filled
  // with one blank, behind or in front.
  EXPECT_EQ(Convert("%-4ls|%3lc|"), "\x83\x65s |\x20\x83\x65|");
  // For wide strings the precision counts wide characters, so 1 lets both bytes of the first one
  // through.
  EXPECT_EQ(Convert("%.1ls|"), "\x83\x65|");
}

TEST_F(GuestPrintf, ReadsFormatsAsTheGuestWritesThem)
{
  WriteText(TEXT, "hello");
  // A negative width from an argument aligns to the left, and %.0s prints nothing but still uses
  // up its argument. %n and the unknown %q take none. A pointer is padded with zeros to its width
  // whatever the precision, and %c uses the low byte only. Widths and precisions with too many
  // digits are dropped.
  struct
  {
    const char* format;
    std::vector<u32> arguments;  // from r4 on
    const char* text;
  } const cases[] = {
      {"%*d|", {u32(-6), 5}, "5     |"},
      {"%-*d|%5d", {3, 5, 6}, "5  |    6"},
      {"%.*d|", {3, 5}, "005|"},
      {"%.*s|%d", {0, TEXT, 9}, "|9"},
      {"%.0s%d", {TEXT, 9}, "9"},
      {"%08.3p|%p", {0xBEEF, 0}, "0000beef|0"},
      {"%n%d", {7}, "7"},
      {"100%% %q %d%", {7}, "100% %q 7%"},
      {"%-0", {}, "%-0"},
      {"{} %s {0}", {TEXT}, "{} hello {0}"},
      {"%99999999999d|", {1}, "1|"},
      {"%.99999999999s|", {TEXT}, "hello|"},
      {"%c%c", {0x141, 0x42}, "AB"},
  };
  for (const auto& c : cases)
  {
    std::ranges::copy(c.arguments, guest.state.gpr.begin() + 4);
    EXPECT_EQ(Convert(c.format), c.text);
  }
  // The host's memory is not the guest's to spend.
  guest.state.gpr[4] = 5;
  // Three billion doesn't fit a signed 32-bit number, two billion does; both end at the limit of
  // 4096.
  for (const char* const format : {"%3000000000d", "%.3000000000d", "%2000000000c"})
    EXPECT_EQ(Convert(format).size(), 4096u) << format;
  // As a signed width this is the smallest 32-bit number, which has no positive counterpart to
  // align by.
  guest.state.gpr[4] = 0x80000000;
  EXPECT_EQ(Convert("%*d").size(), 4096u);
  std::string long_format;
  for (int i = 0; i < 1000; ++i)
    long_format += "%4096d";
  // Unlimited, the thousand fields would make 4,096,000 characters. The bound is 1,114,112.
  EXPECT_LT(Convert(long_format).size(), 0x110000u);
}

TEST_F(GuestPrintf, TakesArgumentsWhereTheCallPutsThem)
{
  // Each register holds its own number, so the digits printed name their source.
  for (u32 i = 3; i <= 10; ++i)
    guest.state.gpr[i] = i;
  for (u32 i = 1; i <= 8; ++i)
    guest.state.ps[i].WritePs0(i);
  // Pairs for %llx begin at an odd register, so after r4 and r5 it skips r6 and takes r7 and r8.
  // On the stack they begin at a multiple of 8: once word 0 is used, word 1 is skipped and words 2
  // and 3 follow. Doubles count separately, so after eight of them %d still gets r4.
  struct
  {
    const char* format;
    const char* text;
  } const cases[] = {
      {"%d %d %d %d %d %d %d %x %x", "4 5 6 7 8 9 10 100 101"},
      {"%llx %d", "500000006 7"},
      {"%d %d %llx %d", "4 5 700000008 9"},
      // r10 alone holds no half: both go to the stack, and so does what follows.
      {"%d%d%d%d%d%d %llx %x", "456789 10000000101 102"},
      {"%d%d%d%d%d%d%d%x %llx %x", "45678910100 10200000103 104"},
      {"%g%g%g%g%g%g%g%g %d", "12345678 4"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(Convert(c.format), c.text);

  // The ninth double no longer fits a register. Word 0 goes to the %x and word 1 is skipped for
  // alignment, which leaves words 2 and 3.
  WriteStack(2, std::bit_cast<u64>(2.5) >> 32);
  WriteStack(3, 0);
  EXPECT_EQ(Convert("%d%d%d%d%d%d%d%x%g%g%g%g%g%g%g%g %g"), "4567891010012345678 2.5");
}

TEST_F(GuestPrintf, TakesArgumentsFromAVaList)
{
  // Two registers and one floating-point register are used up.
  guest.Write(RECORD, 0x02010000);
  // Arguments without a register follow from here, and the next pointer leads to the saved
  // registers: 32 bytes of integers, then the doubles.
  guest.Write(RECORD + 4, STACK + 8);
  guest.Write(RECORD + 8, RECORD + 0x100);
  for (u32 i = 0; i < 8; ++i)
  {
    guest.Write(RECORD + 0x100 + 4 * i, 3 + i);
    guest.Write(RECORD + 0x120 + 8 * i, std::bit_cast<u64>(i + 1.0) >> 32);
  }
  WriteStack(0, std::bit_cast<u64>(0.5) >> 32);
  WriteStack(1, 0);
  WriteText(TEXT, "%d %llx %g %d%d%d %d");
  guest.state.gpr[3] = TEXT;
  guest.state.gpr[4] = RECORD;
  for (const bool has_floats : {true, false})
  {
    // This condition bit tells whether floating-point registers were saved. With it %g finds 2 in
    // the second of them. Without it %g takes 0.5 from stack words 0 and 1, so the last two
    // numbers come from words 2 and 3, 258 and 259.
    guest.state.cr.SetField(1, has_floats ? PowerPC::CR_EQ : 0);
    const std::string text = HLE::FormatGuestString(guard, 3, HLE::ArgumentSource::VaList);
    EXPECT_EQ(text, has_floats ? "5 700000008 2 910" + std::to_string(0x3FE00000) + " 0"
                               : "5 700000008 0.5 910258 259");
  }
}

TEST_F(GuestPrintf, LogsWhatTheGuestPrints)
{
  std::string log;
  Common::Log::LogDispatcher::Create();
  Common::Log::LogDispatcher::AddListener([&log](auto, std::string_view line) { log += line; });
  // Calls a hook with r3 to r6 filled and returns the log behind the header of its first line, or
  // nothing if nothing was logged. The two addresses in the expected lines are LR and pc.
  const auto run = [&](u32 hook, std::array<u32, 4> arguments)
  {
    log.clear();
    std::ranges::copy(arguments, guest.state.gpr.begin() + 3);
    guest.state.pc = 0x1230;
    guest.state.spr[PowerPC::SPR_LR] = 0x5670;
    HLE::Execute(guard, guest.state.pc, hook);
    return log.empty() ? "" : log.substr(log.find("]: ") + 3);
  };
  constexpr u32 PANIC = 2, REPORT = 4, DESCRIPTOR_PRINT = 11, STREAM_PRINT = 13, WRITE_CONSOLE = 19;
  WriteText(TEXT, "hello world\n");
  // These are Shift JIS bytes. The log has to show the same character in UTF-8.
  WriteText(OTHER_TEXT, "\x83\x65=%d\n");
  WriteText(LETTERS, "Loading %s");  // without the MMU there is memory at 0x4C6F6164, "Load"
  guest.SetTranslation(true);
  guest.Write(RECORD, 0x80000000 | OTHER_TEXT);  // an object
  guest.Write(RECORD + 12, 1);                   // or a stream
  guest.Write(RECORD + 0x20, 2);                 // and another
  guest.Write(RECORD + 0x2C, 0);
  guest.Write(RECORD + 0x40, 5);  // a size

  EXPECT_EQ(run(REPORT, {OTHER_TEXT, 5}), "00005670->00001230| テ=5\n");
  // The first word at r3 is itself the address of a text, so r3 counts as an object and the format
  // is taken from r4. The same happens below when r3 can't be read.
  EXPECT_EQ(run(REPORT, {RECORD, OTHER_TEXT, 6}), "00005670->00001230| テ=6\n");
  EXPECT_EQ(run(REPORT, {0xF0000000, TEXT}), "00005670->00001230| hello world\n");
  EXPECT_EQ(run(REPORT, {LETTERS, TEXT}), "00005670->00001230| Loading hello world\n");
  EXPECT_EQ(run(DESCRIPTOR_PRINT, {2, OTHER_TEXT, 7}), "00005670->00001230| テ=7\n");
  EXPECT_EQ(run(DESCRIPTOR_PRINT, {3, OTHER_TEXT, 7}), "");
  // The first stream is accepted for the 1 in its fourth word, the next for the 2 in its first.
  // The one at RECORD + 0x60 has neither and prints nothing.
  EXPECT_EQ(run(STREAM_PRINT, {RECORD, OTHER_TEXT, 8}), "00005670->00001230| テ=8\n");
  EXPECT_EQ(run(STREAM_PRINT, {RECORD + 0x20, OTHER_TEXT, 9}), "00005670->00001230| テ=9\n");
  EXPECT_EQ(run(STREAM_PRINT, {RECORD + 0x60, OTHER_TEXT, 9}), "");
  EXPECT_EQ(run(STREAM_PRINT, {0xF0000000, OTHER_TEXT, 9}), "");
  // The same with a va_list, whose first saved register holds 4.
  constexpr u32 V_PRINT = 8, V_DESCRIPTOR_PRINT = 10, V_STREAM_PRINT = 12, LIST = RECORD + 0x80;
  guest.Write(LIST + 8, LIST + 0x10);
  guest.Write(LIST + 0x10, 4);
  EXPECT_EQ(run(V_PRINT, {OTHER_TEXT, LIST}), "00005670->00001230| テ=4\n");
  EXPECT_EQ(run(V_DESCRIPTOR_PRINT, {1, OTHER_TEXT, LIST}), "00005670->00001230| テ=4\n");
  EXPECT_EQ(run(V_STREAM_PRINT, {RECORD, OTHER_TEXT, LIST}), "00005670->00001230| テ=4\n");
  // The length is read through the pointer in r5, and 5 bytes of the text are hello.
  EXPECT_EQ(run(WRITE_CONSOLE, {1, TEXT, RECORD + 0x40}), "00005670->00001230| hello\n");
  EXPECT_TRUE(run(WRITE_CONSOLE, {1, TEXT, 0xF0000000})
                  .starts_with("__write_console uses an unreachable size pointer\n"));

  // The format is in r5 here, so its arguments begin with r6. The text from r3 loses its line
  // break.
  EXPECT_TRUE(run(PANIC, {TEXT, 0, OTHER_TEXT, 1})
                  .ends_with("00005670->00001230| OSPanic: hello world: テ=1\n"));
  EXPECT_EQ(guest.TakeAlerts(), "OSPanic: hello world: テ=1\n");
  // The panic function itself is not run: the guest goes on at the address from LR.
  EXPECT_EQ(guest.state.next_pc, 0x5670u);
  run(23, {});
  EXPECT_EQ(guest.TakeAlerts(), "HLE system tried to call an undefined HLE function 23.\n");
  // The higher bits don't matter for the choice, so this acts as hook 4.
  EXPECT_EQ(run(0x100004, {OTHER_TEXT, 5}), "00005670->00001230| テ=5\n");
  // The listener refers to the local log string, so the dispatcher has to go first.
  Common::Log::LogDispatcher::Destroy();
}
