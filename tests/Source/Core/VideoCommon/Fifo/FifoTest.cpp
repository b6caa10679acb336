/*
 * Exercises the path from the CPU's gather pipe to the graphics thread: FIFO pointers and
 * watermarks, token and finish interrupts, and the loop that puts the thread to sleep and wakes
 * it. The tests set registers directly, make one call and look at pointers, interrupt causes and
 * recorded alerts. Where the loop needs a partner, a std::jthread plays the graphics thread by
 * moving m_running_state and setting m_done_event. The system is a singleton, so a test that turns
 * dual core mode on must stop the loop and turn the mode off again.
 */
#include "VideoCommon/Fifo/Fifo.h"

#include <thread>

#include <gmock/gmock.h>

#include "AlertRecorder.h"
#include "Common/Config/Layers.h"
#include "Core/Config/MainSettings.h"
#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/HW/ProcessorInterface.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"
#include "VideoCommon/Fifo/CommandProcessor.h"
#include "VideoCommon/Fifo/PixelEngine.h"

namespace
{
constexpr u32 TOKEN = HW::ProcessorInterfaceUnit::INTERRUPT_PIXEL_TOKEN;
constexpr u32 FINISH = HW::ProcessorInterfaceUnit::INTERRUPT_PIXEL_FINISH;
constexpr u32 COMMANDS = HW::ProcessorInterfaceUnit::INTERRUPT_COMMAND_PROCESSOR;

class GraphicsFrontEnd : public testing::Test
{
protected:
  void SetUp() override
  {
    // The test's own thread acts as the CPU thread until TearDown() takes the flag back.
    Core::SetCPUThreadFlag();
    processor_interface.Init();
    command_processor.Init();
    pixel_engine.Init();
  }
  void TearDown() override
  {
    // The system outlives the fixture, so event types registered during this test must go before
    // the next SetUp() initialises the units again.
    system.GetCoreTiming().ClearEventTypes();
    system.GetPowerPC().Shutdown();
    Core::ClearCPUThreadFlag();
  }

  Core::System& system = Core::System::GetInstance();
  HW::ProcessorInterfaceUnit& processor_interface = system.GetProcessorInterface();
  CommandProcessor::CommandProcessorManager& command_processor = system.GetCommandProcessor();
  HW::PixelEngineUnit& pixel_engine = system.GetPixelEngine();
  AlertRecorder alerts;
};
}  // namespace

TEST_F(GraphicsFrontEnd, FollowsTheGatherPipeWhenLinked)
{
  CommandProcessor::FifoDescription& fifo = command_processor.m_fifo;
  // CPEnd is the address of the last burst, not the one after it: a write pointer of 0x1080 wraps
  // to 0x1000, while 0x1000 moves on by 32 bytes to 0x1020.
  fifo.CPBase = 0x1000;
  fifo.CPEnd = 0x1080;
  struct
  {
    const char* what;
    u16 control;
    u32 write_pointer;
    u32 next_write_pointer, next_distance;
  } const cases[] = {
      {"linked", 0x11, 0x1000, 0x1020, 32},
      {"linked, at the end", 0x11, 0x1080, 0x1000, 32},
      {"not linked", 0x01, 0x1000, 0x1000, 0},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.what);
    command_processor.m_control_register = c.control;
    fifo.CPWritePointer = c.write_pointer;
    fifo.CPReadWriteDistance = 0;
    command_processor.GatherPipeBursted();
    EXPECT_EQ(fifo.CPWritePointer, c.next_write_pointer);
    EXPECT_EQ(fifo.CPReadWriteDistance, c.next_distance);
    // Bit 0x10 links the FIFO to the gather pipe. Without it the burst leaves pointer and distance
    // alone.
    if (c.control & 0x10)
    {
      EXPECT_EQ(processor_interface.m_fifo_cpu_write_pointer, c.next_write_pointer);
    }
  }
  EXPECT_EQ(alerts.Take(), "");

  command_processor.m_control_register = 0x11;
  // The burst raises the distance from 0x80 to 0xA0, more than the 0x80 bytes between CPBase and
  // CPEnd.
  fifo.CPReadWriteDistance = 0x80;
  command_processor.GatherPipeBursted();
  EXPECT_THAT(alerts.Take(), testing::HasSubstr("FIFO is overflowed by GatherPipe !"));
}

