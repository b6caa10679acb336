/*
 * Makes resources on demand, keeps them in maps by asset id and drives their builds. A getter
 * finds the map slot and hands it to `LookUp`, which fills an empty slot with a resource made from
 * `MakeContext` and calls `Process` at each lookup, so asking again is what moves a build on. The
 * contexts point into `Data`, so `Initialize` comes before the first lookup, and `Shutdown`
 * destroys the resources before the textures and the pool they borrow.
 */
#include "VideoCommon/Resources/CustomResourceManager.h"

#include <array>
#include <map>
#include <utility>

#include "Common/Threads/WorkerThread.h"
#include "Core/System.h"
#include "VideoCommon/Assets/CustomAssetCache.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Pipelines/AsyncShaderCompiler.h"
#include "VideoCommon/Pipelines/PipelineUtils.h"
#include "VideoCommon/Resources/MaterialResource.h"
#include "VideoCommon/Resources/ShaderResource.h"
#include "VideoCommon/Resources/TextureDataResource.h"
#include "VideoCommon/Resources/TexturePool.h"
#include "VideoCommon/Resources/TextureResource.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"
#include "VideoCommon/VideoEvents.h"

namespace VideoCommon
{
namespace
{
constexpr char WORKER_NAME[] = "resource-worker";

template <typename Kind>
using ResourceTable = std::map<std::string, std::unique_ptr<Kind>>;
// The inner key tells apart the variants of one asset, such as a shader built for different
// pipelines.
template <typename Kind>
using KeyedResourceTable = std::map<std::string, std::map<u64, std::unique_ptr<Kind>>>;

using Texel = std::array<u8, 4>;
constexpr Texel MAGENTA = {0xFF, 0x00, 0xFF, 0xFF};
constexpr Texel TRANSPARENT = {};

// One texel fills the whole texture, and a cubemap needs it in each of its six faces. Gives null,
// with nothing loaded, when the renderer can't create the texture.
std::unique_ptr<AbstractTexture> CreateFallbackTexture(AbstractTextureKind kind, const Texel& texel,
                                                       std::string_view name)
{
  const u32 layers = kind == AbstractTextureKind::TextureCubemap ? 6 : 1;
  auto texture =
      g_gfx->CreateTexture({.width = 1, .height = 1, .layers = layers, .type = kind}, name);
  for (u32 layer = 0; texture && layer < layers; ++layer)
    texture->Load(0, 1, 1, 1, texel.data(), texel.size(), layer);
  return texture;
}

/// They stand in for what a shader samples and its material doesn't give.
struct FallbackTextures
{
  static FallbackTextures Create()
  {
    using enum AbstractTextureKind;
    return {CreateFallbackTexture(Texture2DArray, MAGENTA, "Invalid Array Texture"),
            CreateFallbackTexture(Texture2D, MAGENTA, "Invalid Color Texture"),
            CreateFallbackTexture(TextureCubemap, MAGENTA, "Invalid Cubemap Texture"),
            CreateFallbackTexture(Texture2D, TRANSPARENT, "Invalid Transparent Texture")};
  }

  std::unique_ptr<AbstractTexture> array, color, cubemap, transparent;
};
}  // namespace

// The order of the members matters: they are destroyed from last to first, so the resources go
// before the compiler, worker, pool and cache that their contexts point to.
struct CustomResourceManager::Data
{
  CustomAssetCache asset_cache;
  TexturePool texture_pool;
  Common::WorkerThread<> worker;
  std::unique_ptr<AsyncShaderCompiler> shader_compiler;

  KeyedResourceTable<MaterialResource> keyed_material_resources;
  KeyedResourceTable<ShaderResource> shader_resources;
  ResourceTable<TextureDataResource> texture_data_resources;
  ResourceTable<TextureResource> texture_resources;
  ResourceTable<MaterialResource> material_resources;

