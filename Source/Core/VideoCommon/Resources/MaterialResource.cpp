/*
 * Turns a material asset into a pipeline, uniform bytes and texture bindings that a draw can use.
 * Each lookup resumes the build at the step where it last stopped: limits and shader key, then the
 * shader, textures and following material, then the pipeline. `m_pending` is the record under
 * construction, shared with the compiler's worker, and it replaces `m_current` only once its
 * pipeline exists. The material registers as a dependent of whatever it looks up, so a change
 * there starts its build afresh.
 */
#include "VideoCommon/Resources/MaterialResource.h"

#include <algorithm>
#include <utility>

#define XXH_STATIC_LINKING_ONLY
#include <xxhash.h>

#include "Common/Alert.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Pipelines/AsyncShaderCompiler.h"
#include "VideoCommon/Pipelines/PipelineUtils.h"
#include "VideoCommon/Pipelines/ShaderCache.h"
#include "VideoCommon/Resources/CustomResourceManager.h"
#include "VideoCommon/Resources/MaterialLimits.h"
#include "VideoCommon/Resources/ShaderResource.h"
#include "VideoCommon/Resources/TextureResource.h"
#include "VideoCommon/VideoSettings.h"

namespace VideoCommon
{
namespace
{
/// Looking a material up processes it, and so it looks up the one that follows. These are in the
/// midst of that, the outermost first.
auto& s_materials_looking_up = *new std::vector<const MaterialResource*>;

// Shares ownership of both records, so a material that starts afresh, or a shader that is built
// again, takes nothing away from under the worker.
class PipelineCompileWorkItem final : public AsyncShaderCompiler::WorkItem
{
public:
  PipelineCompileWorkItem(std::shared_ptr<MaterialResource::Data> data,
                          std::shared_ptr<const ShaderResource::Data> shaders,
                          const AbstractPipelineConfig& config)
      : m_data(std::move(data)), m_shaders(std::move(shaders)), m_config(config)
  {
  }

  /// Never false: the worker would then let go of the record, and only the video thread may
  /// destroy a pipeline that has been drawn with.
  bool Compile() override
  {
    // Raises the flag when the scope ends, after the pipeline is stored: `Build` reads the
    // pipeline as soon as it sees the flag.
    const AsyncShaderCompiler::EndSignal signal(m_data->pipeline_done);
    m_config.vertex_shader = m_shaders->vertex_shader.get();
    m_config.geometry_shader = m_shaders->geometry_shader.get();
    m_config.pixel_shader = m_shaders->pixel_shader.get();
    m_data->pipeline = g_gfx->CreatePipeline(m_config);
    return true;
  }

