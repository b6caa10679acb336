#include "VideoCommon/Pipelines/CustomShaderCache.h"

#include <list>
#include <map>
#include <utility>

#include "Core/System.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractPipeline.h"
#include "VideoCommon/Gfx/AbstractShader.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Pipelines/AsyncShaderCompiler.h"
#include "VideoCommon/Pipelines/PipelineUtils.h"
#include "VideoCommon/ShaderGen/Pixel/PixelShaderGen.h"
#include "VideoCommon/ShaderGen/Pixel/UberPixelShaderGen.h"
#include "VideoCommon/VideoEvents.h"

namespace
{
using CustomShaders = CustomShaderCache::CustomShaders;

template <typename Object>
struct CustomCacheEntry
{
  void Finish(std::unique_ptr<Object> result)
  {
    object = std::move(result);
    pending = false;
  }

  const CustomShaders custom_shaders;
  std::unique_ptr<Object> object;  // null too when it could not be made
  bool pending = true;
};

/// An entry never moves and never goes, so a job may point to its own.
template <typename Uid, typename Object>
class CustomCacheTable
{
public:
  /// And whether it is new.
  std::pair<CustomCacheEntry<Object>&, bool> FindOrAdd(const Uid& uid, const CustomShaders& shaders)
  {
    std::list<CustomCacheEntry<Object>>& entries = m_entries[uid];
    for (CustomCacheEntry<Object>& entry : entries)
    {
      if (entry.custom_shaders == shaders)
        return {entry, false};
    }
    return {entries.emplace_back(shaders), true};
  }

private:
  std::map<Uid, std::list<CustomCacheEntry<Object>>> m_entries;
};

std::unique_ptr<AbstractShader> CompileShader(APIType api, HostShaderFlags host,
                                              const PixelShaderUid& uid,
                                              const CustomShaders& shaders)
{
  const ShaderCode code = GeneratePixelShaderCode(
      api, host, *uid, shaders.empty() ? CustomShaderTexts() : shaders.back());
  return g_gfx->CreateShaderFromSource(ShaderStage::Pixel, code.GetBuffer(), nullptr,
                                       "Custom Pixel Shader");
}

std::unique_ptr<AbstractShader> CompileShader(APIType api, HostShaderFlags host,
                                              const UberShader::PixelShaderUid& uid,
                                              const CustomShaders&)
{
  return g_gfx->CreateShaderFromSource(ShaderStage::Pixel,
                                       UberShader::GenPixelShader(api, host, *uid).GetBuffer(),
                                       nullptr, "Custom Uber Pixel Shader");
}
}  // namespace

/// The pixel shaders and pipelines of one kind, and their compiler.
template <typename Uid>
class CustomShaderCache::Store
{
public:
  Store() { m_compiler->StartWorkerThreads(1); }

  ~Store()
  {
    m_compiler->StopWorkerThreads();
    m_compiler->ClearAllWork();
  }

  Result GetAsync(const Uid& uid, const CustomShaders& shaders,
                  const AbstractPipelineConfig& config)
  {
    const auto [entry, is_new] = m_pipelines.FindOrAdd(uid, shaders);
    if (is_new)
      QueuePipeline(entry, RequestPixelShader(uid, shaders), config);
    return entry.pending ? Result() : entry.object.get();
  }

  void RetrieveCompleted() { m_compiler->RetrieveCompleted(); }

private:
  using PixelUid = decltype(Uid::ps_uid);
  using ShaderEntry = CustomCacheEntry<AbstractShader>;
  using PipelineEntry = CustomCacheEntry<AbstractPipeline>;

  struct PixelShaderJob final : AsyncShaderCompiler::WorkItem
  {
    PixelShaderJob(const Store& store_, ShaderEntry& entry_, const PixelUid& uid_)
        : store(store_), entry(entry_), uid(uid_)
    {
    }

    bool Compile() override
    {
      shader = CompileShader(store.m_api, store.m_host_flags, uid, entry.custom_shaders);
      return true;
    }
    void Retrieve() override { entry.Finish(std::move(shader)); }

    const Store& store;
    ShaderEntry& entry;
    const PixelUid uid;
    std::unique_ptr<AbstractShader> shader;
  };

  /// A worker can't wait for the shader, so a job that finds it pending goes round empty, behind it
  /// in the queue, and tries again when it is retrieved.
  struct PipelineJob final : AsyncShaderCompiler::WorkItem
  {
    PipelineJob(Store& store_, PipelineEntry& entry_, const ShaderEntry& shader_,
                const AbstractPipelineConfig& config_)
        : store(store_),
          entry(entry_),
          shader(shader_),
          config(config_),
          shader_ready(!shader.pending)
    {
      if (shader.object)
        config.pixel_shader = shader.object.get();
    }

    bool Compile() override
    {
      if (shader_ready && config.vertex_shader && config.pixel_shader)
        pipeline = g_gfx->CreatePipeline(config);
      return true;
    }

    void Retrieve() override
    {
      if (shader_ready)
        entry.Finish(std::move(pipeline));
      else
        store.QueuePipeline(entry, shader, config);
    }

    Store& store;
    PipelineEntry& entry;
    const ShaderEntry& shader;
    AbstractPipelineConfig config;
    const bool shader_ready;
    std::unique_ptr<AbstractPipeline> pipeline;
  };

  const ShaderEntry& RequestPixelShader(const Uid& uid, const CustomShaders& shaders)
  {
    // It must fit the rest of the ordinary pipeline.
    const PixelUid pixel_uid = FitToHost(m_api, m_host_flags, uid).ps_uid;
    const auto [entry, is_new] = m_pixel_shaders.FindOrAdd(pixel_uid, shaders);
    if (is_new)
      m_compiler->QueueWorkItem(std::make_unique<PixelShaderJob>(*this, entry, pixel_uid), 0);
    return entry;
  }

  void QueuePipeline(PipelineEntry& entry, const ShaderEntry& shader,
                     const AbstractPipelineConfig& config)
  {
    m_compiler->QueueWorkItem(std::make_unique<PipelineJob>(*this, entry, shader, config), 0);
  }

  const APIType m_api = g_backend_info.api_type;
  const HostShaderFlags m_host_flags = HostShaderFlags::FromActiveConfig();
  const std::unique_ptr<AsyncShaderCompiler> m_compiler = g_gfx->CreateAsyncShaderCompiler();
  CustomCacheTable<PixelUid, AbstractShader> m_pixel_shaders;
  CustomCacheTable<Uid, AbstractPipeline> m_pipelines;
};

CustomShaderCache::CustomShaderCache()
    : m_specialized(std::make_unique<Store<PipelineUid>>()),
      m_uber(std::make_unique<Store<UberPipelineUid>>())
{
  m_frame_end_hook = Core::System::GetInstance().GetVideoEvents().frame_end.AddHook(
      [this]
      {
        m_specialized->RetrieveCompleted();
        m_uber->RetrieveCompleted();
      });
}

CustomShaderCache::~CustomShaderCache() = default;

auto CustomShaderCache::GetPipelineAsync(const PipelineUid& uid, const CustomShaders& shaders,
                                         const AbstractPipelineConfig& config) -> Result
{
  return m_specialized->GetAsync(uid, shaders, config);
}

auto CustomShaderCache::GetUberPipelineAsync(const UberPipelineUid& uid,
                                             const CustomShaders& shaders,
                                             const AbstractPipelineConfig& config) -> Result
{
  return m_uber->GetAsync(uid, shaders, config);
}
