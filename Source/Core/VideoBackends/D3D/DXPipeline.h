#pragma once

#include <memory>

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D11.h"
#include "VideoCommon/Gfx/AbstractPipeline.h"

namespace D3D
{
class StateCache;

/// Direct3D 11 has no such object: this one only gathers what is bound together. Any thread may
/// make one, and release one that is not the renderer's current pipeline.
class DXPipeline final : public AbstractPipeline
{
public:
  static std::unique_ptr<DXPipeline> Create(const AbstractPipelineConfig& config,
                                            StateCache& states);
  ~DXPipeline() override;

  // For the renderer, as it becomes the current pipeline and ceases to be.
  void Bind() const;
  /// The states stay bound, since they are the cache's.
  void Unbind() const;

private:
  explicit DXPipeline(const AbstractPipelineConfig& config) : AbstractPipeline(config) {}

  bool TakeStates(StateCache& states);
  bool TakeShadersAndLayout();

  ComPtr<ID3D11InputLayout> m_input_layout;
  ComPtr<ID3D11VertexShader> m_vertex_shader;
  ComPtr<ID3D11GeometryShader> m_geometry_shader;
  ComPtr<ID3D11PixelShader> m_pixel_shader;
  ComPtr<ID3D11RasterizerState> m_rasterizer_state;
  ComPtr<ID3D11DepthStencilState> m_depth_state;
  ComPtr<ID3D11BlendState> m_blend_state;
  D3D_PRIMITIVE_TOPOLOGY m_topology{};
  bool m_use_logic_op = false;

  // Kept here, so that a worker's destructor need not look into the renderer.
  mutable bool m_is_current = false;
};
}  // namespace D3D
