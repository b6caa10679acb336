/*
 * Carries out a guest's printf on the host. FormatGuestString reads the format from guest memory
 * and passes it to ConvertGuestPrintf, which copies plain text and, for each directive, has
 * DirectiveParser take it apart and Convert print it. Both draw on the same GuestArgumentReader,
 * which moves on with every argument, so arguments must be taken in the format's order: a '*'
 * before the value it applies to. Numbers go through the host's snprintf; characters and strings
 * are padded here.
 */
#include "Core/HLE/GuestPrintf.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstdio>

#include "Common/Math/HostFloatMode.h"
#include "Common/Text.h"
#include "Core/Core.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

namespace HLE
{
namespace
{
// The PowerPC calling convention passes arguments in r3 to r10 and f1 to f8, and the rest on the
// stack.
constexpr u32 FIRST_GPR = 3, LAST_GPR = 10;
constexpr u32 FIRST_FPR = 1, LAST_FPR = 8;

// What a guest asks for beyond these would only cost the host its memory.
constexpr u32 MAX_WIDTH = 4096;
constexpr std::size_t MAX_TEXT = 0x100000;

PowerPC::MMU& GetMMU(const Core::CPUThreadGuard& guard)
{
  return guard.GetSystem().GetMMU();
}

PowerPC::PowerPCState& GetState(const Core::CPUThreadGuard& guard)
{
  return guard.GetSystem().GetPowerPC().GetState();
}
}  // namespace

GuestArgumentReader::GuestArgumentReader(const Core::CPUThreadGuard& guard, u32 format_register,
                                         ArgumentSource source)
    : m_guard(guard), m_source(source)
{
  const PowerPC::PowerPCState& state = GetState(guard);
  if (source == ArgumentSource::Registers)
  {
    m_next_gpr = format_register + 1;
    // Holds only at the function's entry, before it moves r1: the back chain and the link
    // register's word take the first 8 bytes.
    m_stack = state.gpr[1] + 8;
    return;
  }
  PowerPC::MMU& mmu = GetMMU(guard);
  // The list's first two bytes count the registers already used: a first byte of 2 makes r5 the
  // next. The words at 4 and 8 point to the arguments on the stack and to the saved registers.
  const u32 va_list = state.gpr[format_register + 1];
  m_next_gpr = FIRST_GPR + mmu.HostReadU8(guard, va_list);
  m_next_fpr = FIRST_FPR + mmu.HostReadU8(guard, va_list + 1);
  m_stack = mmu.HostReadU32(guard, va_list + 4);
  m_save_area = mmu.HostReadU32(guard, va_list + 8);
  // A caller says by this bit whether it passes numbers in floating-point registers. If not, the
  // guest has not saved them.
  if (!(state.cr.GetField(1) & PowerPC::CR_EQ))
    m_next_fpr = LAST_FPR + 1;
}

u32 GuestArgumentReader::GetGPR(u32 index) const
{
  if (m_source == ArgumentSource::Registers)
    return GetState(m_guard).gpr[index];
  return GetMMU(m_guard).HostReadU32(m_guard, ((m_save_area + 3) & ~3u) + 4 * (index - FIRST_GPR));
}

double GuestArgumentReader::GetFPR(u32 index) const
{
  if (m_source == ArgumentSource::Registers)
    return GetState(m_guard).ps[index].ReadPs0();
  // The doubles lie behind the eight general registers, at a multiple of 8: a save area at 0x1004
  // has them at 0x1028.
  const u32 area = (m_save_area + 4 * (LAST_GPR - FIRST_GPR + 1) + 7) & ~7u;
  return std::bit_cast<double>(
      GetMMU(m_guard).HostReadU64(m_guard, area + 8 * (index - FIRST_FPR)));
}

template <typename T>
T GuestArgumentReader::NextOnStack()
{
  constexpr u32 size = sizeof(T);
  // Aligns to the value's own size: after a u32 at 0x1000, a u64 is read at 0x1008 and 0x1004 is
  // skipped.
  m_stack = (m_stack + size - 1) & ~(size - 1);
  const T value = GetMMU(m_guard).HostRead<T>(m_guard, m_stack);
  m_stack += size;
  return value;
}

u32 GuestArgumentReader::NextU32()
{
  return m_next_gpr <= LAST_GPR ? GetGPR(m_next_gpr++) : NextOnStack<u32>();
}

u64 GuestArgumentReader::NextU64()
{
  // They begin in registers of odd numbers.
  m_next_gpr |= 1;
  // The last pair is r9 with r10. If r10 was next, the number is now 11: the value comes from the
  // stack, and r10 stays unused for later arguments too.
  if (m_next_gpr >= LAST_GPR)
    return NextOnStack<u64>();
  const u64 high = GetGPR(m_next_gpr++);
  return high << 32 | GetGPR(m_next_gpr++);
}

double GuestArgumentReader::NextDouble()
{
  return m_next_fpr <= LAST_FPR ? GetFPR(m_next_fpr++) : std::bit_cast<double>(NextOnStack<u64>());
}

std::string GuestArgumentReader::NextString(std::optional<u32> max_length)
{
  // Read before the length is looked at, since "%.0s" uses up its argument too.
  const u32 pointer = NextU32();
  // To the MMU, 0 means no limit.
  return max_length == 0 ? ""
                         : GetMMU(m_guard).HostReadString(m_guard, pointer, max_length.value_or(0));
}

std::u16string GuestArgumentReader::NextU16String(std::optional<u32> max_length)
{
  const u32 pointer = NextU32();
  return max_length == 0
             ? u""
             : GetMMU(m_guard).HostReadU16String(m_guard, pointer, max_length.value_or(0));
}

namespace
{
/// What stands between the '%' and the conversion's letter.
struct Directive
{
  std::string flags;  // each of "-+ #0" once at most
  std::optional<u32> width;
  std::optional<u32> precision;
  std::string_view length;  // "hh", "h", "l", "ll", "L" or none

