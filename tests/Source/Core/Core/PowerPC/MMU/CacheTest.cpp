/*
 * Checks the modelled L1 caches by comparing two views of memory: that of the MMU, which goes
 * through the caches, and that of the memory manager, which reads and writes RAM directly. A value
 * that has changed in one and not yet in the other shows that a line is cached. The tests cover
 * random traffic, the choice of victims, memory without lines, mirrors, locking, uncached mappings
 * and the events after which changed code must be seen.
 */
#include "Core/PowerPC/MMU/Cache.h"

#include <functional>
#include <random>

#include <gtest/gtest.h>

#include "Common/Config/Layers.h"
#include "Common/Swap.h"
#include "Core/Config/MainSettings.h"
#include "Core/Core.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Source/Core/Core/PowerPC/MMU/GuestPageTable.h"
#include "Source/Core/Core/TestMachine.h"

using namespace PowerPC;

class Caches : public testing::Test
{
protected:
  static constexpr u32 EXTRA_RAM = 0x10000000;
  static constexpr u32 WAY_SIZE = Cache::SETS * Cache::LINE_SIZE;  // lines this far apart compete

  void SetUp() override { state.data_cache_on = true; }

  TestMachine machine{{.wii = true, .mmu = true}};
  Core::CPUThreadGuard guard{machine.system};
  PowerPCState& state = machine.state;
  MMU& mmu = machine.system.GetMMU();
  Memory::MemoryManager& memory = machine.system.GetMemory();
};

TEST_F(Caches, NeverShowInWhatTheGuestReads)
{
  constexpr u32 HID0_LOCKED = 0x1000;
  // In each of the first three sets 24 lines compete for 8 ways, so that lines are evicted again
  // and again.
  constexpr u32 LINES = 3, COMPETITORS = 12;  // of each region
  // The shadow holds what the guest has written last, whether it is in memory by now or not.
  std::vector<u8> shadow(2 * COMPETITORS * WAY_SIZE);
  // The first half of the shadow stands for main RAM from 0x00200000, the second for the extra
  // RAM.
  const auto get_address = [](u32 place)
  {
    const u32 half = COMPETITORS * WAY_SIZE;
    return place < half ? 0x00200000 + place : EXTRA_RAM + place - half;
  };
  // The seed is fixed, so a failure comes back at the same step.
  std::mt19937 random(1);
  const auto pick = [&](u32 count) { return u32(random() % count); };

  // The unnamed argument only gives the type. ASSERT_EQ leaves just this lambda, which is why the
  // loop has to ask HasFatalFailure itself.
  const auto access = [&]<typename T>(u32 place, T)
  {
    if (pick(2))
    {
      const T value = T(u64(random()) << 32 | random());
      Common::WriteBigEndian<T>(&shadow[place], value);
      mmu.Write<T>(value, get_address(place));
    }
    ASSERT_EQ(mmu.Read<T>(get_address(place)), Common::ReadBigEndian<T>(&shadow[place]));
  };
  for (u32 i = 0; i < 300000 && !HasFatalFailure(); ++i)
  {
    const u32 line = pick(2 * COMPETITORS) * WAY_SIZE + pick(LINES) * Cache::LINE_SIZE;
    const u32 place = line + pick(Cache::LINE_SIZE);  // may reach into the next line
    const u32 address = get_address(line);
    switch (pick(32))
    {
      case 0:
        mmu.FlushDataCacheBlock(address);
        EXPECT_TRUE(std::equal(&shadow[line], &shadow[line + Cache::LINE_SIZE],
                               memory.GetPointerForRange(address, Cache::LINE_SIZE)));
        break;
      case 1:
        mmu.StoreDataCacheBlock(address);
        EXPECT_TRUE(std::equal(&shadow[line], &shadow[line + Cache::LINE_SIZE],
                               memory.GetPointerForRange(address, Cache::LINE_SIZE)));
        break;
      case 2:
        mmu.InvalidateDataCacheBlock(address);
        // Whether the last writes to the line had reached RAM depends on earlier evictions, so the
        // shadow takes over what RAM holds now.
        memory.CopyFromEmu(&shadow[line], address, Cache::LINE_SIZE);
        break;
      case 3:
        mmu.ClearDataCacheBlock(address);
        std::fill_n(&shadow[line], Cache::LINE_SIZE, u8(0));
        break;
      case 4:
        // The lock is flipped, so the same traffic also meets a cache that takes no new lines.
        state.spr[SPR_HID0] ^= HID0_LOCKED;
        break;
      case 5:
        mmu.HostWriteU32(guard, i, get_address(place));
        Common::WriteBigEndian<u32>(&shadow[place], i);
        break;
      case 6:
        ASSERT_EQ(mmu.HostReadU32(guard, get_address(place)),
                  Common::ReadBigEndian<u32>(&shadow[place]));
        break;
      default:
        switch (pick(4))
        {
          case 0:
            access(place, u8());
            break;
          case 1:
            access(place, u16());
            break;
          case 2:
            access(place, u32());
            break;
          default:
            access(place, u64());
        }
    }
  }
}

