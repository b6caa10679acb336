#pragma once

#include <optional>
#include <span>

#include "VideoCommon/Gfx/NativeVertexFormat.h"
#include "VideoCommon/Pipelines/PipelineUid.h"

/// A pipeline's key as files hold it: with the vertex format's declaration in place of its address.
template <typename Uid>
struct BasicPipelineUidRecord
{
  static BasicPipelineUidRecord FromUid(const Uid& uid);
  /// Nothing for bytes that no draw can have had. May make a vertex format.
  static std::optional<Uid> ToUid(std::span<const u8> bytes);

  VertexDeclaration declaration;
  decltype(Uid::vs_uid) vs_uid;
  GeometryShaderUid gs_uid;
  decltype(Uid::ps_uid) ps_uid;
  RasterizationState rasterization_state;
  DepthState depth_state;
  BlendingState blending_state;
};

using PipelineUidRecord = BasicPipelineUidRecord<PipelineUid>;
using UberPipelineUidRecord = BasicPipelineUidRecord<UberPipelineUid>;
static_assert(sizeof(PipelineUidRecord) == 692 && sizeof(UberPipelineUidRecord) == 268);
