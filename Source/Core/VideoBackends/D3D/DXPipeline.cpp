/*
 * Gathers the device objects that one pipeline needs and hands them to the global `state_manager`
 * as a set. Creation takes the fixed states from the shared cache, then the shaders and the input
 * layout, and ends in null when a required one is missing. Binding also sets the flag by which the
 * destructor knows whether the renderer must let go of the pipeline first.
 */
#include "VideoBackends/D3D/DXPipeline.h"

#include "VideoBackends/D3D/D3DBase.h"
#include "VideoBackends/D3D/D3DNativeVertexFormat.h"
#include "VideoBackends/D3D/DXShader.h"
#include "VideoBackends/D3D/StateCache.h"
#include "VideoBackends/D3D/StateManager.h"
#include "VideoBackends/D3DCommon/RenderStates.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"

namespace D3D
{
std::unique_ptr<DXPipeline> DXPipeline::Create(const AbstractPipelineConfig& config,
                                               StateCache& states)
{
  std::unique_ptr<DXPipeline> pipeline(new DXPipeline(config));
  if (!pipeline->TakeStates(states) || !pipeline->TakeShadersAndLayout())
    return nullptr;
  return pipeline;
}

DXPipeline::~DXPipeline()
{
  // One that was never bound, or has been unbound since, doesn't touch the renderer here, which
  // lets a worker release it.
  if (m_is_current && g_gfx)
    g_gfx->SetPipeline(nullptr);
}

bool DXPipeline::TakeStates(StateCache& states)
{
  m_rasterizer_state = ComPtr(states.Get(m_config.rasterization_state));
  m_depth_state = ComPtr(states.Get(m_config.depth_state));
  m_blend_state = ComPtr(states.Get(m_config.blending_state));
  m_topology = D3DCommon::GetPrimitiveTopology(m_config.rasterization_state.primitive_type);
  // The same test by which the cache chooses a logic operation state, since such a state needs the
  // integer view of the target.
  m_use_logic_op = m_config.blending_state.logic_op_enabled && g_backend_info.supports_logic_op;
  return m_rasterizer_state && m_depth_state && m_blend_state;
}

bool DXPipeline::TakeShadersAndLayout()
{
  const auto* const vertex_shader = static_cast<const DXShader*>(m_config.vertex_shader);
  const AbstractShader* const pixel_shader = m_config.pixel_shader;
  if (!VERIFY(LogType::Video, vertex_shader != nullptr && pixel_shader != nullptr))
    return false;
  m_vertex_shader = ComPtr(DXShader::GetObject<ID3D11VertexShader>(vertex_shader));
  m_geometry_shader = ComPtr(DXShader::GetObject<ID3D11GeometryShader>(m_config.geometry_shader));
  m_pixel_shader = ComPtr(DXShader::GetObject<ID3D11PixelShader>(pixel_shader));

  const auto* const format = static_cast<const D3DNativeVertexFormat*>(m_config.vertex_format);
  // A null layout is no failure here: the vertex shader then simply gets no attributes from a
  // buffer.
  if (!format)
    return true;
  // The device checks a layout against the input signature in the vertex shader's bytecode, so the
  // format alone is not enough.
  m_input_layout = ComPtr(format->GetInputLayout(vertex_shader->GetByteCode()));
  return bool(m_input_layout);
}

void DXPipeline::Bind() const
{
  m_is_current = true;
  StateManager& state = *state_manager;
  state.SetRasterizerState(m_rasterizer_state.Get());
  state.SetDepthState(m_depth_state.Get());
  state.SetBlendState(m_blend_state.Get());
  state.SetPrimitiveTopology(m_topology);
  state.SetInputLayout(m_input_layout.Get());
  state.SetVertexShader(m_vertex_shader.Get());
  state.SetGeometryShader(m_geometry_shader.Get());
  state.SetPixelShader(m_pixel_shader.Get());
  state.SetIntegerTarget(m_use_logic_op);
}

void DXPipeline::Unbind() const
{
  m_is_current = false;
  StateManager& state = *state_manager;
  // These may be released with the pipeline, so the state manager must not keep their pointers.
  state.SetInputLayout(nullptr);
  state.SetVertexShader(nullptr);
  state.SetGeometryShader(nullptr);
  state.SetPixelShader(nullptr);
}
}  // namespace D3D
