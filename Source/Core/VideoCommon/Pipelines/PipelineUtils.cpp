#include "VideoCommon/Pipelines/PipelineUtils.h"

#define XXH_STATIC_LINKING_ONLY
#include <xxhash.h>

#include "Common/Alert.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
using DriverBugTable::Bug;
using DriverBugTable::HasBug;

void ApproximateLogicOp(BlendingState& blending)
{
  if (!blending.IsLogicOpApproximable())
  {
    LogWarning(LogType::Video,
               "Approximating logic op with blending, this will produce incorrect rendering.");
  }
  blending.ApproximateLogicOp();
}

void ApproximateLogicOp(PixelShaderUid& ps, BlendingState& blending)
{
  if (blending.LogicOpNeedsShaderOutput())
  {
    ps->logic_op_approximated = true;
    ps->logic_op_mode = blending.logic_op;
  }
  ApproximateLogicOp(blending);
}

template <typename PixelUid>
void DropSecondOutput(PixelUid& ps, BlendingState& blending)
{
  ps->no_dual_source_blend = true;
  blending.dual_source = false;
}

void MoveBlendingIntoShader(PixelShaderUid& ps, BlendingState& blending)
{
  ps->no_dual_source_blend = true;
  if (blending.logic_op_enabled)
  {
    ps->logic_op_emulated = true;
    ps->logic_op_mode = blending.logic_op;
    blending.logic_op_enabled = false;
  }
  if (blending.blend_enabled)
  {
    ps->shader_blend = true;
    ps->blend_src_color = blending.color_src_factor;
    ps->blend_src_alpha = blending.alpha_src_factor;
    ps->blend_dst_color = blending.color_dst_factor;
    ps->blend_dst_alpha = blending.alpha_dst_factor;
    ps->blend_subtract_color = blending.color_subtract;
    ps->blend_subtract_alpha = blending.alpha_subtract;
    blending.blend_enabled = false;
  }
}

/// A shader that can read the framebuffer makes up for what the host lacks.
void UseFramebufferFetch(PixelShaderUid& ps, BlendingState& blending)
{
  bool blend_in_shader = (blending.logic_op_enabled && !g_backend_info.supports_logic_op) ||
                         (blending.dual_source && !g_backend_info.supports_dual_source_blend);

  // In place of a discard it writes back the colour that was there, which nothing may change then.
  if (ps->depth_test_mode == DepthTestMode::ForcedEarly &&
      (HasBug(Bug::BrokenDiscardWithEarlyDepth) || !g_backend_info.supports_early_z))
  {
    ps->depth_test_mode = DepthTestMode::EarlyWithFramebufferFetch;
    ps->no_dual_source_blend = true;
    blend_in_shader |= blending.blend_enabled || blending.logic_op_enabled;
  }

  if (blend_in_shader)
    MoveBlendingIntoShader(ps, blending);
}

template <typename Key>
void DrawAsQuads(Key& key)
{
  const PrimitiveKind quads = GetHostKindOfFaces();
  key.rasterization_state.primitive_type = quads;
  key.gs_uid->primitive_type = quads;
}

/// The vertex shader then reads the vertices itself, so their layout moves into its UID.
void ExpandInVertexShader(PipelineUid& key)
{
  const VertexDeclaration& decl = key.vertex_format->GetVertexDeclaration();
  VertexShaderUid& vs = key.vs_uid;
  vs->position_xyz = decl.position.components >= 3;
  vs->texcoord_components = 0;
  for (u32 i = 0; i < decl.texcoords.size(); ++i)
  {
    if (!decl.texcoords[i].enable)
      continue;
    ASSERT(LogType::Video, decl.texcoords[i].components <= 3);
    vs->texcoord_components |= u32(decl.texcoords[i].components) << 2 * i;
  }
  key.vertex_format = nullptr;

  using enum PrimitiveKind;
  const bool lines = key.rasterization_state.primitive_type == Lines;
  vs->vs_expand = lines ? VertexExpansion::Line : VertexExpansion::Point;
  DrawAsQuads(key);
}
}  // namespace

