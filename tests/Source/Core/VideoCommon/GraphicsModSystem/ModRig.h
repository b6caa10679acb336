#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "CountOf.h"
#include "Eventually.h"
#include "Source/Core/VideoCommon/Present/Frames.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "launcher/mods/ModLibrary.h"
#include "video/Scene.h"
#include "video/TestVideo.h"

constexpr char GAME_ID[] = "GTVE01";

constexpr Colour WHITE{255, 255, 255}, RED{255, 0, 0}, GREEN{0, 255, 0}, BLUE{0, 0, 255},
    MAGENTA{255, 0, 255};

/// A feature with a group of its own, as JSON.
struct Feature
{
  std::string target;
  std::string action;
  std::string data = "null";
};
std::string Target(std::string_view type, std::string_view texture_filename);

/// A player's mods, which reach the video only by way of the launcher.
class ModRig : public testing::TestWithParam<Renderer>
{
protected:
  ModRig();
  ~ModRig() override;

  /// Into the folder `name` of `folders`.
  void WriteMod(const std::string& name, const std::vector<Feature>& features,
                std::string_view assets = "");
  /// A mod that draws its material, which has the mod's name, over a target. Its files are
  /// "material.json", "shader.json", "shader.vert" and "shader.frag"; `pixel_code` runs after the
  /// emulated shading.
  void WriteMaterialMod(const std::string& name, const std::string& target,
                        std::string_view pixel_code, std::string_view further_assets = "");
  void WriteMaterial(const std::string& mod, std::string_view properties,
                     std::string_view textures = "", std::string_view next = "");
  void WriteShaderMetadata(const std::string& mod, std::string_view properties,
                           std::string_view samplers = "");
  /// That of the authors' guide, as "example".
  void CopyExampleMod();
  /// Replaces a passage in a file of `folders`.
  void Edit(const std::string& file, std::string_view from, std::string_view to);

  void Add(const std::string& name);
  /// Applies the list and starts the video, with a new `scene`.
  void Start();
  /// As an author finds it: in a dump. Once for each test.
  std::string FindTextureName(const Picture& picture);

  /// Makes an XFB of the EFB's top left part, puts it out and returns its texture.
  const AbstractTexture& EndFrame(int width = 64, int height = 32);
  /// OpenGL's judge tells of them too. Any other complaint fails the test.
  void TakeComplaintsOfRefusedShaders();

  TemporaryFolder folders;
  TestVideo video;
  std::vector<Launcher::ModEntry> list;
  std::optional<Scene> scene;
};

testing::AssertionResult IsNear(const Colour& actual, const Colour& expected);

#define ON_BOTH_RENDERERS(Suite)                                       \
  INSTANTIATE_TEST_SUITE_P(On, Suite, testing::Values(VULKAN, OPENGL), \
                           testing::PrintToStringParamName())
