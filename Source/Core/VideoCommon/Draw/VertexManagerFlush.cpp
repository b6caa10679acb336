// How the vertex manager makes a draw of a batch.
#include <algorithm>
#include <cmath>
#include <utility>

#include "Common/Log.h"
#include "Common/Math/SaturatingCast.h"
#include "Core/HW/TimerUnit.h"
#include "Core/PelorinAnalytics.h"
#include "Core/System.h"
#include "VideoCommon/Draw/ElementReaders.h"
#include "VideoCommon/Draw/GeometryShaderManager.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Draw/VertexFormatCache.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Draw/VertexShaderManager.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractPipeline.h"
#include "VideoCommon/Gfx/BoundingBox.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"
#include "VideoCommon/Gfx/PerfQueryBase.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModManager.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Pipelines/CustomShaderCache.h"
#include "VideoCommon/Pipelines/ShaderCache.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/Textures/TextureCacheBase.h"
#include "VideoCommon/VideoEvents.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
/// Whether the transform unit sends what the pixel pipeline expects, and no more than exists.
bool CheckStageCounts()
{
  const u32 xf_texgens = xfmem.numTexGen.numTexGens, bp_texgens = bpmem.genMode.numtexgens;
  const u32 xf_colors = xfmem.numChan.numColorChans, bp_colors = bpmem.genMode.numcolchans;
  if (xf_texgens != bp_texgens || xf_colors != bp_colors)
  {
    LogError(LogType::Video,
             "Mismatched configuration between XF and BP stages - {}/{} texgens, {}/{} colors. "
             "Skipping draw. Please report on the issue tracker.",
             xf_texgens, bp_texgens, xf_colors, bp_colors);
    if (xf_texgens != bp_texgens)
      PelorinAnalytics::Instance().ReportGameQuirk(GameQuirk::MismatchedGpuTexgensBetweenXfAndBp);
    if (xf_colors != bp_colors)
      PelorinAnalytics::Instance().ReportGameQuirk(GameQuirk::MismatchedGpuColorsBetweenXfAndBp);
    return false;
  }
  // The counts agree by now, so testing one side is enough.
  if (xf_texgens > MAX_TEXGENS || xf_colors > MAX_COLOR_CHANNELS)
  {
    LogError(LogType::Video, "The GPU doesn't have {} texgens and {} colors. Skipping draw.",
             xf_texgens, xf_colors);
    return false;
  }
  return true;
}

/// Vertices without normals get those of the last vertex that had them.
void UpdateDefaultNormals(const VertexDeclaration& layout)
{
  if (layout.normals[1].enable)
    return;

  VertexShaderManager& shader = Core::System::GetInstance().GetVertexShaderManager();
  // Stores the cached value and marks the block dirty only if that changed it; the |= keeps a mark
  // that was set earlier.
  const auto update = [&](float4& constant, const float4& cached)
  { shader.dirty |= std::exchange(constant, cached) != cached; };
  update(shader.constants.ctangent, g_vertex_caches.normals[1]);
  update(shader.constants.cbinormal, g_vertex_caches.normals[2]);
  if (!layout.normals[0].enable)
    update(shader.constants.cnormal, g_vertex_caches.normals[0]);
}

struct DrawTextures
{
  TextureCacheBase::SamplerStates samplers{};
  // Only for mods: each name once, and the first unit that has it.
  std::vector<std::string> names;
  std::vector<u32> named_units;
};

// A unit that isn't used, or for which Load gives no entry, keeps the default sampler state and
// adds no name.
DrawTextures LoadTextures(std::bitset<8> units)
{
  DrawTextures textures;
  for (u32 unit = 0; unit < units.size(); ++unit)
  {
    const TCacheEntry* const entry = units[unit] ? g_texture_cache->Load(unit) : nullptr;
    if (!entry)
      continue;
    if (g_active_video_settings.graphics_mods_enabled &&
        std::ranges::count(textures.names, entry->texture_name) == 0)
    {
      textures.names.push_back(entry->texture_name);
      textures.named_units.push_back(unit);
    }
    // How much wider the host's texture is than the guest's: 512 texels in place of 128 give 4.
    const float scale = float(entry->texture->GetWidth()) / float(entry->native_width);
    textures.samplers[unit] = TextureCacheBase::DeriveSamplerState(
        unit, scale, entry->custom_texture, entry->arbitrary_mipmaps);
  }
  return textures;
}