TEST_F(Caches, GiveUpTheLineThatHasRestedLongest)
{
  // The victims are those of a binary tree over the ways, not of strict age: each access turns the
  // nodes on its path to the other side. After {0} the root points to ways 4 to 7, whose last
  // access was 7, then to the pair 4 and 5, whose last was 5, so 4 goes, although way 1 has rested
  // longer.
  struct
  {
    std::vector<u32> touched;  // after all eight, one after the other
    u32 victim;
  } const cases[] = {{{}, 0},     {{0}, 4},          {{1}, 4},
                     {{0, 4}, 2}, {{0, 4, 2}, 6},    {{0, 4, 2, 6}, 1},
                     {{5}, 0},    {{3, 7, 0, 4}, 2}, {{0, 1, 2, 3, 4, 5, 6}, 0}};
  for (const auto& c : cases)
  {
    SCOPED_TRACE(testing::PrintToString(c.touched));
    state.data_cache.Reset();
    for (u32 way = 0; way <= Cache::WAYS; ++way)
      memory.WriteU32(0, way * WAY_SIZE);
    for (u32 way = 0; way < Cache::WAYS; ++way)
      mmu.WriteU32(1, way * WAY_SIZE);
    for (const u32 way : c.touched)
      mmu.ReadU32(way * WAY_SIZE);
    // The ninth line of the set pushes one out. Only the victim's 1 is written back; the others
    // are still in the cache alone, and RAM shows 0 for them.
    mmu.ReadU32(Cache::WAYS * WAY_SIZE);
    for (u32 way = 0; way < Cache::WAYS; ++way)
      EXPECT_EQ(memory.ReadU32(way * WAY_SIZE), way == c.victim) << way;
  }
}

TEST_F(Caches, KeepToTheMemoryThatTheyHaveRoomFor)
{
  // L1 is no RAM, and what lies between the RAM's size and its mask has no line.
  for (const u32 address : {0xE0000100u, 0xE003FFE0u, 0x01800000u, 0x07FFFFE0u})
  {
    SCOPED_TRACE(address);
    mmu.WriteU32(0x12345678, address);
    mmu.FlushDataCacheBlock(address);
    mmu.StoreDataCacheBlock(address);
    mmu.InvalidateDataCacheBlock(address);
    EXPECT_EQ(mmu.ReadU32(address), 0x12345678u);
  }
  // 0x07FFFFE0 wraps at the mask 0x01FFFFFF to 0x01FFFFE0, and the first byte there is the high
  // one, as the guest is big-endian.
  EXPECT_EQ(machine.system.GetMemory().GetRAM().data[0x01FFFFE0], 0x12);

  // Nothing is there.
  state.spr[SPR_HID0] = 0x8000;
  // With the instruction cache on, a fetch without memory behind it still has to give 0 and an
  // alert, whose first 16 characters are compared.
  for (const u32 address : {0x14000000u, 0x20000000u, 0x30000000u, 0xFFFFFFE0u})
  {
    mmu.FlushDataCacheBlock(address);
    EXPECT_EQ(mmu.FetchInstruction(address), 0u);
    EXPECT_EQ(machine.TakeAlerts().substr(0, 16), "Unknown Pointer ");
  }
}

TEST_F(Caches, FindALineThroughAMirrorOfMainRAM)
{
  // Under the mask 0x01FFFFFF both are offset 0x1000, so an operation on the mirror has to find
  // the same line. Invalidating drops the 1 before RAM gets it, which leaves 0.
  constexpr u32 ADDRESS = 0x1000, MIRROR = 0x02001000;
  const struct
  {
    void (MMU::*operation)(u32);
    u32 left;  // in memory, and for the guest
  } cases[] = {{&MMU::FlushDataCacheBlock, 1},
               {&MMU::StoreDataCacheBlock, 1},
               {&MMU::InvalidateDataCacheBlock, 0}};
  for (const auto& c : cases)
  {
    memory.WriteU32(0, ADDRESS);
    mmu.WriteU32(1, MIRROR);
    std::invoke(c.operation, mmu, MIRROR);
    EXPECT_EQ(memory.ReadU32(ADDRESS), c.left);
    EXPECT_EQ(mmu.ReadU32(ADDRESS), c.left);
  }
}

