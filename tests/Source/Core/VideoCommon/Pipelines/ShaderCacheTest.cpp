/*
 * Runs the shader cache through whole starts and draws, and judges it by the pipelines and shaders
 * that it asks for. DrawScene is the common load. The fixture's tests count calls on a recording
 * backend from the last Forget on, so that has to come right before the calls of interest. The
 * last test takes real renderers and damages their disk caches between two starts.
 */
#include "VideoCommon/Pipelines/ShaderCache.h"

#include <cstring>
#include <filesystem>

#include "Common/Files/FileUtil.h"
#include "Common/Files/UserPaths.h"
#include "Core/Config/GraphicsSettings.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Pipelines/PipelineUidCacheFile.h"
#include "VideoCommon/Pipelines/PipelineUidRecord.h"
#include "VideoCommon/Pipelines/ShaderDiskCacheFile.h"
#include "VideoCommon/VideoEvents.h"
#include "VideoCommon/VideoSettings.h"
#include "video/RecordingBackend.h"
#include "video/Scene.h"
#include "video/TestVideo.h"

using testing::HasSubstr;

namespace
{
/// Three pipelines of two pixel shaders.
void DrawScene()
{
  // The second quad differs by its blending and shares the pixel shader of the first; the alpha
  // test of the third needs another. At {3, 1} the first two add up: 200 + 1, 100 + 2, 50 + 3.
  Scene scene;
  scene.Quad({0, 0, 4, 4}, {200, 100, 50});
  scene.Blend(SrcBlendFactor::One, DstBlendFactor::One).Quad({2, 0, 4, 4}, {1, 2, 3});
  scene.Opaque().BP(BP_ALPHA_TEST, 0x3C0080).Quad({4, 0, 8, 4}, {9, 8, 7}).Flush();
}

class ShaderCacheTest : public testing::Test
{
protected:
  void SetMode(ShaderCompilationMode mode)
  {
    video.Set(GraphicsSettings::ShaderCompilationMode, int(mode));
  }
  void EndFrame() { video.system.GetVideoEvents().frame_end.Trigger(); }
  static std::string UidCachePath()
  {
    return FileUtil::LookUpUserPath(FileUtil::UserPathIndex::PipelineUidCaches) +
           Config::GetGameId() + ".uidcache";
  }

  RecordingBackend backend;
  TestVideo video;
};
}  // namespace

TEST_F(ShaderCacheTest, CompilesEachThingOnceAndAFailureToo)
{
  ASSERT_TRUE(video.Start(backend));
  backend.Forget();
  for (int frame = 0; frame < 2; frame++)
    DrawScene();
  EXPECT_EQ(backend.Count("CreatePipeline"), 3u);
  // Two pixel shaders and one more that the three pipelines share. The second frame adds nothing.
  EXPECT_EQ(backend.Count("CreateShaderFromSource"), 3u);
  EXPECT_EQ(g_video_statistics.pixel_shaders_alive, 2);

  backend.failing_call = "CreateShaderFromSource";
  backend.Forget();
  for (int frame = 0; frame < 2; frame++)
  {
    // This alpha test and the copy pipeline are both new, so both have to be compiled and fail.
    // The second round must not try again, which leaves two attempts.
    Scene().BP(BP_ALPHA_TEST, 0x390080).Quad({0, 0, 4, 4}).Flush();
    EXPECT_FALSE(g_shader_cache->GetEFBCopyToRAMPipeline({}));
    DrawScene();
  }
  EXPECT_EQ(backend.Count("CreateShaderFromSource"), 2u);
  // The three pipelines from before go on drawing in both rounds; the quad that has none is
  // dropped.
  EXPECT_EQ(backend.draws.size(), 6u);
}

TEST_F(ShaderCacheTest, StandsInOrSkipsUntilAWorkerIsDone)
{
  backend.capabilities.supports_background_compiling = true;
  // With the disk cache on, the second mode could load what the first has compiled and would not
  // have to wait.
  video.Set(GraphicsSettings::ShaderCache, false);
  for (const auto mode :
       {ShaderCompilationMode::AsynchronousUber, ShaderCompilationMode::AsynchronousSkip})
  {
    SetMode(mode);
    ASSERT_TRUE(video.Start(backend));
    backend.Forget();
    Scene scene;
    scene.Quad({0, 0, 4, 4}).Flush();
    if (mode == ShaderCompilationMode::AsynchronousSkip)
      EXPECT_TRUE(backend.draws.empty());
    else
      EXPECT_EQ(backend.draws.at(0).pipeline->GetConfig().usage, AbstractPipelineUsage::GXUber);

    // Though nothing changes.
    while (backend.draws.empty() ||
           backend.draws.back().pipeline->GetConfig().usage != AbstractPipelineUsage::GX)
    {
      // Without the old draws, back() is what this very frame used. It may still have drawn
      // nothing, so the condition asks for that first.
      backend.draws.clear();
      EndFrame();
      scene.Quad({0, 0, 4, 4}).Flush();
    }
    // However many frames had to wait, the pipeline was ordered once.
    EXPECT_EQ(backend.Count("CreatePipeline usage 0"), 1u);
  }
}

