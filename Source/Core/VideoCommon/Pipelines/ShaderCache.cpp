/*
 * Turns the keys of emulated draws into pipelines, at once or on worker threads, and keeps on disk
 * what a game has used. Initialize has to succeed first, as it makes the compiler and the draw
 * caches that the rest relies on. LoadCachesAndPrecompile then reads the files, queues what they
 * leave missing and sets the worker count for play. Draws ask through the Get functions, and work
 * done in the background enters the stores when the frame-end hook retrieves it. Shutdown must
 * come before destruction, because queued work holds references to the stores.
 */
#include "VideoCommon/Pipelines/ShaderCache.h"

#include <fmt/format.h>

#include "Common/Config/Layers.h"
#include "Common/Files/UserPaths.h"
#include "Core/System.h"
#include "VideoCommon/Draw/VertexFormatCache.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"
#include "VideoCommon/Overlay/CompileProgress.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Pipelines/CompileShader.h"
#include "VideoCommon/Pipelines/PipelineStore.h"
#include "VideoCommon/Pipelines/PipelineUidCacheFile.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/VideoEvents.h"

namespace VideoCommon
{
namespace
{
// The smaller, the sooner.
constexpr u32 PRIORITY_WANTED_BY_A_DRAW = 100;
// One uber pipeline can serve many keys, so these go ahead of the specialized ones. A draw's
// request at 100 overtakes both while they still wait.
constexpr u32 PRIORITY_UBER = 200;
constexpr u32 PRIORITY_SEEN_IN_AN_EARLIER_RUN = 300;

/// The states that are worth compiling an uber shader with in advance.
std::vector<BlendingState> GetLikelyBlendingStates(const UberShader::PixelShaderUid& pixel)
{
  BlendingState opaque = RenderState::GetNoBlendingBlendState();
  if (pixel->uint_output)
  {
    // An integer target is only ever drawn to with a logic operation.
    opaque.logic_op_enabled = true;
    opaque.logic_op = LogicOp::And;
  }
  // Otherwise a pipeline holds for one vertex format only, and one of them warms the driver up.
  if (!g_backend_info.supports_dynamic_vertex_loader)
    return {opaque};

  // Copied after the logic operation is set, so for an integer target each copy carries it.
  BlendingState color_only = opaque, alpha_only = opaque, translucent = opaque;
  color_only.alpha_write = false;
  alpha_only.color_write = false;
  if (pixel->uint_output || pixel->no_dual_source_blend)
    return {opaque, color_only, alpha_only};

  // With a source alpha of 0.25 the new colour is weighted by 0.25 and the old one by 0.75.
  translucent.blend_enabled = true;
  translucent.dual_source = true;
  translucent.color_src_factor = SrcBlendFactor::SrcAlpha;
  translucent.color_dst_factor = DstBlendFactor::InvSrcAlpha;
  return {opaque, color_only, alpha_only, translucent};
}
}  // namespace

/// All that is kept for the draws of the emulated GPU.
class DrawCaches
{
public:
  // The function copies `api` and `host`, since it outlives the constructor and also runs on
  // workers.
  DrawCaches(APIType api, HostShaderFlags host, AsyncShaderCompiler& compiler)
      : geometry_shaders(ShaderStage::Geometry, [=](const GeometryShaderUid& uid)
                         { return CompileShader(api, host, uid); }),
        specialized(api, host, compiler, geometry_shaders),
        uber(api, host, compiler, geometry_shaders)
  {
  }

  // Call it before anything asks for a shader: opening a file replaces entries with the same UID,
  // which would free shaders still in use, and shaders compiled earlier would not reach the file.
  void LoadShaderDiskCaches(APIType api, HostShaderFlags host)
  {
    const auto for_all_games = [api](const char* type)
    { return MakeShaderCacheFilePath(api, type, false, true); };
    // Specialized shaders get a file per game, so that a start doesn't load those of other games.
    const auto for_this_game = [api](const char* type)
    { return MakeShaderCacheFilePath(api, type, true, true); };

    if (g_backend_info.supports_shader_binaries)
    {
      uber.GetVertexShaders().OpenDiskCache(for_all_games("uber-vs"));
      uber.GetPixelShaders().OpenDiskCache(for_all_games("uber-ps"));
      if (host.has_geometry_shaders)
        geometry_shaders.OpenDiskCache(for_all_games("gs"));
      specialized.GetVertexShaders().OpenDiskCache(for_this_game("specialized-vs"));
      specialized.GetPixelShaders().OpenDiskCache(for_this_game("specialized-ps"));
    }
    if (g_backend_info.supports_pipeline_cache_data)
    {
      specialized.OpenDiskCache(for_this_game("specialized-pipeline"));
      uber.OpenDiskCache(for_all_games("uber-pipeline"));
    }
  }

