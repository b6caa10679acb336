/*
 * Makes shaders from source or from ready bytecode; the first way compiles and then joins the
 * second. Graphics stages need no more than the bytecode, which a pipeline picks up later, while a
 * compute shader gets its pipeline state here and counts as failed without it.
 */
#include "VideoBackends/D3D12/DX12Shader.h"

#include "Common/Text.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoBackends/D3D12/Device/DeviceResultFormatter.h"

namespace D3D12
{
std::unique_ptr<DX12Shader> DX12Shader::CreateFromSource(ShaderStage stage, std::string_view source,
                                                         ShaderIncludeHandler* includes,
                                                         std::string_view name)
{
  std::optional bytecode = CompileShader(DX12Context::FEATURE_LEVEL, stage, source, includes);
  return bytecode ? CreateFromBytecode(stage, std::move(*bytecode), name) : nullptr;
}

// Null if the compute pipeline can't be made. The name serves only that pipeline, and goes unused
// for other stages.
std::unique_ptr<DX12Shader> DX12Shader::CreateFromBytecode(ShaderStage stage, ByteCode bytecode,
                                                           std::string_view name)
{
  auto shader = std::make_unique<DX12Shader>(stage, std::move(bytecode));
  if (stage == ShaderStage::Compute && !shader->CreateComputePipeline(name))
    return nullptr;
  return shader;
}

// Deferred, as a command list that dispatches with this pipeline may not have finished yet.
DX12Shader::~DX12Shader()
{
  g_dx_context->DeferResourceDestruction(m_compute_pipeline.Get());
}

bool DX12Shader::CreateComputePipeline(std::string_view name)
{
  // The bytecode is borrowed from this shader, so it must already be stored in the base class.
  const D3D12_COMPUTE_PIPELINE_STATE_DESC desc{
      .RootSignature = g_dx_context->GetComputeRootSignature(),
      .CS = GetD3DByteCode(),
  };
  const HRESULT hr =
      g_dx_context->GetDevice()->CreateComputePipelineState(&desc, m_compute_pipeline.Out());
  if (!VERIFY_RESULT(hr, "Creating compute pipeline failed: {}"))
    return false;
  if (!name.empty())
    m_compute_pipeline->SetName(Common::UTF8ToWString(name).c_str());
  return true;
}
}  // namespace D3D12
