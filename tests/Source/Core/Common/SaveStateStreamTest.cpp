/*
 * Sends one component through a stream to measure, store and restore it, with the same `Walk` for
 * each. The order of its calls is the layout of the data, so it must not differ between modes. A
 * stream that ends too early turns to measuring.
 */
#include <vector>

#include <gtest/gtest.h>

#include "Common/SaveStateStream.h"

namespace
{
struct Component
{
  u32 number;
  double value;
  u8 bytes[3];

  void Walk(SaveStateStream& stream)
  {
    stream.Do(number);
    stream.Do(value);
    stream.DoBytes(bytes, sizeof(bytes));
  }
};
}  // namespace

TEST(SaveStateStream, MeasuresStoresAndRestores)
{
  using Mode = SaveStateStream::Mode;
  Component component{7, 1.5, {1, 2, 3}};
  SaveStateStream measure(nullptr, 0, Mode::Measure);
  component.Walk(measure);
  // 4 + 8 + 3 bytes: the values lie side by side, without the padding of the struct.
  ASSERT_EQ(measure.GetPosition(), 15u);

  std::vector<u8> data(measure.GetPosition());
  SaveStateStream store(data.data(), data.size(), Mode::Store);
  component.Walk(store);
  EXPECT_EQ(store.GetMode(), Mode::Store);

  Component other{};
  SaveStateStream restore(data.data(), data.size(), Mode::Restore);
  other.Walk(restore);
  EXPECT_EQ(restore.GetMode(), Mode::Restore);
  EXPECT_EQ(other.number, 7u);
  EXPECT_EQ(other.value, 1.5);
  EXPECT_EQ(other.bytes[2], 3);

  // What does not fit is measured, and nothing after it is read.
  data.resize(8);
  Component cut{};
  SaveStateStream short_stream(data.data(), data.size(), Mode::Restore);
  cut.Walk(short_stream);
  // Of the 8 bytes the number takes 4, and the double would end at 12. From there on the position
  // only counts, up to 15.
  EXPECT_EQ(short_stream.GetMode(), Mode::Measure);
  EXPECT_EQ(short_stream.GetPosition(), 15u);
  EXPECT_EQ(cut.number, 7u);
  EXPECT_EQ(cut.value, 0);
  EXPECT_EQ(cut.bytes[0], 0);
}
