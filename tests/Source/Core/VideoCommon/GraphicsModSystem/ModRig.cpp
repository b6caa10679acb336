/*
 * Builds mods in a temporary folder, hands them to the launcher and runs the video with the
 * result. The Write methods and Edit only change files; Add enters a folder into `list`, and
 * nothing reaches the video until Start applies that list and copies the launcher's answers into
 * the configuration. Start also makes the `scene` to draw with, after which EndFrame yields the
 * finished picture.
 */
#include "Source/Core/VideoCommon/GraphicsModSystem/ModRig.h"

#include <filesystem>

#include <fmt/core.h>

#include "Common/Files/FolderWalk.h"
#include "Common/Files/RegularFile.h"
#include "Common/Files/UserPaths.h"
#include "Core/Config/GraphicsSettings.h"
#include "VideoCommon/Present/Presenter.h"
#include "launcher/mods/ModChoices.h"

std::string Target(std::string_view type, std::string_view texture_filename)
{
  return fmt::format(R"({{"type": "{}", "texture_filename": "{}"}})", type, texture_filename);
}

ModRig::ModRig()
{
  Config::SetGameId(GAME_ID);
}

// Members are destroyed only after this body, so without the explicit stop the video would still
// be running when the game's ID is cleared.
ModRig::~ModRig()
{
  video.Stop();
  Config::SetGameId("");
}

// Gives each feature a group of its own, numbered from 0: two features of the mod "a" use the
// groups "a0" and "a1". The index goes up only in the second format call, so both calls see the
// same number.
void ModRig::WriteMod(const std::string& name, const std::vector<Feature>& features,
                      std::string_view assets)
{
  std::string groups, uses;
  for (int index = 0; const auto& [target, action, data] : features)
  {
    const char* const comma = index == 0 ? "" : ",";
    groups += fmt::format(R"({}{{"name": "{}{}", "targets": [{}]}})", comma, name, index, target);
    uses += fmt::format(R"({}{{"group": "{}{}", "action": "{}", "action_data": {}}})", comma, name,
                        index++, action, data);
  }
  folders.Write(
      name + "/metadata.json",
      fmt::format(
          R"({{"meta": {{"title": "{}"}}, "groups": [{}], "features": [{}], "assets": [{}]}})",
          name, groups, uses, assets));
}

// The material asset is named after the mod and its shader has " shader" added, which is the name
// that WriteMaterial refers to. Change them together.
void ModRig::WriteMaterialMod(const std::string& name, const std::string& target,
                              std::string_view pixel_code, std::string_view further_assets)
{
  WriteMod(name, {{target, "custom_pipeline", fmt::format(R"({{"material_asset": "{}"}})", name)}},
           fmt::format(R"({{"name": "{0}", "data": {{"metadata": "material.json"}}}},
                          {{"name": "{0} shader", "data": {{"metadata": "shader.json",
                            "vertex_shader": "shader.vert", "pixel_shader": ".\\shader.frag"}}}}{1}{2})",
                       name, further_assets.empty() ? "" : ",", further_assets));
  WriteMaterial(name, "");
  WriteShaderMetadata(name, "");
  // Copying throws if the file exists, so a mod of one name can be written only once in a test.
  // WriteMaterial and WriteShaderMetadata can be called again.
  std::filesystem::copy(EXAMPLE_MOD "/shaders/dim.vert", folders / (name + "/shader.vert"));
  folders.Write(name + "/shader.frag", fmt::format(R"(
void process_fragment(in PelorinFragmentInput frag_input, out PelorinFragmentOutput frag_output)
{{
  pelorin_process_emulated_fragment(frag_input, frag_output);
{}
}})",
                                                   pixel_code));
}

void ModRig::WriteMaterial(const std::string& mod, std::string_view properties,
                           std::string_view textures, std::string_view next)
{
  folders.Write(mod + "/material.json",
                fmt::format(R"({{"shader_asset": "{} shader", "next_material_asset": "{}",
                                 "properties": [{}], "textures": [{}]}})",
                            mod, next, properties, textures));
}

void ModRig::WriteShaderMetadata(const std::string& mod, std::string_view properties,
                                 std::string_view samplers)
{
  folders.Write(mod + "/shader.json",
                fmt::format(R"({{"properties": [{}], "samplers": [{}]}})", properties, samplers));
}

void ModRig::CopyExampleMod()
{
  std::filesystem::copy(EXAMPLE_MOD, folders / "example", std::filesystem::copy_options::recursive);
}

// Only the first occurrence is replaced. If `from` is not found, replace throws std::out_of_range,
// so a passage that has changed fails the test instead of leaving the file as it was.
void ModRig::Edit(const std::string& file, std::string_view from, std::string_view to)
{
  std::string text =
      FileUtil::ReadRegularFile(folders / file, FileUtil::MAX_TEXT_FILE_SIZE).value();
  // As editors save, and so that no loader sees half of it.
  std::filesystem::rename(folders.Write("saving", text.replace(text.find(from), from.size(), to)),
                          folders / file);
}

void ModRig::Add(const std::string& name)
{
  std::string error;
  EXPECT_TRUE(Launcher::AddModFolder(video.user_directory.Path(), folders / name, &list, &error))
      << error;
}

void ModRig::Start()
{
  video.Stop();
  Launcher::FrontendSettings settings;
  settings.resolution = "1920x1080";
  std::string error;
  EXPECT_TRUE(Launcher::ApplyMods(video.user_directory.Path(), GAME_ID, list, &settings, &error))
      << error;
  TestVideo::Set(GraphicsSettings::HiresTextures, settings.custom_textures);
  TestVideo::Set(GraphicsSettings::EnableMods, settings.graphics_mods);
  // A failed start returns from this method only. The calling test goes on, without a new scene.
  ASSERT_TRUE(video.Start(GetParam()));
  scene.emplace().Clear(BLACK);
}

// Draws the picture once with dumping on and takes the name of the first PNG found, without folder
// or extension, in the form Target takes. A dump from an earlier call could be found first. The
// video is left stopped, so the caller has to start it again.
std::string ModRig::FindTextureName(const Picture& picture)
{
  const std::string folder = FileUtil::LookUpUserPath(FileUtil::UserPathIndex::TextureDumps);
  TestVideo::Set(GraphicsSettings::DumpTextures, true);
  Start();
  scene->Texture(picture).Quad({0, 0, 8, 8}).Flush();
  video.Stop();
  TestVideo::Set(GraphicsSettings::DumpTextures, false);
  return std::filesystem::path(Common::DoFileSearch({folder}, {".png"}, true).at(0)).stem();
}

const AbstractTexture& ModRig::EndFrame(int width, int height)
{
  CopyToXFB(width, height);
  OutputXFB(width, height);
  return *g_presenter->GetXFBTexture();
}

// Equal counts mean that each [HostGPU] complaint is matched by one from the shader compiler: 2
// and 2 pass, 3 and 2 fail.
void ModRig::TakeComplaintsOfRefusedShaders()
{
  const std::string complaints = video.TakeComplaints();
  EXPECT_EQ(CountOf(complaints, "[HostGPU]"), CountOf(complaints, "source: Shader Compiler"))
      << complaints;
}

testing::AssertionResult IsNear(const Colour& actual, const Colour& expected)
{
  if (actual.DistanceTo(expected) <= 2)
    return testing::AssertionSuccess();
  return testing::AssertionFailure() << actual << " for " << expected;
}