  void AddFlag(char flag)
  {
    if (flags.find(flag) == flags.npos)
      flags += flag;
  }

  /// For the host's own printf.
  std::string GetText() const
  {
    std::string text = "%" + flags;
    if (width)
      text += std::to_string(*width);
    // Limited here and not in the parser, because "%s" takes the full precision as its limit for
    // reading.
    if (precision)
      text += "." + std::to_string(std::min(*precision, MAX_WIDTH));
    return text;
  }

  /// Counts bytes, as the guest does.
  std::string Pad(std::string text) const
  {
    const std::size_t columns = width.value_or(0);
    const bool left = flags.find('-') != flags.npos;
    // Longer text is never cut. With a width of 5, "ab" gets three spaces in front, or behind with
    // '-'.
    if (text.size() < columns)
      text.insert(left ? text.size() : 0, columns - text.size(), ' ');
    return text;
  }
};

/// Reads a directive from a format's text.
class DirectiveParser
{
public:
  DirectiveParser(GuestArgumentReader& reader, std::string_view text)
      : m_reader(reader), m_text(text)
  {
  }

  /// Returns how long it is.
  std::size_t Parse(Directive& directive)
  {
    while (m_at < m_text.size() &&
           std::string_view("-+ #0").find(m_text[m_at]) != std::string_view::npos)
      directive.AddFlag(m_text[m_at++]);
    if (Take('*'))
    {
      const s32 width = s32(m_reader.NextU32());
      if (width < 0)
        directive.AddFlag('-');
      // A width of -5 means '-' and 5. The negation is unsigned because the lowest s32 has no
      // positive counterpart.
      directive.width = std::min(width < 0 ? 0 - u32(width) : u32(width), MAX_WIDTH);
    }
    else
    {
      // A width that does not fit 32 bits counts as none, while 5000 becomes 4096.
      directive.width = ParseNumber(std::nullopt);
      if (directive.width)
        directive.width = std::min(*directive.width, MAX_WIDTH);
    }
    // A '.' without digits means 0, and a number that does not fit means NO_LIMIT. Without a '.'
    // the precision stays unset, which is not the same as 0.
    if (Take('.'))
    {
      if (Take('*'))
        directive.precision = u32(std::max(s32(m_reader.NextU32()), 0));
      else
        directive.precision = ParseNumber(NO_LIMIT).value_or(0);
    }
    // The doubled letters must be tried before the single ones, or "hhd" would match "h" and leave
    // the second 'h' as the conversion.
    for (const std::string_view length : {"hh", "h", "ll", "l", "L"})
    {
      if (m_text.substr(m_at).starts_with(length))
      {
        directive.length = length;
        m_at += length.size();
        break;
      }
    }
    // For "-08.3lf" this is 6, the index of the 'f'.
    return m_at;
  }

private:
  static constexpr u32 NO_LIMIT = 0x7FFFFFFF;

  bool Take(char c)
  {
    const bool found = m_at < m_text.size() && m_text[m_at] == c;
    m_at += found;
    return found;
  }

  /// Nothing without digits. `too_large` stands for a number that does not fit.
  std::optional<u32> ParseNumber(std::optional<u32> too_large)
  {
    const std::size_t end = std::min(m_text.find_first_not_of("0123456789", m_at), m_text.size());
    const std::string_view digits = m_text.substr(m_at, end - m_at);
    // Skips all digits even when the number does not fit, so that parsing goes on behind them.
    m_at = end;
    u32 number = 0;
    const auto [rest, error] =
        std::from_chars(digits.data(), digits.data() + digits.size(), number);
    if (error == std::errc::result_out_of_range)
      return too_large;
    return digits.empty() ? std::nullopt : std::optional(number);
  }