TEST_F(GraphicsFrontEnd, InterruptsAtTheWatermarks)
{
  CommandProcessor::FifoDescription& fifo = command_processor.m_fifo;
  fifo.CPHighWatermark = 0x400;
  fifo.CPLowWatermark = 0x100;
  // Both limits are exclusive: 0x400 is quiet and 0x401 interrupts, 0x100 is quiet and 0x0FF
  // interrupts. The rows share one state, so a quiet row after an interrupting one also shows that
  // the cause is cleared again.
  struct
  {
    u32 distance;
    bool overflow_enabled, underflow_enabled;
    u16 control;
    bool interrupt;
  } const cases[] = {
      {0x400, true, true, 1, false}, {0x401, true, true, 1, true},  {0x401, false, true, 1, false},
      {0x100, true, true, 1, false}, {0x0FF, true, true, 1, true},  {0x0FF, true, false, 1, false},
      {0x401, true, true, 1, true},  {0x401, true, true, 0, false},
  };
  for (const auto& c : cases)
  {
    fifo.CPReadWriteDistance = c.distance;
    fifo.overflow_interrupt_enable = c.overflow_enabled;
    fifo.underflow_interrupt_enable = c.underflow_enabled;
    // The link bit is off in every row, so GatherPipeBursted() checks the watermarks without
    // changing the distance.
    command_processor.m_control_register = c.control;
    command_processor.GatherPipeBursted();
    EXPECT_EQ(processor_interface.m_interrupt_cause, c.interrupt ? COMMANDS : 0) << c.distance;
  }
}

TEST_F(GraphicsFrontEnd, TellsTheCPUHowFarDrawingHasCome)
{
  struct
  {
    const char* what;
    u16 control;
    void (*draw)(HW::PixelEngineUnit&);
    u32 causes;
  } const cases[] = {
      {"token", 3, [](HW::PixelEngineUnit& engine) { engine.SetToken(1, true); }, TOKEN},
      {"silent token", 3, [](HW::PixelEngineUnit& engine) { engine.SetToken(1, false); }, 0},
      {"finish", 3, [](HW::PixelEngineUnit& engine) { engine.SetFinish(); }, FINISH},
      {"both", 3,
       [](HW::PixelEngineUnit& engine)
       {
         engine.SetToken(1, true);
         engine.SetFinish();
       },
       TOKEN | FINISH},
      {"switched off", 1, [](HW::PixelEngineUnit& engine) { engine.SetFinish(); }, 0},
  };
  for (const auto& c : cases)
  {
    // Each case starts from fresh units. The old event types have to go first, since Init()
    // registers them again.
    system.GetCoreTiming().ClearEventTypes();
    processor_interface.Init();
    pixel_engine.Init();
    pixel_engine.m_control = c.control;
    // Draws on another thread, as in dual core mode, and joins at once so that the checks see the
    // finished call.
    std::jthread([&] { c.draw(pixel_engine); }).join();
    // The drawing thread raises no interrupt itself; the cause appears only when the CPU thread
    // advances its timing.
    EXPECT_EQ(processor_interface.m_interrupt_cause, 0u) << c.what;
    system.GetCoreTiming().Advance();
    EXPECT_EQ(processor_interface.m_interrupt_cause, c.causes) << c.what;
  }
}

TEST_F(GraphicsFrontEnd, ShutsDownWhatStillRuns)
{
  Fifo::FifoManager& fifo = system.GetFifo();
  fifo.Init();
  fifo.Init();
  fifo.Shutdown();
  EXPECT_EQ(alerts.Take(), "");

  // In dual core mode the loop is still active after Init(), so a Shutdown() without a Stop()
  // before it raises the alert.
  system.SetDualCoreMode(true);
  fifo.Init();
  fifo.Shutdown();
  system.SetDualCoreMode(false);
  EXPECT_EQ(alerts.Take(), "FIFO shutting down while active\n");
  fifo.GetGpuLoop().Stop();
}

TEST_F(GraphicsFrontEnd, TakesNewSettingsWhileItRuns)
{
  Fifo::FifoManager& fifo = system.GetFifo();
  system.SetDualCoreMode(true);
  fifo.Init();
  std::jthread user(
      [] { Config::SetOnLayer(Config::LayerKind::CurrentRun, MainSettings::SyncGPU, true); });
  // Keeps the CPU side busy while the other thread changes the setting, so that the two overlap.
  for (int i = 0; i < 1000; ++i)
    fifo.RunGpu();
  user.join();
  Config::ClearLayers();
  // Stop() has to precede Shutdown(), which otherwise raises an alert about the active loop.
  fifo.GetGpuLoop().Stop();
  fifo.Shutdown();
  system.SetDualCoreMode(false);
  EXPECT_EQ(alerts.Take(), "");
}