/// What graphics mods want of a draw.
struct ModChanges
{
  bool skip = false;
  std::vector<CustomShaderTexts> pixel_shaders;
  // Only a view: what an action points it at must stay valid until DrawBatch has passed it to
  // SetCustomConstants.
  std::span<const u8> uniforms;
};

ModChanges RunDrawActions(const DrawTextures& textures)
{
  ModChanges changes;
  std::optional<CustomShaderTexts> shader;
  DrawStartedArguments arguments{textures.named_units, &changes.skip, &shader, &changes.uniforms};
  for (const std::string& name : textures.names)
  {
    for (GraphicsModAction* const action : g_graphics_mod_manager->GetDrawStartedActions(name))
    {
      action->OnDrawStarted(&arguments);
      // Taking the shader out again keeps an action that supplies none from adding the previous
      // one twice. Shaders thus pile up in the order of textures and actions, while skip and
      // uniforms hold whatever was written last.
      if (shader)
        changes.pixel_shaders.push_back(*std::exchange(shader, std::nullopt));
    }
  }
  return changes;
}

struct ScreenPoint
{
  float x, y, z;
};

/// Where the host draws a vertex of the position cache: its shader moves them by a part of a pixel.
ScreenPoint ProjectCachedVertex(u32 entry, const VertexDeclaration& layout)
{
  VertexCaches::Vector& position = g_vertex_caches.positions[entry];
  if (layout.position.components == 2)
    position[2] = 0;
  const u32 matrix = layout.position_matrix.enable ? g_vertex_caches.position_matrix_indices[entry]
                                                   : g_cp_state.PositionMatrixIndex();
  const VertexShaderManager& shader = Core::System::GetInstance().GetVertexShaderManager();
  float4 clip;
  shader.ProjectToClipSpace(position.data(), clip.data(), matrix);

  const Viewport& viewport = xfmem.viewport;
  // The constants are in units of half the viewport: 0.001 with a half width of 320 is 0.32
  // pixels. The half sizes can be negative, hence the absolute values. Clip y points up and screen
  // y down, so the vertical shift is added where the horizontal one is subtracted.
  const float shift_x = shader.constants.cpixelcenter[0] * std::abs(viewport.half_width);
  const float shift_y = shader.constants.cpixelcenter[1] * std::abs(viewport.half_height);
  const float left = viewport.x_origin - float(2 * bpmem.scissor_offset.x) - shift_x;
  const float top = viewport.y_origin - float(2 * bpmem.scissor_offset.y) + shift_y;
  return {clip[0] / clip[3] * viewport.half_width + left,
          clip[1] / clip[3] * viewport.half_height + top,
          clip[2] / clip[3] * viewport.z_range + viewport.far_z};
}

PerfQueryGroup GetPerfQueryGroup()
{
  return bpmem.pe_control.early_depth_test ? PerfQueryGroup::EarlyDepth : PerfQueryGroup::LateDepth;
}
}  // namespace

void VertexManagerBase::Flush()
{
  // Set before the work begins, so that a Flush reached from inside, say from a texture load that
  // draws, returns at once. Without an EFB the batch is dropped.
  if (std::exchange(m_is_flushed, true) || !g_framebuffer_manager->HasEFB())
    return;

  Core::System& system = Core::System::GetInstance();
  if (m_draws_this_frame == 0)
    system.GetVideoEvents().first_draw.Trigger();
  if (!CheckStageCounts())
    return;

  const VertexDeclaration& layout = VertexFormatCache::GetCurrentFormat()->GetVertexDeclaration();
  if (!system.IsWii())
    RecordProjectionStatistics();
  if (g_active_video_settings.graphics_mods_enabled)
    UpdateElapsedTime();
  UpdateDefaultNormals(layout);
  // Loading may draw, so it comes before all that sets the renderer up for this batch.
  const std::bitset<8> used_units = GetUsedTextureUnits();
  // A culled batch shows no texture, so none is loaded; with no names, no mod's action runs for it
  // either.
  const DrawTextures textures = LoadTextures(m_batch_culled ? 0 : used_units);
  // Has to precede UpdateDepthSlope, which projects vertices with these constants.
  system.GetVertexShaderManager().PrepareConstants(textures.names, system.GetXFStateTracker());
  UpdateDepthSlope(layout);
  const ModChanges changes = RunDrawActions(textures);
  // Batches with nothing to draw end only here, because depth freeze may need the plane of their
  // last triangle.
  if (m_batch_culled || m_index_generator.GetIndexCount() == 0)
    return;

  g_texture_cache->BindTextures(used_units, textures.samplers);
  // A draw that a mod skips is still counted, so the draw numbers keep matching those that the
  // submissions were planned by.
  if (!changes.skip)
    DrawBatch(layout.stride, changes.pixel_shaders, changes.uniforms);
  CountDraw();
  g_framebuffer_manager->InvalidatePeekCachesAfterDraw();
}

