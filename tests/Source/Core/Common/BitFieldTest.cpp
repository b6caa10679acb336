/*
 * Checks that bit fields sharing one 32-bit word stay within their own bits, and that the word
 * copies and formats like a plain value.
 */
#include "Common/BitField.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace
{
union Word
{
  u32 hex = 0;
  Common::BitField<0, 1, bool> flag;
  Common::BitField<1, 11, s32> offset;
  Common::BitField<12, 20, u32> rest;
};
static_assert(std::is_trivially_copyable_v<Word> && std::has_unique_object_representations_v<Word>);
}  // namespace

TEST(BitField, KeepsToItsBitsAndExtendsItsSign)
{
  Word word;
  word.offset = -3;
  // -3 in 11 bits is 0x7FD, and one place up that is 0xFFA.
  EXPECT_EQ(word.hex, 0xFFAu);
  word.rest = 0xFABCDE;
  word.flag = true;
  EXPECT_EQ(word.hex, 0xABCDEFFBu);

  Word copy;
  copy = word;
  EXPECT_EQ(fmt::format("{} {} {:x}", copy.flag, copy.offset, copy.rest.Value()), "true -3 abcde");
}
