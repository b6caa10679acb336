#pragma once

#include <string_view>

#include "video/scenes/Sheet.h"

/// Whose picture of a scene the others are held against.
enum class Judge
{
  Software,
  /// The same, but only for hosts that count rows from the top.
  SoftwareFromTheTop,
  /// The software renderer draws these otherwise, or not at all.
  OtherShaders,
};

/// To feed one: `ApplySettings`, start a renderer, `Feed`. Scenes with the same `change_settings`
/// can follow each other without a new start.
struct NamedScene
{
  /// On a `TestVideo` that is not started yet.
  void ApplySettings() const;
  /// Makes all of the scene's calls, and leaves the picture in the EFB.
  std::vector<Panel> Feed(const Selection& selection = {}) const;

  const char* name;
  void (*add_panels)(Sheet&);
  void (*change_settings)() = nullptr;
  PixelFormat format = PixelFormat::RGB8_Z24;
  int panel_size = 16;
  Judge judge = Judge::Software;
  // Values of `Selection::step` that keep a software driver's compiling within bounds.
  u32 specialised_step = 1;
  u32 uber_step = 1;
  /// For a driver that compiles an uber shader anew for each draw. 0 leaves the scene out.
  u32 uber_sample_step = 0;
};

std::vector<NamedScene> AllScenes();
NamedScene FindScene(std::string_view name);

// The list by subject.
std::vector<NamedScene> CombinerScenes();
std::vector<NamedScene> TextureScenes();
std::vector<NamedScene> OutputScenes();
std::vector<NamedScene> VertexScenes();
std::vector<NamedScene> ShapeScenes();
