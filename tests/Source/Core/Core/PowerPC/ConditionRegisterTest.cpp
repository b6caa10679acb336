/*
 * Checks the 64-bit form in which a condition field is kept against its four flags, and the
 * packing of all the fields into one word and back.
 */
#include "Core/PowerPC/ConditionRegister.h"

#include <random>

#include <gtest/gtest.h>

using namespace PowerPC;

TEST(ConditionRegister, EveryFieldValueAnswersTheFourTests)
{
  for (u32 flags = 0; flags < 16; ++flags)
  {
    ConditionRegister cr;
    cr.SetField(3, flags);
    // The sign and the low word answer two tests at once: 1 << 32 is positive and has a low word
    // of zero, so it stands for flags 6, with bits 59 and 62 clear.
    const u64 value = cr.fields[3];
    EXPECT_EQ(s64(value) > 0, (flags & 4) != 0) << flags;
    EXPECT_EQ(u32(value) == 0, (flags & 2) != 0) << flags;
    EXPECT_EQ(value >> 59 & 1, flags & 1) << flags;
    EXPECT_EQ(value >> 62 & 1, flags >> 3) << flags;
    EXPECT_EQ(cr.GetField(3), flags);
  }
  EXPECT_EQ(CR_FIELD_ENCODINGS[CR_GT | CR_EQ], u64(1) << 32);
}

TEST(ConditionRegister, PackReturnsWhatUnpackTook)
{
  std::mt19937 random(1);
  for (int i = 0; i < 1000; ++i)
  {
    const u32 word = random();
    ConditionRegister cr;
    cr.Unpack(word);
    ASSERT_EQ(cr.Pack(), word);
    const u32 bit = random() % 32;
    // Bits count from the top, so bit 0 is 0x80000000 and bit 31 is 1.
    ASSERT_EQ(cr.GetBit(bit), (word << bit) >> 31);
    cr.SetBit(bit, !cr.GetBit(bit));
    ASSERT_EQ(cr.Pack(), word ^ 0x80000000 >> bit);
  }
}

TEST(ConditionRegister, ComparesAResultWithZero)
{
  struct
  {
    u32 result;
    bool summary_overflow;
    u32 flags;
  } const cases[] = {
      {0, false, CR_EQ},          {0, true, CR_EQ | CR_SO},
      {1, false, CR_GT},          {0x7FFFFFFF, true, CR_GT | CR_SO},
      {0x80000000, false, CR_LT}, {0xFFFFFFFF, true, CR_LT | CR_SO},
  };
  // The result counts as signed, so 0x80000000 is less than zero; the overflow flag is only added
  // to the outcome.
  for (const auto& c : cases)
  {
    EXPECT_EQ(
        ConditionRegister::Decode(ConditionRegister::EncodeResult(c.result, c.summary_overflow)),
        c.flags)
        << c.result;
  }
}