  // Goes after LoadShaderDiskCaches, whose pipelines can fill an empty list.
  void LoadPipelineUidCache()
  {
    const std::string& folder =
        FileUtil::LookUpUserPath(FileUtil::UserPathIndex::PipelineUidCaches);
    if (folder.empty())
      return;
    // The folder has to end with a separator. The name holds neither API nor host flags, so the
    // list outlasts a change of either.
    const std::string path = folder + Config::GetGameId() + ".uidcache";
    const std::vector<PipelineUid> uids = uid_file.OpenAndRead(path);
    // With nothing read, the list starts from the pipelines that the disk cache already held.
    if (uids.empty())
    {
      for (const PipelineUid& uid : specialized.GetKnownUids())
        uid_file.AppendPipelineUid(uid);
    }
    for (const PipelineUid& uid : uids)
      specialized.Expect(uid);
    LogInfo(LogType::Video, "Read {} pipeline UIDs from {}", specialized.GetKnownUids().size(),
            path);
  }

  // Stands before the two pipeline stores, which are given a reference to it: it is built first
  // and destroyed last.
  ShaderStore<GeometryShaderUid> geometry_shaders;
  PipelineStore<PipelineUid> specialized;
  PipelineStore<UberPipelineUid> uber;
  PipelineUidCacheFile uid_file;
};

ShaderCache::ShaderCache() = default;

ShaderCache::~ShaderCache()
{
  // Frees the stores while the compiler still exists, so no work item may be left in it by now.
  ClearCaches();
}

bool ShaderCache::Initialize()
{
  m_api_type = g_backend_info.api_type;
  m_host_flags = HostShaderFlags::FromActiveConfig();
  if (!CompileSharedShaders())
    return false;

  // The compiler comes before the draw caches, which are handed a reference to it.
  m_compiler = g_gfx->CreateAsyncShaderCompiler();
  m_draw_caches = std::make_unique<DrawCaches>(m_api_type, m_host_flags, *m_compiler);
  m_frame_end_hook = Core::System::GetInstance().GetVideoEvents().frame_end.AddHook(
      [this] { m_compiler->RetrieveCompleted(); });
  return true;
}

bool ShaderCache::LoadCachesAndPrecompile()
{
  const VideoSettings& settings = g_active_video_settings;
  m_compiler->SetWorkerCount(settings.GetShaderPrecompilerThreads());
  if (settings.shader_cache_enabled && m_api_type != APIType::NoHostAPI)
  {
    m_draw_caches->LoadShaderDiskCaches(m_api_type, m_host_flags);
    m_draw_caches->LoadPipelineUidCache();
  }
  if (settings.IsUberShaderMode())
    QueueUberShaderPipelines();
  // Only after the files are read, so that what they supplied is not compiled again. The uber
  // pipelines are queued second but still run first, as 200 is less than 300.
  m_draw_caches->specialized.QueueMissingPipelines(PRIORITY_SEEN_IN_AN_EARLIER_RUN);
  m_draw_caches->uber.QueueMissingPipelines(PRIORITY_UBER);

  if (settings.wait_for_shaders_before_starting)
    WaitForAsyncCompiler();
  return m_compiler->SetWorkerCount(settings.GetShaderCompilerThreads());
}

void ShaderCache::WaitForAsyncCompiler()
{
  // Results are retrieved even when the wait ends early. If retrieving them queues more work, the
  // loop goes round again.
  for (bool go_on = true; go_on && (m_compiler->IsBusy() || m_compiler->HasResultsWaiting());)
  {
    go_on = m_compiler->WaitForAll(DrawCompileProgress);
    m_compiler->RetrieveCompleted();
  }
  g_presenter->Present();  // without the progress window
}

void ShaderCache::Shutdown()
{
  // Null when Initialize failed before making it, and then there are no draw caches either.
  if (!m_compiler)
    return;
  m_compiler->StopWorkerThreads();
  m_compiler->ClearAllWork();
  m_draw_caches->uid_file.Close();
}

const AbstractPipeline* ShaderCache::GetPipelineForUid(const PipelineUid& uid)
{
  auto& pipelines = m_draw_caches->specialized;
  // A null found here is a settled failure and is returned as such, without another attempt.
  if (const auto pipeline = pipelines.Find(uid))
    return *pipeline;

  // Asked before Get, after which the key would count as known and would not be written to the
  // file.
  const bool is_new = !pipelines.Knows(uid);
  const AbstractPipeline* const pipeline = pipelines.Get(uid);
  // Only now: a key that brings the driver down must not do so at every start.
  if (is_new && g_active_video_settings.shader_cache_enabled)
    m_draw_caches->uid_file.AppendPipelineUid(uid);
  return pipeline;
}

// These keys are not written to the UID file; the likely ones are generated afresh at each start
// in uber shader mode.
const AbstractPipeline* ShaderCache::GetUberPipelineForUid(const UberPipelineUid& uid)
{
  return m_draw_caches->uber.Get(uid);
}

std::optional<const AbstractPipeline*> ShaderCache::GetPipelineForUidAsync(const PipelineUid& uid)
{
  auto& pipelines = m_draw_caches->specialized;
  const auto pipeline = pipelines.Find(uid);
  // A known key is not queued twice. A new one gives nothing on this call, because the lookup came
  // before the queueing.
  if (!pipeline && !pipelines.Knows(uid))
  {
    m_draw_caches->uid_file.AppendPipelineUid(uid);
    pipelines.QueuePipelineCompile(uid, PRIORITY_WANTED_BY_A_DRAW);
  }
  return pipeline;
}

// Only tells the store which keys to expect; QueueMissingPipelines hands them to the compiler
// afterwards.
void ShaderCache::QueueUberShaderPipelines()
{
  VertexDeclaration position_only;
  // Four floats of 4 bytes each make 16.
  position_only.stride = 16;
  position_only.position = {.type = ComponentFormat::Float, .components = 4, .enable = true};

  // All combinations share this one key: the outer functions fill in their parts before the inner
  // ones read them.
  UberPipelineUid uid;
  uid.vertex_format = VertexFormatCache::GetUberVertexFormat(position_only);
  uid.depth_state = RenderState::GetNoDepthTestingDepthState();
  if (!uid.vertex_format)
    return;

  const auto with_geometry_shader = [&](const GeometryShaderUid& geometry)
  {
    // Stages must agree on the number of texgens: a vertex shader with 3 goes only with geometry
    // and pixel shaders with 3. A passthrough UID is kept even when the host has no geometry
    // shaders.
    if (geometry->texgen_count != uid.vs_uid->texgen_count ||
        (!geometry->IsPassthrough() && !m_host_flags.has_geometry_shaders))
    {
      return;
    }
    uid.gs_uid = geometry;
    uid.rasterization_state =
        RenderState::GetCullBackFaceRasterizationState(geometry->primitive_type);
    for (const BlendingState blending : GetLikelyBlendingStates(uid.ps_uid))
    {
      uid.blending_state = blending;
      m_draw_caches->uber.Expect(uid);
    }
  };
  const auto with_pixel_shader = [&](const UberShader::PixelShaderUid& pixel)
  {
    if (pixel->texgen_count != uid.vs_uid->texgen_count)
      return;
    uid.ps_uid = pixel;
    // UIDs that differ only in bits without effect on this host become the same key here.
    UberShader::StripHostIrrelevantPixelUidBits(m_api_type, m_host_flags, uid.ps_uid);
    ForEachGeometryShaderUid(with_geometry_shader);
  };
  UberShader::ForEachVertexShaderUid(
      [&](const UberShader::VertexShaderUid& vertex)
      {
        uid.vs_uid = vertex;
        UberShader::ForEachPixelShaderUid(with_pixel_shader);
      });
}

void ShaderCache::ClearCaches()
{
  m_draw_caches.reset();
  // These counted the shaders of the stores just freed. The utility shaders are not included in
  // them.
  g_video_statistics.pixel_shaders_created = g_video_statistics.pixel_shaders_alive = 0;
  g_video_statistics.vertex_shaders_created = g_video_statistics.vertex_shaders_alive = 0;
}
}  // namespace VideoCommon
