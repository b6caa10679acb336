#include "VideoCommon/Pipelines/PipelineStore.h"

#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Pipelines/CompileShader.h"
#include "VideoCommon/Pipelines/PipelineUidRecord.h"
#include "VideoCommon/Pipelines/PipelineUtils.h"

namespace VideoCommon
{
/// A worker can't wait for a pipeline's shaders, so an item that finds them missing goes round
/// empty, behind them in the queue, and tries again when it is retrieved.
template <typename Uid>
struct PipelineStore<Uid>::PipelineWorkItem final : AsyncShaderCompiler::WorkItem
{
  PipelineWorkItem(PipelineStore& store_, const Uid& uid_, u32 priority_)
      : store(store_),
        uid(uid_),
        priority(priority_),
        stages_ready(store.CheckShaderStages(uid, priority)),
        config(stages_ready ? store.BuildPipelineConfig(uid) : std::nullopt)
  {
  }

  bool Compile() override
  {
    if (config)
      pipeline = g_gfx->CreatePipeline(*config);
    return true;
  }

  void Retrieve() override
  {
    if (stages_ready)
      store.InsertPipeline(uid, std::move(pipeline));
    else if (!store.Find(uid))  // a draw may have had it compiled meanwhile
      store.QueuePipelineCompile(uid, priority);
  }

  PipelineStore& store;
  const Uid uid;
  const u32 priority;
  const bool stages_ready;
  const std::optional<AbstractPipelineConfig> config;
  std::unique_ptr<AbstractPipeline> pipeline;
};

template <typename Uid>
PipelineStore<Uid>::PipelineStore(APIType api_type, HostShaderFlags host_flags,
                                  AsyncShaderCompiler& compiler,
                                  ShaderStore<GeometryShaderUid>& geometry_shaders)
    : m_api_type(api_type),
      m_host_flags(host_flags),
      m_compiler(compiler),
      m_geometry_shaders(geometry_shaders),
      m_vertex_shaders(ShaderStage::Vertex,
                       [=](const auto& uid) { return CompileShader(api_type, host_flags, uid); }),
      m_pixel_shaders(ShaderStage::Pixel,
                      [=](const auto& uid) { return CompileShader(api_type, host_flags, uid); }),
      m_disk_cache(sizeof(BasicPipelineUidRecord<Uid>))
{
}

template <typename Uid>
const AbstractPipeline* PipelineStore<Uid>::Get(const Uid& uid)
{
  if (const auto pipeline = Find(uid))
    return *pipeline;
  const auto config = BuildPipelineConfig(uid);
  return InsertPipeline(uid, config ? g_gfx->CreatePipeline(*config) : nullptr);
}

template <typename Uid>
std::optional<const AbstractPipeline*> PipelineStore<Uid>::Find(const Uid& uid) const
{
  const auto* const entry = FindSettled(m_entries, uid);
  return entry ? std::optional(entry->object.get()) : std::nullopt;
}

template <typename Uid>
void PipelineStore<Uid>::QueuePipelineCompile(const Uid& uid, u32 priority)
{
  m_entries[uid].pending = true;
  m_compiler.QueueWorkItem(std::make_unique<PipelineWorkItem>(*this, uid, priority), priority);
}

template <typename Uid>
void PipelineStore<Uid>::QueueMissingPipelines(u32 priority)
{
  for (const auto& [uid, entry] : m_entries)
  {
    if (!entry.object)
      QueuePipelineCompile(uid, priority);
  }
}

template <typename Uid>
void PipelineStore<Uid>::OpenDiskCache(const std::string& path)
{
  bool all_accepted = true;
  const u32 count =
      m_disk_cache.OpenAndRead(path, [&](std::span<const u8> key, std::span<const u8> blob)
                               { all_accepted = all_accepted && LoadPipeline(key, blob); });
  LogInfo(LogType::Video, "Loaded {} cached pipelines from {}", count, path);
  if (all_accepted)
    return;

  // Most likely the driver is a new one, and would refuse the rest too.
  LogWarning(LogType::Video, "Failed to load one or more pipelines from cache '{}'. Discarding.",
             path);
  m_disk_cache.Create(path);
}

template <typename Uid>
bool PipelineStore<Uid>::CheckShaderStages(const Uid& uid, u32 priority)
{
  const Uid fitted = FitToHost(m_api_type, m_host_flags, uid);
  const bool has_vertex_shader = m_vertex_shaders.Request(fitted.vs_uid, m_compiler, priority);
  const bool has_pixel_shader = m_pixel_shaders.Request(fitted.ps_uid, m_compiler, priority);
  return has_vertex_shader && has_pixel_shader;
}

template <typename Uid>
std::optional<AbstractPipelineConfig> PipelineStore<Uid>::BuildPipelineConfig(const Uid& uid)
{
  const Uid fitted = FitToHost(m_api_type, m_host_flags, uid);
  AbstractPipelineConfig config{
      .vertex_format = fitted.vertex_format,
      .vertex_shader = m_vertex_shaders.Get(fitted.vs_uid),
      .pixel_shader = m_pixel_shaders.Get(fitted.ps_uid),
      .rasterization_state = fitted.rasterization_state,
      .depth_state = fitted.depth_state,
      .blending_state = fitted.blending_state,
      .framebuffer_state = g_framebuffer_manager->GetEFBFramebufferState(),
      .usage = std::is_same_v<Uid, UberPipelineUid> ? AbstractPipelineUsage::GXUber
                                                    : AbstractPipelineUsage::GX,
  };
  if (!config.vertex_shader || !config.pixel_shader)
    return std::nullopt;

  if (m_host_flags.has_geometry_shaders && !fitted.gs_uid->IsPassthrough())
  {
    config.geometry_shader = m_geometry_shaders.Get(fitted.gs_uid);
    if (!config.geometry_shader)
      return std::nullopt;
  }
  return config;
}

template <typename Uid>
const AbstractPipeline* PipelineStore<Uid>::InsertPipeline(
    const Uid& uid, std::unique_ptr<AbstractPipeline> pipeline)
{
  auto& entry = m_entries[uid];
  entry.pending = false;
  if (!entry.object && pipeline)
  {
    if (g_active_video_settings.shader_cache_enabled)
    {
      if (const std::vector<u8> blob = pipeline->GetCacheData(); !blob.empty())
      {
        const auto record = BasicPipelineUidRecord<Uid>::FromUid(uid);
        m_disk_cache.Append(&record, blob);
      }
    }
    entry.object = std::move(pipeline);
  }
  return entry.object.get();
}

template <typename Uid>
bool PipelineStore<Uid>::LoadPipeline(std::span<const u8> key, std::span<const u8> blob)
{
  const std::optional<Uid> uid = BasicPipelineUidRecord<Uid>::ToUid(key);
  const auto config = uid && !Knows(*uid) ? BuildPipelineConfig(*uid) : std::nullopt;
  if (!config)
    return true;
  auto pipeline = g_gfx->CreatePipeline(*config, blob);
  if (!pipeline)
    return false;
  m_entries[*uid].object = std::move(pipeline);
  return true;
}

template class PipelineStore<PipelineUid>;
template class PipelineStore<UberPipelineUid>;
}  // namespace VideoCommon
