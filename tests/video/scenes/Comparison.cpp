/*
 * Draws the same scenes by two implementations and reports the panels whose pixels differ by more
 * than the panel allows. ExpectAgreement lets one way draw everything and then the judge; colours
 * and depths are read back while each backend still runs, and compared afterwards in memory. Too
 * few drawings mean that a start failed, which is checked first because the two results are paired
 * by index. A panel that fails is described with its registers, and the first one with enough
 * stages is drawn again to find where the difference begins.
 */
#include "video/scenes/Comparison.h"

#include <fmt/core.h>

#include "VideoCommon/VideoSettings.h"
#include "video/TestVideo.h"

namespace
{
using testing::PrintToString;

// Only registers that aren't zero are listed, to keep the text of a failure short. The loop over
// BP ends before the write mask.
std::string DescribeRegisters(const Panel& panel)
{
  std::string text = "BP";
  for (u32 reg = 0; reg < BP_WRITE_MASK; ++reg)
  {
    if (const u32 value = panel.bp.Word(u8(reg)))
      text += fmt::format(" {:02X}={:X}", reg, value);
  }
  text += "\nXF";
  for (u32 i = 0; i < panel.xf_registers.size(); ++i)
  {
    if (const u32 value = panel.xf_registers[i])
      text += fmt::format(" {:X}={:X}", XF_REGISTERS + i, value);
  }
  return text;
}

// Looks at the pixel and its eight neighbours. At the border the clamp repeats pixels, so nine are
// still counted, and 0 or 9 of them in the background's colour means that no outline passes here.
bool IsBesideOutline(const Picture& picture, int x, int y)
{
  int untouched = 0;
  for (int i = 0; i < 9; ++i)
  {
    Colour colour = picture.At(std::clamp(x + i % 3 - 1, 0, picture.width - 1),
                               std::clamp(y + i / 3 - 1, 0, picture.height - 1));
    // With the alpha made equal, only red, green and blue decide.
    colour.a = Sheet::BACKGROUND.a;
    untouched += colour == Sheet::BACKGROUND;
  }
  return untouched != 0 && untouched != 9;
}

void ExpectKnownValues(const DrawnPanel& panel, const Way& way)
{
  SCOPED_TRACE(fmt::format("{}, panel {}: {}", way.label, panel.number, panel.label));
  for (const auto& [pixel, colour, depth] : panel.known_pixels)
  {
    // Known pixels are given in the EFB, but the picture starts at the corner of the cell.
    const int x = pixel.x - panel.cell.left, y = pixel.y - panel.cell.top;
    EXPECT_THAT(panel.colours.At(x, y), IsWithin(panel.demand.colour, colour)) << x << ", " << y;
    if (depth)
    {
      EXPECT_NEAR(panel.depths[y * panel.colours.width + x], *depth, panel.demand.depth);
    }
  }
  for (const auto& [read, expected] : panel.readings)
    EXPECT_EQ(read, expected);
}

bool Start(TestVideo& video, const NamedScene& scene, const Way& way)
{
  scene.ApplySettings();
  if (!video.Start(*way.renderer))
    return false;
  if (way.uber)
    SwitchToUberShaders();
  if (way.missing_capability)
    g_backend_info.*way.missing_capability = false;
  return true;
}

/// A start is dear, so there is a new one only for other settings.
std::vector<Drawing> DrawScenes(const std::vector<SelectedScene>& scenes, const Way& way)
{
  // The bug is in force before the first start and released after the last drawing, even if a
  // start fails, so it doesn't reach the way that draws next.
  if (way.bug)
    DriverBugTable::Force(*way.bug, true);
  std::vector<Drawing> drawings;
  std::optional<TestVideo> video;
  void (*settings)() = nullptr;
  for (const auto& [scene, selection] : scenes)
  {
    const bool same_settings =
        std::exchange(settings, scene.change_settings) == scene.change_settings;
    // The emplace destroys the running video before it makes the next. After a failed start the
    // caller gets fewer drawings than scenes.
    if ((!video || !same_settings) && !Start(video.emplace(), scene, way))
      break;
    drawings.push_back(ReadPanels(scene.Feed(selection)));
  }
  if (way.bug)
    DriverBugTable::Force(*way.bug, std::nullopt);
  return drawings;
}

// Draws the scene again both ways with the panel split by stages, which takes two more starts. If
// no stage differs, the result is the number of drawings.
u32 FindFirstStageThatDiffers(SelectedScene selected, u32 panel, const Way& way, const Way& judge)
{
  selected.selection.stage_by_stage = panel;
  const Drawing drawn = DrawScenes({selected}, way).at(0);
  const Drawing judged_by = DrawScenes({selected}, judge).at(0);
  u32 stage = 0;
  while (stage < drawn.size() && FindDifference(drawn[stage], judged_by[stage]).empty())
    ++stage;
  return stage;
}
}  // namespace

