/*
 * Restarts the video again and again while a mod's files are being loaded and shaders compiled,
 * then checks that the mod still works. The rounds run for different numbers of frames, so that
 * the stop meets the background work at different points.
 */
#include <fmt/core.h>

#include "Source/Core/VideoCommon/GraphicsModSystem/ModRig.h"
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModManager.h"
#include "video/suite/Canvas.h"

namespace
{
/// Wants a new shader for every draw.
struct Restless : GraphicsModAction
{
  void OnDrawStarted(DrawStartedArguments* draw) override
  {
    // The count becomes part of the source, so no draw of this action can reuse an earlier shader.
    draw->custom_pixel_shader->emplace().code = fmt::format(
        "void process_fragment(in PelorinFragmentInput a, out PelorinFragmentOutput b) "
        "{{ pelorin_process_emulated_fragment(a, b); b.main.g = {}; }}",
        count++);
  }
  int count = 0;
};

using BusyMods = ModRig;
ON_BOTH_RENDERERS(BusyMods);

TEST_P(BusyMods, AStopMayComeWhileFilesLoadAndShadersCompile)
{
  const Picture texture(32, 32, RED);
  const GraphicsTarget target = DrawStartedTarget{FindTextureName(texture)};
  CopyExampleMod();
  Edit("example/metadata.json", "640x528", "64x64");
  Add("example");

  for (const int frames : {1, 3, 8, 20})
  {
    Start();
    g_graphics_mod_manager->AddAction(std::make_unique<Restless>(), {&target, 1});
    for (int frame = 0; frame < frames; ++frame)
    {
      scene->Texture(texture).Quad({0, 0, 8, 8});
      // Frames 2, 10 and 18 touch the shader, 6 and 14 the material. The added space changes the
      // file but not its meaning; in the round of three frames the stop follows the edit at once.
      if (frame % 4 == 2)
        Edit(frame % 8 == 2 ? "example/shaders/dim.frag" : "example/materials/tint.json", "{",
             "{ ");
      EndFrame(64, 64);
    }
  }

  scene->Clear(RED);
  EXPECT_TRUE(Eventually(
      [&] {
        // The example dims by 0.75, and 255 * 0.75 is 191.
        return IsNear(ReadPicture(EndFrame(64, 64)).At(5, 5), {191, 0, 0});
      }));
}
}  // namespace
