/*
 * Declares a shader that owns its bytecode and lends it out to pipeline descriptions. Compute
 * shaders have to come from one of the two factories, because the constructor alone leaves the
 * compute pipeline null.
 */
#pragma once

#include <memory>

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D12.h"
#include "VideoBackends/D3DCommon/Shader.h"

namespace D3D12
{
/// Bytecode, and for a compute shader its pipeline. Made and released on any thread.
class DX12Shader final : public D3DCommon::Shader
{
public:
  static std::unique_ptr<DX12Shader> CreateFromSource(ShaderStage stage, std::string_view source,
                                                      ShaderIncludeHandler* includes,
                                                      std::string_view name);
  static std::unique_ptr<DX12Shader> CreateFromBytecode(ShaderStage stage, ByteCode bytecode,
                                                        std::string_view name);

  DX12Shader(ShaderStage stage, ByteCode bytecode) : Shader(stage, std::move(bytecode)) {}
  ~DX12Shader() override;

  // Points into this shader's own storage, so the result must not outlive the shader.
  D3D12_SHADER_BYTECODE GetD3DByteCode() const
  {
    return {GetByteCode().data(), GetByteCode().size()};
  }
  ID3D12PipelineState* GetComputePipeline() const { return m_compute_pipeline.Get(); }

private:
  bool CreateComputePipeline(std::string_view name);

  // Stays null for all stages but compute.
  ComPtr<ID3D12PipelineState> m_compute_pipeline;
};
}  // namespace D3D12
