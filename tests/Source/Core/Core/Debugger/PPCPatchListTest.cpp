/*
 * Checks patches laid over guest memory against what the memory should then hold. The first test
 * drives a patch list and a simple model through the same random steps and rebuilds the expected
 * bytes from the untouched original each time, so overlapping patches must uncover each other
 * correctly. The others cover code that has already run, memory reached through translated
 * addresses, a machine that is stopped and started again, and patches that are rewritten at each
 * frame. Changes to the list need a CPUThreadGuard, and patches are addressed by their current
 * index or by their start.
 */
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
  // Declared after the guest, because its initializer already uses it.
  GuestDebugInterface& debug = guest.system.GetPowerPC().GetDebugInterface();
};
}  // namespace

TEST_F(Patches, LeaveMemoryAsItWas)
{
  constexpr u32 START = 0x4000, SIZE = 24;
  const Core::CPUThreadGuard guard(guest.system);
  // The seed is fixed, so a step number printed by a failed assertion leads to the same state on
  // the next run.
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
  // Takes out just the first entry with exactly this start. Patches that merely overlap the
  // address stay, and without a match nothing happens.
  const auto remove_first_at = [&](u32 address)
  {
    const auto it = std::ranges::find(model, address, &Patch::address);
    if (it != model.end())
      model.erase(it);
  };
  for (int step = 0; step < 5000; ++step)
  {
    // The offset is 0 to 15 and the longest patch has 8 bytes, so the last byte touched is START +
    // 22, still inside the 24 that are compared.
    const u32 address = START + u32(pick(SIZE - 8));
    const std::size_t index = model.empty() ? 0 : pick(model.size());
    // An empty list allows only the two cases that add, since the others need a valid index. Draws
    // 5 and 6 both end in the default, which makes disabling twice as likely as enabling.
    switch (model.empty() ? pick(2) : pick(7))
    {
      case 0:
      {
        const u32 value = u32(random());
        debug.AddPatch(guard, address, value);
        // Guest words are big-endian: 0x11223344 must appear as the bytes 11 22 33 44. A word is
        // added even if another patch starts at the same address.
        model.push_back(
            {address, {u8(value >> 24), u8(value >> 16), u8(value >> 8), u8(value)}, true});
        break;
      }
      case 1:
      {
        const std::vector<u8> bytes(1 + pick(8), u8(random()));
        debug.AddPatch(guard, address, bytes);
        // Unlike the word, a run of bytes replaces the first patch with the same start. This has
        // to come before the push, or without an older patch the new one would be erased.
        remove_first_at(address);
        model.push_back({address, bytes, true});
        break;
      }
      case 2:
        debug.RemovePatchByIndex(guard, index);
        model.erase(model.begin() + std::ptrdiff_t(index));
        break;
      case 3:
        debug.RemovePatchByAddress(guard, address);
        remove_first_at(address);
        break;
      case 4:
        debug.EnablePatch(guard, index);
        model[index].enabled = true;
        break;
      default:
        debug.DisablePatch(guard, index);
        model[index].enabled = false;
        break;
    }

    // Starting from the original and copying in list order lets later patches win, and shows what
    // a removed or disabled one had covered.
    std::vector<u8> expected = original;
    for (const Patch& patch : model)
    {
      if (patch.enabled)
        std::ranges::copy(patch.bytes, expected.begin() + (patch.address - START));
    }
    ASSERT_EQ(ReadBytes(START, SIZE), expected) << step;
    // The bytes can't reveal a patch that is disabled or wholly covered, so the count is compared
    // too.
    ASSERT_EQ(debug.AllPatches().size(), model.size());
  }
  debug.ClearPatches(guard);
  EXPECT_EQ(ReadBytes(START, SIZE), original);
}

TEST(PatchesOfCode, ChangeWhatHasRunOnEitherCore)
{
  constexpr u32 CODE = 0x80000000 | DebuggedGuest::CODE;
  for (const bool recompiler : {false, true})
  {
    DebuggedGuest guest({.recompiler = recompiler});
    GuestDebugInterface& debug = guest.system.GetPowerPC().GetDebugInterface();
    guest.Load({
        0x38600001,  // li r3, 1
        0x48000000,  // b .
    });
    // The second instruction jumps to itself, so only this breakpoint ends a run.
    debug.AddBreakpointAt(CODE + 4);
    const auto run = [&]
    {
      guest.SwitchTranslation(true);
      guest.state.pc = CODE;
      guest.Run();
      return guest.state.gpr[3];
    };
    guest.SetTranslation(true);
    EXPECT_EQ(run(), 1u);
    // This is li r3, 5. The old instruction has already run here, so a core that keeps translated
    // code must drop it to return 5.
    debug.AddPatch(Core::CPUThreadGuard(guest.system), CODE, 0x38600005);
    EXPECT_EQ(run(), 5u) << recompiler;
    // The patch was made with translation on and is taken back with it off, yet the old
    // instruction has to return.
    guest.SwitchTranslation(false);
    debug.DisablePatch(Core::CPUThreadGuard(guest.system), 0);
    EXPECT_EQ(run(), 1u) << recompiler;
  }
}

