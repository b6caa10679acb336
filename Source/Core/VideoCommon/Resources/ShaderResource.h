#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include "VideoCommon/Assets/ShaderAsset.h"
#include "VideoCommon/Gfx/AbstractShader.h"
#include "VideoCommon/Pipelines/PipelineUid.h"
#include "VideoCommon/Resources/AssetResource.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"

namespace VideoCommon
{
/// A shader asset compiled for one use: with a key for that draw, without one for a pass.
class ShaderResource final : public AssetResource<ShaderAsset>
{
public:
  /// The compiler's worker fills it, and is done with it once `compiled` is set.
  struct Data
  {
    std::unique_ptr<AbstractShader> vertex_shader;
    std::unique_ptr<AbstractShader> pixel_shader;
    std::unique_ptr<AbstractShader> geometry_shader;
    std::shared_ptr<const ShaderData> shader_data;
    bool needs_geometry_shader = false;
    std::atomic<bool> compiled = false;
  };

  /// The key's vertex format must live as long as the resource.
  ShaderResource(ResourceContext context, const std::optional<PipelineUid>& pipeline_key,
                 std::string defines, HostShaderFlags host_shader_flags);

  /// Null before the first build. It has all the shaders that it needs.
  const std::shared_ptr<Data>& GetData() const { return m_current; }

private:
  class ShaderCompileWorkItem;

  void Prepare() override;
  TaskResult FetchAssetData() override;
  TaskResult Build() override;

  std::shared_ptr<Data> m_current;
  std::shared_ptr<Data> m_pending;
  bool m_compile_queued = false;

  // The worker reads these too.
  const HostShaderFlags m_host_shader_flags;
  const std::optional<PipelineUid> m_pipeline_key;
  const std::string m_defines;
};
}  // namespace VideoCommon
