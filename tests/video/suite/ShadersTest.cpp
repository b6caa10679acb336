/*
 * Checks that shader sources can include files from the user directory, and that a source which
 * fails to compile is dumped to a file that the alert names.
 */
#include <filesystem>

#include "Common/Files/FileUtil.h"
#include "Common/Files/UserPaths.h"
#include "VideoCommon/ShaderGen/ShaderIncludeHandler.h"
#include "video/suite/Canvas.h"

using testing::HasSubstr;

TEST_P(EveryRenderer, IncludesFilesInShaders)
{
  ASSERT_TRUE(Start());
  video.user_directory.Write("own/outer.glsl", "#include \"inner.glsl\"\n#define RED 0.2\n");
  video.user_directory.Write("own/inner.glsl", "#define GREEN 0.6\n");
  // The shader names outer.glsl, which in turn includes inner.glsl, so the handler must also
  // resolve an include found inside an included file.
  ShaderIncludeHandler handler(video.user_directory / "own/", video.user_directory / "shared/");

  Canvas canvas(1, 1);
  canvas.Use({.pixel_text = "#include \"outer.glsl\"\n"
                            "void main() { ocol0 = float4(RED, GREEN, 0, 1); }",
              .include_handler = &handler});
  canvas.Fill({0, 0, 1, 1});
  // 0.2 * 255 = 51 comes from the outer file and 0.6 * 255 = 153 from the inner one.
  ExpectDrawn(canvas.Read().At(0, 0), {51, 153, 0});
}

TEST_P(EveryRenderer, KeepsAShaderThatDoesNotCompile)
{
  ASSERT_TRUE(Start());
  EXPECT_FALSE(g_gfx->CreateShaderFromSource(ShaderStage::Pixel, "void main() { no_such_thing; }"));

  const std::filesystem::directory_iterator dumps(
      FileUtil::LookUpUserPath(FileUtil::UserPathIndex::FailedShaders));
  // The iterator must not be dereferenced at the end, so an empty directory stops the test here.
  // The first entry is taken to be the dump.
  ASSERT_NE(dumps, end(dumps));
  EXPECT_THAT(video.TakeAlerts(), HasSubstr(dumps->path().filename().string()));
  std::string dump;
  FileUtil::LoadFileContents(dumps->path(), &dump);
  EXPECT_THAT(dump, AllOf(HasSubstr("no_such_thing"), HasSubstr("Video Backend: ")));
  video.TakeComplaints();
}