TEST_F(Patches, WaitForMemory)
{
  constexpr u32 LOGICAL = 0x80004000, PHYSICAL = 0x4000;
  const Core::CPUThreadGuard guard(guest.system);
  guest.Write(PHYSICAL, 0x11223344);
  debug.AddPatch(guard, LOGICAL, 5);
  debug.AddPatch(guard, 0x017FFFFE, 5);  // its second half would be behind the RAM
  EXPECT_TRUE(debug.HasEnabledPatchAt(LOGICAL));

  guest.SetTranslation(true);
  debug.DisablePatch(guard, 0);
  EXPECT_EQ(guest.Read(PHYSICAL), 0x11223344u);
  debug.EnablePatch(guard, 0);
  EXPECT_EQ(guest.Read(PHYSICAL), 5u);
  guest.SetTranslation(false);  // as in every exception handler
  // The patch was entered by its logical address, but clearing it must still restore the physical
  // word.
  debug.ClearPatches(guard);
  EXPECT_EQ(guest.Read(PHYSICAL), 0x11223344u);
}

TEST(PatchesOfAStoppedMachine, DoNotReachIntoTheNextOne)
{
  constexpr u32 ADDRESS = 0x4000, LOGICAL = 0x80004000;
  GuestDebugInterface& debug = Core::System::GetInstance().GetPowerPC().GetDebugInterface();
  DebuggedGuest guest;
  guest.Write(ADDRESS, 1);
  guest.SetTranslation(true);
  debug.AddPatch(Core::CPUThreadGuard(guest.system), LOGICAL, 5);
  guest.SetTranslation(false);
  Core::StopMachine(guest.system);
  EXPECT_FALSE(debug.HasEnabledPatchAt(LOGICAL));

  ASSERT_TRUE(Core::StartMachine(guest.system));
  guest.SetTranslation(true);
  const Core::CPUThreadGuard guard(guest.system);
  // The stopped machine's patch is no longer enabled but still listed, so index 0 can bring it
  // back.
  debug.EnablePatch(guard, 0);
  EXPECT_EQ(guest.Read(ADDRESS), 5u);
  debug.ClearPatches(guard);
  // The first machine held 1 here and the new one 0. Getting 0 shows that the bytes to restore
  // were saved anew.
  EXPECT_EQ(guest.Read(ADDRESS), 0u);
}

TEST_F(Patches, AreWrittenAgainAtEveryFrame)
{
  constexpr u32 FIRST = 0x4000, SECOND = 0x4010, THIRD = 0x4020;
  guest.Load({0x48000000});  // b .
  // Overwrites the three words as a game would, ends a frame and takes one step. The words become
  // hexadecimal digits, so 1, 2 and 3 read as 0x123.
  const auto draw_frame = [&]
  {
    for (const u32 address : {FIRST, SECOND, THIRD})
      guest.Write(address, 0);
    guest.system.GetVideoEvents().frame_end.Trigger();
    guest.system.GetCPU().Step();
    return guest.Read(FIRST) << 8 | guest.Read(SECOND) << 4 | guest.Read(THIRD);
  };
  // The guard lives only for this one change and is gone before the next frame is drawn.
  const auto change = [&](auto function) { function(Core::CPUThreadGuard(guest.system)); };
  EXPECT_EQ(draw_frame(), 0u);
  change(
      [&](const Core::CPUThreadGuard& guard)
      {
        debug.AddFramePatch(guard, FIRST, 1);
        debug.AddFramePatch(guard, SECOND, 2);
        debug.AddFramePatch(guard, THIRD, 3);
      });
  EXPECT_EQ(draw_frame(), 0x123u);
  EXPECT_EQ(draw_frame(), 0x123u);
  change([&](const Core::CPUThreadGuard& guard) { debug.RemovePatchByIndex(guard, 0); });
  EXPECT_EQ(draw_frame(), 0x023u);
  // The removal has moved the patch at SECOND to index 0, so now only the 3 at THIRD is left.
  change([&](const Core::CPUThreadGuard& guard) { debug.DisablePatch(guard, 0); });
  EXPECT_EQ(draw_frame(), 0x003u);
  change([&](const Core::CPUThreadGuard& guard) { debug.ClearPatches(guard); });
  EXPECT_EQ(draw_frame(), 0u);
}
