#pragma once

#include <mutex>
#include <unordered_map>

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D11.h"
#include "VideoCommon/Gfx/RenderState.h"

namespace D3D
{
/// One object of the device for each state word, kept for as long as the cache. Any thread may ask.
class StateCache
{
public:
  // What can't be made is null, and is not tried again.
  ID3D11SamplerState* Get(const SamplerState& state);
  ID3D11RasterizerState* Get(RasterizationState state);
  ID3D11DepthStencilState* Get(DepthState state);
  ID3D11BlendState* Get(BlendingState state);

private:
  template <typename Object>
  using Map = std::unordered_map<u64, ComPtr<Object>>;

  template <typename Object, typename State>
  Object* FindOrCreate(Map<Object>& map, u64 key, const State& state);

  Map<ID3D11DepthStencilState> m_depth_states;
  Map<ID3D11RasterizerState> m_rasterizer_states;
  Map<ID3D11BlendState> m_blend_states;
  Map<ID3D11SamplerState> m_samplers;
  std::mutex m_lock;  // guards the maps; the device is called inside it
};
}  // namespace D3D
