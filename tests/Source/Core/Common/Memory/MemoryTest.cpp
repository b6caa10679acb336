/*
 * Tries shared views of one memory segment, page protection and regions reserved for use on demand
 * against the real system. Accesses that must fault run in death tests: a child process dies, and
 * the parent goes on with its mappings as they were. Such accesses go through `volatile`, so that
 * the compiler keeps them. The system's own list of mappings tells whether a range of addresses is
 * still taken.
 */
#include <sys/syscall.h>
#include <unistd.h>
#include <cstring>
#include <fstream>
#include <string>

#include <gtest/gtest.h>

#include "Common/Memory/MemArena.h"
#include "Common/Memory/Memory.h"
#include "Common/Memory/OnDemandRegion.h"

using namespace Common;

namespace
{
/// How many bytes from `start` on are taken without a hole, as the system sees it.
std::size_t CountTakenBytes(const void* start)
{
  // The list is sorted by address, so one pass is enough: a mapping that holds `end` moves it to
  // its own end, and the next one goes on from there unless a hole lies between.
  u64 end = u64(start);
  std::ifstream maps("/proc/self/maps");
  for (std::string line; std::getline(maps, line);)
  {
    char* rest;
    const u64 from = std::strtoull(line.c_str(), &rest, 16);
    // A line starts with `from-to` in hexadecimal, and `rest` points at the dash between them.
    const u64 to = std::strtoull(rest + 1, nullptr, 16);
    if (from <= end && end < to)
      end = to;
  }
  return end - u64(start);
}
}  // namespace

TEST(MemArena, ShowsTheSameMemoryAtSeveralAddresses)
{
  const std::size_t page = MemArena::GetMappingGranularity();
  MemArena arena;
  ASSERT_TRUE(arena.CreateSegment(4 * page));
  u8* const base = arena.Reserve(64 * page);
  ASSERT_TRUE(base);
  u8* const whole = static_cast<u8*>(arena.MapViewAt(0, 4 * page, base));
  // Page 2 of the segment now shows twice, at `whole + 2 * page` and at `part`.
  u8* const part = static_cast<u8*>(arena.MapViewAt(2 * page, page, base + 32 * page));
  ASSERT_EQ(whole, base);
  ASSERT_EQ(part, base + 32 * page);

  whole[2 * page + 5] = 0x42;
  EXPECT_EQ(part[5], 0x42);
  part[6] = 0x43;
  EXPECT_EQ(whole[2 * page + 6], 0x43);

  EXPECT_TRUE(arena.SetViewWritable(part, page, false));
  EXPECT_EQ(part[6], 0x43);
  EXPECT_DEATH(*const_cast<volatile u8*>(part) = 1, "");
  EXPECT_TRUE(arena.SetViewWritable(part, page, true));
  part[6] = 0x44;

  // Nobody else may move into the place of a view.
  arena.UnmapViewAt(part, page);
  EXPECT_GE(CountTakenBytes(base), 64 * page);
  EXPECT_DEATH(static_cast<void>(*const_cast<volatile u8*>(part)), "");
  // The memory belongs to the segment, so what was written through `part` outlives that view.
  EXPECT_EQ(whole[2 * page + 6], 0x44);
  arena.UnmapViewAt(whole, 4 * page);
}

TEST(MemArena, RefusesViewsOutsideItsRangeOrItsMemory)
{
  const std::size_t page = MemArena::GetMappingGranularity();
  MemArena arena;
  ASSERT_TRUE(arena.CreateSegment(4 * page));
  u8* const base = arena.Reserve(8 * page);
  ASSERT_TRUE(base);
  struct
  {
    const char* fault;
    u64 offset;
    std::size_t size;
    u8* address;
  } const cases[] = {
      {"before the range", 0, page, base - page},
      {"over its end", 0, 2 * page, base + 7 * page},
      {"far behind it", 0, page, base + 1000 * page},
      {"over the memory's end", 3 * page, 2 * page, base},
      {"an offset near the largest number", ~u64(0) - page + 1, 2 * page, base},
      {"a size near the largest number", 0, ~std::size_t(0), base},
  };
  // The offset near the largest number is 2^64 - page. Adding 2 * page wraps around to `page`, so
  // a check of the plain sum would take the view for one inside the segment.
  for (const auto& c : cases)
    EXPECT_EQ(arena.MapViewAt(c.offset, c.size, c.address), nullptr) << c.fault;
  EXPECT_GE(CountTakenBytes(base), 8 * page);
}

TEST(Memory, ProtectsPages)
{
  const std::size_t size = 3 * MemArena::GetMappingGranularity();
  u8* const pages = static_cast<u8*>(AllocateMemoryPages(size));
  ASSERT_TRUE(pages);
  // "mov eax, 42; ret"
  const u8 code[]{0xB8, 42, 0, 0, 0, 0xC3};
  std::memcpy(pages, code, sizeof(code));
  EXPECT_TRUE(WriteProtectMemory(pages, size, true));
  EXPECT_EQ(reinterpret_cast<int (*)()>(pages)(), 42);
  EXPECT_DEATH(*const_cast<volatile u8*>(pages) = 1, "");
  EXPECT_TRUE(UnWriteProtectMemory(pages, size));
  pages[0] = 1;
  // Protection works on whole pages, so an address inside one is refused.
  EXPECT_FALSE(WriteProtectMemory(pages + 1, size));
  FreeMemoryPages(pages, size);
}

TEST(Memory, GivesOnDemandPagesBack)
{
  OnDemandRegion region;
  // Clearing must cope with a region that has nothing reserved yet.
  region.Clear();
  // 64 GiB may be more than the machine has; only the first and the last byte are touched, so few
  // pages need real memory.
  ASSERT_TRUE(region.Reserve(std::size_t(64) << 30));
  u8* const data = static_cast<u8*>(region.GetData());
  data[0] = data[region.GetSize() - 1] = 1;
  region.Clear();
  EXPECT_EQ(data[0] + data[region.GetSize() - 1], 0);
}

TEST(Memory, ClearsOnDemandPagesThatTheProgramHasLocked)
{
  OnDemandRegion region;
  ASSERT_TRUE(region.Reserve(MemArena::GetMappingGranularity()));
  // The sanitizer's own `mlock` does nothing.
  ASSERT_EQ(syscall(SYS_mlock, region.GetData(), region.GetSize()), 0);
  u8* const data = static_cast<u8*>(region.GetData());
  data[0] = 1;
  // Linux refuses to drop locked pages by MADV_DONTNEED, yet they must read as zero after this,
  // too.
  region.Clear();
  EXPECT_EQ(data[0], 0);
}