void VertexManagerBase::DrawBatch(u32 stride, const std::vector<CustomShaderTexts>& custom_shaders,
                                  std::span<const u8> custom_uniforms)
{
  RefreshPipelineKeys();
  // Cleared before the call, since ChoosePipeline sets it again when it wants to be asked at the
  // next draw.
  if (std::exchange(m_pipeline_key_changed, false))
    m_current_pipeline = ChoosePipeline();
  if (!m_current_pipeline)
    return;
  const AbstractPipeline* const pipeline =
      custom_shaders.empty() ? m_current_pipeline : ChooseCustomPipeline(custom_shaders);

  Core::System& system = Core::System::GetInstance();
  system.GetGeometryShaderManager().PrepareConstants(m_current_primitive);
  system.GetPixelShaderManager().PrepareConstants();
  system.GetPixelShaderManager().SetCustomConstants(custom_uniforms);
  // Uploads what is dirty and clears the flags, so it has to follow the calls above that may still
  // change constants.
  UploadUniforms();
  g_gfx->SetPipeline(pipeline);
  Draw(stride);
}

void VertexManagerBase::RecordProjectionStatistics()
{
  const Projection& projection = xfmem.projection;
  const Viewport& viewport = xfmem.viewport;
  // Compares the shape of the projection with that of the viewport. With raw[0] = 0.5625 and
  // raw[2] = 1 the projection's ratio is 1.778; a viewport with half sizes 320 and 240 has 1.333,
  // and the result is 1.333: a wide picture squeezed into a narrower one. Half sizes can be
  // negative, hence the absolute value.
  const float ratio = std::abs((projection.raw[2] / projection.raw[0]) /
                               (viewport.half_width / viewport.half_height));

  ProjectionKindCounts& counts = projection.type == ProjectionType::Perspective
                                     ? m_projection_statistics.perspective
                                     : m_projection_statistics.orthographic;
  ++counts.ratio_samples;
  // A running mean without a stored sum: an average of 1.0 after one sample and a second ratio of
  // 1.5 give 1.0 + 0.5 / 2 = 1.25. The counter goes up first, so the first sample is divided by 1.
  counts.ratio_average += (ratio - counts.ratio_average) / float(counts.ratio_samples);

  const VideoSettings& settings = g_active_video_settings;
  const auto is_near = [&](float ideal)
  { return std::abs(ratio - ideal) < settings.widescreen_heuristic_aspect_ratio_slop; };
  const auto count = [&](u64& flushes, u64& indices)
  {
    ++flushes;
    indices += m_index_generator.GetIndexCount();
  };
  // The widescreen ratio goes first, so it wins if the slop makes the two ranges overlap.
  if (is_near(settings.widescreen_heuristic_widescreen_ratio))
    count(counts.anamorphic_flushes, counts.anamorphic_indices);
  else if (is_near(settings.widescreen_heuristic_standard_ratio))
    count(counts.normal_flushes, counts.normal_indices);
  else
    count(counts.other_flushes, counts.other_indices);
}

void VertexManagerBase::UpdateElapsedTime() const
{
  Core::System& system = Core::System::GetInstance();
  const double seconds = double(m_presented_ticks) / system.GetTimerUnit().GetTicksPerSecond();
  // The narrowing to 32 bits makes the time start again from 0 after 2^32 ms, about 49.7 days. The
  // ticks are those of the last presented frame, so draws between two presentations share one
  // time.
  const u32 time_ms = u32(Common::SaturatingCast<u64>(seconds * 1000));

  PixelShaderManager& shader = system.GetPixelShaderManager();
  shader.dirty |= std::exchange(shader.constants.time_ms, time_ms) != time_ms;
}

