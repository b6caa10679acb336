/*
 * Checks how the widescreen manager decides whether the game draws for a wide screen. Each test
 * draws points under projections of a chosen ratio, ends the frame by its event and reads the
 * verdict, which carries over into the next frame. The first test covers the heuristic, the second
 * the settings that replace or start it.
 */
#include "Core/Config/GraphicsSettings.h"
#include "Core/Config/SysconfSettings.h"
#include "RecordedDraws.h"
#include "VideoCommon/Draw/WidescreenManager.h"
#include "VideoCommon/Gfx/ConfigChange.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/VideoEvents.h"

namespace
{
class Widescreen : public RecordedDraws
{
protected:
  /// The viewport is 4:3, and the projection is for a screen `ratio` times as wide.
  static void DrawWith(ProjectionType type, float ratio, u32 indices)
  {
    WriteWord(XF_PROJECTION_TYPE, u32(type));
    // Dividing by the ratio makes the horizontal scale smaller, as a game does to fit a wider view
    // into the same viewport.
    WriteFloats(XF_PROJECTION, {0.75f / ratio});
    AddAtOrigin(GXPrimitive::Points, indices);
    Flush();
  }

  VideoEvents& events = video.system.GetVideoEvents();
};
}  // namespace

TEST_F(Widescreen, FollowsTheGeometryThatOutweighsTheOther)
{
  using enum ProjectionType;
  // The order of the rows matters, since each starts from the verdict of the one before. The last
  // row has the same counts as the sixth but stays wide, because the empty frame before it had no
  // wide orthographic draws.
  const struct
  {
    u32 perspective_normal, perspective_wide, orthographic_normal, orthographic_wide;
    bool widescreen;
  } frames[] = {
      {10, 30, 0, 0, false},                         // not more than three times as much
      {10, 31, 0, 0, true},  {10, 10, 99, 0, true},  // a menu says nothing
      {31, 10, 0, 0, false}, {99, 0, 1, 4, true},
      {0, 0, 4, 1, false},  // unless it was wide a frame ago
      {0, 0, 0, 1, true},    {0, 0, 0, 0, true},
      {0, 0, 4, 1, true},
  };
  for (const auto& frame : frames)
  {
    DrawWith(Perspective, 1.1f, frame.perspective_normal);
    DrawWith(Perspective, 1.3f, frame.perspective_wide);
    // This ratio counts as neither normal nor wide; otherwise its 500 indices would outweigh all
    // the others.
    DrawWith(Perspective, 1.2f, 500);
    DrawWith(Orthographic, 1.1f, frame.orthographic_normal);
    DrawWith(Orthographic, -1.4f, frame.orthographic_wide);
    events.frame_end.Trigger();
    EXPECT_EQ(g_widescreen->IsGameWidescreen(), frame.widescreen) << "frame " << &frame - frames;
  }
  EXPECT_FLOAT_EQ(g_video_statistics.avg_perspective_viewport_ratio, 1.2f);
  // The mean is taken over draws and not over indices, and without the sign: (1.1 + 1.4) / 2.
  // Weighted by 4 and 1 indices it would be 1.16.
  EXPECT_FLOAT_EQ(g_video_statistics.avg_orthographic_viewport_ratio, 1.25f);
}

TEST_F(Widescreen, SettingsOverruleTheHeuristic)
{
  const struct
  {
    bool wii;
    int suggested, mode;
    bool hack;
    bool at_start, after_wide_frame;
  } cases[] = {
      {false, 1, 0, false, true, true},   {false, 2, 0, false, false, false},
      {false, 5, 0, false, false, false}, {false, 1, 2, false, false, false},
      {false, 0, 2, false, false, false}, {false, 0, 2, true, false, true},
      {false, 0, 3, false, false, true},  {true, 0, 0, false, false, false},
      {true, 1, 0, false, true, true},
  };
  video.Set(SysconfSettings::AR, false);
  for (const auto& c : cases)
  {
    video.system.SetIsWii(c.wii);
    video.Set(GraphicsSettings::SuggestedAspectRatio, c.suggested);
    video.Set(GraphicsSettings::AspectRatio, c.mode);
    video.Set(GraphicsSettings::WidescreenHack, c.hack);
    Start();
    EXPECT_EQ(video.TakeLog().find("Invalid suggested aspect") != std::string::npos,
              c.suggested == 5);
    EXPECT_EQ(g_widescreen->IsGameWidescreen(), c.at_start) << "case " << &c - cases;
    // A single index is enough to turn the heuristic, as there is no normal geometry against it.
    // Where the verdict stays normal, a setting has kept the heuristic out.
    DrawWith(ProjectionType::Perspective, 1.3f, 1);
    events.frame_end.Trigger();
    EXPECT_EQ(g_widescreen->IsGameWidescreen(), c.after_wide_frame) << "case " << &c - cases;
  }

  g_active_video_settings.suggested_aspect_mode = AspectMode::Auto;
  // The suggestion is read again only when the change concerns the aspect. With it gone, the
  // console's own setting decides.
  events.config_changed.Trigger(ConfigChange::VSync);
  EXPECT_TRUE(g_widescreen->IsGameWidescreen());
  events.config_changed.Trigger(ConfigChange::Aspect);
  EXPECT_FALSE(g_widescreen->IsGameWidescreen());
  video.Set(SysconfSettings::AR, true);
  events.config_changed.Trigger(ConfigChange::Aspect);
  EXPECT_TRUE(g_widescreen->IsGameWidescreen());
  video.system.SetIsWii(false);
}
