/*
 * Looks for leaks by starting and stopping whole machines and asking the system what the process
 * still holds. One test compares threads, open files and temporary folders after two equal runs,
 * and the other compares allocated memory with a machine running and after it has gone. Linux's
 * /proc and glibc's allocator statistics supply the numbers.
 */
#include <malloc.h>
#include <filesystem>

#include <gtest/gtest.h>

#include "Common/Time.h"
#include "Core/CoreTiming.h"
#include "Core/FifoPlayer/FifoRecorder.h"
#include "Core/HW/DVD/DVDThread.h"
#include "Core/IOS/Kernel.h"
#include "Core/IOS/WiiRoot.h"
#include "Source/Core/Core/TestMachine.h"
#include "TemporaryFolder.h"

/// What the process holds of the system.
struct Resources
{
  long threads, files, temporary_folders;
};

static long CountEntries(const std::filesystem::path& folder)
{
  // For /proc/self/fd the iterator's own descriptor is counted too, equally in both runs, so the
  // comparison holds.
  const std::filesystem::directory_iterator entries(folder);
  return std::distance(begin(entries), end(entries));
}

TEST(Machine, HoldsNoMoreAfterTheSecondStopThanAfterTheFirst)
{
  const TemporaryFolder folder;
  const auto run = [&folder]
  {
    folder.Write("nand/file", "x");
    folder.Write("redirect/file", "x");
    IOS::HLE::GetWiiRoots().temporary_root = folder / "nand";
    IOS::HLE::GetWiiRoots().redirect_root = folder / "redirect";

    TestMachine machine({.wii = true});
    auto* const event =
        machine.system.GetCoreTiming().RegisterEvent("IOS", [](Core::System&, u64, s64) {});
    machine.system.SetIOS(std::make_unique<IOS::HLE::EmulationKernel>(machine.system, event, true));
    machine.system.GetDVDThread().Start([](u64, std::vector<u8>*) { return true; });
    // The result is never fetched, so the machine stops with a read outstanding. It is destroyed
    // as the lambda returns.
    machine.system.GetDVDThread().StartRead(0, 32);
  };
  const auto count = [&folder]
  {
    return Resources{CountEntries("/proc/self/task"), CountEntries("/proc/self/fd"),
                     CountEntries(folder.Path())};
  };

  run();
  // The first run may leave things that last as long as the process, so it sets the measure.
  const Resources first = count();
  EXPECT_EQ(first.temporary_folders, 0);
  run();
  // The system lists a thread for a moment after it has ended.
  for (int tries = 0; count().threads > first.threads && tries < 3000; ++tries)
    Common::SleepForMilliseconds(10);
  // Counted after waiting up to 3000 times 10 ms for ended threads to vanish.
  const Resources second = count();
  EXPECT_LE(second.threads, first.threads);
  EXPECT_LE(second.files, first.files);
  EXPECT_EQ(second.temporary_folders, 0);
}

// A sanitizer brings its own heap.
extern "C" [[gnu::weak]] std::size_t __sanitizer_get_current_allocated_bytes();

static s64 CountAllocatedMiB()
{
  // Tests the function's address: the weak symbol is null unless a sanitizer is linked in.
  if (__sanitizer_get_current_allocated_bytes)
    return s64(__sanitizer_get_current_allocated_bytes() >> 20);
  // Large blocks are mapped apart from the heap, so hblkhd is added to uordblks.
  return s64((mallinfo2().uordblks + mallinfo2().hblkhd) >> 20);
}

TEST(Machine, GivesLargeBuffersBack)
{
  s64 running;
  {
    const TestMachine machine;
    running = CountAllocatedMiB();
    FifoRecorder recorder(machine.system);
    recorder.StartRecording();
    recorder.StopRecording();
    // One MiB of tolerance, for small allocations and the rounding down.
    EXPECT_LE(CountAllocatedMiB(), running + 1);
  }
  EXPECT_LE(CountAllocatedMiB(), running - 15) << "the audio processor's memory";
}
