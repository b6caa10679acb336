/*
 * Checks how the CPU thread runs, steps, breaks and pauses, using a core that merely counts
 * instructions. The machine starts with that core on the one global System, and the tests control
 * it from their own threads through the CPU manager, Core's pause functions and CPUThreadGuard.
 * The counter is not atomic, so it may be read only while the CPU stands still; a test that reads
 * it at the wrong time is itself a data race. Other tests cover rounding modes, setting callbacks,
 * starting and stopping, and the sound, graphics and rumble that follow the CPU state.
 */
#include "Core/HW/CPU.h"

#include <xmmintrin.h>
#include <atomic>
#include <chrono>
#include <optional>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "AudioCommon/AudioOutputStream.h"
#include "Common/Config/Layers.h"
#include "Core/Config/MainSettings.h"
#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/PowerPC/CPUCoreBase.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"
#include "Eventually.h"
#include "InputCommon/ControllerFamilyConfig.h"
#include "Source/Core/Core/TestMachine.h"
#include "VideoCommon/Fifo/Fifo.h"

namespace
{
constexpr u32 GUEST_SIZE = 0x400;

/// A guest without memory: each instruction adds one to a counter and takes a cycle. After the last
/// one the first follows again.
class CountingCore final : public CPUCoreBase
{
public:
  explicit CountingCore(Core::System& system) : m_system(system) {}

  void Init() override {}
  void Shutdown() override {}
  void ClearCache() override {}
  const char* GetName() const override { return "Counting"; }

  // The state is looked at only between slices, so a request to stop takes effect once the
  // downcount is used up.
  void Run() override
  {
    while (m_system.GetCPU().GetState() == CPU::State::Running)
    {
      m_system.GetCoreTiming().Advance();
      while (State().downcount > 0)
      {
        // Looked at before executing, so the watched instruction isn't counted. SingleStep has no
        // such check and can therefore get past it.
        if (State().pc == watched_pc)
        {
          m_system.GetCPU().BreakAt(State().pc);
          return;
        }
        Execute();
        --State().downcount;
      }
    }
  }

  void SingleStep() override
  {
    EXPECT_TRUE(m_system.GetCPU().IsInSingleStep());
    m_system.GetCoreTiming().Advance();
    Execute();
    // A slice of one cycle with nothing left stands for the single instruction just executed.
    m_system.GetCoreTiming().SetSliceLength(1);
    State().downcount = 0;
  }

  // Plain, so that the thread checker sees every access that a pause doesn't cover.
  u64 count = 0;
  unsigned int rounding = 0;  // the host's, during the last instruction
  // Set by a test while the CPU stands still, because Run reads it without a lock.
  std::optional<u32> watched_pc;

private:
  PowerPC::PowerPCState& State() { return m_system.GetPowerPC().GetState(); }
  void Execute()
  {
    ++count;
    rounding = _MM_GET_ROUNDING_MODE();
    // After 0x3FC comes 0 again, so one round has 256 instructions.
    State().pc = (State().pc + 4) % GUEST_SIZE;
  }

  Core::System& m_system;
};

class CPUThread : public testing::Test
{
protected:
  void SetUp() override { Start(); }
  void TearDown() override { Stop(); }

  // The machine gets a pointer to the core but doesn't own it, so the count goes on over a
  // restart.
  void Start() { m_machine.emplace(Core::MachineOptions{.cpu_core = &m_core}); }
  void Stop() { m_machine.reset(); }

  /// The counter while nothing executes.
  u64 Count()
  {
    const Core::CPUThreadGuard guard(m_system);
    return m_core.count;
  }
  // Every call of Count pauses the CPU and lets it go again, so progress can only happen between
  // two calls.
  void WaitForProgress()
  {
    const u64 before = Count();
    EXPECT_TRUE(Eventually([&] { return Count() != before; }));
  }

  Core::System& m_system = Core::System::GetInstance();
  CPU::CPUManager& m_cpu = m_system.GetCPU();
  CountingCore m_core{m_system};
  // Declared after the core it uses, so it is destroyed before it.
  std::optional<TestMachine> m_machine;
};
}  // namespace