  void Retrieve() override {}

private:
  const std::shared_ptr<MaterialResource::Data> m_data;
  const std::shared_ptr<const ShaderResource::Data> m_shaders;
  AbstractPipelineConfig m_config;
};

AbstractPipelineConfig GetStatesOfDraw(const PipelineUid& pipeline_key)
{
  const PipelineUid key = ApplyDriverBugs(pipeline_key);
  FramebufferState framebuffer = g_framebuffer_manager->GetEFBFramebufferState();
  framebuffer.extra_color_count = 0;
  return {.vertex_format = key.vertex_format,
          .rasterization_state = key.rasterization_state,
          .depth_state = key.depth_state,
          .blending_state = key.blending_state,
          .framebuffer_state = framebuffer,
          .usage = AbstractPipelineUsage::GX};
}

/// All but the shaders.
AbstractPipelineConfig GetPipelineStates(const MaterialData& material,
                                         const std::optional<PipelineUid>& key)
{
  AbstractPipelineConfig config =
      key ? GetStatesOfDraw(*key) : MakeUtilityPipelineConfig(nullptr, nullptr, nullptr);
  // The mask keeps the value within two bits: 2 stays 2, and 5 would become 1.
  if (material.cull_mode)
    config.rasterization_state.cull_mode = CullMode(*material.cull_mode & 3);
  config.depth_state = material.depth_state.value_or(config.depth_state);
  config.blending_state = material.blending_state.value_or(config.blending_state);
  // The shader of a pass has no second output to blend with.
  if (!key || !g_backend_info.supports_dual_source_blend)
    config.blending_state.dual_source = false;
  return config;
}

/// Materials with the same one share their shaders.
u64 ComputeShaderKey(const std::optional<PipelineUid>& key, std::string_view defines)
{
  XXH3_state_t state{};
  // XXH3's seeded reset compares the seed with the one stored in the state to decide whether to
  // derive its secret anew, so the state has to be zeroed first.
  XXH3_64bits_reset_withSeed(&state, 1);
  if (key)
    AppendPipelineKey(*key, &state);
  XXH3_64bits_update(&state, defines.data(), defines.size());
  return XXH3_64bits_digest(&state);
}

/// Properties of the shader for which the material has no value are zero.
std::vector<u8> MakeUniformData(const MaterialData& material, const ShaderData& shader)
{
  // Sized by the longer list, since each property of the material is written even if the shader
  // declares fewer. With 2 in the material and 5 in the shader there are 5 slots, and the vector's
  // zero fill supplies the last 3.
  std::vector<u8> bytes(std::max(material.properties.size(), shader.properties.size()) *
                        PROPERTY_SLOT_SIZE);
  u8* cursor = bytes.data();
  for (const MaterialProperty& property : material.properties)
    MaterialProperty::WriteUniform(cursor, property);
  return bytes;
}

// A setting of -1 leaves the asset's anisotropy alone; another one replaces it, but only where
// minification or magnification is linear. Any anisotropy left after that, the asset's own
// included, makes all three filters linear: with a setting of 2, linear minification and point
// magnification become linear throughout.
SamplerState WithAnisotropy(SamplerState sampler)
{
  const int setting = g_active_video_settings.max_anisotropy;
  if (setting != -1 && (sampler.min_linear || sampler.mag_linear))
    sampler.anisotropy = setting & 0xF;
  if (sampler.anisotropy != 0)
  {
    sampler.min_linear = true;
    sampler.mag_linear = true;
    sampler.mip_linear = true;
  }
  return sampler;
}
}  // namespace

void MaterialResource::Data::BindSamplers() const
{
  for (const SamplerBinding& binding : sampler_bindings)
  {
    g_gfx->SetTexture(binding.sampler_index, binding.texture);
    g_gfx->SetSamplerState(binding.sampler_index, binding.sampler);
  }
}

void MaterialResource::Data::UnbindSamplers() const
{
  for (const SamplerBinding& binding : sampler_bindings)
    g_gfx->SetTexture(binding.sampler_index, nullptr);
}

MaterialResource::MaterialResource(ResourceContext context) : AssetResource(std::move(context)) {}

MaterialResource::MaterialResource(ResourceContext context, const PipelineUid& pipeline_key)
    : MaterialResource(std::move(context))
{
  // The caller's key only points to its vertex format. A format of its own, made from the same
  // declaration, lets the resource keep the key for as long as it lives and hand it on to its
  // shader and the next material.
  m_vertex_format =
      g_gfx->CreateNativeVertexFormat(pipeline_key.vertex_format->GetVertexDeclaration());
  m_pipeline_key.emplace(pipeline_key).vertex_format = m_vertex_format.get();
}

MaterialResource::~MaterialResource() = default;

void MaterialResource::MarkAssetsUsed()
{
  // Walks the finished records and stops at the first material that has none. While a material is
  // being rebuilt, its last finished record still counts.
  const MaterialResource* material = this;
  for (std::size_t count = 0; material && material->m_current && count < MAX_CHAIN_LENGTH; ++count)
  {
    const Data& data = *material->m_current;
    m_context.asset_cache->MarkAssetUsed(material->m_asset);
    for (TextureResource* const texture : data.texture_resources)
    {
      if (texture)
        texture->MarkAssetsUsed();
    }
    data.shader_resource->MarkAssetsUsed();
    material = data.next_material;
  }
}

// `Process` runs no task of a failed resource, so a failure that came in over an old link would
// stick until some asset is loaded again. Waiting for `Prepare` to cut the links would be too
// late.
void MaterialResource::OnAssetLoaded()
{
  // What the material has just dropped may fail before the next lookup.
  DetachFromDependencies();
  AssetResource::OnAssetLoaded();
}

void MaterialResource::Prepare()
{
  // Before `m_pending` is replaced, as its lists say which links to undo.
  DetachFromDependencies();
  // A new record, not a cleared one: the worker may still be writing to the old one.
  m_pending = std::make_shared<Data>();
  m_compile_queued = false;
  m_chain_length = 1;
}

void MaterialResource::DetachFromDependencies()
{
  const auto detach = [this](Resource* dependency)
  {
    if (dependency)
      dependency->RemoveDependent(this);
  };
  // A build that never ended has dependencies too.
  for (const Data* const data : {m_current.get(), m_pending.get()})
  {
    if (!data)
      continue;
    detach(data->shader_resource);
    std::ranges::for_each(data->texture_resources, detach);
    detach(data->next_material);
  }
}

Resource::TaskResult MaterialResource::FetchAssetData()
{
  Data& data = *m_pending;
  data.material_data = m_asset->GetData();
  if (!data.material_data)
    return TaskResult::Waiting;

  const MaterialData& material = *data.material_data;
  if (material.shader_asset.empty())
    return Fail("the material names no shader");
  if (material.textures.size() > GetSamplerUnits(m_pipeline_key.has_value()).count)
    return Fail("the material has too many textures");
  if (material.properties.size() > MAX_PROPERTIES)
    return Fail("the material has too many properties");

  data.texture_resources.resize(material.textures.size());
  for (std::size_t index = 0; index < material.textures.size(); ++index)
  {
    // With an asset in entry 0 and none in entry 1 this gives `HAS_SAMPLER_0 1` and `HAS_SAMPLER_1
    // 0`. The text goes into the shader key.
    data.defines += fmt::format("#define HAS_SAMPLER_{} {}\n", index,
                                int(!material.textures[index].asset.empty()));
  }
  data.shader_key = ComputeShaderKey(m_pipeline_key, data.defines);
  return TaskResult::Complete;
}

Resource::TaskResult MaterialResource::ResolveDependencies()
{
  // With A followed by B and B by A, looking up A looks up B, which looks up A again while A is
  // still on the list. That inner call fails A, then B through `DependOn`, and so the recursion
  // ends.
  if (std::ranges::count(s_materials_looking_up, this) != 0)
    return Fail("the material follows itself");

  Data& data = *m_pending;
  const MaterialData& material = *data.material_data;
  CustomResourceManager& manager = *m_context.manager;

  // All are looked up while one is waiting, so that they load side by side.
  data.shader_resource = manager.GetShaderResource(material.shader_asset, data.shader_key,
                                                   m_pipeline_key, data.defines, m_context.library);
  TaskResult worst = DependOn(*data.shader_resource);
  for (std::size_t index = 0; index < material.textures.size() && worst != TaskResult::Error;
       ++index)
  {
    if (const std::string& asset = material.textures[index].asset; !asset.empty())
    {
      data.texture_resources[index] = manager.GetTextureResource(asset, m_context.library);
      // Works because the results are ordered from best to worst: a shader that is complete (0)
      // and a texture that waits (1) give waiting. The whole step then runs again at the next
      // lookup.
      worst = std::max(worst, DependOn(*data.texture_resources[index]));
    }
  }
  if (!material.next_material_asset.empty() && worst != TaskResult::Error)
    worst = std::max(worst, ResolveNextMaterial());
  return worst;
}

Resource::TaskResult MaterialResource::DependOn(Resource& dependency)
{
  // Registered before the state is checked, so that a dependency that has failed can still restart
  // this material when its asset is loaded again.
  dependency.AddDependent(this);
  if (dependency.GetState() == State::Failed)
    return Fail("the material needs an asset that has failed");
  return dependency.GetState() == State::Ready ? TaskResult::Complete : TaskResult::Waiting;
}

Resource::TaskResult MaterialResource::ResolveNextMaterial()
{
  // From this deep in a chain it is enough to know that one more follows: that fails the outermost.
  m_chain_length = 2;
  // The list holds the materials outside this one, so its size plus one is this one's depth. If
  // the limit were 4, the fourth would stop here with a length of 2, the third would get 3, the
  // second 4 and the outermost 5, which is over the limit.
  if (s_materials_looking_up.size() + 1 >= MAX_CHAIN_LENGTH)
    return TaskResult::Waiting;

  const std::string& asset = m_pending->material_data->next_material_asset;
  CustomResourceManager& manager = *m_context.manager;
  s_materials_looking_up.push_back(this);
  MaterialResource* const next =
      m_pipeline_key ? manager.GetMaterialResource(asset, *m_pipeline_key, m_context.library)
                     : manager.GetMaterialResource(asset, m_context.library);
  s_materials_looking_up.pop_back();

  m_pending->next_material = next;
  m_chain_length = next->m_chain_length + 1;
  const TaskResult result = DependOn(*next);
  if (result != TaskResult::Error && m_chain_length > MAX_CHAIN_LENGTH)
    return Fail("too many materials follow it");
  return result;
}

Resource::TaskResult MaterialResource::Build()
{
  // Queued once for each `Prepare`; later calls skip to the poll below.
  if (!std::exchange(m_compile_queued, true))
  {
    const std::shared_ptr<ShaderResource::Data>& shaders = m_pending->shader_resource->GetData();
    const MaterialData& material = *m_pending->material_data;
    if (ChooseTextures(*shaders->shader_data) == TaskResult::Error)
      return TaskResult::Error;
    m_pending->uniform_data = MakeUniformData(material, *shaders->shader_data);
    m_context.shader_compiler->QueueWorkItem(
        std::make_unique<PipelineCompileWorkItem>(m_pending, shaders,
                                                  GetPipelineStates(material, m_pipeline_key)),
        0);
  }

  if (!m_pending->pipeline_done)
    return TaskResult::Waiting;
  if (!m_pending->pipeline)
    return Fail("the material's pipeline can't be made");
  // Lets go of the previous record here, on the video thread, where its pipeline may be destroyed.
  m_current = std::move(m_pending);
  return TaskResult::Complete;
}

Resource::TaskResult MaterialResource::ChooseTextures(const ShaderData& shader)
{
  Data& data = *m_pending;
  const std::vector<MaterialTexture>& entries = data.material_data->textures;
  // With 3 entries and 1 sampler there are 3 bindings, and only the first is checked for its kind;
  // with 1 and 3, the last two get fallback textures.
  data.sampler_bindings.resize(std::max(entries.size(), shader.samplers.size()));

  for (u32 index = 0; index < data.sampler_bindings.size(); ++index)
  {
    SamplerBinding& binding = data.sampler_bindings[index];
    binding.sampler_index = GetSamplerUnits(m_pipeline_key.has_value()).first + index;
    const bool is_sampled = index < shader.samplers.size();
    const AbstractTextureKind kind =
        is_sampled ? shader.samplers[index].type : AbstractTextureKind::Texture2D;

    // The index comes first, as `texture_resources` is only as long as the entries.
    // `ResolveDependencies` has seen to it that the data is there.
    if (index < entries.size() && data.texture_resources[index])
    {
      const TextureResource::Data& texture = *data.texture_resources[index]->GetData();
      if (is_sampled && texture.config.type != kind)
        return Fail(fmt::format("texture {} is not of the kind that the shader samples", index));
      binding.texture = texture.texture.get();
      binding.sampler = WithAnisotropy(texture.data->sampler);
      binding.sampler_origin = entries[index].sampler_origin;
      binding.texture_hash = entries[index].texture_hash;
      continue;
    }

    binding.texture = GetFallbackTexture(kind);
    if (!binding.texture)
    {
      Common::ShowWarning(LogType::Alert,
                          "Invalid texture (texture_type={}) is not found during material resource "
                          "processing (asset_id={})",
                          kind, m_context.asset_id);
      return TaskResult::Error;
    }
  }
  return TaskResult::Complete;
}

const AbstractTexture* MaterialResource::GetFallbackTexture(AbstractTextureKind kind) const
{
  switch (kind)
  {
    case AbstractTextureKind::Texture2DArray:
      return m_context.invalid_array_texture;
    case AbstractTextureKind::Texture2D:
      return m_context.invalid_color_texture;
    case AbstractTextureKind::TextureCubemap:
      return m_context.invalid_cubemap_texture;
  }
  return nullptr;
}
}  // namespace VideoCommon