TEST_F(Caches, TakeNoNewLineWhileLocked)
{
  for (const bool locked : {false, true})
  {
    // The two rounds use different lines, because a line taken in the first would still be hit
    // under the lock.
    const u32 data = locked ? 0x1000 : 0x2000, code = data + 0x100;
    state.spr[SPR_HID0] = HID0_ICE | (locked ? HID0_ILOCK | HID0_DLOCK : 0);
    mmu.WriteU32(1, data);
    EXPECT_EQ(memory.ReadU32(data), u32(locked));
    mmu.ReadU32(data + 32);
    // RAM changes behind the cache: a line that was taken still gives 0, while a read that took
    // none gives the new 1.
    memory.WriteU32(1, data + 32);
    EXPECT_EQ(mmu.ReadU32(data + 32), u32(locked));
    mmu.FetchInstruction(code);
    memory.WriteU32(1, code);
    EXPECT_EQ(mmu.FetchInstruction(code), u32(locked));
  }
}

TEST(DataCache, IsModelledWhenTheSettingAsksForIt)
{
  for (const bool accurate : {true, false})
  {
    // The setting is in place before the machine is built. With it the 1 stays in the cache and
    // RAM still reads 0.
    Config::SetOnLayer(Config::LayerKind::CurrentRun, MainSettings::AccurateCPUCache, accurate);
    const TestMachine machine;
    const Core::CPUThreadGuard guard(machine.system);
    machine.system.GetMMU().WriteU32(1, 0x1000);
    EXPECT_EQ(machine.system.GetMemory().ReadU32(0x1000), accurate ? 0u : 1u);
  }
}

TEST_F(Caches, StayOutOfUncachedAccesses)
{
  // The same memory, cached and not
  state.spr[SPR_DBAT0U] = 0x80001FFF;
  // Both lower halves lead to physical address 0 with read and write access (2); 0x20 in the
  // second one inhibits caching.
  state.spr[SPR_DBAT0U + 1] = 0x00000002;
  state.spr[SPR_DBAT0U + 2] = 0xC0001FFF;
  state.spr[SPR_DBAT0U + 3] = 0x00000022;
  mmu.RebuildDataBATTable();
  state.msr = MSR_DR;

  mmu.WriteU32(0x11111111, 0x80003000);
  EXPECT_EQ(mmu.ReadU32(0xC0003000), 0u);
  mmu.FlushDataCacheBlock(0x80003000);
  EXPECT_EQ(mmu.ReadU32(0xC0003000), 0x11111111u);

  // A small write reaches memory as well, in every place of its unit.
  mmu.WriteU8(0xAB, 0xC0003001);
  // The value is moved to its place within a word, 0x00AB0000 for byte 1, and that word fills both
  // halves of the 8 bytes, so the old 0x11111111 is gone too. A full word, as further below,
  // replaces only its own half.
  EXPECT_EQ(mmu.ReadU64(0xC0003000), 0x00AB000000AB0000u);
  mmu.WriteU16(0x1234, 0xC0003006);
  EXPECT_EQ(mmu.ReadU64(0xC0003000), 0x0000123400001234u);
  mmu.WriteU32(0x55667788, 0xC0003004);
  EXPECT_EQ(mmu.ReadU64(0xC0003000), 0x0000123455667788u);
  EXPECT_EQ(memory.ReadU32(0x3004), 0x55667788u);
  mmu.ClearDataCacheBlock(0xC0003000);
  EXPECT_EQ(memory.ReadU32(0x3004), 0u);
}

