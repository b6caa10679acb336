/*
 * Follows GL programs from their shader text to their end: includes are put in, programs are
 * linked or dumped, shared between equal pipelines, and saved as binaries and loaded again. Where
 * it matters which program is really in use, a Triangle is drawn and its colour tells.
 */
#include "Common/Files/FileUtil.h"
#include "Common/Files/UserPaths.h"
#include "Source/Core/VideoBackends/OGL/Triangle.h"
#include "VideoBackends/OGL/Shaders/OGLPipeline.h"
#include "VideoBackends/OGL/Shaders/ShaderIncludes.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/ShaderGen/ShaderIncludeHandler.h"

using testing::HasSubstr;

namespace
{
// The cast holds only while the OpenGL backend runs, and the pipeline must not be null.
GLuint ProgramOf(const std::unique_ptr<AbstractPipeline>& pipeline)
{
  return static_cast<const OGL::OGLPipeline&>(*pipeline).GetProgram().program;
}
}  // namespace

TEST(OpenGLProgram, IsSharedUntilItsLastPipelineGoes)
{
  TestVideo video;
  ASSERT_TRUE(video.Start(OPENGL));
  const Triangle triangle;
  auto first = triangle.MakePipeline(), second = triangle.MakePipeline();
  // A bare number that keeps nothing alive, so it can be asked about after the pipelines are gone.
  const GLuint program = ProgramOf(first);
  EXPECT_EQ(ProgramOf(second), program);

  first.reset();
  EXPECT_EQ(triangle.DrawWith(second.get()), Triangle::COLOUR);
  second.reset();
  // GL keeps a deleted program for as long as it is in use, so the renderer must also have let go
  // of it.
  EXPECT_FALSE(glIsProgram(program));
  EXPECT_EQ(triangle.DrawWith(nullptr), (Colour{0, 0, 0, 0}));
}

TEST(OpenGLProgram, ComesBackFromItsBinary)
{
  TestVideo video;
  ASSERT_TRUE(video.Start(OPENGL));
  ASSERT_TRUE(g_backend_info.supports_pipeline_cache_data);
  std::vector<u8> data;
  {
    const Triangle triangle;
    const auto first = triangle.MakePipeline(), second = triangle.MakePipeline();
    data = first->GetCacheData();
    ASSERT_GT(data.size(), 4);
    // The second pipeline shares the program of the first and has no data to give, so a program is
    // saved only once.
    EXPECT_TRUE(second->GetCacheData().empty());
  }

  // Its own shaders would draw white.
  ASSERT_TRUE(video.Start(OPENGL));
  const Triangle white("void main() { ocol0 = float4(1); }");
  // The Triangle's own colour proves that the binary was used and the white shader wasn't.
  EXPECT_EQ(white.DrawWith(white.MakePipeline(data).get()), Triangle::COLOUR);
  EXPECT_TRUE(white.MakePipeline(data)->GetCacheData().empty());
  // Three bytes are too few to be tried, so the shaders are compiled as if there were no data.
  EXPECT_EQ(white.DrawWith(white.MakePipeline(std::span(data).first(3)).get()),
            (Colour{255, 255, 255}));

  // Data that is long enough but broken gives no pipeline at all; there is no falling back on the
  // shaders here.
  EXPECT_FALSE(white.MakePipeline(std::span(data).first(data.size() / 2)));
  data[0] ^= 1;
  EXPECT_FALSE(white.MakePipeline(data));
  EXPECT_THAT(video.TakeLog(), HasSubstr("Failed to create GL program from program binary."));
  EXPECT_THAT(video.TakeComplaints(), HasSubstr("glProgramBinary"));
}

TEST(OpenGLProgram, ThatDoesNotLinkIsDumped)
{
  TestVideo video;
  ASSERT_TRUE(video.Start(OPENGL));
  // The function is declared but has no body, so the shader compiles and only the link fails.
  EXPECT_FALSE(Triangle("float4 nowhere(); void main() { ocol0 = nowhere(); }").MakePipeline());

  const std::filesystem::directory_iterator dumps(
      FileUtil::LookUpUserPath(FileUtil::UserPathIndex::FailedShaders));
  ASSERT_NE(dumps, end(dumps));
  EXPECT_THAT(dumps->path().filename().string(), testing::StartsWith("bad_p_OGL_"));
  EXPECT_THAT(video.TakeAlerts(),
              testing::StartsWith("Failed to link shaders: " + dumps->path().string()));
  std::string dump;
  FileUtil::LoadFileContents(dumps->path(), &dump);
  EXPECT_THAT(dump,
              testing::ContainsRegex(
                  "^#version 450.*gl_Position.*#version 450.*nowhere.*Video Backend: OpenGL$"));
  video.TakeComplaints();
}

TEST(OpenGLProgram, HasItsIncludesPutIn)
{
  const TemporaryFolder folder;
  folder.Write("own/a", "own a");
  folder.Write("own/nested", "#include <b>\nend\n");
  folder.Write("own/self", "#include \"self\"\n");
  folder.Write("shared/a", "shared a\n");
  folder.Write("shared/b", "shared b\n");
  // Quotes look in "own/" first and angle brackets in "shared/". An included text without a
  // newline at its end gets one, so that the next line stays a line of its own. A file that
  // includes itself keeps that line as text, which ends the recursion, and so does any line that
  // is malformed or names an unknown file.
  const std::pair<const char*, const char*> cases[] = {
      {"x\n\n#include \"a\"\ny", "x\n\nown a\ny\n"},
      {"#include\t<a> // why\r\n", "shared a\n"},
      {"#include \"nested\"", "shared b\nend\n"},
      {"#include \"self\"", "#include \"self\"\n"},
      {"  #include \"a\"\n\t# \tinclude<a>\n", "own a\nshared a\n"},
      {"#include <unknown>\n#include <a\n#include \"\n#include a\n#included <a>\nx #include <a>\n",
       "#include <unknown>\n#include <a\n#include \"\n#include a\n#included <a>\nx #include <a>\n"},
  };
  for (const auto& [text, expected] : cases)
  {
    // A new handler for each text, so that none begins with what an earlier one has included.
    ShaderIncludeHandler handler(folder / "own/", folder / "shared/");
    EXPECT_EQ(OGL::ResolveShaderIncludes(&handler, text), expected);
  }
}
