#include "Core/System.h"

#include <cstdlib>
#include <memory>
#include <thread>

#include <gtest/gtest.h>

#include "VideoCommon/VideoEvents.h"

// The whole life of the container is that of a process, so each test has a process of its own.
class SystemProcess : public testing::Test
{
protected:
  void SetUp() override { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
};

static std::unique_ptr<Common::HookBase> s_hook;  // destroyed after the container

static void BuildFromTwoThreadsAndExit()
{
  Core::System* seen[2] = {};
  {
    std::jthread first([&] { seen[0] = &Core::System::GetInstance(); });
    std::jthread second([&] { seen[1] = &Core::System::GetInstance(); });
  }
  if (seen[0] != seen[1] || seen[0]->GetAudioOutputStream() || seen[0]->IsAudioStreamRunning())
    std::exit(1);

  int calls = 0;
  s_hook = seen[0]->GetVideoEvents().frame_end.AddHook([&calls] { ++calls; });
  seen[0]->GetVideoEvents().frame_end.Trigger();
  std::exit(calls == 1 ? 0 : 2);
}

TEST_F(SystemProcess, IsBuiltOnceAndLeavesCleanly)
{
  EXPECT_EXIT(BuildFromTwoThreadsAndExit(), testing::ExitedWithCode(0), "");
}
