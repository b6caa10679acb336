// The watcher, both loaders and the video thread at once.
#include <fmt/core.h>

#include <thread>

#include "Core/Config/GraphicsSettings.h"
#include "CountOf.h"
#include "Eventually.h"
#include "FileTree.h"
#include "Source/Core/VideoCommon/Present/Frames.h"
#include "Source/Core/VideoCommon/Textures/TextureRig.h"
#include "VideoCommon/Resources/CustomResourceManager.h"
#include "video/RecordingBackend.h"

namespace
{
constexpr u32 TEXTURES = 8, SMALL = 64, LARGE = 128;
/// Leaves the assets room for two large textures.
constexpr u64 PHYSICAL_MEMORY = (u64(2) << 30) + 2 * LARGE * LARGE * 4;

/// Each has a height of its own, and so a name.
GuestTexture Nth(u32 index)
{
  return {0x100000, TextureFormat::RGBA8, 32, 32 + 4 * index};
}

/// Runs a frame, and counts the textures that are so wide in it.
u32 CountOfWidth(u32 width)
{
  u32 count = 0;
  for (u32 i = 0; i < TEXTURES; ++i)
    count += Load(Nth(i))->texture->GetWidth() == width;
  OutputXFB(16, 16);
  return count;
}
}  // namespace

TEST(BusyPack, IsRewrittenEvictedAndStoppedWhileFramesRun)
{
  RecordingBackend backend;
  TestVideo video;
  Config::SetGameId("GXQE01");
  video.Set(GraphicsSettings::HiresTextures, true);

  const auto save_all = [&](const std::string& png)
  {
    for (u32 i = 0; i < TEXTURES; ++i)
    {
      video.user_directory.Write(
          fmt::format("Load/Textures/GXQE01/tex1_32x{}_$_6.png", Nth(i).height), png);
    }
  };
  const auto make_png = [&](int side)
  {
    Picture(side, side).Save(video.user_directory / "made.png");
    return ReadWholeFile(video.user_directory / "made.png");
  };
  const std::string small = make_png(SMALL), large = make_png(LARGE);
  const auto start = [&]
  {
    ASSERT_TRUE(video.Start(backend));
    video.system.GetCustomResourceManager().Shutdown();
    video.system.GetCustomResourceManager().Initialize(PHYSICAL_MEMORY);
  };

  save_all(large);
  {
    const std::jthread author(
        [&](std::stop_token stop)
        {
          for (; !stop.stop_requested(); std::this_thread::yield())
            save_all(large);
        });
    const std::jthread notifier(
        [&](std::stop_token stop)
        {
          for (; !stop.stop_requested(); std::this_thread::yield())
            video.system.GetCustomResourceManager().ReloadAsset("tex1_32x32_$_6");
        });
    for (int run = 0; run < 4; ++run)
    {
      start();
      video.TakeLog();
      ASSERT_TRUE(Eventually(
          [&]
          {
            CountOfWidth(LARGE);
            return video.TakeLog().find("Unloading asset") != std::string::npos;
          }));
    }
  }

  // Whatever was lost on the way, the last save is what shows.
  save_all(small);
  EXPECT_TRUE(Eventually([] { return CountOfWidth(SMALL) == TEXTURES; }));
}
