/*
 * Compiles small GLSL texts to SPIR-V and checks the reports of failures, the debug information,
 * the names of descriptors and the handling of includes. The fixture starts video on a recording
 * backend, whose log and alerts the tests take after each compilation. ShaderIncludeHandler is
 * passed to the compiler to resolve includes; the last two tests call it directly to reach its
 * limits.
 */
#include <filesystem>

#include <gmock/gmock.h>

#include "Common/Files/RegularFile.h"
#include "CompileAsVulkan.h"
#include "FileTree.h"
#include "VideoBackends/Vulkan/DescriptorUses.h"
#include "VideoCommon/ShaderGen/ShaderIncludeHandler.h"
#include "VideoCommon/VideoSettings.h"
#include "video/RecordingBackend.h"
#include "video/TestVideo.h"

namespace
{
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class SpirvCompiler : public testing::Test
{
protected:
  // In SetUp and not a constructor, because ASSERT_TRUE returns from the function; after such a
  // failure the test's body doesn't run.
  void SetUp() override { ASSERT_TRUE(video.Start(backend)); }

  /// The file that an alert names.
  static std::string DumpName(const std::string& alert)
  {
    // The alert has to contain this opening; the name runs from there to the closing bracket at
    // the end of the line.
    constexpr std::string_view opening = "(written to ";
    const std::size_t start = alert.find(opening) + opening.size();
    return alert.substr(start, alert.find(")\n", start) - start);
  }

  // Declared before video, so it is destroyed after it and outlives its use there.
  RecordingBackend backend;
  TestVideo video;
};

TEST_F(SpirvCompiler, DumpsEachFailureToAFileOfItsOwn)
{
  EXPECT_FALSE(CompileAsVulkan(ShaderStage::Pixel, "void main() { nonsense; }"));
  const std::string parse_alert = video.TakeAlerts();
  EXPECT_THAT(parse_alert, AllOf(testing::StartsWith("Failed to parse shader (written to "),
                                 HasSubstr("Debug info:\n"), HasSubstr("'nonsense'")));
  EXPECT_THAT(DumpName(parse_alert), testing::ContainsRegex("/bad_ps_Recording_[0-9]+.txt$"));
  // The file holds the source first, then the message and the log. A text that fails to parse
  // isn't linked, so it has no program log.
  EXPECT_THAT(ReadWholeFile(DumpName(parse_alert)),
              AllOf(HasSubstr("nonsense; }\nFailed to parse shader\nShader Info Log:\n"),
                    Not(HasSubstr("Program Info Log:")), HasSubstr("\nPelorin Version: "),
                    testing::EndsWith("\nVideo Backend: Recording")));

  // A function that is declared but has no body parses well and fails only when linked.
  EXPECT_FALSE(CompileAsVulkan(ShaderStage::Pixel, "void missing(); void main() { missing(); }"));
  const std::string link_alert = video.TakeAlerts();
  EXPECT_THAT(link_alert, testing::StartsWith("Failed to link program"));
  EXPECT_NE(DumpName(link_alert), DumpName(parse_alert));
  EXPECT_THAT(ReadWholeFile(DumpName(link_alert)),
              testing::ContainsRegex("Program Info Log:\n.*missing"));
}

TEST_F(SpirvCompiler, KeepsTheSourceAndValidatesOnlyWithTheValidationLayer)
{
  for (const bool validation : {true, false})
  {
    g_video_settings.backend_validation = validation;
    VideoSettings::UpdateActive();
    // Empties the log, so the check at the end of the round sees only what the compilation wrote.
    video.TakeLog();
    const auto code = CompileAsVulkan(ShaderStage::Vertex, "void main() {} // a remark", true);
    ASSERT_TRUE(code);
    // SPIR-V packs the characters of a string four to a word, lowest byte first, so on a
    // little-endian machine the source can be searched for as plain text.
    const std::string_view bytes(reinterpret_cast<const char*>(code->data()), 4 * code->size());
    // A remark does nothing in the shader, so it can be found only if the source itself was
    // embedded. Both rounds ask for that, and the setting decides.
    EXPECT_EQ(bytes.find("a remark") != bytes.npos, validation);
    // The second word of a module is its version: 0x10300 is SPIR-V 1.3.
    EXPECT_EQ((*code)[1], 0x10300u);
    EXPECT_EQ(video.TakeLog(), "");
  }
}

TEST_F(SpirvCompiler, GivesVulkanNamesThatCanBeRemoved)
{
  auto code = CompileAsVulkan(ShaderStage::Pixel, R"(
SAMPLER_BINDING(3) uniform sampler2D picture;
FRAGMENT_OUTPUT_LOCATION(0) out vec4 colour;
void main() { colour = texture(picture, vec2(0)); })");
  ASSERT_TRUE(code);
  // The first round expects the name from the source; the second, after RemoveNames, expects it
  // gone with the binding still 3.
  for (const char* const name : {"picture", ""})
  {
    const auto uses = Vulkan::FindDescriptorUses(*code);
    ASSERT_TRUE(uses && uses->size() == 1);
    EXPECT_EQ(uses->front().name, name);
    EXPECT_EQ(uses->front().binding, 3u);
    Spirv::RemoveNames(*code);
  }
}

// A case compiles only if VALUE was defined by a file that its includes reached, so success proves
// that the right text arrived and not just that a file was found.
TEST_F(SpirvCompiler, IncludesFilesBelowTheTwoFoldersAndNothingElse)
{
  namespace fs = std::filesystem;
  constexpr std::string_view VALUE = "#define VALUE 1.0\n";
  const TemporaryFolder root;
  root.Write("mod/value.glsl", VALUE);
  root.Write("mod/empty.glsl", "");
  // This name counts from the top folder, while the one in deeper.glsl counts from that file's own
  // folder. The nested case needs both lookups.
  root.Write("mod/sub/nested.glsl", "#include \"sub/deeper.glsl\"\n");
  root.Write("mod/sub/deeper.glsl", "#include \"neighbour.glsl\"\n");
  root.Write("mod/sub/neighbour.glsl", VALUE);
  root.Write("mod/to_system.glsl", "#include <shared.glsl>\n");
  // Includes itself once more, but the guard leaves the second copy empty and ends the recursion.
  // itself.glsl has no guard and must be refused.
  root.Write("mod/guarded.glsl",
             "#ifndef G\n#define G\n#include \"guarded.glsl\"\n#define VALUE 1.0\n#endif\n");
  root.Write("mod/itself.glsl", "#include \"itself.glsl\"\n");
  root.Write("system/shared.glsl", VALUE);
  // The folder's name begins like mod, so comparing paths as bare strings would wrongly place it
  // below mod.
  const std::string secret = root.Write("mod-private/secret.glsl", VALUE);
  fs::create_symlink(secret, root / "mod/link.glsl");
  // The handler's own folder is a link as well. It has to accept files below the link's target and
  // still refuse link.glsl, whose target lies outside.
  fs::create_directory_symlink(root / "mod", root / "active");
  ShaderIncludeHandler includes(root / "active", root / "system");

  const struct
  {
    std::vector<std::string> names;
    bool found;
  } cases[] = {
      {{"\"value.glsl\""}, true},
      {{"<shared.glsl>"}, true},
      {{"\"shared.glsl\""}, true},
      {{"\"empty.glsl\"", "\"value.glsl\"", "\"value.glsl\""}, true},
      {{"\"sub\\nested.glsl\""}, true},
      {{"\"to_system.glsl\""}, true},
      {{"\"guarded.glsl\""}, true},
      {{"\"missing.glsl\""}, false},
      {{"\"sub\""}, false},
      {{"\"itself.glsl\""}, false},
      {{"\"../mod-private/secret.glsl\""}, false},
      {{"\"" + secret + "\""}, false},
      {{"\"link.glsl\""}, false},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.names[0]);
    std::string text;
    for (const std::string& name : c.names)
      text += "#include " + name + "\n";
    text += "void main() { float x = VALUE; }\n";

    for (const ShaderStage stage : {ShaderStage::Pixel, ShaderStage::Compute})
    {
      EXPECT_EQ(CompileAsVulkan(stage, text, false, &includes).has_value(), c.found);
      if (!c.found)
      {
        // Taking the alerts here also leaves none for the next stage, which must raise its own.
        EXPECT_THAT(video.TakeAlerts(), HasSubstr("Could not process include directive"));
      }
    }
  }

