/*
 * Keeps the values that the vertex shaders read in step with the guest's transform unit. For each
 * draw PrepareConstants runs through steps that take their flags or ranges from the tracker,
 * convert what has changed in xfmem and set dirty; the missing color is compared with the settings
 * instead. This class sets dirty but doesn't clear it, so that falls to whoever uploads the
 * constants. The projection can also be rebuilt without a register change, for a mod's action or
 * the free-look camera. BuildProjection keeps a matrix from before the mods' changes, which
 * ProjectToClipSpace uses on the CPU.
 */
#include "VideoCommon/Draw/VertexShaderManager.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "Common/Align.h"
#include "Common/Log.h"
#include "VideoCommon/Draw/FreeLookRig.h"
#include "VideoCommon/Draw/ScissorAndViewport.h"
#include "VideoCommon/Draw/XFStateTracker.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModManager.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/CPMemory.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
// The largest 24-bit depth, 16777215, which a float still holds exactly.
constexpr float MAX_DEPTH = 0xFFFFFF;

/// The guest samples a pixel at 7/12, a host at 1/2.
constexpr float PIXEL_CENTER_SHIFT = std::bit_cast<float>(0x3DAAAAA8);

// Red is the top byte: 0xFF804020 gives {255, 128, 64, 32}.
int4 UnpackColor(u32 rgba)
{
  return {s32(rgba >> 24), s32(rgba >> 16 & 0xFF), s32(rgba >> 8 & 0xFF), s32(rgba & 0xFF)};
}

float4 ToFloat4(const std::array<float, 3>& vector)
{
  return {vector[0], vector[1], vector[2], 0};
}

/// Rows that are `width` floats apart in the source.
void CopyRows(std::span<float4> rows, const float* source, u32 width)
{
  // A width of 3 leaves the fourth component of each row as it was. The destination sets the
  // number of rows, so the source must hold that many times `width` floats.
  for (std::size_t i = 0; i < rows.size(); ++i)
    std::copy_n(source + i * width, width, rows[i].begin());
}

/// The first and the end of the elements of `size` words that a dirty range touches. Resets it.
std::pair<u32, u32> TakeElements(XFStateTracker::Range& range, u32 size)
{
  // Rounds outwards, so an element that changed in part is taken whole: a range of 5 to 9 with a
  // size of 4 gives 1 and 3, thus elements 1 and 2. The range must be dirty, as -1 would become a
  // huge unsigned index.
  const std::pair elements(u32(range.first) / size,
                           Common::DivideRoundingUp(u32(range.last), size));
  range.Reset();
  return elements;
}

float4 NormalizeDirection(const std::array<float, 3>& direction)
{
  // In double the squares of even the largest floats don't overflow.
  const double x = direction[0], y = direction[1], z = direction[2];
  const double length = std::sqrt(x * x + y * y + z * z);
  const auto component = [length](double value)
  {
    const double unit = value / length;
    // A zero vector divides 0 by 0, and an infinite component infinity by infinity. Both give NaN,
    // which clamp would let through, so it is turned into 0 first. The clamp catches a quotient
    // that rounding has pushed past 1.
    return std::isnan(unit) ? 0.0f : float(std::clamp(unit, -1.0, 1.0));
  };
  return {component(x), component(y), component(z), 0};
}

VSBlock::Light ConvertLight(const XFLight& light)
{
  // The shaders divide by the distance's polynomial.
  constexpr float least_attenuation = 0.00001f;
  float4 distatt = ToFloat4(light.distatt);
  // Only if all three coefficients are tiny is the first one replaced: {0, 0, 0} becomes {0.00001,
  // 0, 0}, while {0, 0.5, 0} stays as it is.
  if (std::ranges::all_of(light.distatt, [](float k) { return std::abs(k) < least_attenuation; }))
    distatt[0] = least_attenuation;

  return {.color = UnpackColor(light.color),
          .cosatt = ToFloat4(light.cosatt),
          .distatt = distatt,
          .pos = ToFloat4(light.position),
          .dir = NormalizeDirection(light.direction)};
}

/// The factor and the offset by which the vertex shader maps the depth.
float2 GetDepthMapping(const Viewport& viewport)
{
  // The identity, since the host's viewport then applies the range itself.
  if (!VertexShaderManager::UsesVertexDepthRange())
    return {1, 0};

  // For a z_range of -16777215 and a far_z of 0, a host with reversed ranges gets {1, 0}, the sign
  // being left to its viewport. Another host gets {-1, 1}, so that the shader itself turns the
  // depth around.
  const float range = viewport.z_range / MAX_DEPTH, far = viewport.far_z / MAX_DEPTH;
  if (g_backend_info.supports_reversed_depth_range)
    return {std::abs(range), viewport.z_range < 0 ? far : 1 - far};
  return {range, 1 - far};
}