TEST_F(GraphicsFrontEnd, WaitsForTheGraphicsThreadWhereTheModeAsksForIt)
{
  Fifo::FifoManager& fifo = system.GetFifo();
  Fifo::GpuBlockingLoop& loop = fifo.GetGpuLoop();
  const std::function<void()> sync = [&] { fifo.SyncGPU(true); };
  const std::function<void()> idle = [&] { system.GetCoreTiming().Idle(); };
  const struct
  {
    const char* what;
    std::function<void()> call;
    bool deterministic, sync_on_idle, waits;
  } cases[] = {
      {"sync in step", sync, true, false, true},   {"sync", sync, false, false, false},
      {"idle with sync", idle, false, true, true}, {"idle in step", idle, true, true, false},
      {"idle", idle, false, false, false},
  };
  system.SetDualCoreMode(true);
  fifo.Init();
  for (const auto& c : cases)
  {
    fifo.SetDeterministicGpuThread(c.deterministic);
    system.GetCoreTiming().SetSyncOnIdle(c.sync_on_idle);
    // Pretends that work is under way, so IsDone() can become true only through the thread below.
    loop.m_running_state = loop.Busy;
    // It finishes its work only for someone who waits.
    std::jthread gpu(
        [&](std::stop_token stop)
        {
          // Getting the lock means that nobody is waiting, so the thread gives it back and tries
          // again a millisecond later. Once a waiter holds it, the loop ends and the work is
          // reported as done.
          for (; loop.m_wait_lock.try_lock();
               std::this_thread::sleep_for(std::chrono::milliseconds(1)))
          {
            loop.m_wait_lock.unlock();
            if (stop.stop_requested())
              return;
          }
          loop.m_running_state = loop.Idle;
          loop.m_done_event.Set();
        });
    c.call();
    // Must be read before gpu goes out of scope. Its destructor requests a stop and joins, which
    // ends the thread in the cases where nobody waited.
    EXPECT_EQ(loop.IsDone(), c.waits) << c.what;
  }
  loop.Stop();
  fifo.Shutdown();
  system.SetDualCoreMode(false);
  EXPECT_EQ(alerts.Take(), "");
}

TEST_F(GraphicsFrontEnd, ResumesSyncingOneSlotAfterNewCommands)
{
  CoreTiming::CoreTimingManager& timing = system.GetCoreTiming();
  std::vector<s64> times;
  system.GetFifo().SuspendSyncing(timing.RegisterEvent(
      "SyncGPU", [&](Core::System&, u64, s64) { times.push_back(timing.GetTicks()); }));
  timing.Advance();
  const s64 start = timing.GetTicks();
  system.GetFifo().RunGpu();
  // The second call must not schedule another event. Three slices pass below, and the callback may
  // have run just once, 1000 ticks after the start.
  system.GetFifo().RunGpu();
  for (int i = 0; i < 3; ++i)
  {
    timing.Idle();  // skips the rest of the slice
    timing.Advance();
  }
  EXPECT_THAT(times, testing::ElementsAre(start + 1000));
}

TEST(GpuBlockingLoop, WaitsForTheWorkAndForTheEnd)
{
  Fifo::GpuBlockingLoop loop;
  loop.Wait();  // there is no thread yet
  loop.Prepare();
  int work_done = 0;
  std::jthread gpu(
      [&]
      {
        while (!loop.m_shutdown)
        {
          loop.m_running_state = Fifo::GpuBlockingLoop::Busy;
          ++work_done;
          int busy = Fifo::GpuBlockingLoop::Busy;
          // The exchange fails if Wake() changed the state in the meantime; the thread then works
          // once more instead of sleeping through the request.
          if (!loop.m_running_state.compare_exchange_strong(busy, Fifo::GpuBlockingLoop::Sleeping))
            continue;
          loop.m_done_event.Set();
          loop.m_new_work_event.Wait();
        }
        loop.m_stopped = true;
        // Signals once more at the end, so that a Stop() that waits wakes up and finds m_stopped
        // set.
        loop.m_done_event.Set();
      });
  for (int i = 0; i < 100; ++i)
  {
    loop.Wait();
    const int before = work_done;
    loop.Wake();
    loop.Wait();
    // Not an exact count, since one Wake() may lead to more than one pass.
    EXPECT_GT(work_done, before);
  }
  loop.Stop(Fifo::GpuBlockingLoop::StopMode::Wait);
  gpu.join();

  // A thread that has died without a word holds nobody up.
  loop.Prepare();
  // Only asks for the end. No thread is left to set m_stopped, so it stays false until the plain
  // Stop() below sets it without hanging.
  loop.Stop(Fifo::GpuBlockingLoop::StopMode::DontWait);
  EXPECT_TRUE(loop.m_shutdown && !loop.m_stopped);
  loop.Stop();
  EXPECT_TRUE(loop.m_stopped);
}