std::bitset<8> VertexManagerBase::GetUsedTextureUnits()
{
  std::bitset<8> units;
  // The register holds the number of the last stage, not a count, so 0 still means one stage.
  for (u32 stage = 0; stage <= bpmem.genMode.last_tev_stage; ++stage)
  {
    const TevStageOrder order = bpmem.StageOrder(stage);
    if (order.texture_enabled)
      units.set(order.texmap);

    const TevStageIndirect indirect = bpmem.tev_indirect[stage];
    // Here the register is a count: with one indirect stage, stage 0 is sampled and a reference to
    // stage 1 is not.
    if (indirect.IsActive() && indirect.indirect_stage < bpmem.genMode.indirect_stage_count)
      units.set(bpmem.indirect_reference.TexMap(indirect.indirect_stage));
  }
  return units;
}

void VertexManagerBase::UpdateDepthSlope(const VertexDeclaration& layout)
{
  // While depth isn't frozen, each batch that can replaces the plane, so the last one before the
  // freeze remains. It goes to the pixel shader's constants once, with the first frozen batch that
  // isn't culled; a culled one leaves it for later.
  if (!bpmem.genMode.zfreeze)
  {
    ComputeDepthSlope(layout);
  }
  else if (m_depth_slope.dirty && !m_batch_culled)
  {
    Core::System::GetInstance().GetPixelShaderManager().SetDepthSlope(
        m_depth_slope.dfdx, m_depth_slope.dfdy, m_depth_slope.f0);
    m_depth_slope.dirty = false;
  }
}

void VertexManagerBase::ComputeDepthSlope(const VertexDeclaration& layout)
{
  // Lines, points and batches of fewer than three vertices leave the former plane in place.
  if (!HasFaces(m_current_primitive) ||
      m_cur_buffer_pointer - m_batch_base_pointer < 3 * layout.stride)
  {
    return;
  }

  const ScreenPoint p1 = ProjectCachedVertex(2, layout);
  const ScreenPoint p2 = ProjectCachedVertex(1, layout);
  const ScreenPoint p3 = ProjectCachedVertex(0, layout);
  const float dx31 = p3.x - p1.x, dx12 = p1.x - p2.x;
  const float dy31 = p3.y - p1.y, dy12 = p1.y - p2.y;
  const float dz31 = p3.z - p1.z, dz21 = p2.z - p1.z;

  // (a, b, c) is the plane's normal.
  const float a = dz31 * -dy12 - dz21 * dy31;
  const float b = dx31 * dz21 + dx12 * dz31;
  const float c = -dx12 * dy31 - dx31 * -dy12;
  // c is twice the triangle's signed area on the screen. At 0 the triangle is edge-on or has
  // shrunk to a line or point, and no slope exists; the former plane stays.
  if (c == 0)
    return;

  // For p1 = (0, 0, 0), p2 = (10, 0, 100) and p3 = (0, 10, 50), a = -1000, b = -500 and c = 100,
  // so the depth rises by 10 per pixel in x and 5 per pixel in y. Taking the corners in reverse
  // flips the three signs and leaves the slopes alone.
  const float dfdx = -a / c, dfdy = -b / c;
  // A decal must not sink into the surface that it lies on. The host rounds that one's depths, and
  // its corners to a 256th of a pixel. With several samples in a pixel the surface has a depth at
  // each, the decal only that at the centre.
  const FramebufferManager& efb = *g_framebuffer_manager;
  const float reach = 1 / 256.f + (efb.GetEFBSamples() > 1 ? 0.5f / float(efb.GetEFBScale()) : 0);
  // With slopes of 10 and 5 and one sample, reach is 1/256 and lift 4 + 15 / 256, about 4.06. With
  // several samples at an EFB scale of 2, reach is about 0.254 and lift about 7.81. It is taken
  // off f0, the plane's depth at pixel (0, 0).
  const float lift = 4 + (std::abs(dfdx) + std::abs(dfdy)) * reach;
  m_depth_slope = {dfdx, dfdy, p1.z - (p1.x * dfdx + p1.y * dfdy) - lift, true};
}

