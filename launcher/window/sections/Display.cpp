/*
 * Draws the picture settings, and a changed row writes its value back in the same frame.
 * DrawChoice and DrawSwitch reach a setting through a pointer to a member of FrontendSettings, so
 * one more option needs little but a table and a call. The resolution and the FPS title have
 * setters of their own and don't go through Set.
 */
#include <algorithm>
#include <array>
#include <vector>

#include <SDL3/SDL_video.h>

#include "launcher/window/sections/Sections.h"
#include "launcher/window/widgets/Widgets.h"

namespace Launcher
{
namespace
{
/// A value of the settings file and what the player reads.
template <typename T>
struct Option
{
  T value;
  const char* label;
};
// These texts are compared with the saved setting. If one is changed here, a setting saved with
// the old text matches no option and the row has nothing chosen.
constexpr Option<const char*> ASPECT_RATIOS[] = {
    {"", "As the game has it"}, {"4:3", "4:3"}, {"16:9", "16:9"}, {"21:9", "21:9"}};
constexpr Option<const char*> ANTI_ALIASING[] = {
    {"off", "Off"}, {"fxaa", "FXAA (fast)"}, {"msaa4", "4x MSAA (sharper)"}};
constexpr Option<s32> ANISOTROPY[] = {{1, "Off"}, {2, "2x"}, {4, "4x"}, {8, "8x"}, {16, "16x"}};

/// A `Choice` whose value is a member of the settings.
template <typename T, typename Options>
void DrawChoice(SettingsState* settings, T FrontendSettings::*field, const char* label,
                const char* help, const Options& options)
{
  std::vector<std::string> labels;
  int chosen = -1;
  for (const auto& option : options)
  {
    // The label is added only afterwards, so the number of labels is the index of this option. For
    // an anisotropy of 4, "Off" and "2x" are there already and chosen becomes 2.
    if (option.value == settings->Get().*field)
      chosen = int(labels.size());
    labels.emplace_back(option.label);
  }
  // The index counts in options as in labels, since each option gave one label. T(...) turns the
  // option's value into the type of the setting.
  if (Widgets::Choice(label, label, help, labels, &chosen))
    settings->Set(field, T(options[std::size_t(chosen)].value));
}

// The label is the id of the row too, so two rows of the section must not share one.
void DrawSwitch(SettingsState* settings, bool FrontendSettings::*field, const char* label,
                const char* help)
{
  const bool on = settings->Get().*field;
  if (Widgets::Switch(label, label, help, on))
    settings->Set(field, !on);
}

// The mode's size is in window units, which the pixel density turns into pixels: 1280x720 at a
// density of 2 fits the preset of 2560x1440. When SDL knows no mode for the screen, no preset
// fits.
bool FitsScreen(const ResolutionPreset& preset)
{
  const SDL_DisplayMode* const mode = SDL_GetDesktopDisplayMode(SDL_GetPrimaryDisplay());
  return mode && preset.width == int(float(mode->w) * mode->pixel_density) &&
         preset.height == int(float(mode->h) * mode->pixel_density);
}

void DrawResolution(SettingsState* settings)
{
  std::vector<std::string> labels;
  int chosen = -1;
  // One label for each preset, in the same order, as the chosen index is used on the presets again
  // below.
  for (const ResolutionPreset& preset : GetResolutionPresets())
  {
    if (preset.key == settings->Get().resolution)
      chosen = int(labels.size());
    labels.push_back(std::string(preset.label) + (FitsScreen(preset) ? " - fits this screen" : ""));
  }
  if (Widgets::Choice("resolution", "Resolution",
                      "Higher is sharper and asks more of the graphics card.", labels, &chosen,
                      settings->Get().resolution))
    settings->SetResolution(GetResolutionPresets()[std::size_t(chosen)].key);
}
}  // namespace

void DrawDisplay(SectionContext* context)
{
  SettingsState* const settings = &context->state->settings;
  DrawResolution(settings);
  DrawSwitch(settings, &FrontendSettings::fullscreen, "Fullscreen", "");
  DrawChoice(settings, &FrontendSettings::aspect_ratio, "Aspect ratio",
             "For a wider picture, set the game's own Screen Mode to Wide Screen too.",
             ASPECT_RATIOS);
  DrawSwitch(settings, &FrontendSettings::vsync, "VSync",
             "Stops the picture from tearing, for a little more delay.");
  DrawChoice(settings, &FrontendSettings::anti_aliasing, "Anti-aliasing", "Smooths jagged edges.",
             ANTI_ALIASING);
  DrawChoice(settings, &FrontendSettings::anisotropy, "Texture filtering",
             "Keeps the track sharp in the distance.", ANISOTROPY);
  DrawChoice(settings, &FrontendSettings::backend, "Graphics backend",
             "Try the other one if the picture has faults.", GetAvailableBackends());
  const bool show_fps = settings->Get().show_fps_in_title;
  if (Widgets::Switch("fps", "Show FPS in the title", "", show_fps))
    settings->SetShowFPS(!show_fps);
}
}  // namespace Launcher