TEST_F(CPUThread, StandsStillForEveryGuard)
{
  m_cpu.SetStepping(false);
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i)
  {
    threads.emplace_back(
        [this]
        {
          for (int round = 0; round < 50; ++round)
          {
            EXPECT_FALSE(Core::IsCPUThread());
            const Core::CPUThreadGuard outer(m_system);
            // Whoever holds a guard counts as the CPU thread, though the thread is another one.
            EXPECT_TRUE(Core::IsCPUThread());
            EXPECT_EQ(Core::GetState(m_system), Core::State::Paused);
            const u64 before = m_core.count;
            {
              // The end of an inner guard or pause must not let the CPU go while the outer guard
              // lives. The count after the yield would show it.
              const Core::CPUThreadGuard inner(m_system);
              // Without a guard that knows better, pauses nest too.
              Core::UnlockAndRestoreSystem(m_system, Core::PauseAndLockSystem(m_system));
            }
            std::this_thread::yield();
            EXPECT_EQ(m_core.count, before);
          }
        });
  }
  // Joins all threads, so no guard is left when the state is checked.
  threads.clear();
  EXPECT_EQ(Core::GetState(m_system), Core::State::Running);
  WaitForProgress();
}

TEST_F(CPUThread, BreaksStepsAndGoesOn)
{
  m_cpu.SetStepping(false);
  WaitForProgress();
  {
    // During a pause a break has to wait for its end.
    const Core::CPUThreadGuard guard(m_system);
    // The thread is joined while the guard is still held, so Break must return without waiting for
    // the pause to end, or this would hang.
    std::jthread([this] { m_cpu.Break(); }).join();
  }
  EXPECT_TRUE(m_cpu.IsStepping());
  EXPECT_TRUE(Core::IsRunning());

  const u64 before = Count();
  m_cpu.Step();
  // Step returns only after its instruction is done, so the count is exactly one higher.
  EXPECT_EQ(Count(), before + 1);
  {
    const Core::CPUThreadGuard guard(m_system);
    // Stepping also works for whoever holds the guard, and the count can then be read directly.
    m_cpu.Step();
    EXPECT_EQ(m_core.count, before + 2);
  }

  m_cpu.SetStepping(false);
  WaitForProgress();
  m_cpu.SetStepping(true);
  // SetStepping(true) waits until the CPU stands still, which allows reading without a guard.
  const u64 stopped = m_core.count;
  std::this_thread::yield();
  EXPECT_EQ(m_core.count, stopped);

  // A second start in the same process.
  Stop();
  Start();
  m_cpu.SetStepping(false);
  WaitForProgress();
}

TEST_F(CPUThread, StepsWhileItIsStillLeavingItsSlice)
{
  for (int i = 0; i < 200; ++i)
  {
    m_cpu.SetStepping(false);
    // Break doesn't wait, so the first Step may meet a core still inside its slice. How far that
    // got is unknown, but from then on each Step must add exactly one.
    m_cpu.Break();
    m_cpu.Step();
    const u64 before = m_core.count;
    m_cpu.Step();
    ASSERT_EQ(m_core.count, before + 1);
  }
}

TEST_F(CPUThread, PassesABreakPointOnlyOnce)
{
  constexpr u32 WATCHED = 0x100;
  // Returns how many instructions ran between letting the CPU go and its next stop.
  const auto run_until_stop = [this]
  {
    const u64 before = Count();
    m_cpu.SetStepping(false);
    EXPECT_TRUE(Eventually([&] { return m_cpu.IsStepping(); }));
    return Count() - before;
  };
  m_core.watched_pc = WATCHED;
  // From 0 to 0x100 there are 64 instructions. Going on from there must not stop at once but after
  // a full round of 256.
  EXPECT_EQ(run_until_stop(), WATCHED / 4);
  EXPECT_EQ(run_until_stop(), GUEST_SIZE / 4);

  // Whoever comes there in another way hasn't been stopped there yet.
  m_cpu.Step();
  // The step has moved on to 0x104, so putting pc back is a new arrival and stops before anything
  // executes.
  m_system.GetPowerPC().GetState().pc = WATCHED;
  EXPECT_EQ(run_until_stop(), 0u);
}

