#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "VideoCommon/Assets/MaterialAsset.h"
#include "VideoCommon/Gfx/AbstractPipeline.h"
#include "VideoCommon/Pipelines/PipelineUid.h"
#include "VideoCommon/Resources/AssetResource.h"

namespace VideoCommon
{
class ShaderResource;
class TextureResource;
struct ShaderData;

/// All that it takes to draw with a material asset: with a key in place of that draw's pipeline,
/// without one as a pass over an `RGBA8` texture.
class MaterialResource final : public AssetResource<MaterialAsset>
{
public:
  struct SamplerBinding
  {
    SamplerState sampler;
    u32 sampler_index = 0;  // the texture unit
    SamplerOrigin sampler_origin = SamplerOrigin::Asset;
    std::string_view texture_hash;
    const AbstractTexture* texture = nullptr;
  };

  struct Data
  {
    void BindSamplers() const;
    /// After the draw: the shaders of the emulated GPU expect arrays in every unit.
    void UnbindSamplers() const;

    /// The compiler's worker makes it, and then sets `pipeline_done`.
    std::unique_ptr<AbstractPipeline> pipeline;
    std::atomic<bool> pipeline_done = false;

    std::vector<u8> uniform_data;
    /// One for each texture entry of the material, then one for each further sampler of the shader.
    std::vector<SamplerBinding> sampler_bindings;
    MaterialResource* next_material = nullptr;

    std::shared_ptr<const MaterialData> material_data;
    ShaderResource* shader_resource = nullptr;
    std::vector<TextureResource*> texture_resources;  // null for an entry without an asset
    u64 shader_key = 0;
    std::string defines;
  };

  explicit MaterialResource(ResourceContext context);
  MaterialResource(ResourceContext context, const PipelineUid& pipeline_key);
  ~MaterialResource() override;

  /// Only while it is `Ready`. So are the materials that follow it then.
  const Data& GetData() const { return *m_current; }

  void OnAssetLoaded() override;
  void MarkAssetsUsed() override;

private:
  void Prepare() override;
  TaskResult FetchAssetData() override;
  TaskResult ResolveDependencies() override;
  TaskResult Build() override;

  void DetachFromDependencies();
  TaskResult DependOn(Resource& dependency);
  TaskResult ResolveNextMaterial();
  TaskResult ChooseTextures(const ShaderData& shader);
  const AbstractTexture* GetFallbackTexture(AbstractTextureKind kind) const;

  std::optional<PipelineUid> m_pipeline_key;
  std::unique_ptr<NativeVertexFormat> m_vertex_format;  // the key's
  std::shared_ptr<Data> m_current;
  std::shared_ptr<Data> m_pending;
  bool m_compile_queued = false;
  std::size_t m_chain_length = 1;  // with itself, as far as it is known yet
};
}  // namespace VideoCommon
