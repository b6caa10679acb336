#include "VideoCommon/Resources/CustomResourceManager.h"

#include <map>
#include <utility>

#include "Common/WorkerThread.h"
#include "Core/System.h"
#include "VideoCommon/Assets/CustomAssetCache.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Pipelines/AsyncShaderCompiler.h"
#include "VideoCommon/Resources/TextureDataResource.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"
#include "VideoCommon/VideoEvents.h"

namespace VideoCommon
{
namespace
{
constexpr char WORKER_NAME[] = "resource-worker";

template <typename Kind>
using ResourceTable = std::map<std::string, std::unique_ptr<Kind>>;
}  // namespace

struct CustomResourceManager::Data
{
  CustomAssetCache asset_cache;
  Common::WorkerThread<> worker;
  std::unique_ptr<AsyncShaderCompiler> shader_compiler;

  ResourceTable<TextureDataResource> texture_data_resources;

  HostShaderFlags host_shader_flags;
  std::unique_ptr<Common::HookBase> frame_hook;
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
  m_data->host_shader_flags = HostShaderFlags::FromActiveConfig();
  m_data->shader_compiler = g_gfx->CreateAsyncShaderCompiler();
  m_data->shader_compiler->StartWorkerThreads(1);
  m_data->frame_hook =
      m_system.GetVideoEvents().frame_end.AddHook([this] { m_data->asset_cache.Update(); });
}

void CustomResourceManager::Shutdown()
{
  // Whatever works on a resource or an asset stops before they go.
  if (m_data->shader_compiler)
  {
    m_data->shader_compiler->StopWorkerThreads();
    m_data->shader_compiler->ClearAllWork();
  }
  m_data->asset_cache.Shutdown();
  m_data->worker.Shutdown();

  m_data->texture_data_resources.clear();
  m_data->worker.Start(WORKER_NAME);
}

void CustomResourceManager::ReloadAsset(const std::string& asset_id)
{
  m_data->asset_cache.MarkAssetDirty(asset_id);
}

TextureDataResource* CustomResourceManager::GetTextureDataResource(
    const std::string& asset_id, std::shared_ptr<CustomAssetLibrary> library)
{
  std::unique_ptr<TextureDataResource>& resource = m_data->texture_data_resources[asset_id];
  if (!resource)
    resource = std::make_unique<TextureDataResource>(MakeContext(asset_id, std::move(library)));
  resource->Process();
  return resource.get();
}

ResourceContext CustomResourceManager::MakeContext(const std::string& asset_id,
                                                   std::shared_ptr<CustomAssetLibrary> library)
{
  return {
      .asset_id = asset_id,
      .library = std::move(library),
      .asset_cache = &m_data->asset_cache,
      .manager = this,
      .worker = &m_data->worker,
      .shader_compiler = m_data->shader_compiler.get(),
  };
}
}  // namespace VideoCommon