  GuestArgumentReader& m_reader;
  std::string_view m_text;
  std::size_t m_at = 0;
};

template <typename T>
std::string FormatOnHost(const std::string& format, T value)
{
  // The first call only measures. The second also writes the final zero, over the string's own,
  // hence the size + 1.
  std::string text(std::size_t(std::snprintf(nullptr, 0, format.c_str(), value)), '\0');
  std::snprintf(text.data(), text.size() + 1, format.c_str(), value);
  return text;
}

/// An integer argument, extended to 64 bits as its type was.
u64 NextInteger(GuestArgumentReader& reader, std::string_view length, bool is_signed)
{
  if (length == "ll")
    return reader.NextU64();
  const u32 value = reader.NextU32();
  // The argument fills a whole register, of which only the low part counts: 0xFF prints as -1 with
  // "%hhd" and as 255 with "%hhu".
  if (length == "hh")
    return is_signed ? u64(s8(value)) : u8(value);
  if (length == "h")
    return is_signed ? u64(s16(value)) : u16(value);
  return is_signed ? u64(s32(value)) : value;
}

std::string ToShiftJIS(std::u16string_view text)
{
  return Common::UTF8ToShiftJIS(Common::EncodeUTF16ToUTF8(text));
}

/// Nothing for a conversion that there is not.
std::optional<std::string> Convert(char conversion, Directive directive,
                                   GuestArgumentReader& reader)
{
  const bool is_wide = directive.length == "l";
  switch (conversion)
  {
    case 'a':
    case 'A':
    case 'e':
    case 'E':
    case 'f':
    case 'F':
    case 'g':
    case 'G':
      // The length is left out, as NextDouble yields a plain double for "%Lf" too.
      return FormatOnHost(directive.GetText() + conversion, reader.NextDouble());
    case 'd':
    case 'i':
      return FormatOnHost(directive.GetText() + "lld",
                          static_cast<long long>(NextInteger(reader, directive.length, true)));
    case 'o':
    case 'u':
    case 'x':
    case 'X':
      return FormatOnHost(
          directive.GetText() + "ll" + conversion,
          static_cast<unsigned long long>(NextInteger(reader, directive.length, false)));
    case 'p':
      // '#' would put "0x" in front, and a precision could add zeros.
      std::erase(directive.flags, '#');
      directive.precision.reset();
      return FormatOnHost(directive.GetText() + "x", reader.NextU32());
    case 'c':
    {
      const u32 value = reader.NextU32();
      const char16_t unit = char16_t(value);
      return directive.Pad(is_wide ? ToShiftJIS({&unit, 1}) : std::string(1, char(value)));
    }
    case 's':
      return directive.Pad(is_wide ? ToShiftJIS(reader.NextU16String(directive.precision))
                                   : reader.NextString(directive.precision));
    case 'n':
      return "";
    default:
      return std::nullopt;
  }
}
}  // namespace

std::string ConvertGuestPrintf(GuestArgumentReader& reader, std::string_view format)
{
  std::string text;
  // Tested once per round, so the text can exceed the limit by what one round adds.
  while (!format.empty() && text.size() < MAX_TEXT)
  {
    const std::size_t copied = std::min(format.find('%'), format.size());
    text += format.substr(0, copied);
    format.remove_prefix(copied);
    if (format.starts_with("%%"))
    {
      text += '%';
      format.remove_prefix(2);
      continue;
    }
    if (format.empty())
      break;

    Directive directive;
    // In "%5d!" the letter is at 2, so the source below is "%5d" and "!" remains.
    const std::size_t letter = 1 + DirectiveParser(reader, format.substr(1)).Parse(directive);
    if (letter == format.size())
    {
      // The format ends before a conversion's letter, so the rest is copied as it stands.
      text += format;
      break;
    }
    const std::string_view source = format.substr(0, letter + 1);
    // An unknown conversion appears in the text as it was written.
    text += Convert(format[letter], directive, reader).value_or(std::string(source));
    format.remove_prefix(source.size());
  }
  return text;
}

std::string FormatGuestString(const Core::CPUThreadGuard& guard, u32 format_register,
                              ArgumentSource source)
{
  // Lives until the return, and so spans every snprintf of the conversion.
  const Common::ScopedDefaultFloatMode float_mode;
  GuestArgumentReader reader(guard, format_register, source);
  return ConvertGuestPrintf(
      reader, GetMMU(guard).HostReadString(guard, GetState(guard).gpr[format_register]));
}
}  // namespace HLE
