/*
 * Starts and stops the Vulkan backend, also under conditions in which it has to fail. After a
 * failed start the tests compare the alerts, check with ExpectIdle() that the globals are empty,
 * and then start again in the same process to show that nothing stands in the way. Faults come
 * from the environment, from windows that are missing or closed, from replaced entry points and
 * from damaged cache files. The validation layers report objects that outlive their device, and
 * TakeComplaints() hands over these reports.
 */
#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "Common/Files/FileUtil.h"
#include "Core/Config/GraphicsSettings.h"
#include "CountOf.h"
#include "VideoBackends/StartVideo.h"
#include "VideoBackends/Vulkan/Device/VulkanContext.h"
#include "VideoBackends/Vulkan/PipelineCache.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Pipelines/ShaderDiskCacheFile.h"
#include "Wrapped.h"
#include "video/suite/Canvas.h"

using namespace Vulkan;
using testing::HasSubstr;

namespace
{
void ExpectIdle()
{
  EXPECT_FALSE(g_gfx);
  EXPECT_FALSE(g_vk_context);
  // The entry points are globals that a start fills in, so a null here shows that the Vulkan
  // library has been let go as well.
  EXPECT_FALSE(vkCreateInstance);
}

VkResult RunOutOfMemory()
{
  return VK_ERROR_OUT_OF_HOST_MEMORY;
}
}  // namespace

TEST(VulkanStart, DescribesTheDeviceAndNamesItsObjects)
{
  TestVideo video;
  // There is one adapter, so index 5 has to fall back to the first, with a line in the log.
  video.Set(GraphicsSettings::Adapter, 5);
  ASSERT_TRUE(video.Start(VULKAN));
  EXPECT_THAT(video.TakeLog(), HasSubstr("adapter index out of range, selecting first adapter."));
  EXPECT_THAT(g_backend_info.adapters, testing::ElementsAre(HasSubstr("llvmpipe")));
  EXPECT_THAT(g_backend_info.aa_modes, testing::IsSupersetOf({1, 4}));
  EXPECT_EQ(DriverBugTable::GetDetails().vendor, DriverBugTable::Vendor::Mesa);

  std::string name;
  const Wrapped<vkSetDebugUtilsObjectNameEXT> naming(
      [&](VkDevice, const VkDebugUtilsObjectNameInfoEXT* info)
      {
        name = info->pObjectName;
        return VK_SUCCESS;
      });
  // The view is "Sky" but the character after it is a space and not a terminator. Vulkan takes C
  // strings, so passing the pointer on without a copy would give "Sky and sea".
  g_gfx->CreateTexture({.width = 1, .height = 1}, std::string_view("Sky and sea").substr(0, 3));
  EXPECT_EQ(name, "Sky");

  EXPECT_TRUE(g_gfx->IsHeadless());
  EXPECT_FALSE(g_gfx->BindBackbuffer());
}

TEST(VulkanStart, FailsWithoutADriverOrAWindowAndThenWorks)
{
  TestVideo video;
  VULKAN.prepare();
  // The loader keeps only drivers whose file name matches, and none does, so creating the instance
  // fails.
  setenv("VK_LOADER_DRIVERS_SELECT", "none", 1);
  EXPECT_FALSE(StartVideo("Vulkan", {}));
  EXPECT_EQ(CountOf(video.TakeAlerts(), "Failed to create Vulkan instance."), 1u);
  ExpectIdle();

  VULKAN.prepare();
  // The temporary window closes at the end of this statement, and only the description of it
  // remains. The loop thus tries a window without any handles and one whose handles are no longer
  // valid.
  const WindowSystemInfo gone = OpenX11Window(64, 48)->GetInfo();
  for (const WindowSystemInfo& window : {WindowSystemInfo{.type = WindowSystemType::X11}, gone})
  {
    EXPECT_FALSE(StartVideo("Vulkan", window));
    // The pattern has no room for a second line, so each failure must raise exactly one alert.
    EXPECT_THAT(video.TakeAlerts(), testing::MatchesRegex("Failed to create Vulkan [a-z .]*\n"));
    ExpectIdle();
  }

  EXPECT_TRUE(video.StartInWindow(VULKAN, 64, 48));
}

/// The leak check passes over the driver's memory, so nobody else would tell.
TEST(VulkanStart, TheJudgeNamesAnObjectThatOutlivesItsDevice)
{
  TestVideo video;
  ASSERT_TRUE(video.Start(VULKAN));
  const VkSemaphoreCreateInfo info{.sType = VK_STRUCTURE_TYPE_SEMAPHORE_CREATE_INFO};
  VkSemaphore forgotten;
  // Created with the plain Vulkan call, so the semaphore has no owner that would destroy it before
  // the device goes.
  ASSERT_EQ(vkCreateSemaphore(g_vk_context->Device(), &info, nullptr, &forgotten), VK_SUCCESS);
  video.Stop();
  EXPECT_THAT(video.TakeComplaints(),
              testing::ContainsRegex("VkSemaphore.*has not been destroyed"));
}

