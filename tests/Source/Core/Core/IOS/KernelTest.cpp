/*
 * Checks what is cleaned up around the emulated IOS. CleanUpWiiRoot deletes the temporary folders
 * named in a global record and then empties that record, but must not follow links or odd paths to
 * files elsewhere. The kernel test counts living devices and fired events, to show that both end
 * with the kernel that the system owns.
 */
#include "Core/IOS/Kernel.h"

#include <filesystem>
#include <thread>

#include <gtest/gtest.h>

#include "Common/Files/FileUtil.h"
#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/IOS/WiiRoot.h"
#include "Source/Core/Core/TestMachine.h"
#include "TemporaryFolder.h"

using namespace IOS::HLE;

class WiiRootTest : public testing::Test
{
protected:
  // The roots are global, so later tests would find them.
  void TearDown() override { GetWiiRoots() = {}; }
  TemporaryFolder m_folder;
};

TEST_F(WiiRootTest, RemovesTheTemporaryFoldersAndNothingElse)
{
  m_folder.Write("users/save", "keep");
  m_folder.Write("nand/title/data", "x");
  // A link out of the doomed folder: the link has to go, the save behind it has to stay.
  std::filesystem::create_symlink(m_folder / "users", m_folder / "nand/link");

  WiiRoots& roots = GetWiiRoots();
  roots.temporary_root = m_folder / "nand/";
  roots.redirects = {{"/title", "/elsewhere"}};
  roots.active = true;
  CleanUpWiiRoot();
  EXPECT_FALSE(FileUtil::Exists(m_folder / "nand"));
  EXPECT_TRUE(FileUtil::Exists(m_folder / "users/save"));
  EXPECT_TRUE(roots.temporary_root.empty() && roots.redirects.empty() && !roots.active);

  // Without a temporary root its redirects stay.
  roots.temporary_redirects = {{"/a", "/b"}};
  roots.redirect_root = m_folder / "users";
  CleanUpWiiRoot();
  // With temporary_root empty the function leaves the record as it is.
  EXPECT_EQ(roots.temporary_redirects.size(), 1u);
  EXPECT_TRUE(FileUtil::Exists(m_folder / "users/save"));
}

TEST_F(WiiRootTest, RefusesToLeaveTheFolder)
{
  m_folder.Write("users/save", "keep");
  std::filesystem::create_directory(m_folder / "nand");
  std::filesystem::create_directory_symlink(m_folder / "users", m_folder / "link");
  const std::filesystem::path old_folder = std::filesystem::current_path();
  std::filesystem::current_path(m_folder.Path());
  // Each of these leads to users or to the folder around it, by dots, by a link or from the
  // current directory. Deleting any of them would take the save along.
  for (const std::string& root :
       {m_folder / "nand/..", m_folder / "nand/../users", m_folder / "link/", std::string("users"),
        std::string("."), m_folder / "users/."})
  {
    GetWiiRoots().temporary_root = root;
    CleanUpWiiRoot();
    EXPECT_TRUE(FileUtil::Exists(m_folder / "users/save")) << root;
  }
  // The temporary folder goes after the test and can't remain the current directory.
  std::filesystem::current_path(old_folder);
}

TEST(EmulationKernel, GoesWithItsEventsAndDevices)
{
  struct CountedDevice : Device
  {
    // Constructor and destructor keep the count at the number of living devices.
    explicit CountedDevice(int* count_) : count(count_) { ++*count; }
    ~CountedDevice() override { --*count; }
    int* count;
  };
  TestMachine machine({.wii = true});
  const Core::CPUThreadGuard guard(machine.system);
  CoreTiming::CoreTimingManager& timing = machine.system.GetCoreTiming();
  int fired = 0, devices = 0;
  CoreTiming::EventType* const event =
      timing.RegisterEvent("IOS", [&fired](Core::System&, u64, s64) { ++fired; });

  auto kernel = std::make_unique<EmulationKernel>(machine.system, event, false);
  kernel->AddDevice("/dev/es", std::make_shared<CountedDevice>(&devices));
  kernel->AddDevice("/dev/fs", std::make_shared<CountedDevice>(&devices));
  EXPECT_EQ(kernel->OpenDevice("/dev/none"), -1);
  const int descriptor = kernel->OpenDevice("/dev/es");
  // The new device takes over the path while the descriptor keeps the old one alive: two for
  // /dev/es and one for /dev/fs make 3.
  kernel->AddDevice("/dev/es", std::make_shared<CountedDevice>(&devices));
  EXPECT_EQ(devices, 3) << "the replaced device is still open";
  kernel->CloseDevice(descriptor);
  EXPECT_EQ(devices, 2);
  // Left open, so that the kernel has to release it.
  kernel->OpenDevice("/dev/fs");
  machine.system.SetIOS(std::move(kernel));

  timing.ScheduleEvent(0, event);
  // Events from other threads take a separate way into the timing. Joining makes sure this one is
  // scheduled before the kernel goes.
  std::thread([&] { timing.ScheduleEvent(0, event, 0, CoreTiming::ScheduleOrigin::OtherThread); })
      .join();
  machine.system.SetIOS(nullptr);
  // Would fire both events if they had outlived the kernel.
  timing.Advance();
  EXPECT_EQ(fired, 0);
  EXPECT_EQ(devices, 0);
}
