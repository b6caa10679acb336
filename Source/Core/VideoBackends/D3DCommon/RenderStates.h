#pragma once

#include "VideoBackends/D3DCommon/Platform/Direct3D.h"
#include "VideoCommon/Gfx/RenderState.h"

// Our state words as both versions of Direct3D take them.
namespace D3DCommon
{
/// One target's description: factors, operations and write mask, without the logic operation.
D3D_RENDER_TARGET_BLEND_DESC DescribeBlending(BlendingState state);
/// The same with the logic operation and the write mask alone. It needs an integer target.
D3D_RENDER_TARGET_BLEND_DESC DescribeLogicOp(BlendingState state);

/// The depth buffer holds 1 minus the emulated depth, so less and greater change places.
D3D_COMPARISON GetDepthComparison(CompareMode mode);

/// The border colour is zero, and so is `MaxAnisotropy` unless the filter is anisotropic.
D3D_SAMPLER_DESC DescribeSampler(const SamplerState& state);

D3D_PRIMITIVE_TOPOLOGY GetPrimitiveTopology(PrimitiveKind primitive);
}  // namespace D3DCommon