TEST(VulkanStart, LeavesNothingBehindWhereverItFails)
{
  // Each row breaks one entry point, and the alert tells at which step the start gave up. By
  // default the function is there but runs out of memory. In the first row it is null, as if the
  // driver lacked it.
  const struct Case
  {
    std::string_view function;
    const char* alerts;
    VkResult (*replacement)() = RunOutOfMemory;
  } cases[] = {
      {"vkCmdDraw", "Failed to create Vulkan device\n", nullptr},
      {"vkCreatePipelineCache", "Failed to initialize Vulkan object cache.\n"},
      {"vkCreateFramebuffer", "Failed to create Vulkan swap chain.\n"},
      {"vkCreateFence", "Failed to create Vulkan command buffers\n"},
      {"vkCreateImage", "Failed to create state tracker\n"},
      {"vkCreateQueryPool", "Failed to create query pool\nFailed to initialize renderer classes\n"},
  };

  // A start binds the entry points itself. This line of its log comes just before the device's.
  static const Case* broken;
  static PFN_vkGetDeviceProcAddr look_up;
  TestVideo video;
  Common::Log::LogDispatcher::AddListener(
      [](Common::Log::LogLevel, std::string_view line)
      {
        if (!broken || line.find("vulkan queue families") == line.npos)
          return;
        // The line must appear once per start. If it came again before the entry points are bound
        // anew, look_up would hold the replacement itself and the call would never end.
        look_up = vkGetDeviceProcAddr;
        vkGetDeviceProcAddr = [](VkDevice device, const char* name)
        {
          // This compares the text and not the pointers, since one side is a string_view.
          return name == broken->function
                     ? reinterpret_cast<PFN_vkVoidFunction>(broken->replacement)
                     : look_up(device, name);
        };
      });

  video.Set(GraphicsSettings::BackendMultithreading, true);
  for (const Case& c : cases)
  {
    SCOPED_TRACE(c.function);
    broken = &c;
    EXPECT_FALSE(video.StartInWindow(VULKAN, 64, 48));
    EXPECT_EQ(video.TakeAlerts(), c.alerts);
    ExpectIdle();
    // The judge names what outlives the device; a surface that stays is for the leak check.
    if (c.replacement)
      EXPECT_EQ(video.TakeComplaints(), "");
    else
      EXPECT_THAT(video.TakeComplaints(), testing::EndsWith("device function vkCmdDraw\n"));
  }
  // The listener stays registered, and the null makes it leave this last start alone.
  broken = nullptr;
  EXPECT_TRUE(video.StartInWindow(VULKAN, 64, 48));
}

TEST(VulkanStart, HandsTheDriverOnlyItsOwnPipelineCache)
{
  TestVideo video;
  ASSERT_TRUE(video.Start(VULKAN));
  ASSERT_TRUE(video.Start(VULKAN));
  const std::string path = MakeShaderCacheFilePath(APIType::Vulkan, "Pipeline", false, true);
  std::vector<u8> saved;
  // By now the file must hold exactly one record, and its value serves as the good cache from
  // which the damaged ones are made.
  ASSERT_EQ(ShaderDiskCacheFile(4).OpenAndRead(path, [&](auto, std::span<const u8> value)
                                               { saved.assign(value.begin(), value.end()); }),
            1u);

  // The offsets follow the header that Vulkan prescribes: length at 0, version at 4, vendor at 8,
  // device at 12 and the UUID in bytes 16 to 31. Writing 0xAB at 8 changes the lowest byte of
  // vendor 0x10005, which gives 0x100AB. The record of 31 bytes is one short of the header.
  const auto with = [&](std::size_t at, u8 value)
  {
    std::vector<u8> changed = saved;
    changed.at(at) = value;
    return changed;
  };
  const struct
  {
    std::vector<std::vector<u8>> records;
    const char* log_line = "";
    bool accepted = false;
    int cut_bytes = 0;
  } cases[] = {
      {.records = {saved}, .accepted = true},
      {.records = {saved}, .cut_bytes = 9},
      {{saved, saved}},
      {{{saved.begin(), saved.begin() + 31}}, "failed validation: Invalid header\n"},
      {{with(0, 31)}, "Invalid header length"},
      {{with(4, 2)}, "Invalid header version"},
      {{with(8, 0xAB)}, "Incorrect vendor ID (file: 0X100AB, device: 0X10005)"},
      {{with(12, 7)}, "Incorrect device ID (file: 0X7, device: 0X0)"},
      {{with(31, ~saved[31])}, "Incorrect UUID"},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(&c - cases);
    FileUtil::Delete(path);
    ShaderDiskCacheFile file(4);
    // The old file is gone, so this opens an empty one to which the records of the row are
    // appended.
    file.OpenAndRead(path, [](auto, auto) {});
    for (const u32 key = 1; const auto& record : c.records)
      file.Append(&key, record);
    file.Close();
    std::filesystem::resize_file(path, std::filesystem::file_size(path) - c.cut_bytes);

    // Neither 0 nor the size of the good cache, so the comparison also fails if the cache is never
    // created.
    std::size_t handed_over = 1;
    const Wrapped<vkCreatePipelineCache> create(
        [&](VkDevice device, const VkPipelineCacheCreateInfo* info, auto... rest)
        {
          handed_over = info->initialDataSize;
          return Wrapped<vkCreatePipelineCache>::real(device, info, rest...);
        });
    EXPECT_TRUE(PipelineCache().Open());
    EXPECT_EQ(handed_over, c.accepted ? saved.size() : 0);
    EXPECT_THAT(video.TakeLog(), HasSubstr(c.log_line));
    // A record with a wrong header costs the whole file. A cut or doubled record is refused
    // without a log line, and a file is there afterwards.
    EXPECT_EQ(FileUtil::Exists(path), *c.log_line == 0);
  }

  // The stop comes before the deletion, so a file found at the end could only stem from the run
  // with the shader cache turned off.
  video.Stop();
  FileUtil::Delete(path);
  video.Set(GraphicsSettings::ShaderCache, false);
  ASSERT_TRUE(video.Start(VULKAN));
  video.Stop();
  EXPECT_FALSE(FileUtil::Exists(path));
}