TEST_F(Caches, ShowNewCodeWhenTheGuestAsksForIt)
{
  constexpr u32 ICBI_R4 = 0x7C0027AC;
  constexpr u32 PAGE = 0x40000000, OLD = 0x00300000, OTHER = 0x00400000;
  constexpr u32 OLD_WORD = 1, NEW_WORD = 2, OTHER_WORD = 3;
  constexpr u32 ENABLED = 0x8000, LOCKED = 0x2000, FLASH_INVALIDATE = 0x800;
  GuestPageTable table(memory, 0x00100000, 0);
  Interpreter& interpreter = machine.system.GetInterpreter();
  // Runs mtspr from r3, so r3 is overwritten. The instruction holds the two halves of the register
  // number swapped: HID0 is 1008, with the low five bits 16 and the high ones 31, which gives
  // 0x7C70FBA6.
  const auto set_spr = [&](u32 number, u32 value)
  {
    state.gpr[3] = value;
    interpreter.ExecuteInstruction(0x7C6003A6 | (number & 31) << 16 | number >> 5 << 11);
  };
  const auto map_to_other = [&] { table.Map(1, PAGE, false, 0, OTHER); };

  struct
  {
    const char* what;
    std::function<void()> change;
    u32 word;
  } const cases[] = {
      {"nothing", [] {}, OLD_WORD},
      {"icbi", [&] { interpreter.ExecuteInstruction(ICBI_R4); }, NEW_WORD},
      {"icbi of another line of the set",
       [&]
       {
         // icbi goes by the set alone, so an address one WAY_SIZE further on drops the line of
         // PAGE too.
         state.gpr[4] = PAGE + WAY_SIZE;
         interpreter.ExecuteInstruction(ICBI_R4);
       },
       NEW_WORD},
      {"all lines", [&] { set_spr(SPR_HID0, ENABLED | FLASH_INVALIDATE); }, NEW_WORD},
      {"cache off", [&] { set_spr(SPR_HID0, 0); }, NEW_WORD},
      {"cache locked", [&] { set_spr(SPR_HID0, ENABLED | LOCKED); }, OLD_WORD},
      {"other fetches take the line's place",
       [&]
       {
         // Eight more lines of the same set take up all eight ways. Each needs a page of its own
         // in the table to be fetched.
         for (u32 i = 1; i <= 8; ++i)
         {
           table.Map(1, PAGE + i * WAY_SIZE, false, 0, OTHER + i * WAY_SIZE);
           mmu.TryFetchInstruction(PAGE + i * WAY_SIZE);
         }
       },
       NEW_WORD},
      {"a new page alone", map_to_other, OLD_WORD},
      {"tlbie",
       [&]
       {
         map_to_other();
         // This is tlbie r4, with r4 still at PAGE. Without it the old translation stays in use,
         // as the case before shows.
         interpreter.ExecuteInstruction(0x7C002264);
       },
       OTHER_WORD},
      {"mtsr",
       [&]
       {
         table.Map(2, PAGE, false, 0, OTHER);
         state.gpr[3] = 2;
         // This is mtsr 4, r3: PAGE lies in segment 4, which now looks for its pages under VSID 2.
         interpreter.ExecuteInstruction(0x7C6401A4);
       },
       OTHER_WORD},
      {"instruction BAT",
       [&]
       {
         // The lower half is stored first, so that it is there when the mtspr of the upper half
         // takes effect.
         state.spr[SPR_IBAT0U + 1] = OTHER | 2;
         set_spr(SPR_IBAT0U, PAGE | 3);
       },
       OTHER_WORD},
      {"no translation any more",
       [&]
       {
         state.gpr[3] = 0;
         // This is mtmsr r3 with 0. PAGE + 4 is then a physical address with no memory behind it
         // and reads as 0.
         interpreter.ExecuteInstruction(0x7C600124);
       },
       0},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.what);
    // Each case starts anew: segment, BAT, page, r4 and MSR may have been changed by the one
    // before, and its TLB entry and cached lines have to go as well.
    state.data_cache_on = false;
    state.sr[4] = 1;
    set_spr(SPR_SDR1, table.GetSDR1());
    set_spr(SPR_IBAT0U, 0);
    table.Map(1, PAGE, false, 0, OLD);
    state.gpr[4] = PAGE;
    mmu.InvalidateTLBEntry(PAGE);
    set_spr(SPR_HID0, ENABLED | FLASH_INVALIDATE);
    state.msr = MSR_IR;
    machine.system.GetPowerPC().OnMsrChanged();

    memory.WriteU32(OTHER_WORD, OTHER + 4);
    memory.WriteU32(OLD_WORD, OLD + 4);
    // This fetch brings in the whole line, so the next word is cached too before it changes in
    // RAM.
    EXPECT_EQ(mmu.FetchInstruction(PAGE), 0u);
    EXPECT_EQ(mmu.FetchInstruction(PAGE + 4), OLD_WORD);
    memory.WriteU32(NEW_WORD, OLD + 4);
    c.change();
    EXPECT_EQ(mmu.FetchInstruction(PAGE + 4), c.word);
  }
}
