#include "VideoCommon/EFB/GpuRequestQueue.h"

#include <chrono>
#include <future>

#include "Core/Core.h"
#include "Core/HW/CPU.h"
#include "Core/HW/Memmap.h"
#include "Core/Machine.h"
#include "Eventually.h"
#include "VideoCommon/EFB/EFBInterface.h"
#include "VideoCommon/Feed/OutputFrame.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "video/RecordingBackend.h"
#include "video/Scene.h"
#include "video/TestVideo.h"

namespace
{
class RequestQueue : public testing::Test
{
protected:
  RecordingBackend backend;
  TestVideo video;
};
}  // namespace

TEST_F(RequestQueue, ServesAGuestWhileAnotherThreadFeeds)
{
  ASSERT_TRUE(video.Start(OPENGL));
  Scene scene;
  scene.Clear({1, 2, 3});

  // For 100 pixels of row 7: note what is there, poke the count, and note what is there then.
  constexpr u32 CODE = 0x3000, RESULTS = 0x4000;
  constexpr u32 program[] = {
      0x3C600800,  // lis   r3, 0x0800
      0x60637000,  // ori   r3, r3, 7 << 12
      0x38803FFC,  // li    r4, RESULTS - 4
      0x38A00064,  // li    r5, 100
      0x80C30000,  // lwz   r6, 0(r3)
      0x94C40004,  // stwu  r6, 4(r4)
      0x90A30000,  // stw   r5, 0(r3)
      0x80C30000,  // lwz   r6, 0(r3)
      0x94C40004,  // stwu  r6, 4(r4)
      0x38630004,  // addi  r3, r3, 4
      0x34A5FFFF,  // addic. r5, r5, -1
      0x4082FFE4,  // bne   -28
      0x90A30000,  // stw   r5, 0(r3)
      0x48000000,  // b     .
  };
  auto& memory = video.system.GetMemory();
  {
    const Core::CPUThreadGuard guard(video.system);
    for (u32 i = 0; i < std::size(program); i++)
      memory.WriteU32(program[i], CODE + 4 * i);
    video.state.pc = video.state.next_pc = CODE;
  }
  video.system.GetCPU().SetStepping(false);

  u8 shade = 0;
  ASSERT_TRUE(Eventually(
      [&]
      {
        scene.Quad({0, 8, 100, 20}, {shade++, 0, 0});
        g_gpu_request_queue.RunWaiting();
        return g_video_statistics.efb_pokes >= 101;
      }));

  const Core::CPUThreadGuard guard(video.system);
  for (u32 x = 0; x < 100; x++)
  {
    EXPECT_EQ(memory.ReadU32(RESULTS + 8 * x) & 0xFFFFFF, 0x010203u) << x;
    EXPECT_EQ(memory.ReadU32(RESULTS + 8 * x + 4) & 0xFFFFFF, 100 - x) << x;
    EXPECT_EQ(scene.ColourAt({int(x), 7}), (Colour{0, 0, u8(100 - x)}));
  }
}

TEST_F(RequestQueue, AnswersZeroWhenTheVideoStops)
{
  ASSERT_TRUE(video.Start(backend));
  auto answer =
      std::async(std::launch::async, [] { return g_gpu_request_queue.Ask([] { return 7; }); });
  EXPECT_TRUE(Eventually([] { return g_gpu_request_queue.HasWaiting(); }));
  video.Stop();
  EXPECT_EQ(answer.get(), 0u);
}

namespace
{
/// The guest does nothing but write into the gather pipe and read the first pixel into r6.
class GuestThatPeeks : public testing::TestWithParam<Renderer>
{
protected:
  static constexpr u32 UNREAD = 0x12345678;

  void Run()
  {
    constexpr u32 CODE = 0x3000;
    constexpr u32 program[] = {
        0x3C800C01,  // lis  r4, 0x0C01
        0x3C600800,  // lis  r3, 0x0800
        0x90E48000,  // stw  r7, -0x8000(r4)
        0x80C30000,  // lwz  r6, 0(r3)
        0x4BFFFFF8,  // b    -8
    };
    {
      const Core::CPUThreadGuard guard(video.system);
      for (u32 i = 0; i < std::size(program); i++)
        video.system.GetMemory().WriteU32(program[i], CODE + 4 * i);
      video.state.pc = video.state.next_pc = CODE;
    }
    video.system.GetCPU().SetStepping(false);
  }

  u32 TakePixel()
  {
    const Core::CPUThreadGuard guard(video.system);
    return std::exchange(video.state.gpr[6], UNREAD);
  }

  /// What the guest reads meanwhile, as another thread sees it.
  template <typename Step>
  u32 PixelDuring(Step step)
  {
    TakePixel();
    std::future<u32> pixel = std::async(std::launch::async,
                                        [this]
                                        {
                                          u32 taken = UNREAD;
                                          while (taken == UNREAD)
                                            taken = TakePixel();
                                          return taken;
                                        });
    const auto has_come = [&]
    {
      step();
      return pixel.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    };
    EXPECT_TRUE(Eventually(has_come));
    if (HasFailure())
      video.Stop();  // which lets the guest go on
    return pixel.get();
  }

  TestVideo video;
};
}  // namespace

TEST_P(GuestThatPeeks, GoesOnWhateverTheVideoThreadDoes)
{
  CPU::CPUManager& cpu = video.system.GetCPU();
  for (const bool video_stops_first : {true, false})
  {
    Run();
    EXPECT_EQ(PixelDuring([] {}), 0u);

    ASSERT_TRUE(video.Start(GetParam()));
    Scene scene;
    for (const Colour colour : {Colour{10, 20, 30}, {40, 50, 60}})
    {
      scene.Clear(colour);
      const u32 expected = GetParam().draws_pixels ? colour.ToARGB() & 0xFFFFFF : 0;
      EXPECT_EQ(PixelDuring([] { OutputFrame(0x1000, 2, 4, 2); }), expected);
      EXPECT_EQ(PixelDuring([&] { const Core::CPUThreadGuard guard(video.system); }), expected);
      const auto pause = [&]
      {
        cpu.SetStepping(true);
        cpu.Step();
        cpu.SetStepping(false);
      };
      EXPECT_EQ(PixelDuring(pause), expected);
    }

    if (video_stops_first)
    {
      video.Stop();
      EXPECT_EQ(PixelDuring([] {}), 0u);
    }
    Core::StopMachine(video.system);
    video.Stop();
    ASSERT_TRUE(Core::StartMachine(video.system));
  }
}

constexpr Renderer NOTHING{.label = "Null", .backend_name = "Null", .draws_pixels = false};
INSTANTIATE_TEST_SUITE_P(, GuestThatPeeks, testing::Values(VULKAN, OPENGL, SOFTWARE, NOTHING),
                         testing::PrintToStringParamName());
