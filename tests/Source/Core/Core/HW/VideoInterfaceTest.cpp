/*
 * Sets the video timing registers and checks the aspect ratio computed from them, which falls back
 * to 4:3 when the timing is missing or senseless, or when a FIFO log with frames is loaded.
 */
#include "Core/HW/VideoInterface.h"

#include <gtest/gtest.h>

#include "Core/FifoPlayer/FifoLogFile.h"
#include "Core/FifoPlayer/FifoPlayer.h"
#include "Core/System.h"

// Packs the values into the registers' bit fields without checking ranges: equ 6 and acv 240 give
// 0xF06.
static void SetTiming(HW::VideoInterfaceUnit& video, u32 format, u32 equ, u32 acv, u32 prb, u32 psb,
                      u32 hlw, u32 hbe, u32 hbs)
{
  video.m_display_configuration = u16(format << 8);
  video.m_vertical_timing = u16(equ | acv << 4);
  video.m_vertical_timing_field = prb | psb << 16;
  video.m_horizontal_timing_0 = hlw;
  video.m_horizontal_timing_1 = hbe << 7 | hbs << 17;
}

TEST(VideoInterface, TellsHowWideATelevisionShowsThePicture)
{
  Core::System& system = Core::System::GetInstance();
  HW::VideoInterfaceUnit video(system);
  EXPECT_FLOAT_EQ(video.GetAspectRatio(), 4.0f / 3) << "no timing yet";

  SetTiming(video, 0, 6, 240, 24, 3, 429, 162, 373);
  EXPECT_NEAR(video.GetAspectRatio(), 1.2154f, 0.00005f);
  SetTiming(video, 1, 5, 287, 35, 1, 432, 172, 380);
  EXPECT_NEAR(video.GetAspectRatio(), 1.2198f, 0.00005f);

  FifoPlayer& player = system.GetFifoPlayer();
  player.SetFile(std::make_unique<FifoLogFile>());
  EXPECT_NEAR(video.GetAspectRatio(), 1.2198f, 0.00005f) << "nothing plays from an empty file";
  player.SetFile(std::make_unique<FifoLogFile>(FifoLogFile{{FifoFrame{}}}));
  EXPECT_FLOAT_EQ(video.GetAspectRatio(), 4.0f / 3);
  // The player belongs to the shared system, so the file is taken out again.
  player.SetFile(nullptr);

  // What a broken guest may leave there.
  SetTiming(video, 0, 0, 240, 0, 0, 1, 1023, 0);
  // With hbe at 1023 and hbs at 0 the line yields no usable width.
  EXPECT_FLOAT_EQ(video.GetAspectRatio(), 4.0f / 3);
}