  // Without a handler, even a file that exists can't be included.
  EXPECT_FALSE(CompileAsVulkan(ShaderStage::Pixel, "#include \"value.glsl\"\nvoid main() {}\n"));
  EXPECT_THAT(video.TakeAlerts(), HasSubstr("Could not process include directive"));
}

/// Follows includes as a reader does that goes on after a refusal. Returns how many it got.
std::size_t IncludeItselfTenTimes(ShaderIncludeHandler& includes, std::size_t depth)
{
  if (!includes.includeLocal("itself.glsl", "", depth))
    return 0;
  std::size_t count = 1;
  // Ten tries at each level would grow tenfold with depth, so only the handler's refusals end
  // this.
  for (int i = 0; i < 10; ++i)
    count += IncludeItselfTenTimes(includes, depth + 1);
  return count;
}

// The first include plus 256 below it succeed. The second directive gets as many, so the count
// starts afresh with an include at depth 1.
TEST(ShaderIncludeHandler, LimitsWhatOneDirectiveCanPullIn)
{
  const TemporaryFolder folder;
  folder.Write("itself.glsl", "");
  ShaderIncludeHandler includes(folder.Path().string(), "");
  for (int directive = 0; directive < 2; ++directive)
    EXPECT_EQ(IncludeItselfTenTimes(includes, 1), 1u + 256);
}

TEST(ShaderIncludeHandler, LimitsTheSizeOfAWholeText)
{
  const TemporaryFolder folder;
  // Sets the size without writing contents: four such files fill the limit exactly.
  std::filesystem::resize_file(folder.Write("large", ""), FileUtil::MAX_TEXT_FILE_SIZE / 4);
  ShaderIncludeHandler includes(folder.Path().string(), "");
  for (const u64 size : {u64(0), u64(1), FileUtil::MAX_TEXT_FILE_SIZE})
  {
    // The text's own size counts too: from 0 four quarters fit, from 1 only three, and a text at
    // the limit leaves room for none.
    includes.StartText(size);
    int count = 0;
    while (auto* const result = includes.includeLocal("large", "", 1))
    {
      // Releasing a result doesn't give its size back, or this loop would never end.
      includes.releaseInclude(result);
      ++count;
    }
    EXPECT_EQ(count, size == 0 ? 4 : size == 1 ? 3 : 0);
  }
}
}  // namespace
