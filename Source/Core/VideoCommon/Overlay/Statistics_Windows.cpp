// The windows of the counters and of the projections.

#include <algorithm>

#include <imgui.h>

#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Overlay/Statistics.h"

namespace
{
// Draws two ImGui windows from the figures in `Statistics`, which it only reads. The counters
// stand in a table of two columns: a row helper writes a label, then a value, and moves on one
// column after each, so it starts and ends in the left one. This holds only between the two
// `Columns` calls in `DrawCountersWindow`. The projection window has no table: it prints a line
// for each of the 16 matrix elements, then two averages.
void DrawLabel(const char* label)
{
  ImGui::TextUnformatted(label);
  ImGui::NextColumn();
}

void DrawCount(const char* label, s32 count)
{
  DrawLabel(label);
  ImGui::Text("%d", count);
  ImGui::NextColumn();
}

// The division drops the remainder: 1536 bytes show as 1 kB, and less than 1024 as 0 kB.
void DrawBytes(const char* label, s32 bytes)
{
  DrawLabel(label);
  ImGui::Text("%i kB", bytes / 1024);
  ImGui::NextColumn();
}

void DrawSoftwareCounters(const Statistics& stats)
{
  DrawCount("Objects", stats.objects_drawn);
  DrawCount("Vertices Loaded", stats.vertices_loaded);
  DrawCount("Triangles Input", stats.triangles_in);
  DrawCount("Triangles Rejected", stats.triangles_rejected);
  DrawCount("Triangles Culled", stats.triangles_culled);
  DrawCount("Triangles Clipped", stats.triangles_clipped);
  DrawCount("Triangles Drawn", stats.triangles_drawn);
  DrawCount("Rasterized Pix", stats.pixels_rasterized);
  DrawCount("TEV Pix In", stats.tev_pixels_in);
  DrawCount("TEV Pix Out", stats.tev_pixels_out);
}

void DrawCommonCounters(const Statistics& stats)
{
  DrawCount("Textures created", stats.textures_created);
  DrawCount("Textures uploaded", stats.textures_uploaded);
  DrawCount("Textures alive", stats.textures_alive);
  DrawCount("pshaders created", stats.pixel_shaders_created);
  DrawCount("pshaders alive", stats.pixel_shaders_alive);
  DrawCount("vshaders created", stats.vertex_shaders_created);
  DrawCount("vshaders alive", stats.vertex_shaders_alive);
  DrawCount("shaders changes", stats.shader_changes);
  DrawCount("dlists called", stats.display_lists_called);
  DrawCount("Primitive joins", stats.primitive_joins);
  DrawCount("Draw calls", stats.draw_calls);
  DrawCount("Primitives", stats.primitives);
  DrawCount("Primitives (DL)", stats.primitives_in_dl);
  DrawCount("XF loads", stats.xf_loads);
  DrawCount("XF loads (DL)", stats.xf_loads_in_dl);
  DrawCount("CP loads", stats.cp_loads);
  DrawCount("CP loads (DL)", stats.cp_loads_in_dl);
  DrawCount("BP loads", stats.bp_loads);
  DrawCount("BP loads (DL)", stats.bp_loads_in_dl);
  DrawBytes("Vertex streamed", stats.vertex_bytes_streamed);
  DrawBytes("Index streamed", stats.index_bytes_streamed);
  DrawBytes("Uniform streamed", stats.uniform_bytes_streamed);
  DrawCount("Vertex Loaders", stats.vertex_loaders);
  DrawCount("EFB peeks:", stats.efb_peeks);
  DrawCount("EFB pokes:", stats.efb_pokes);
  DrawCount("Draw dones:", stats.draw_dones);
  // Two numbers share this cell, so the row is built by hand. It needs the closing `NextColumn`
  // just as the helpers do, or later rows would have label and value swapped.
  DrawLabel("Tokens:");
  ImGui::Text("%d/%d", stats.tokens, stats.token_interrupts);
  ImGui::NextColumn();
}

void DrawProjectionElement(const Statistics& stats, int element)
{
  // Where the guest's six parameters stand in the matrix.
  constexpr std::array RAW_ELEMENTS{0, 2, 5, 6, 10, 11};
  // The position in the list is the number of the raw parameter: element 5 gives 2. Element 3 is
  // not in the list, so the search ends at its end and gives 6.
  const int raw = int(std::ranges::find(RAW_ELEMENTS, element) - RAW_ELEMENTS.begin());

  const float perspective = stats.perspective_projection[element];
  const float orthographic = stats.orthographic_projection[element];
  // The 6 is only the mark for "not found", so the line ends without a raw value.
  if (raw == std::ssize(RAW_ELEMENTS))
  {
    ImGui::Text("Projection %d: %f (%f)", element, perspective, orthographic);
    return;
  }
  ImGui::Text("Projection %d: %f (%f) Raw %d: %f", element, perspective, orthographic, raw,
              stats.raw_projection[raw]);
}
}  // namespace

void Statistics::DrawCountersWindow() const
{
  const ImGuiIO& io = ImGui::GetIO();
  const float scale = io.DisplayFramebufferScale.x;
  ImGui::SetNextWindowPos({10 * scale, 10 * scale}, ImGuiCond_FirstUseEver);
  // At least 275 by 400, scaled, and at most the whole display.
  ImGui::SetNextWindowSizeConstraints({275 * scale, 400 * scale}, io.DisplaySize);
  if (ImGui::Begin("Statistics", nullptr, ImGuiWindowFlags_NoNavInputs))
  {
    ImGui::Columns(2, "Statistics", true);
    if (g_backend_info.api_type == APIType::NoHostAPI)
      DrawSoftwareCounters(*this);
    DrawCommonCounters(*this);
    // Back to one column, which closes the table before the window ends.
    ImGui::Columns(1);
  }
  // ImGui wants `End` after every `Begin`, even one that returned false because the window is
  // collapsed, so this stands outside the condition.
  ImGui::End();
}

void Statistics::DrawProjectionWindow() const
{
  if (ImGui::Begin("Projection Statistics", nullptr, ImGuiWindowFlags_NoNavInputs))
  {
    ImGui::TextUnformatted("Projection #: X for Raw 6=0 (X for Raw 6!=0)");
    ImGui::NewLine();
    for (int element = 0; element < 16; ++element)
      DrawProjectionElement(*this, element);
    ImGui::NewLine();
    ImGui::Text("Avg Projection Viewport Ratio Persp(3D): %f", avg_perspective_viewport_ratio);
    ImGui::Text("Avg Projection Viewport Ratio Ortho(2D): %f", avg_orthographic_viewport_ratio);
  }
  ImGui::End();
}
