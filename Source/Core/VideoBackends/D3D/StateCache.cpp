/*
 * Translates packed states into the device's state objects, making each once and handing out the
 * same pointer from then on. The lookups differ only in their map and key; they share one routine,
 * in which the type of the state picks the `CreateObject` overload. The cache owns the objects and
 * callers borrow them.
 */
#include "VideoBackends/D3D/StateCache.h"

#include <algorithm>

#include "VideoBackends/D3D/D3DBase.h"
#include "VideoBackends/D3DCommon/RenderStates.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"

namespace D3D
{
namespace
{
ComPtr<ID3D11SamplerState> CreateObject(const SamplerState& state)
{
  D3D_SAMPLER_DESC desc = D3DCommon::DescribeSampler(state);
  // Direct3D 11 accepts 1 to 16 here, so a description that says 0 is raised to 1.
  desc.MaxAnisotropy = std::max(desc.MaxAnisotropy, 1u);
  std::ranges::fill(desc.BorderColor, 1.0f);

  ComPtr<ID3D11SamplerState> object;
  const HRESULT hr = device->CreateSamplerState(&desc, object.Out());
  ASSERT_MSG(LogType::Video, SUCCEEDED(hr), "Creating D3D sampler state failed: {}",
             DeviceResultFormatter::format(hr));
  return object;
}

ComPtr<ID3D11RasterizerState> CreateObject(RasterizationState state)
{
  // By `CullMode`. No triangle gets here that is to be culled from both sides.
  constexpr D3D_CULL_MODE CULL_MODES[] = {D3D_CULL_NONE, D3D_CULL_BACK, D3D_CULL_FRONT,
                                          D3D_CULL_BACK};
  const CullMode cull_mode = state.cull_mode;
  // The mode is used as an index, so the table must keep the order of the enum: mode 2 culls front
  // faces.
  const D3D_RASTERIZER_DESC desc{
      .FillMode = D3D_FILL_SOLID,
      .CullMode = CULL_MODES[u32(cull_mode)],
      .DepthClipEnable = false,  // clamped instead
      .ScissorEnable = true,
  };

  ComPtr<ID3D11RasterizerState> object;
  const HRESULT hr = device->CreateRasterizerState(&desc, object.Out());
  ASSERT_MSG(LogType::Video, SUCCEEDED(hr), "Creating D3D rasterizer state failed: {}",
             DeviceResultFormatter::format(hr));
  return object;
}

ComPtr<ID3D11DepthStencilState> CreateObject(DepthState state)
{
  constexpr D3D_STENCIL_FACE_DESC UNUSED_FACE{D3D_STENCIL_OP_KEEP, D3D_STENCIL_OP_KEEP,
                                              D3D_STENCIL_OP_KEEP, D3D_COMPARISON_ALWAYS};
  const bool test = state.test_enabled;
  // With the test off, writing is off too, whatever `write_enabled` says. The comparison has no
  // effect then, but the device still wants a valid value.
  const D3D_DEPTH_STENCIL_DESC desc{
      .DepthEnable = test,
      .DepthWriteMask =
          test && state.write_enabled ? D3D_DEPTH_WRITE_MASK_ALL : D3D_DEPTH_WRITE_MASK_ZERO,
      .DepthFunc =
          test ? D3DCommon::GetDepthComparison(state.compare_function) : D3D_COMPARISON_GREATER,
      .StencilReadMask = 0xFF,
      .StencilWriteMask = 0xFF,
      .FrontFace = UNUSED_FACE,
      .BackFace = UNUSED_FACE,
  };

  ComPtr<ID3D11DepthStencilState> object;
  const HRESULT hr = device->CreateDepthStencilState(&desc, object.Out());
  ASSERT_MSG(LogType::Video, SUCCEEDED(hr), "Creating D3D depth stencil state failed: {}",
             DeviceResultFormatter::format(hr));
  return object;
}

ComPtr<ID3D11BlendState> CreateObject(BlendingState state)
{
  ComPtr<ID3D11BlendState> object;
  if (state.logic_op_enabled && g_backend_info.supports_logic_op)
  {
    // Logic operations are only in the extended description, which `device1` takes and the basic
    // device does not.
    const D3D_BLEND_DESC desc{.RenderTarget = {D3DCommon::DescribeLogicOp(state)}};
    const HRESULT hr = device1->CreateBlendState1(&desc, object.Out());
    if (SUCCEEDED(hr))
      return object;
    // Goes on to ordinary blending, so that a refused logic operation still leaves a state to draw
    // with.
    LogWarning(LogType::Video, "Creating D3D blend state failed with an error: {}",
               DeviceResultFormatter::format(hr));
  }

  const D3D_BLEND_DESC desc{.RenderTarget = {D3DCommon::DescribeBlending(state)}};
  const HRESULT hr = device->CreateBlendState(&desc, object.Out());
  ASSERT_MSG(LogType::Video, SUCCEEDED(hr), "Creating D3D blend state failed: {}",
             DeviceResultFormatter::format(hr));
  return object;
}
}  // namespace

template <typename Object, typename State>
Object* StateCache::FindOrCreate(Map<Object>& map, u64 key, const State& state)
{
  // Held while the device makes the object, so that two threads asking for the same key can't both
  // make one.
  const std::lock_guard lock(m_lock);
  // One lookup both finds and reserves the entry. A new one starts out null and stays so if the
  // creation fails.
  const auto [entry, is_new] = map.try_emplace(key);
  if (is_new)
    entry->second = CreateObject(state);
  // The pointer outlasts the lock, because entries are never erased and a growing map doesn't move
  // the objects themselves.
  return entry->second.Get();
}

ID3D11SamplerState* StateCache::Get(const SamplerState& state)
{
  return FindOrCreate(m_samplers, state.GetKey(), state);
}

ID3D11RasterizerState* StateCache::Get(RasterizationState state)
{
  return FindOrCreate(m_rasterizer_states, state.hex, state);
}

ID3D11DepthStencilState* StateCache::Get(DepthState state)
{
  return FindOrCreate(m_depth_states, state.hex, state);
}

ID3D11BlendState* StateCache::Get(BlendingState state)
{
  return FindOrCreate(m_blend_states, state.hex, state);
}
}  // namespace D3D