PipelineUid ApplyDriverBugs(const PipelineUid& original)
{
  PipelineUid key = original;
  PixelShaderUid& ps = key.ps_uid;
  BlendingState& blending = key.blending_state;
  const bool has_fetch = g_backend_info.supports_framebuffer_fetch;
  const bool has_dual_source = g_backend_info.supports_dual_source_blend;

  // Without a depth write only a bounding box can tell when the test happened.
  if (ps->depth_test_mode == DepthTestMode::ForcedEarly && !key.depth_state.write_enabled &&
      !ps->bounding_box)
    ps->depth_test_mode = DepthTestMode::Early;

  if (blending.logic_op_enabled && !g_backend_info.supports_logic_op && !has_fetch)
    ApproximateLogicOp(ps, blending);

  const bool dual_source_is_weak =
      (!has_dual_source && has_fetch) || HasBug(Bug::BrokenDualSourceBlending);
  if (dual_source_is_weak && !blending.RequiresDualSrc())
    DropSecondOutput(ps, blending);

  if (has_fetch)
    UseFramebufferFetch(ps, blending);

  if (!has_dual_source)
    DropSecondOutput(ps, blending);

  if (ps->depth_test_mode == DepthTestMode::ForcedEarly && !g_backend_info.supports_early_z)
  {
    ASSERT(LogType::Video, !ps->zfreeze);
    ps->depth_test_mode = DepthTestMode::EarlyWithoutDiscard;
  }

  if (!HasFaces(key.rasterization_state.primitive_type) &&
      g_active_video_settings.ExpandsLinesAndPointsInVertexShader())
  {
    ExpandInVertexShader(key);
  }
  return key;
}

UberPipelineUid AdjustUberPipelineUid(const UberPipelineUid& original)
{
  UberPipelineUid key = original;
  BlendingState& blending = key.blending_state;
  if (g_backend_info.supports_dynamic_vertex_loader)
    key.vertex_format = nullptr;

  if (g_backend_info.supports_framebuffer_fetch)
  {
    // The shader blends by itself, so that one pipeline serves every blending state.
    blending = {};
    blending.color_write = original.blending_state.color_write.Value();
    blending.alpha_write = original.blending_state.alpha_write.Value();
    DropSecondOutput(key.ps_uid, blending);
  }
  else
  {
    if (blending.logic_op_enabled && !g_backend_info.supports_logic_op)
      ApproximateLogicOp(blending);
    if (!g_backend_info.supports_dual_source_blend ||
        (HasBug(Bug::BrokenDualSourceBlending) && !blending.RequiresDualSrc()))
    {
      DropSecondOutput(key.ps_uid, blending);
    }
  }

  if (g_active_video_settings.ExpandsLinesAndPointsInVertexShader())
    DrawAsQuads(key);
  return key;
}

PipelineUid FitToHost(APIType api, HostShaderFlags host, const PipelineUid& key)
{
  PipelineUid fitted = ApplyDriverBugs(key);
  StripHostIrrelevantPixelUidBits(api, host, fitted.ps_uid);
  return fitted;
}

UberPipelineUid FitToHost(APIType api, HostShaderFlags host, const UberPipelineUid& key)
{
  UberPipelineUid fitted = AdjustUberPipelineUid(key);
  UberShader::StripHostIrrelevantPixelUidBits(api, host, fitted.ps_uid);
  return fitted;
}

void AppendPipelineKey(const PipelineUid& key, XXH3_state_t* state)
{
  const auto append = [state](const auto& part) { XXH3_64bits_update(state, &part, sizeof(part)); };
  append(key.vertex_format->GetVertexDeclaration());
  append(key.blending_state);
  append(key.depth_state);
  append(key.rasterization_state);
  append(key.gs_uid);
  append(key.ps_uid);
  append(key.vs_uid);
}

u64 PipelineKeyHash(const PipelineUid& key)
{
  XXH3_state_t state{};
  XXH3_64bits_reset_withSeed(&state, 1);
  AppendPipelineKey(key, &state);
  return XXH3_64bits_digest(&state);
}