TEST_F(CPUThread, RoundsAsTheGuestWants)
{
  // The low two bits of FPSCR choose the rounding, and 1 means toward zero.
  m_system.GetPowerPC().GetState().fpscr = 1;
  m_cpu.Step();
  EXPECT_EQ(m_core.rounding, unsigned(_MM_ROUND_TOWARD_ZERO));
  EXPECT_EQ(_MM_GET_ROUNDING_MODE(), unsigned(_MM_ROUND_NEAREST));

  // What the host does on the guest's thread is not the guest's business.
  unsigned int event_rounding = 0xBAD, settings_rounding = 0xBAD;
  CoreTiming::CoreTimingManager& timing = m_system.GetCoreTiming();
  const u64 id = Config::AddCpuThreadCallback([&] { settings_rounding = _MM_GET_ROUNDING_MODE(); });
  {
    // Keeps the CPU still until the event, the setting and the cleared rounding are all in place.
    const Core::CPUThreadGuard guard(m_system);
    timing.ScheduleEvent(0, timing.RegisterEvent("Rounding", [&](Core::System&, u64, s64)
                                                 { event_rounding = _MM_GET_ROUNDING_MODE(); }));
    Config::SetOnLayer(Config::LayerKind::CurrentRun, MainSettings::OSDFontSize, 20);
    // Clears what the step has left, so the check below needs a newly executed instruction.
    m_core.rounding = 0;
    m_cpu.SetStepping(false);
  }
  WaitForProgress();
  // The rounding variables are plain, so the CPU has to stand still before they are compared.
  m_cpu.SetStepping(true);
  Config::RemoveCpuThreadCallback(id);
  Config::ClearLayers();
  EXPECT_EQ(m_core.rounding, unsigned(_MM_ROUND_TOWARD_ZERO));
  EXPECT_EQ(event_rounding, unsigned(_MM_ROUND_NEAREST));
  EXPECT_EQ(settings_rounding, unsigned(_MM_ROUND_NEAREST));
}

TEST_F(CPUThread, TellsWhatAPauseLeavesBehind)
{
  struct
  {
    const char* what;
    bool running;
    void (*during_pause)(CPU::CPUManager&);
    bool runs_afterwards;
  } const cases[] = {
      {"running", true, [](CPU::CPUManager&) {}, true},
      {"stepping", false, [](CPU::CPUManager&) {}, false},
      {"break", true, [](CPU::CPUManager& cpu) { cpu.Break(); }, false},
      {"set stepping", true, [](CPU::CPUManager& cpu) { cpu.SetStepping(true); }, false},
      {"go on", false, [](CPU::CPUManager& cpu) { cpu.SetStepping(false); }, true},
  };
  for (const auto& c : cases)
  {
    m_cpu.SetStepping(!c.running);
    const bool was_unpaused = Core::PauseAndLockSystem(m_system);
    EXPECT_EQ(was_unpaused, c.running) << c.what;
    c.during_pause(m_cpu);
    // During a pause the CPU counts as stepping, even after a request to go on.
    EXPECT_TRUE(m_cpu.IsStepping()) << c.what;
    // A request made during the pause outweighs the state from before: "go on" passes false here
    // and runs, "break" passes true and stays stopped.
    Core::UnlockAndRestoreSystem(m_system, was_unpaused);
    EXPECT_EQ(!m_cpu.IsStepping(), c.runs_afterwards) << c.what;
  }
}

TEST_F(CPUThread, TakesFifoSoundAndRumbleAlong)
{
  // Static, because member functions of a local class can't use the automatic variables around
  // them.
  static bool s_sounds;
  static double s_rumble;
  struct Stream final : AudioOutputStream
  {
    bool SetRunning(bool running) override
    {
      s_sounds = running;
      return true;
    }
  };
  struct Controller final : InputCommon::EmulatedController
  {
    void SetRumble(double strength) override { s_rumble = strength; }
  };
  m_system.SetAudioOutputStream(std::make_unique<Stream>());
  InputCommon::g_gamecube_pads.AddController(std::make_unique<Controller>());
  Fifo::GpuBlockingLoop& gpu = m_system.GetFifo().GetGpuLoop();
  // Both exchanges also reset what they read, so each call sees only what happened since the one
  // before.
  const auto expect_gpu = [&](bool running)
  {
    EXPECT_EQ(gpu.m_running_state.exchange(gpu.Idle) == gpu.BusyWithNewWork, running);
    EXPECT_EQ(gpu.m_may_sleep.exchange(false), !running);
  };
  gpu.m_may_sleep = false;

  m_system.GetCPU().SetStepping(false);
  expect_gpu(true);
  EXPECT_TRUE(s_sounds);
  s_rumble = 1;
  {
    const Core::CPUThreadGuard guard(m_system);
    expect_gpu(false);
    EXPECT_EQ(s_rumble, 0);
  }
  expect_gpu(true);
  m_system.GetCPU().SetStepping(true);
  expect_gpu(false);
  EXPECT_FALSE(s_sounds);
  // The System outlives this test, so the stream must not stay behind in it.
  m_system.SetAudioOutputStream(nullptr);
}