// The last row makes w the negated view-space z, which gives the perspective division. The
// widescreen factors and the camera's field of view scale only the x and y rows, so depth is
// unaffected. They are part of m_last_projection, while the camera's view matrix is multiplied in
// later.
Common::Matrix44 BuildPerspective(const std::array<float, 6>& p)
{
  const FreeLookRig& camera = FreeLookRig::GetInstance();
  const auto [fx, fy] = camera.IsActive() ? camera.GetFieldOfViewScale() : FieldOfViewFactors{};
  const float ax = g_active_video_settings.widescreen_hack_x_factor;
  const float ay = g_active_video_settings.widescreen_hack_y_factor;
  // clang-format off
  return {{p[0] * ax * fx, 0,              p[1] * ax * fx, 0,
           0,              p[2] * ay * fy, p[3] * ay * fy, 0,
           0,              0,              p[4],           p[5],
           0,              0,              -1,             0}};
  // clang-format on
}

// w stays 1, so nothing shrinks with distance. Neither the widescreen factors nor the camera have
// a part in this matrix.
Common::Matrix44 BuildOrthographic(const std::array<float, 6>& p)
{
  // clang-format off
  return {{p[0], 0,    0,    p[1],
           0,    p[2], 0,    p[3],
           0,    0,    p[4], p[5],
           0,    0,    0,    1}};
  // clang-format on
}

// The point has three components and an implied w of 1, which is why row[3] is added unscaled.
float TransformByRow(const float* row, const float* point)
{
  return point[0] * row[0] + point[1] * row[1] + point[2] * row[2] + row[3];
}

std::vector<GraphicsModAction*> CollectProjectionActions(std::span<const std::string> texture_names)
{
  std::vector<GraphicsModAction*> actions;
  if (!g_active_video_settings.graphics_mods_enabled)
    return actions;

  const auto add = [&](GraphicsModManager::Actions more)
  { actions.insert(actions.end(), more.begin(), more.end()); };
  const ProjectionType kind = xfmem.projection.type;
  // Actions for the projection type come first, then those for each texture in the order of the
  // names. PrepareProjection runs them in this order, and each sees what the earlier ones did to
  // the matrix.
  add(g_graphics_mod_manager->GetProjectionActions(kind));
  for (const std::string& name : texture_names)
    add(g_graphics_mod_manager->GetProjectionTextureActions(kind, name));
  return actions;
}
}  // namespace

void VertexShaderManager::Init()
{
  constants = {};
  dirty = true;
  // Gives ProjectToClipSpace and an unknown projection type something to work with before the
  // first valid projection.
  m_last_projection = Common::Matrix44::Identity();
  m_had_projection_actions = false;
}

void VertexShaderManager::PrepareConstants(std::span<const std::string> texture_names,
                                           XFStateTracker& tracker)
{
  PrepareMissingColor();
  PrepareMatrixMemory(tracker);
  PrepareLights(tracker);
  PrepareMaterials(tracker);
  PrepareSelectedMatrices(tracker);
  PrepareViewport(tracker);
  PrepareProjection(texture_names, tracker);
  PrepareRegisterWords(tracker);
}

void VertexShaderManager::PrepareMissingColor()
{
  const u32 color = g_active_video_settings.missing_color_value;
  // After Init the number and its floats are all zero and agree, so a setting of 0 needs no
  // conversion.
  if (std::exchange(constants.missing_color_hex, color) == color)
    return;

  std::ranges::transform(UnpackColor(color), constants.missing_color_value.begin(),
                         [](s32 component) { return float(component) / 255; });
  dirty = true;
}

void VertexShaderManager::PrepareMatrixMemory(XFStateTracker& tracker)
{
  // The tracker counts words, the constants count rows. With a width of 4, a range of 5 to 9
  // copies rows 1 and 2 from word 4 of the area on. Normal matrices have rows of only 3 words,
  // hence the width for each area.
  const auto copy =
      [this](XFStateTracker::Range& range, std::span<float4> rows, XFAddress area, u32 width)
  {
    if (!range.IsDirty())
      return;
    const auto [first, end] = TakeElements(range, width);
    CopyRows(rows.subspan(first, end - first), &xfmem.memory[area + first * width], width);
    dirty = true;
  };
  copy(tracker.transform_matrices, constants.ctrmtx, XF_POSITION_MATRICES, 4);
  copy(tracker.normal_matrices, constants.cnmtx, XF_NORMAL_MATRICES, 3);
  copy(tracker.post_transform_matrices, constants.cpostmtx, XF_POST_MATRICES, 4);
}

