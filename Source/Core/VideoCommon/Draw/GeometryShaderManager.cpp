/*
 * Keeps the geometry shader constants in step with guest registers and video settings. Register
 * changes raise flags, which the next draw's `PrepareConstants` turns into new values; line and
 * point sizes are instead written at once. `dirty` then tells the backend to upload.
 */
#include "VideoCommon/Draw/GeometryShaderManager.h"

#include <utility>

#include "VideoCommon/Gfx/RenderState.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/ShaderGen/VertexShaderUid.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
VertexExpansion ExpansionOf(PrimitiveKind primitive)
{
  if (primitive == PrimitiveKind::Points)
    return VertexExpansion::Point;
  return primitive == PrimitiveKind::Lines ? VertexExpansion::Line : VertexExpansion::None;
}
}  // namespace

void GeometryShaderManager::Init()
{
  constants = {};
  // All flags are raised, so the first draw fills in what was just zeroed.
  dirty = projection_changed = viewport_changed = true;
}

void GeometryShaderManager::PrepareConstants(PrimitiveKind primitive)
{
  // With stereo off the flag stays raised, so a projection set meanwhile is still taken up once
  // stereo is on.
  if (projection_changed && g_active_video_settings.stereo_mode != StereoMode::Off)
  {
    projection_changed = false;
    UpdateStereo();
  }

  if (g_active_video_settings.ExpandsLinesAndPointsInVertexShader())
  {
    const u32 expansion = u32(ExpansionOf(primitive));
    // Uploads only when the expansion differs from the last draw's.
    dirty |= std::exchange(constants.vs_expand, expansion) != expansion;
  }

  if (std::exchange(viewport_changed, false))
  {
    // Full size from half extents: 320 and -240 give 640 and 480.
    constants.clinept[0] = 2 * xfmem.viewport.half_width;
    constants.clinept[1] = -2 * xfmem.viewport.half_height;
    dirty = true;
  }
}

void GeometryShaderManager::UpdateStereo()
{
  const VideoSettings& settings = g_active_video_settings;
  const float offset = settings.stereo_swap_eyes ? -settings.stereo_depth : settings.stereo_depth;
  // What is drawn flat, such as a menu, stays in the plane of the screen.
  if (xfmem.projection.type == ProjectionType::Perspective)
    constants.cstereo = {-offset, offset, settings.stereo_convergence, 0};
  else
    constants.cstereo = {0, 0, settings.stereo_convergence, 0};
  dirty = true;
}

void GeometryShaderManager::UpdateLinesAndPoints()
{
  const LinePointSize size = bpmem.line_point_size;
  // The registers count in sixths, so 12 becomes 2.0.
  constants.clinept[2] = float(size.line_width) / 6;
  constants.clinept[3] = float(size.point_size) / 6;

  s32 line_mask = 0, point_mask = 0;
  for (u32 i = 0; i < MAX_TEXGENS; ++i)
  {
    // Bit i stands for texture coordinate i; offsets on 0 and 2 give 5.
    line_mask |= bpmem.texcoord_scales[i].s.line_offset << i;
    point_mask |= bpmem.texcoord_scales[i].s.point_offset << i;
  }
  constants.ctexoffset = {line_mask, point_mask, LINE_POINT_OFFSET_DIVISORS[size.line_tex_offset],
                          LINE_POINT_OFFSET_DIVISORS[size.point_tex_offset]};
  dirty = true;
}