Drawing ReadPanels(const std::vector<Panel>& panels)
{
  Drawing drawing;
  for (const Panel& panel : panels)
  {
    DrawnPanel& drawn = drawing.emplace_back(DrawnPanel{panel, Scene::Read(panel.cell)});
    // Row by row, since the comparisons look for the depth of (x, y) at y * width + x.
    for (int y = panel.cell.top; y < panel.cell.bottom; ++y)
    {
      for (int x = panel.cell.left; x < panel.cell.right; ++x)
        drawn.depths.push_back(Scene::DepthAt({x, y}));
    }
  }
  return drawing;
}

void SwitchToUberShaders()
{
  g_active_video_settings.shader_compilation_mode = ShaderCompilationMode::SynchronousUber;
}

std::string FindDifference(const DrawnPanel& panel, const DrawnPanel& judged_by)
{
  for (std::size_t i = 0; i < panel.depths.size(); ++i)
  {
    const int x = int(i % panel.colours.width), y = int(i / panel.colours.width);
    const Colour colour = panel.colours.pixels[i], right_colour = judged_by.colours.pixels[i];
    const u32 depth = panel.depths[i], right_depth = judged_by.depths[i];
    // The subtraction of depths may wrap, and the cast gives it its sign back: 5 - 7 is
    // 0xFFFFFFFE, then -2, a distance of 2.
    const bool agrees = colour.DistanceTo(right_colour) <= panel.demand.colour &&
                        std::abs(s32(depth - right_depth)) <= panel.demand.depth;
    if (!agrees && !(panel.demand.slanted_edges && IsBesideOutline(judged_by.colours, x, y)))
    {
      return fmt::format("({}, {}) is {} at depth {:#x}, against {} at {:#x}", x, y,
                         PrintToString(colour), depth, PrintToString(right_colour), right_depth);
    }
  }
  return {};
}

void ExpectAgreement(const std::vector<SelectedScene>& scenes, const Way& way, const Way& judge)
{
  const std::vector<Drawing> drawn = DrawScenes(scenes, way), judged_by = DrawScenes(scenes, judge);
  ASSERT_EQ(drawn.size(), scenes.size()) << way.label << " doesn't start";
  ASSERT_EQ(judged_by.size(), scenes.size()) << judge.label << " doesn't start";

  bool is_first = true;
  for (std::size_t s = 0; s < scenes.size(); ++s)
  {
    SCOPED_TRACE(fmt::format("{}, seed {}", scenes[s].scene.name, scenes[s].selection.seed));
    for (std::size_t i = 0; i < drawn[s].size(); ++i)
    {
      const DrawnPanel& panel = drawn[s][i];
      ExpectKnownValues(panel, way);
      ExpectKnownValues(judged_by[s][i], judge);
      std::string difference = FindDifference(panel, judged_by[s][i]);
      if (difference.empty())
        continue;
      // The register holds the index of the last stage, so this takes at least three stages.
      // Testing it first saves is_first for such a panel, and the dear redrawing happens at most
      // once in a call.
      if (panel.bp.genMode.last_tev_stage > 1 && std::exchange(is_first, false))
      {
        difference += fmt::format(", from stage {} on",
                                  FindFirstStageThatDiffers(scenes[s], panel.number, way, judge));
      }
      ADD_FAILURE() << fmt::format("Panel {}, {}: {}\n{}", panel.number, panel.label, difference,
                                   DescribeRegisters(panel));
    }
  }
}