TEST_F(ShaderCacheTest, PrecompilesWhatTheGameHasUsedAndSkipsDamagedRecords)
{
  // The id becomes part of a file name: the three characters ../ turn into ___, which keeps the
  // file in its folder.
  Config::SetGameId("../GXQE01");
  // The start then waits for the recorded pipelines, so the count right after it is final.
  g_video_settings.wait_for_shaders_before_starting = true;
  ASSERT_TRUE(video.Start(backend));
  DrawScene();
  PipelineUidCacheFile().OpenAndRead(UidCachePath());  // as a second program would
  video.Stop();
  std::string sound;
  ASSERT_TRUE(FileUtil::LoadFileContents(UidCachePath(), &sound));
  // A header of 8 bytes and three records: the second opening has neither cut the file nor added
  // to it.
  ASSERT_EQ(sound.size(), 8 + 3 * sizeof(PipelineUidRecord));
  EXPECT_THAT(UidCachePath(), testing::EndsWith("/___GXQE01.uidcache"));

  const auto with = [&](std::size_t at, u8 byte)
  { return sound.substr(0, at) + char(byte) + sound.substr(at + 1); };
  struct
  {
    const char* name;
    std::string file;
    // Offsets are after the 8 bytes of header. A record has 692 bytes and begins with the vertex
    // declaration: the position's format at 4, its components at 8, its switch at 16. The vertex
    // shader's uid follows at 244 and takes 84 bytes, so the geometry shader's is at 328, where
    // 0x2F puts 15 into the low four bits, below the primitive type. A length that is no whole
    // number of records costs the entire file, a bad record just itself.
    std::size_t precompiled;
  } const cases[] = {
      {"sound", sound, 3},
      {"cut at a record", sound.substr(0, 8 + 692), 1},
      {"cut inside a record", sound.substr(0, sound.size() - 1), 0},
      {"another version", with(4, 7), 0},
      {"no position", with(8 + 16, 0), 2},
      {"a switch that is no bool", with(8 + 16, 2), 2},
      {"position format 9", with(8 + 4, 9), 2},
      {"five components", with(8 + 8, 5), 2},
      {"14 texgens in the vertex shader", with(8 + 244 + 3, 0x07), 2},
      {"15 texgens in the geometry shader", with(8 + 328, 0x2F), 2},
  };
  for (const auto& c : cases)
  {
    FileUtil::StoreFileContents(UidCachePath(), c.file);
    backend.Forget();
    ASSERT_TRUE(video.Start(backend));
    EXPECT_EQ(backend.Count("CreatePipeline usage 0"), c.precompiled) << c.name;
    // Compiles what the start could not, so the count comes to three whatever the damage.
    DrawScene();
    EXPECT_EQ(backend.Count("CreatePipeline usage 0"), 3u) << c.name;
    video.Stop();
  }
  // The game id is process-wide and would go on naming the files of later tests.
  Config::SetGameId("");
}

TEST(ShaderCache, LoadsFromDiskAtTheSecondStart)
{
  for (const Renderer& renderer : {VULKAN, OPENGL})
  {
    SCOPED_TRACE(renderer);
    TestVideo video;
    const auto start_and_draw = [&]
    {
      EXPECT_TRUE(video.Start(renderer));
      DrawScene();
      EXPECT_EQ(Scene().ColourAt({3, 1}), (Colour{201, 102, 53}));
      video.Stop();
      return video.TakeLog();
    };
    start_and_draw();
    // Read after a start, which fills in what the backend can do.
    const bool keeps_shaders = g_backend_info.supports_shader_binaries;
    EXPECT_THAT(start_and_draw(),
                HasSubstr(keeps_shaders ? "Loaded 2 cached shaders" : "Loaded 2 cached pipelines"));

    const std::string folder = FileUtil::LookUpUserPath(FileUtil::UserPathIndex::ShaderCaches);
    for (const auto& cache : std::filesystem::directory_iterator(folder))
    {
      std::string file;
      ASSERT_TRUE(FileUtil::LoadFileContents(cache.path(), &file));
      if (file.empty())
        continue;
      file[file.size() * 3 / 4] ^= 0x10;
      FileUtil::StoreFileContents(cache.path(), file);
    }
    start_and_draw();
    if (keeps_shaders)
      continue;

    // The first blob now is one that the driver refuses.
    const std::string path =
        MakeShaderCacheFilePath(g_backend_info.api_type, "specialized-pipeline", true, true);
    std::vector<std::pair<PipelineUidRecord, std::vector<u8>>> records;
    ShaderDiskCacheFile file(sizeof(PipelineUidRecord));
    file.OpenAndRead(path,
                     [&](std::span<const u8> key, std::span<const u8> value)
                     {
                       auto& [uid, blob] = records.emplace_back();
                       std::memcpy(&uid, key.data(), key.size());
                       blob.assign(value.begin(), value.end());
                     });
    // Appending stores the altered blob as a sound record, so it passes the file's own checks and
    // gets as far as the driver. The bit flipped further up was for those checks.
    records.at(0).second.at(0) ^= 1;
    file.Create(path);
    for (const auto& [uid, blob] : records)
      file.Append(&uid, blob);
    // The file belongs to whoever has it open, so it is given up before the next start.
    file.Close();
    EXPECT_THAT(start_and_draw(), HasSubstr("Discarding."));
    video.TakeComplaints();
  }
}