TEST_F(CPUThread, DoesNotWaitForItselfWhenItPauses)
{
  // -1 means that the event hasn't run yet; it then becomes 1 if the pause worked and 0 if not.
  std::atomic<int> stood = -1;
  {
    const Core::CPUThreadGuard guard(m_system);
    CoreTiming::CoreTimingManager& timing = m_system.GetCoreTiming();
    timing.ScheduleEvent(0, timing.RegisterEvent("Pause",
                                                 [&](Core::System&, u64, s64)
                                                 {
                                                   // Runs on the CPU thread itself, where waiting for
                                                   // that thread to stop would never end.
                                                   const bool ran = m_cpu.PauseAndLock();
                                                   stood = ran && m_cpu.IsStepping();
                                                   m_cpu.RestoreStateAndUnlock(ran);
                                                   stood.notify_one();
                                                 }));
  }
  m_cpu.SetStepping(false);
  stood.wait(-1);
  EXPECT_EQ(stood, 1);
  WaitForProgress();
}

TEST_F(CPUThread, RestoresWhatThePauseDidWhenTheMachineStops)
{
  m_cpu.SetStepping(false);
  const bool was_unpaused = Core::PauseAndLockSystem(m_system);
  // The state changes between lock and release, so the release has to go by what the pause did and
  // not by the current state.
  Core::SetState(Core::State::Stopping);
  Core::UnlockAndRestoreSystem(m_system, was_unpaused);
  // Locked and released in order, or this would wait for ever.
  m_cpu.SetStepping(true);

  // Without a running machine a pause only takes the lock.
  EXPECT_TRUE(Core::PauseAndLockSystem(m_system));
  EXPECT_FALSE(Core::IsCPUThread());
  Core::SetState(Core::State::Running);
  // The reverse: the pause took only the lock, so its release must not start the CPU, even with
  // true passed and a running state.
  Core::UnlockAndRestoreSystem(m_system, true);
  EXPECT_TRUE(m_cpu.IsStepping());
}

TEST_F(CPUThread, KeepsGuardsAndTheMachinesEndApart)
{
  std::atomic<bool> done = false;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 2; ++i)
  {
    threads.emplace_back(
        [&]
        {
          // The locks are not fair: in between the machine gets its chance to end.
          for (; !done; std::this_thread::sleep_for(std::chrono::microseconds(100)))
          {
            const Core::CPUThreadGuard guard(m_system);
            const u64 before = m_core.count;
            const u32 pc = m_system.GetPowerPC().GetState().pc;
            std::this_thread::yield();
            EXPECT_EQ(m_core.count, before);
            EXPECT_EQ(m_system.GetPowerPC().GetState().pc, pc);
          }
        });
  }
  // Each round ends a machine whose CPU is running while the other threads go on taking guards.
  for (int i = 0; i < 10; ++i)
  {
    m_cpu.SetStepping(false);
    Stop();
    Start();
  }
  // Has to be set before the vector is destroyed, which joins the threads and would otherwise wait
  // for ever.
  done = true;
}

TEST_F(CPUThread, DoesNothingWhilePoweredDown)
{
  Stop();
  // Without a CPU thread nobody could answer these calls, so each must return by itself and leave
  // the state alone.
  m_cpu.SetStepping(false);
  m_cpu.Step();
  m_cpu.Break();
  EXPECT_FALSE(m_cpu.PauseAndLock());
  m_cpu.RestoreStateAndUnlock(true);
  EXPECT_EQ(m_cpu.GetState(), CPU::State::PowerDown);
  Start();
}

TEST_F(CPUThread, RunsSettingCallbacksWhileItWaits)
{
  std::atomic<int> calls = 0;
  const u64 id = Config::AddCpuThreadCallback(
      [&]
      {
        EXPECT_TRUE(Core::IsCPUThread());
        EXPECT_EQ(_MM_GET_ROUNDING_MODE(), unsigned(_MM_ROUND_NEAREST));
        ++calls;
        calls.notify_one();
      });
  {
    // Whoever has paused the CPU thread has it for themselves.
    const Core::CPUThreadGuard guard(m_system);
    calls = 0;  // an earlier change may have come late
    Config::SetOnLayer(Config::LayerKind::CurrentRun, MainSettings::OSDFontSize, 20);
    // Gives a callback that ignores the pause time to show itself.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(calls, 0);
  }
  calls.wait(0);
  EXPECT_EQ(calls, 1);
  // Removed before the layers are cleared, as that is another change and the callback refers to
  // local variables.
  Config::RemoveCpuThreadCallback(id);
  Config::ClearLayers();
}
