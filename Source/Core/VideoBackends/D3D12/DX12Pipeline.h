#pragma once

#include <memory>
#include <span>

#include "VideoBackends/D3D12/Device/RootSignature.h"
#include "VideoCommon/Gfx/AbstractPipeline.h"

namespace D3D12
{
/// Made on any thread. One that the renderer has never been given may also be released on any.
class DX12Pipeline final : public AbstractPipeline
{
public:
  /// Null when the driver refuses it, or the cache data.
  static std::unique_ptr<DX12Pipeline> Create(const AbstractPipelineConfig& config,
                                              std::span<const u8> cache_data);

  DX12Pipeline(const AbstractPipelineConfig& config, ComPtr<ID3D12PipelineState> pipeline,
               std::shared_ptr<const RootSignature> root_signature);
  ~DX12Pipeline() override;

  std::vector<u8> GetCacheData() const override;

  ID3D12PipelineState* GetPipeline() const { return m_pipeline.Get(); }
  const std::shared_ptr<const RootSignature>& GetRootSignature() const { return m_root_signature; }
  D3D_PRIMITIVE_TOPOLOGY GetPrimitiveTopology() const;
  bool IsUtility() const { return m_config.usage == AbstractPipelineUsage::Utility; }
  bool UsesIntegerRTV() const;
  /// Whether its vertex shader fetches the vertices itself.
  bool UsesVertexSRV() const;

  /// From then on its destructor tells the renderer.
  void MarkAsUsed() const { m_used = true; }

private:
  const ComPtr<ID3D12PipelineState> m_pipeline;
  const std::shared_ptr<const RootSignature> m_root_signature;
  mutable bool m_used = false;
};
}  // namespace D3D12
