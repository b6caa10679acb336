/*
 * Drives a StreamRing against a fake GPU whose fence counters the tests move by hand. A block
 * passes through ReserveMemory, GetCurrentOffset and CommitMemory while some command buffer is
 * current. One test runs many random sizes, the other checks exact offsets and waits.
 */
#include "VideoCommon/Gfx/StreamRing.h"

#include <random>
#include <vector>

#include <gtest/gtest.h>

#include "AlertRecorder.h"

namespace
{
/// A GPU that completes nothing before it is waited for.
struct LazyGPU : VideoCommon::FenceCounters
{
  u64 GetCurrentFenceCounter() const override { return current; }
  u64 GetCompletedFenceCounter() const override { return completed; }
  void WaitForFenceCounter(u64 counter) override
  {
    // The current command buffer is still being recorded, so a wait for its own counter could not
    // end.
    EXPECT_LT(counter, current);
    completed = std::max(completed, counter);
  }

  u64 current = 1, completed = 0;
};
}  // namespace

TEST(StreamRing, NeverDealsOutWhatTheGPUMayStillRead)
{
  constexpr u32 SIZE = 256;
  LazyGPU gpu;
  VideoCommon::StreamRing ring(gpu, SIZE);
  // Holds the counter of the latest draw that reads the byte; it may be reused once that counter
  // has completed.
  std::vector<u64> reader(SIZE);  // of each byte
  std::mt19937 random(1);
  for (int step = 0; step < 100'000; step++)
  {
    const u32 alignment = std::array{0, 1, 4, 12, 28}[random() % 5];
    // The largest size is 227, so with up to 27 bytes of padding a request still fits into 256.
    const u32 size = random() % (random() % 10 ? 30 : SIZE - 28);
    if (!ring.ReserveMemory(size, alignment))
    {
      // Submitting what is recorded gives the second try an older counter to wait for.
      gpu.current++;
      ASSERT_TRUE(ring.ReserveMemory(size, alignment)) << step;
    }
    const u32 offset = ring.GetCurrentOffset();
    ASSERT_EQ(offset % std::max(alignment, 1u), 0u);
    ASSERT_LE(offset + size, SIZE);
    for (u32 i = 0; i < size; i++)
      ASSERT_LE(reader[offset + i], gpu.completed) << step;

    // The draw may come in the command buffer after that of the commit.
    const u32 used = random() % (size + 1);
    ring.CommitMemory(used);
    gpu.current += random() % 8 == 0;
    std::fill_n(reader.begin() + offset, used, gpu.current);
    if (random() % 50 == 0)
      gpu.completed = gpu.current - 1;
  }
}

TEST(StreamRing, WaitsOnlyWhenItMustAndOnlyAsLongAsItMust)
{
  LazyGPU gpu;
  VideoCommon::StreamRing ring(gpu, 100);
  for (int i = 0; i < 3; i++, gpu.current++)
  {
    ASSERT_TRUE(ring.ReserveMemory(30, 1));
    ring.CommitMemory(30);
    ASSERT_TRUE(ring.ReserveMemory(0, 1));
  }
  ASSERT_TRUE(ring.ReserveMemory(9, 1));
  EXPECT_EQ(std::pair(ring.GetCurrentOffset(), gpu.completed), std::pair(90u, 0ul));
  // The 9 bytes end at 99 without a wait, but 10 would end exactly at 100. The ring goes back to 0
  // and waits for counter 1, which frees the first 30 bytes.
  ASSERT_TRUE(ring.ReserveMemory(10, 1));
  EXPECT_EQ(std::pair(ring.GetCurrentOffset(), gpu.completed), std::pair(0u, 1ul));

  AlertRecorder alerts;
  // Rounding this size up for the alignment would overflow 32 bits. It must be refused without a
  // wait, so the completed counter stays at 1.
  EXPECT_FALSE(ring.ReserveMemory(0xFFFFFFFF, 4));
  EXPECT_EQ(alerts.Take(),
            "Attempting to allocate 4294967295 bytes from a 100 byte stream buffer\n");
  EXPECT_EQ(gpu.completed, 1u);
}
