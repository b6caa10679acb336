/*
 * Shows the state of a movie in an imgui window: the counts of frames, inputs and lag, then the
 * input display, the clock and the rerecords. Settings choose the parts, except that a replay
 * shows its frame and input counts in any case.
 */
#include "VideoCommon/Overlay/MovieWindow.h"

#include <imgui.h>

#include "Core/Config/MainSettings.h"
#include "Core/Movie.h"

namespace
{
void DrawCounts(const Movie::MovieManager& movie)
{
  using Count = unsigned long long;
  // `%llu` needs exactly this type, and a 64-bit integer may be another one on some platforms,
  // hence the casts.
  const Count frame = movie.GetCurrentFrame();
  const Count input = movie.GetCurrentInputCount();
  // A replay has a known end, so it reads like "Frame: 120 / 3600". A recording has none, and its
  // input count depends on the setting for the frame count too.
  if (movie.IsPlayingInput())
  {
    ImGui::Text("Frame: %llu / %llu", frame, Count(movie.GetTotalFrames()));
    ImGui::Text("Input: %llu / %llu", input, Count(movie.GetTotalInputCount()));
  }
  else if (MainSettings::ShowFrameCount.Get())
  {
    ImGui::Text("Frame: %llu", frame);
    if (movie.IsRecordingInput())
      ImGui::Text("Input: %llu", input);
  }
  if (MainSettings::ShowLag.Get())
    ImGui::Text("Lag: %llu\n", Count(movie.GetCurrentLagCount()));
}
}  // namespace

void DrawMovieWindow(Movie::MovieManager& movie, float scale)
{
  const ImVec2 display = ImGui::GetIO().DisplaySize;
  const float em = ImGui::GetFontSize() * scale;
  // Below the frame rate.
  ImGui::SetNextWindowPos({display.x - em, 80 * scale}, ImGuiCond_FirstUseEver, {1, 0});
  // At least 5 by 2.1 font sizes, so the window can't shrink to nothing when all parts are off.
  ImGui::SetNextWindowSizeConstraints({5 * em, 2.1f * em}, display);
  if (ImGui::Begin("Movie", nullptr, ImGuiWindowFlags_NoFocusOnAppearing))
  {
    DrawCounts(movie);
    if (MainSettings::ShowInputDisplay.Get())
      ImGui::TextUnformatted(movie.GetInputDisplay().c_str());
    if (MainSettings::ShowRTC.Get())
      ImGui::TextUnformatted(movie.GetDateTimeDisplay().c_str());
    if (MainSettings::ShowRerecord.Get())
      ImGui::TextUnformatted(movie.GetRerecords().c_str());
  }
  ImGui::End();
}