void VertexShaderManager::PrepareLights(XFStateTracker& tracker)
{
  if (!tracker.lights.IsDirty())
    return;

  // One changed word converts its whole light again, because the normalized direction depends on
  // all three of its components.
  const auto [first, end] = TakeElements(tracker.lights, sizeof(XFLight) / sizeof(u32));
  for (u32 i = first; i < end; ++i)
    constants.clights[i] = ConvertLight(xfmem.Light(i));
  dirty = true;
}

void VertexShaderManager::PrepareMaterials(XFStateTracker& tracker)
{
  if (tracker.materials_changed.none())
    return;

  // The bit, the element of cmtrl and the register counted from XF_AMBIENT_COLORS share one index.
  for (u32 i = 0; i < constants.cmtrl.size(); ++i)
  {
    if (tracker.materials_changed[i])
      constants.cmtrl[i] = UnpackColor(xfmem.Word(XF_AMBIENT_COLORS + i));
  }
  tracker.materials_changed.reset();
  dirty = true;
}

void VertexShaderManager::PrepareSelectedMatrices(XFStateTracker& tracker)
{
  // These rows are copies of the matrix memory under the current index. The flag must therefore be
  // set when that memory is written, not just when the index changes.
  if (std::exchange(tracker.position_matrix_changed, false))
  {
    const u32 index = g_cp_state.PositionMatrixIndex();
    // The first three rows hold the position matrix, 4 floats each, and the last three the normal
    // matrix, 3 floats each.
    CopyRows(std::span(constants.cpnmtx).first(3), xfmem.PositionMatrix(index), 4);
    CopyRows(std::span(constants.cpnmtx).last(3), xfmem.NormalMatrix(index), 3);
    dirty = true;
  }

  for (u32 half = 0; half < 2; ++half)
  {
    if (!std::exchange(tracker.texture_matrices_changed[half], false))
      continue;
    // Each texture matrix takes three rows: the second half covers matrices 4 to 7 and thus rows
    // 12 to 23.
    for (u32 i = 4 * half; i < 4 * half + 4; ++i)
    {
      CopyRows(std::span(constants.ctexmtx).subspan(3 * i, 3),
               xfmem.PositionMatrix(g_cp_state.TextureMatrixIndex(i)), 4);
    }
    dirty = true;
  }
}

void VertexShaderManager::PrepareViewport(XFStateTracker& tracker)
{
  // The depth mapping below also depends on the depth texture and the early depth test, and the
  // scissor on its own registers. A change to those has to set viewport_changed too, or the old
  // values stay in use.
  if (!std::exchange(tracker.viewport_changed, false))
    return;

  const Viewport& viewport = xfmem.viewport;
  const float width = 2 * viewport.half_width, height = 2 * viewport.half_height;
  // Vertices that are rounded to the guest's pixels are shifted by a part of those.
  const bool rounded = HostShaderFlags::FromActiveConfig().vertex_rounding;
  // Clip space is 2 wide, so 2 / pixels is one pixel, of which about a twelfth is the shift. A
  // width of 640 gives some 0.00026, and half of that when the EFB is scaled by 2 and vertices
  // aren't rounded. The X scale serves for the height too, as the EFB grows by the same factor
  // both ways.
  const auto center_shift = [rounded](float size)
  {
    const float pixels = rounded ? size : g_framebuffer_manager->ScaleEFBXFloat(size);
    return 2 / pixels * PIXEL_CENTER_SHIFT;
  };
  const auto [depth_factor, depth_offset] = GetDepthMapping(viewport);
  constants.cpixelcenter = {center_shift(width), center_shift(height), depth_factor, depth_offset};
  constants.cviewport = {width, height};
  dirty = true;

  ApplyScissorAndViewport(*g_framebuffer_manager, bpmem.scissor_top_left,
                          bpmem.scissor_bottom_right, bpmem.scissor_offset, viewport);
  g_video_statistics.AddScissorRect();
}

void VertexShaderManager::PrepareProjection(std::span<const std::string> texture_names,
                                            XFStateTracker& tracker)
{
  // Which actions apply differs from draw to draw, and what the last ones did must be undone.
  const std::vector<GraphicsModAction*> actions = CollectProjectionActions(texture_names);
  // The exchange comes first so that it runs for every draw. If draw 1 has actions and draws 2 and
  // 3 have none, draw 2 still rebuilds, as it gets the true left by draw 1, and draw 3 doesn't.
  const bool is_modded =
      std::exchange(m_had_projection_actions, !actions.empty()) || !actions.empty();
  // Read before BuildProjection, which clears the camera's mark.
  const bool camera_changed = FreeLookRig::GetInstance().GetController().HasChanged();
  // The exchange must stay in front: behind the other conditions it could be skipped, and the flag
  // would cause a needless rebuild at the next draw.
  if (!std::exchange(tracker.projection_changed, false) && !camera_changed && !is_modded)
    return;

  // The actions change this local copy, so m_last_projection stays free of them and the next
  // rebuild starts afresh.
  Common::Matrix44 projection = BuildProjection();
  ProjectionArguments arguments{&projection};
  for (GraphicsModAction* const action : actions)
    action->OnProjection(&arguments);
  CopyRows(constants.cproj, projection.data.data(), 4);
  dirty = true;
}