void VertexManagerBase::RefreshPipelineKeys()
{
  PipelineUid& key = m_pipeline_key;
  UberPipelineUid& uber = m_uber_pipeline_key;
  // std::type_identity_t keeps the value out of the type deduction, so it converts to the field's
  // type. The flag is only set here, not cleared; DrawBatch does that once the keys are complete.
  const auto update = [this]<typename T>(T& field, const std::type_identity_t<T>& value)
  {
    if (field == value)
      return false;
    field = value;
    m_pipeline_key_changed = true;
    return true;
  };

  if (update(key.vertex_format, VertexFormatCache::GetCurrentFormat()))
  {
    uber.vertex_format =
        VertexFormatCache::GetUberVertexFormat(key.vertex_format->GetVertexDeclaration());
  }
  if (update(key.vs_uid, GetVertexShaderUid()))
    uber.vs_uid = UberShader::GetVertexShaderUid();
  if (update(key.ps_uid, GetPixelShaderUid()))
    uber.ps_uid = UberShader::GetPixelShaderUid();
  update(key.gs_uid, GetGeometryShaderUid(m_current_primitive));

  // A state is generated anew only after its flag was set, by a register write or, for this one,
  // also by a new primitive kind.
  if (std::exchange(m_rasterization_state_changed, false))
    update(key.rasterization_state, RasterizationState::GenerateFromBP(bpmem, m_current_primitive));
  if (std::exchange(m_depth_state_changed, false))
    update(key.depth_state, DepthState::GenerateFromBP(bpmem));
  if (std::exchange(m_blending_state_changed, false))
    update(key.blending_state, BlendingState::GenerateFromBP(bpmem));

  uber.gs_uid = key.gs_uid;
  uber.rasterization_state = key.rasterization_state;
  uber.depth_state = key.depth_state;
  uber.blending_state = key.blending_state;
}

const AbstractPipeline* VertexManagerBase::ChoosePipeline()
{
  const ShaderCompilationMode mode = g_active_video_settings.shader_compilation_mode;
  switch (mode)
  {
    case ShaderCompilationMode::Synchronous:
      return g_shader_cache->GetPipelineForUid(m_pipeline_key);
    case ShaderCompilationMode::SynchronousUber:
      return g_shader_cache->GetUberPipelineForUid(m_uber_pipeline_key);
    case ShaderCompilationMode::AsynchronousUber:
    case ShaderCompilationMode::AsynchronousSkip:
      // An empty result means that the pipeline isn't ready. One that holds null is an answer too:
      // it is returned, the draw is left out, and nobody asks again until m_pipeline_key_changed
      // is next set.
      if (const auto pipeline = g_shader_cache->GetPipelineForUidAsync(m_pipeline_key))
        return *pipeline;
      m_pipeline_key_changed = true;  // ask again
      return mode == ShaderCompilationMode::AsynchronousUber
                 ? g_shader_cache->GetUberPipelineForUid(m_uber_pipeline_key)
                 : nullptr;
  }
  return nullptr;
}

const AbstractPipeline* VertexManagerBase::ChooseCustomPipeline(
    const std::vector<CustomShaderTexts>& shaders)
{
  // The custom pipeline takes all but its pixel shader from the current one, so it must be kept
  // under the same kind of key: a specialised vertex shader doesn't serve all draws of an uber key.
  const AbstractPipelineConfig& config = m_current_pipeline->GetConfig();
  const bool is_uber =
      config.usage == AbstractPipelineUsage::GXUber && g_backend_info.api_type != APIType::D3D;
  const CustomShaderCache::Result custom =
      is_uber ? m_custom_shader_cache->GetUberPipelineAsync(m_uber_pipeline_key, shaders, config)
              : m_custom_shader_cache->GetPipelineAsync(m_pipeline_key, shaders, config);
  // While the custom pipeline isn't ready, or if there is none to be had, the draw goes out
  // without the mods' shaders.
  return custom && *custom ? *custom : m_current_pipeline;
}

void VertexManagerBase::Draw(u32 stride)
{
  const u32 index_count = m_index_generator.GetIndexCount();
  u32 base_vertex = 0, base_index = 0;
  CommitBuffer(m_index_generator.GetVertexCount(), stride, index_count, base_vertex, base_index);

  // The indices count corners, four to a vertex. Direct3D's shaders add the base themselves.
  if (!HasFaces(m_current_primitive) && g_backend_info.api_type != APIType::D3D &&
      g_active_video_settings.ExpandsLinesAndPointsInVertexShader())
  {
    // If the batch starts at vertex 100, its first corner is number 400.
    base_vertex *= 4;
  }

  // Ahead of the query: the upload may end the render pass, and a query must not outlast its own.
  if (g_bounding_box->IsEnabled())
    g_bounding_box->Flush();

  // EnableQuery and DisableQuery must name the same group; both calls work it out from the
  // registers, which don't change in between.
  if (IsPerfQueryEnabled())
    g_perf_query->EnableQuery(GetPerfQueryGroup());
  DrawCurrentBatch(base_index, index_count, base_vertex);
  ++g_video_statistics.draw_calls;
  if (IsPerfQueryEnabled())
    g_perf_query->DisableQuery(GetPerfQueryGroup());
}
