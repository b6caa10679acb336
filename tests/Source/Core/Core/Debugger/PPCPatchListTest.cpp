#include "Core/Debugger/PPCPatchList.h"

#include <algorithm>
#include <random>

#include <gtest/gtest.h>

#include "Source/Core/Core/DebuggedGuest.h"
#include "VideoCommon/VideoEvents.h"

namespace
{
class Patches : public testing::Test
{
protected:
  std::vector<u8> ReadBytes(u32 address, u32 size)
  {
    std::vector<u8> bytes(size);
    guest.system.GetMemory().CopyFromEmu(bytes.data(), address, size);
    return bytes;
  }

  DebuggedGuest guest;
  PPCPatchList& patches = guest.system.GetPowerPC().GetDebugInterface().GetPatches();
};
}  // namespace

TEST_F(Patches, LeaveMemoryAsItWas)
{
  constexpr u32 START = 0x4000, SIZE = 24;
  const Core::CPUThreadGuard guard(guest.system);
  std::mt19937 random(1);
  const auto pick = [&](std::size_t count) { return std::size_t(random() % count); };
  for (u32 i = 0; i < SIZE; i += 4)
    guest.Write(START + i, u32(random()));
  const std::vector<u8> original = ReadBytes(START, SIZE);

  struct Patch
  {
    u32 address;
    std::vector<u8> bytes;
    bool enabled;
  };
  std::vector<Patch> model;  // the later ones on top
  const auto remove_first_at = [&](u32 address)
  {
    const auto it = std::ranges::find(model, address, &Patch::address);
    if (it != model.end())
      model.erase(it);
  };
  for (int step = 0; step < 5000; ++step)
  {
    const u32 address = START + u32(pick(SIZE - 8));
    const std::size_t index = model.empty() ? 0 : pick(model.size());
    switch (model.empty() ? pick(2) : pick(7))
    {
      case 0:
      {
        const u32 value = u32(random());
        patches.AddOnce(guard, address, value);
        model.push_back(
            {address, {u8(value >> 24), u8(value >> 16), u8(value >> 8), u8(value)}, true});
        break;
      }
      case 1:
      {
        const std::vector<u8> bytes(1 + pick(8), u8(random()));
        patches.AddOnce(guard, address, bytes);
        remove_first_at(address);
        model.push_back({address, bytes, true});
        break;
      }
      case 2:
        patches.RemoveAt(guard, index);
        model.erase(model.begin() + std::ptrdiff_t(index));
        break;
      case 3:
        patches.RemoveAddress(guard, address);
        remove_first_at(address);
        break;
      case 4:
        patches.Enable(guard, index);
        model[index].enabled = true;
        break;
      default:
        patches.Disable(guard, index);
        model[index].enabled = false;
        break;
    }

    std::vector<u8> expected = original;
    for (const Patch& patch : model)
    {
      if (patch.enabled)
        std::ranges::copy(patch.bytes, expected.begin() + (patch.address - START));
    }
    ASSERT_EQ(ReadBytes(START, SIZE), expected) << step;
    ASSERT_EQ(patches.All().size(), model.size());
  }
  patches.Clear(guard);
  EXPECT_EQ(ReadBytes(START, SIZE), original);
}

TEST_F(Patches, ChangeCodeThatHasRun)
{
  guest.Load({
      0x38600001,  // li r3, 1
      0x48000000,  // b .
  });
  guest.system.GetPowerPC().GetBreakPoints().Add(DebuggedGuest::CODE + 4);
  const auto run = [&]
  {
    guest.state.pc = DebuggedGuest::CODE;
    guest.Run();
    return guest.state.gpr[3];
  };
  EXPECT_EQ(run(), 1u);
  patches.AddOnce(Core::CPUThreadGuard(guest.system), DebuggedGuest::CODE, 0x38600005);
  EXPECT_EQ(run(), 5u);
  patches.Disable(Core::CPUThreadGuard(guest.system), 0);
  EXPECT_EQ(run(), 1u);
}

TEST_F(Patches, WaitForMemory)
{
  constexpr u32 LOGICAL = 0x80004000, PHYSICAL = 0x4000;
  const Core::CPUThreadGuard guard(guest.system);
  guest.Write(PHYSICAL, 0x11223344);
  patches.AddOnce(guard, LOGICAL, 5);
  patches.AddOnce(guard, 0x017FFFFE, 5);  // its second half would be behind the RAM
  EXPECT_TRUE(patches.HasEnabledAt(LOGICAL));

  guest.SetTranslation(true);
  patches.Disable(guard, 0);
  EXPECT_EQ(guest.Read(PHYSICAL), 0x11223344u);
  patches.Enable(guard, 0);
  EXPECT_EQ(guest.Read(PHYSICAL), 5u);
  patches.Clear(guard);
  EXPECT_EQ(guest.Read(PHYSICAL), 0x11223344u);
}

TEST(PatchesOfAStoppedMachine, DoNotReachIntoTheNextOne)
{
  constexpr u32 ADDRESS = 0x4000;
  PPCPatchList& patches = Core::System::GetInstance().GetPowerPC().GetDebugInterface().GetPatches();
  {
    TestMachine first;
    first.system.GetMemory().WriteU32(1, ADDRESS);
    patches.AddOnce(Core::CPUThreadGuard(first.system), ADDRESS, 5);
  }
  EXPECT_FALSE(patches.HasEnabledAt(ADDRESS));

  TestMachine second;
  const Core::CPUThreadGuard guard(second.system);
  patches.Enable(guard, 0);
  EXPECT_EQ(second.system.GetMemory().ReadU32(ADDRESS), 5u);
  patches.Clear(guard);
  EXPECT_EQ(second.system.GetMemory().ReadU32(ADDRESS), 0u);
}

TEST_F(Patches, AreWrittenAgainAtEveryFrame)
{
  constexpr u32 FIRST = 0x4000, SECOND = 0x4010, THIRD = 0x4020;
  guest.Load({0x48000000});  // b .
  const auto draw_frame = [&]
  {
    for (const u32 address : {FIRST, SECOND, THIRD})
      guest.Write(address, 0);
    guest.system.GetVideoEvents().frame_end.Trigger();
    guest.system.GetCPU().Step();
    return guest.Read(FIRST) << 8 | guest.Read(SECOND) << 4 | guest.Read(THIRD);
  };
  const auto change = [&](auto function) { function(Core::CPUThreadGuard(guest.system)); };
  EXPECT_EQ(draw_frame(), 0u);
  change(
      [&](const Core::CPUThreadGuard& guard)
      {
        patches.AddEachFrame(guard, FIRST, 1);
        patches.AddEachFrame(guard, SECOND, 2);
        patches.AddEachFrame(guard, THIRD, 3);
      });
  EXPECT_EQ(draw_frame(), 0x123u);
  EXPECT_EQ(draw_frame(), 0x123u);
  change([&](const Core::CPUThreadGuard& guard) { patches.RemoveAt(guard, 0); });
  EXPECT_EQ(draw_frame(), 0x023u);
  change([&](const Core::CPUThreadGuard& guard) { patches.Disable(guard, 0); });
  EXPECT_EQ(draw_frame(), 0x003u);
  change([&](const Core::CPUThreadGuard& guard) { patches.Clear(guard); });
  EXPECT_EQ(draw_frame(), 0u);
}
