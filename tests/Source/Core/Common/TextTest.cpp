/*
 * Covers splitting, replacing, parsing, the naming of sizes and conversions between encodings.
 * Numbers are parsed under a global locale with foreign punctuation, which must not change the
 * results. In the conversions, broken input does not stop the work: a replacement character, or
 * `?` in Shift-JIS, stands in its place.
 */
#include <locale>

#include <gmock/gmock.h>

#include "Common/Text.h"

using namespace Common;
using testing::ElementsAre;

namespace
{
/// Numbers as a German user has them, while it lives.
class ForeignLocale
{
public:
  // `std::locale::global` returns the locale that it replaces, and the destructor puts that back.
  // The new locale owns the facet and deletes it.
  ForeignLocale() : m_old(std::locale::global({std::locale::classic(), new Punctuation})) {}
  ~ForeignLocale() { std::locale::global(m_old); }

private:
  struct Punctuation : std::numpunct<char>
  {
    char do_decimal_point() const override { return ','; }
    char do_thousands_sep() const override { return '.'; }
    // Each character is a group's size as a number: `\3` means three digits, while '3' would mean
    // 51.
    std::string do_grouping() const override { return "\3"; }
  };
  std::locale m_old;
};

template <typename T>
std::optional<T> Parse(std::string_view text)
{
  T value{};
  return ParseText(text, &value) ? std::optional(value) : std::nullopt;
}
}  // namespace

TEST(Text, SplitsAtDelimiters)
{
  // An empty text has no pieces and a delimiter at the end starts none, but one at the start or
  // next to another leaves an empty piece.
  EXPECT_THAT(SplitString("", ','), ElementsAre());
  EXPECT_THAT(SplitString("a,b,", ','), ElementsAre("a", "b"));
  EXPECT_THAT(SplitString(",a,,b", ','), ElementsAre("", "a", "", "b"));
}

TEST(Text, SplitsPaths)
{
  // The last slash ends the folder, and the last dot after it begins the extension. A dot in a
  // folder's name does not count, and a colon separates nothing.
  const struct
  {
    const char *path, *folder, *name, *extension;
  } cases[] = {
      {"a/b.c/d.e.f", "a/b.c/", "d.e", ".f"},
      {"a.b/c", "a.b/", "c", ""},
      {"name", "", "name", ""},
      {"c:a.b", "", "c:a", ".b"},
      {"/", "/", "", ""},
  };
  for (const auto& c : cases)
  {
    std::string folder, name, extension;
    EXPECT_TRUE(SplitPath(c.path, &folder, &name, &extension));
    EXPECT_THAT((std::array{folder, name, extension}), ElementsAre(c.folder, c.name, c.extension));
  }
  EXPECT_FALSE(SplitPath("", nullptr, nullptr, nullptr));
}

TEST(Text, ReplacesEveryOccurrenceOnce)
{
  // What was put in is not searched again, or this would never end.
  EXPECT_EQ(ReplaceAll("aaa", "a", "aa"), "aaaaaa");
  EXPECT_EQ(ReplaceAll("abcab", "ab", ""), "c");
  EXPECT_EQ(ReplaceAll("abc", "", "x"), "abc");
}

TEST(Text, ParsesWholeTextsInAnyLocale)
{
  const ForeignLocale locale;
  // Dot and comma both serve as the decimal point whatever the locale says, so `1.234,5` below has
  // two of them and is no number.
  EXPECT_EQ(Parse<float>("1.5"), 1.5f);
  EXPECT_EQ(Parse<float>("-1,5"), -1.5f);
  EXPECT_EQ(Parse<float>("+2e3"), 2000.0f);
  for (const char* text : {"", "1.5x", "x", "1 ", "1.234,5", "1e99", "nan", "inf", "+-1"})
    EXPECT_EQ(Parse<float>(text), std::nullopt) << text;

  // Written as one literal this would not be an int, because the minus is applied to 2147483648,
  // which doesn't fit.
  EXPECT_EQ(Parse<int>("-2147483648"), -2147483647 - 1);
  EXPECT_EQ(Parse<int>("0x10"), 16);
  // The prefix chooses the base as in C, so a leading zero means octal.
  EXPECT_EQ(Parse<int>("010"), 8);
  for (const char* text : {"", "2147483648", "99999999999999999999", "1.0", "12a"})
    EXPECT_EQ(Parse<int>(text), std::nullopt) << text;
  EXPECT_EQ(Parse<u16>("65535"), 65535);
  EXPECT_EQ(Parse<u16>("65536"), std::nullopt);
  // `strtoul` would accept the minus and wrap the value around; here it is refused.
  EXPECT_EQ(Parse<u16>("-1"), std::nullopt);

  for (const char* text : {"1", "1.0", "True", "TRUE"})
    EXPECT_EQ(Parse<bool>(text), true) << text;
  for (const char* text : {"0", "0,0", "false"})
    EXPECT_EQ(Parse<bool>(text), false) << text;
  for (const char* text : {"", "2", "yes", "truer"})
    EXPECT_EQ(Parse<bool>(text), std::nullopt) << text;
}