Common::Matrix44 VertexShaderManager::BuildProjection()
{
  const auto& [raw, type] = xfmem.projection;
  switch (type)
  {
    case ProjectionType::Perspective:
      m_last_projection = BuildPerspective(raw);
      g_video_statistics.perspective_projection = m_last_projection.data;
      break;
    case ProjectionType::Orthographic:
      m_last_projection = BuildOrthographic(raw);
      g_video_statistics.orthographic_projection = m_last_projection.data;
      g_video_statistics.raw_projection = raw;
      break;
    // m_last_projection is left alone, so the draw goes on with the last valid matrix.
    default:
      LogError(LogType::Video, "Unknown projection type: {}", type);
  }

  const FreeLookRig& camera = FreeLookRig::GetInstance();
  // The view matrix goes only into the result. It acts on view space before the projection does,
  // and only in perspective, so that flat overlays stay in place.
  Common::Matrix44 result = m_last_projection;
  if (camera.IsActive() && type == ProjectionType::Perspective)
    Common::Matrix44::Multiply(m_last_projection, camera.GetViewMatrix(), &result);
  camera.GetController().ClearChanged();
  return result;
}

// What the uber shaders decode for themselves.
void VertexShaderManager::PrepareRegisterWords(XFStateTracker& tracker)
{
  // Each element of xfmem_pack1 is shared by two flags: this one fills components 0 and 1, the
  // lighting below 2 and 3. Neither may overwrite the whole element.
  if (std::exchange(tracker.texture_matrix_info_changed, false))
  {
    constants.xfmem_dualTexInfo = xfmem.dual_texture.enabled;
    for (u32 i = 0; i < MAX_TEXGENS; ++i)
    {
      constants.xfmem_pack1[i][0] = xfmem.texMtxInfo[i].hex;
      constants.xfmem_pack1[i][1] = xfmem.postMtxInfo[i].hex;
    }
    dirty = true;
  }

  if (std::exchange(tracker.lighting_changed, false))
  {
    constants.xfmem_numColorChans = xfmem.numChan.numColorChans;
    for (u32 i = 0; i < MAX_COLOR_CHANNELS; ++i)
    {
      constants.xfmem_pack1[i][2] = xfmem.color[i].hex;
      constants.xfmem_pack1[i][3] = xfmem.alpha[i].hex;
    }
    dirty = true;
  }
}

void VertexShaderManager::ProjectToClipSpace(const float* position, float* out,
                                             u32 position_matrix) const
{
  // The position matrix is read from xfmem as it is now, but the projection is that of the last
  // PrepareProjection. A newer projection shows up only after the next draw has been prepared.
  std::array<float, 3> in_view;
  for (u32 i = 0; i < in_view.size(); ++i)
    in_view[i] = TransformByRow(xfmem.PositionMatrix(position_matrix) + 4 * i, position);
  // Writes four floats and leaves the division by w to the caller.
  for (u32 i = 0; i < 4; ++i)
    out[i] = TransformByRow(&m_last_projection.data[4 * i], in_view.data());
}

bool VertexShaderManager::UsesVertexDepthRange()
{
  // An unrestricted host can take the range in its viewport as it is. Without depth clamp the
  // shader doesn't take over either, whatever the registers say.
  if (g_backend_info.supports_unrestricted_depth_range || !g_backend_info.supports_depth_clamp)
    return false;

  // The host would clamp a depth texture's result to the viewport's range.
  if (bpmem.depth_texture.op != DepthTexOp::Disabled && !bpmem.pe_control.early_depth_test)
    return true;

  // Both ends must lie within 0 to 16777215, and the near end is far - range. With far at
  // 16777215, a range of 16777215 puts near at 0, which the host can do; a range of 20000000 makes
  // near negative, which leaves it to the shader.
  const float range = xfmem.viewport.z_range, far = xfmem.viewport.far_z;
  const auto is_in_host_range = [](float depth) { return depth >= 0 && depth <= MAX_DEPTH; };
  return (!g_backend_info.supports_reversed_depth_range && range < 0) || !is_in_host_range(far) ||
         !is_in_host_range(far - range);
}
