/*
 * Carries a scene from its description to a finished list of panels. Settings come first, then
 * `Feed` clears the guest's state, makes a sheet in the scene's format and lets `add_panels` draw
 * on it. The lists are built anew for each lookup.
 */
#include "video/scenes/Scenes.h"

#include <stdexcept>

#include "Core/Config/GraphicsSettings.h"
#include "VideoCommon/Feed/RegisterWrites.h"
#include "video/TestVideo.h"

namespace
{
void ForgetEarlierScene()
{
  // Stops short of the write mask, which would act on the write after it.
  for (u32 reg = 0; reg < BP_WRITE_MASK; ++reg)
    WriteBP(u8(reg), 0);
  WriteXF(0, std::vector<u32>(XF_END));
  WriteTextureMemory(0, {});
}
}  // namespace

void NamedScene::ApplySettings() const
{
  // Defaults come first, so that `change_settings` can override them.
  TestVideo::Set(GraphicsSettings::ForceTrueColor, false);
  TestVideo::Set(GraphicsSettings::DisableCopyFilter, false);
  if (change_settings)
    change_settings();
}

std::vector<Panel> NamedScene::Feed(const Selection& selection) const
{
  ForgetEarlierScene();
  Sheet sheet(format, panel_size, selection);
  add_panels(sheet);
  return sheet.GetPanels();
}

std::vector<NamedScene> AllScenes()
{
  std::vector<NamedScene> all;
  for (const auto list : {CombinerScenes, TextureScenes, OutputScenes, VertexScenes, ShapeScenes})
    std::ranges::copy(list(), std::back_inserter(all));
  return all;
}

NamedScene FindScene(std::string_view name)
{
  for (const NamedScene& scene : AllScenes())
  {
    if (scene.name == name)
      return scene;
  }
  throw std::invalid_argument("no such scene");
}