TEST(Text, ParsesUnsignedNumbersAsTheLibraryDoes)
{
  const struct
  {
    const char* text;
    int base;
    std::optional<u32> value;
  } cases[] = {
      {"4294967295", 0, 0xFFFFFFFF},   {"0x1F", 0, 0x1F}, {"1F", 16, 0x1F}, {"", 0, 0},
      {"4294967296", 0, {}},           {"1F", 0, {}},     {"-1", 0, {}},    {"1 ", 0, {}},
      {"99999999999999999999", 0, {}},
  };
  for (const auto& c : cases)
  {
    // The 7 must survive a failure. Base 0 lets the prefix decide, so `1F` needs base 16. An empty
    // text counts as 0, though `ParseText` refuses one.
    u32 value = 7;
    EXPECT_EQ(ParseUnsigned32(c.text, &value, c.base), c.value.has_value()) << c.text;
    EXPECT_EQ(value, c.value.value_or(7)) << c.text;
  }
}

TEST(Text, NamesSizes)
{
  EXPECT_EQ(FormatSize(0, 0), "0 B");
  EXPECT_EQ(FormatSize(1023, 0), "1023 B");
  EXPECT_EQ(FormatSize(1536, 1), "1.5 KiB");
  // 1459978240 / 2^30 is 1.3597, and two decimals are the default.
  EXPECT_EQ(FormatSize(1459978240), "1.36 GiB");
  // One byte less than 16 * 2^60 rounds up to 16.
  EXPECT_EQ(FormatSize(~u64(0), 0), "16 EiB");
}

TEST(Text, ConvertsUTF16)
{
  EXPECT_EQ(EncodeUTF16ToUTF8(u"a\u00E9\u30DE\U0001F600"), "a\u00E9\u30DE\U0001F600");
  // Surrogates without their partner, in each place that one can have.
  const char16_t lone[] = {0xD83D, u'x', 0xDE00, 0xD83D, 0xD83D, 0xDE00, 0xD83D};
  // The first 0xD83D is followed by `x` and the first 0xDE00 follows it, so both are alone. Of the
  // next three units the last two make U+1F600, and the final 0xD83D has nothing after it: four
  // replacements in all.
  EXPECT_EQ(EncodeUTF16ToUTF8({lone, 7}), "\uFFFDx\uFFFD\uFFFD\U0001F600\uFFFD");

  EXPECT_EQ(UTF8ToWString("a\u00E9\U0001F600\xFFz"), u"a\u00E9\U0001F600\uFFFDz");
}

TEST(Text, ConvertsShiftJIS)
{
  // The second byte of a pair may look like ASCII, as 0x7D does for `}`. Backslash and tilde stay
  // as they are, although strict tables read these bytes as a yen sign and an overline.
  const std::string katakana = "\x83\x7D\x83\x8A\x83\x49 \\~";
  EXPECT_EQ(ShiftJISToUTF8(katakana), "\u30DE\u30EA\u30AA \\~");
  EXPECT_EQ(UTF8ToShiftJIS("\u30DE\u30EA\u30AA \\~"), katakana);
  // Longer than the converter's buffer.
  std::string text, converted;
  // A round adds three bytes of Shift-JIS or four of UTF-8, so that a character can lie across the
  // end of a buffer.
  for (int i = 0; i < 1000; ++i)
  {
    text += "a\x83\x7D";
    converted += "a\u30DE";
  }
  EXPECT_EQ(ShiftJISToUTF8(text), converted);
  EXPECT_EQ(UTF8ToShiftJIS(converted), text);

  // The literal is split because `\xFF` would take in the `b` as another hexadecimal digit. The
  // 0x83 at the end lacks its second byte.
  EXPECT_EQ(ShiftJISToUTF8("a\xFF"
                           "b\x83"),
            "a\uFFFDb\uFFFD");
  // The emoji has no place in Shift-JIS and gives one `?`; the two bytes of the cut character give
  // one together.
  EXPECT_EQ(UTF8ToShiftJIS("a\U0001F600b\xE3\x83"), "a?b?");
}
