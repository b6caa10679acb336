/*
 * Turns a pipeline configuration into a D3D12 graphics pipeline state. `Create` picks the root
 * signature by usage, lets the small helpers translate each part of the configuration, and asks
 * the device for the object, optionally with a cached blob. The finished pipeline shares ownership
 * of its root signature, and answers from the stored configuration what else a draw has to bind:
 * topology, kind of render target view, vertex data. `GetCacheData` yields a blob that a later
 * `Create` can take.
 */
#include "VideoBackends/D3D12/DX12Pipeline.h"

#include <algorithm>

#include "VideoBackends/D3D12/D3D12Gfx.h"
#include "VideoBackends/D3D12/DX12Shader.h"
#include "VideoBackends/D3D12/DX12VertexFormat.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoBackends/D3D12/Device/DeviceResultFormatter.h"
#include "VideoBackends/D3DCommon/Formats.h"
#include "VideoBackends/D3DCommon/RenderStates.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"

namespace D3D12
{
namespace
{
// In the order of our enumerations. A draw that culls all is dropped before it gets here.
constexpr std::array CULL_MODES{D3D_CULL_NONE, D3D_CULL_BACK, D3D_CULL_FRONT, D3D_CULL_FRONT};
// Indexed by `PrimitiveKind`. The last two entries are alike because a pipeline state knows only
// points, lines and triangles; list or strip is told to the command list, by way of
// `GetPrimitiveTopology`.
constexpr std::array TOPOLOGY_TYPES{
    D3D12_PRIMITIVE_TOPOLOGY_TYPE_POINT, D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE,
    D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE, D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE};

// Null for a usage that isn't handled here, on which `Create` gives up before it describes
// anything.
std::shared_ptr<const RootSignature> ChooseRootSignature(AbstractPipelineUsage usage)
{
  switch (usage)
  {
    case AbstractPipelineUsage::GX:
    case AbstractPipelineUsage::GXUber:
      return g_dx_context->GetGXRootSignature();
    case AbstractPipelineUsage::Utility:
      return g_dx_context->GetUtilityRootSignature();
  }
  Common::ShowWarning(LogType::Video, "Unknown pipeline layout.");
  return nullptr;
}

// Blending wins over a logic op, as D3D12 doesn't allow both on one target. `DescribeTargets` and
// `UsesIntegerRTV` both ask here, so that the format in the pipeline and the view that gets bound
// follow the same rule.
bool UsesLogicOp(BlendingState state)
{
  return state.logic_op_enabled && !state.blend_enabled;
}

// A missing shader becomes empty bytecode, which D3D12 takes as a stage that isn't there, such as
// the geometry shader of most pipelines.
D3D12_SHADER_BYTECODE GetByteCode(const AbstractShader* shader)
{
  return shader ? static_cast<const DX12Shader*>(shader)->GetD3DByteCode()
                : D3D12_SHADER_BYTECODE{};
}

// Without a vertex format the layout has no elements, and the input assembler feeds no attributes
// to the vertex shader.
D3D12_INPUT_LAYOUT_DESC GetInputLayout(const NativeVertexFormat* format)
{
  return format ? static_cast<const DX12VertexFormat*>(format)->GetInputLayoutDesc()
                : D3D12_INPUT_LAYOUT_DESC{};
}

// Members left out are zero: clockwise triangles face the front, and depth is clamped to the
// viewport instead of clipped.
D3D_RASTERIZER_DESC DescribeRasterizer(const AbstractPipelineConfig& config)
{
  const CullMode cull_mode = config.rasterization_state.cull_mode;
  return {
      .FillMode = D3D_FILL_SOLID,
      .CullMode = CULL_MODES[u32(cull_mode)],
      .MultisampleEnable = config.framebuffer_state.sample_count > 1,
  };
}

D3D_DEPTH_STENCIL_DESC DescribeDepth(DepthState state)
{
  // D3D12 writes depth only while the depth test is enabled, so `write_enabled` has no effect by
  // itself. Stencil stays off.
  return {
      .DepthEnable = state.test_enabled,
      .DepthWriteMask = state.write_enabled ? D3D_DEPTH_WRITE_MASK_ALL : D3D_DEPTH_WRITE_MASK_ZERO,
      .DepthFunc = D3DCommon::GetDepthComparison(state.compare_function),
  };
}

void DescribeTargets(D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc, FramebufferState targets,
                     BlendingState blending)
{
  const bool logic_op = UsesLogicOp(blending);
  // A framebuffer holds one integer view, for its first colour texture, so a logic op through such
  // a view leaves the extra targets out. With two extra colours the count is 3, or 1 in that case.
  const u32 count = logic_op && D3DCommon::HasIntegerView(targets.color_format)
                        ? 1
                        : 1 + targets.extra_color_count;
  std::fill_n(
      desc.BlendState.RenderTarget, count,
      logic_op ? D3DCommon::DescribeLogicOp(blending) : D3DCommon::DescribeBlending(blending));

  // A framebuffer without colour keeps the zero count of targets that the description starts with.
  // Otherwise all targets share the format of the first.
  if (targets.color_format != AbstractTextureFormat::Undefined)
  {
    desc.NumRenderTargets = count;
    std::fill_n(desc.RTVFormats, count,
                D3DCommon::GetRTVFormatForAbstractFormat(targets.color_format, logic_op));
  }
  if (targets.depth_format != AbstractTextureFormat::Undefined)
    desc.DSVFormat = D3DCommon::GetDSVFormatForAbstractFormat(targets.depth_format);
  desc.SampleDesc.Count = targets.sample_count;
}
}  // namespace

std::unique_ptr<DX12Pipeline> DX12Pipeline::Create(const AbstractPipelineConfig& config,
                                                   std::span<const u8> cache_data)
{
  std::shared_ptr<const RootSignature> root_signature = ChooseRootSignature(config.usage);
  if (!root_signature)
    return nullptr;

  const PrimitiveKind primitive = config.rasterization_state.primitive_type;
  // The description only borrows: root signature, bytecode, input layout and cache data have to
  // stay alive until the device call below returns. An empty cache span leaves the driver to
  // compile from the shaders. The sample mask lets every sample through; zero would drop all
  // output.
  D3D12_GRAPHICS_PIPELINE_STATE_DESC desc{
      .RootSignature = root_signature->object.Get(),
      .VS = GetByteCode(config.vertex_shader),
      .GS = GetByteCode(config.geometry_shader),
      .PS = GetByteCode(config.pixel_shader),
      .SampleMask = 0xFFFFFFFF,
      .RasterizerState = DescribeRasterizer(config),
      .DepthStencilState = DescribeDepth(config.depth_state),
      .InputLayout = GetInputLayout(config.vertex_format),
      .IBStripCutValue = primitive == PrimitiveKind::TriangleStrip
                             ? D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_0xFFFF
                             : D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_DISABLED,
      .PrimitiveTopologyType = TOPOLOGY_TYPES[u32(primitive)],
      .CachedPSO = {cache_data.data(), cache_data.size()},
  };
  DescribeTargets(desc, config.framebuffer_state, config.blending_state);

  ComPtr<ID3D12PipelineState> pipeline;
  const HRESULT hr = g_dx_context->GetDevice()->CreateGraphicsPipelineState(&desc, pipeline.Out());
  // Drivers refuse a blob that was made by another adapter or driver version. There is no second
  // attempt here: a caller that passed cache data may call again with an empty span.
  if (FAILED(hr))
  {
    LogWarning(LogType::Video, "CreateGraphicsPipelineState() {}failed: {}",
               cache_data.empty() ? "" : "with cache data ", DeviceResultFormatter::format(hr));
    return nullptr;
  }
  return std::make_unique<DX12Pipeline>(config, std::move(pipeline), std::move(root_signature));
}

DX12Pipeline::DX12Pipeline(const AbstractPipelineConfig& config,
                           ComPtr<ID3D12PipelineState> pipeline,
                           std::shared_ptr<const RootSignature> root_signature)
    : AbstractPipeline(config),
      m_pipeline(std::move(pipeline)),
      m_root_signature(std::move(root_signature))
{
}

// The renderer has to drop its pointer before the object goes. A pipeline that was never marked as
// used skips this, and so doesn't touch the renderer from a foreign thread. The D3D12 object
// itself is released later, since recorded commands may still refer to it.
DX12Pipeline::~DX12Pipeline()
{
  if (m_used && g_gfx)
    D3D12Gfx::GetInstance()->ForgetPipeline(this);
  g_dx_context->DeferResourceDestruction(m_pipeline.Get());
}

// Empty on failure. The bytes are copied out because the blob is released on return.
std::vector<u8> DX12Pipeline::GetCacheData() const
{
  ComPtr<ID3DBlob> blob;
  const HRESULT hr = m_pipeline->GetCachedBlob(blob.Out());
  if (FAILED(hr))
  {
    LogWarning(LogType::Video, "ID3D12Pipeline::GetCachedBlob() failed: {}",
               DeviceResultFormatter::format(hr));
    return {};
  }
  const auto* const bytes = static_cast<const u8*>(blob->GetBufferPointer());
  return {bytes, bytes + blob->GetBufferSize()};
}

D3D_PRIMITIVE_TOPOLOGY DX12Pipeline::GetPrimitiveTopology() const
{
  return D3DCommon::GetPrimitiveTopology(m_config.rasterization_state.primitive_type);
}

bool DX12Pipeline::UsesIntegerRTV() const
{
  return UsesLogicOp(m_config.blending_state);
}

// True when the root signature has the vertex shader expand primitives, or for an uber shader if
// the backend supports the dynamic vertex loader.
bool DX12Pipeline::UsesVertexSRV() const
{
  return m_root_signature->ExpandsInVertexShader() ||
         (m_config.usage == AbstractPipelineUsage::GXUber &&
          g_backend_info.supports_dynamic_vertex_loader);
}
}  // namespace D3D12
