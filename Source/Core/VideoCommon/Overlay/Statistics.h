#pragma once

#include <array>
#include <vector>

#include "Common/Types.h"
#include "VideoCommon/Draw/ScissorAndViewport.h"

/// The counters that start anew with each frame.
struct FrameCounters
{
  s32 bp_loads = 0;
  s32 cp_loads = 0;
  s32 xf_loads = 0;
  s32 bp_loads_in_dl = 0;
  s32 cp_loads_in_dl = 0;
  s32 xf_loads_in_dl = 0;
  s32 primitives = 0;
  s32 primitives_in_dl = 0;
  s32 shader_changes = 0;
  s32 primitive_joins = 0;
  s32 draw_calls = 0;
  s32 display_lists_called = 0;
  s32 vertex_bytes_streamed = 0;
  s32 index_bytes_streamed = 0;
  s32 uniform_bytes_streamed = 0;
  s32 triangles_clipped = 0;
  s32 triangles_in = 0;
  s32 triangles_rejected = 0;
  s32 triangles_culled = 0;
  s32 objects_drawn = 0;
  s32 pixels_rasterized = 0;
  s32 triangles_drawn = 0;
  s32 vertices_loaded = 0;
  s32 tev_pixels_in = 0;
  s32 tev_pixels_out = 0;
  s32 efb_peeks = 0;
  s32 efb_pokes = 0;
  s32 draw_dones = 0;
  s32 tokens = 0;
  s32 token_interrupts = 0;
};

/// What the video code counts for the overlay's debugging windows. Video thread.
struct Statistics : FrameCounters
{
  /// Notes the scissor and viewport of the registers, unless they are noted already.
  void AddScissorRect();
  void ResetFrame();

  // In the open frame of the on-screen UI.
  void DrawCountersWindow() const;
  void DrawProjectionWindow() const;
  void DrawScissorWindow();

  s32 pixel_shaders_created = 0;
  s32 pixel_shaders_alive = 0;
  s32 vertex_shaders_created = 0;
  s32 vertex_shaders_alive = 0;
  s32 textures_created = 0;
  s32 textures_uploaded = 0;
  s32 textures_alive = 0;
  s32 vertex_loaders = 0;

  std::array<float, 6> raw_projection{};  // of the last orthographic one
  std::array<float, 16> perspective_projection{};
  std::array<float, 16> orthographic_projection{};
  float avg_perspective_viewport_ratio = 0;
  float avg_orthographic_viewport_ratio = 0;

  std::vector<ScissorRectSet> scissor_captures;
  bool clear_captures = false;  // before the next is added; until then the last frame's are shown

  // The choices of the scissor window.
  std::size_t selected_capture = 0;  // counts from 1; 0 is all
  s32 inspector_scale = 10;
  s32 expected_scissor_count = 0;
  bool allow_duplicates = false;
  bool show_scissors = true;
  bool show_raw_values = true;
  bool show_viewports = false;
  bool show_text = true;
};

inline Statistics& g_video_statistics = *new Statistics;