  HostShaderFlags host_shader_flags;
  std::unique_ptr<Common::HookBase> frame_hook;
  FallbackTextures fallbacks;
};

CustomResourceManager::CustomResourceManager(Core::System& system)
    : m_system(system), m_data(std::make_unique<Data>())
{
}

CustomResourceManager::~CustomResourceManager() = default;

void CustomResourceManager::Initialize(u64 physical_memory)
{
  m_data->asset_cache.Initialize(physical_memory);
  m_data->worker.Start(WORKER_NAME);
  // Read once, so a shader made later in the session gets these flags even if the configuration
  // has changed since.
  m_data->host_shader_flags = HostShaderFlags::FromActiveConfig();
  // Needs `g_gfx`, so the renderer has to exist before `Initialize` is called.
  m_data->shader_compiler = g_gfx->CreateAsyncShaderCompiler();
  m_data->shader_compiler->StartWorkerThreads(1);
  m_data->frame_hook =
      m_system.GetVideoEvents().frame_end.AddHook([this] { m_data->asset_cache.Update(); });
  m_data->fallbacks = FallbackTextures::Create();
}

void CustomResourceManager::Shutdown()
{
  // Whatever works on a resource or an asset stops before they go.
  if (m_data->shader_compiler)
  {
    // The threads stop before the queues are emptied, so that none is still compiling an item
    // meanwhile. Without an `Initialize` there is no compiler, hence the check.
    m_data->shader_compiler->StopWorkerThreads();
    m_data->shader_compiler->ClearAllWork();
  }
  m_data->asset_cache.Shutdown();
  m_data->worker.Shutdown();

  m_data->keyed_material_resources.clear();
  m_data->material_resources.clear();
  m_data->shader_resources.clear();
  m_data->texture_data_resources.clear();
  m_data->texture_resources.clear();
  // The fallbacks and the pool outlast the resources, whose contexts hold plain pointers to them.
  m_data->fallbacks = {};
  m_data->texture_pool.Reset();
  m_data->worker.Start(WORKER_NAME);
}

// Only marks the asset. No resource or map is touched here, which is what lets other threads call
// it.
void CustomResourceManager::ReloadAsset(const std::string& asset_id)
{
  m_data->asset_cache.MarkAssetDirty(asset_id);
}

// `entry` is the slot that a getter's `operator[]` has found or just added, null at first. The
// library and the arguments count only while it is null; later calls ignore them, so whatever sets
// two resources apart has to be part of the map's key.
template <typename Kind, typename... Arguments>
Kind* CustomResourceManager::LookUp(std::unique_ptr<Kind>& entry, const std::string& asset_id,
                                    std::shared_ptr<CustomAssetLibrary> library,
                                    const Arguments&... arguments)
{
  if (!entry)
    entry = std::make_unique<Kind>(MakeContext(asset_id, std::move(library)), arguments...);
  // The context gives a resource access to this manager, so `Process` can come back and insert
  // into the same map. `std::map` leaves `entry` valid through that; a container that moves its
  // elements would not.
  entry->Process();
  return entry.get();
}

TextureDataResource* CustomResourceManager::GetTextureDataResource(
    const std::string& asset_id, std::shared_ptr<CustomAssetLibrary> library)
{
  return LookUp(m_data->texture_data_resources[asset_id], asset_id, std::move(library));
}

TextureResource* CustomResourceManager::GetTextureResource(
    const std::string& asset_id, std::shared_ptr<CustomAssetLibrary> library)
{
  return LookUp(m_data->texture_resources[asset_id], asset_id, std::move(library));
}

ShaderResource* CustomResourceManager::GetShaderResource(
    const std::string& asset_id, u64 shader_key, const std::optional<PipelineUid>& pipeline_key,
    const std::string& defines, std::shared_ptr<CustomAssetLibrary> library)
{
  // A hit compares nothing but the asset id and `shader_key`: the same key with other defines
  // returns the shader of the first call.
  return LookUp(m_data->shader_resources[asset_id][shader_key], asset_id, std::move(library),
                pipeline_key, defines, m_data->host_shader_flags);
}

MaterialResource* CustomResourceManager::GetMaterialResource(
    const std::string& asset_id, const PipelineUid& pipeline_key,
    std::shared_ptr<CustomAssetLibrary> library)
{
  // The inner map gets the hash of the pipeline key, the resource the whole key.
  return LookUp(m_data->keyed_material_resources[asset_id][PipelineKeyHash(pipeline_key)], asset_id,
                std::move(library), pipeline_key);
}

MaterialResource* CustomResourceManager::GetMaterialResource(
    const std::string& asset_id, std::shared_ptr<CustomAssetLibrary> library)
{
  // Kept apart from the keyed materials, so one asset can serve both draws and passes.
  return LookUp(m_data->material_resources[asset_id], asset_id, std::move(library));
}

// The compiler and the fallbacks are read at this moment and not followed later: a resource made
// before `Initialize` would keep null for them.
ResourceContext CustomResourceManager::MakeContext(const std::string& asset_id,
                                                   std::shared_ptr<CustomAssetLibrary> library)
{
  return {
      .asset_id = asset_id,
      .library = std::move(library),
      .asset_cache = &m_data->asset_cache,
      .manager = this,
      .texture_pool = &m_data->texture_pool,
      .worker = &m_data->worker,
      .shader_compiler = m_data->shader_compiler.get(),
      .invalid_array_texture = m_data->fallbacks.array.get(),
      .invalid_color_texture = m_data->fallbacks.color.get(),
      .invalid_cubemap_texture = m_data->fallbacks.cubemap.get(),
      .invalid_transparent_texture = m_data->fallbacks.transparent.get(),
  };
}
}  // namespace VideoCommon
