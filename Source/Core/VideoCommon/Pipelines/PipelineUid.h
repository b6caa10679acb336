#pragma once

#include <compare>
#include <cstring>

#include "Common/Types.h"
#include "VideoCommon/Gfx/RenderState.h"
#include "VideoCommon/ShaderGen/GeometryShaderUid.h"
#include "VideoCommon/ShaderGen/PixelShaderUid.h"
#include "VideoCommon/ShaderGen/UberShaderUid.h"
#include "VideoCommon/ShaderGen/VertexShaderUid.h"

class NativeVertexFormat;

/// All that decides the pipeline of a draw. It has no padding, and is compared as bytes.
template <typename VertexUid, typename PixelUid>
struct BasicPipelineUid
{
  bool operator==(const BasicPipelineUid& other) const { return (*this <=> other) == 0; }
  std::strong_ordering operator<=>(const BasicPipelineUid& other) const
  {
    return std::memcmp(this, &other, sizeof(*this)) <=> 0;
  }

  const NativeVertexFormat* vertex_format = nullptr;
  VertexUid vs_uid;
  GeometryShaderUid gs_uid;
  PixelUid ps_uid;
  RasterizationState rasterization_state{};
  DepthState depth_state{};
  BlendingState blending_state{};
};

struct PipelineUid : BasicPipelineUid<VertexShaderUid, PixelShaderUid>
{
};

struct UberPipelineUid : BasicPipelineUid<UberShader::VertexShaderUid, UberShader::PixelShaderUid>
{
};

static_assert(sizeof(PipelineUid) == 8 + 84 + 4 + 348 + 3 * 4);
static_assert(sizeof(UberPipelineUid) == 8 + 6 * 4);
