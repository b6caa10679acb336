// Gathering batches, and what a backend may replace. Drawing them is in VertexManagerFlush.cpp.
#include "VideoCommon/Draw/VertexManagerBase.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "Common/Alert.h"
#include "Common/CPUInfo.h"
#include "Core/System.h"
#include "VideoCommon/Draw/GeometryShaderManager.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Draw/VertexShaderManager.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Pipelines/CustomShaderCache.h"
#include "VideoCommon/Present/PresentInfo.h"
#include "VideoCommon/VideoEvents.h"
#include "VideoCommon/VideoSettings.h"

// Runs of vertices enter a batch in two steps: PrepareForAdditionalData picks the batch and hands
// out space, then, once the caller has written there, AddRun or AddCulledRun moves the cursor past
// what was kept. m_is_flushed tells whether a batch is pending; Flush sets it, and the next run
// then starts on new buffers. The rest numbers the draws of a frame and notes after which of them
// the CPU wanted the EFB, so that the next frame can submit its work ahead of such points.
Common::GlobalOwner<VertexManagerBase> g_vertex_manager;

namespace
{
/// Fewer draws than this aren't worth a submission of their own.
constexpr u32 MINIMUM_DRAWS_PER_SUBMIT = 10;

// The primitives that form triangles share one kind, so runs of different ones can go into the
// same batch, while a change between faces, lines and points ends it.
PrimitiveKind GetPrimitiveKind(GXPrimitive primitive)
{
  if (FormsTriangles(primitive))
    return GetHostKindOfFaces();
  return primitive == GXPrimitive::Points ? PrimitiveKind::Points : PrimitiveKind::Lines;
}
}  // namespace

VertexManagerBase::VertexManagerBase()
    : m_scratch_vertex_buffer(std::make_unique<ScratchBuffer<u8, MAXVBUFFERSIZE>>()),
      m_scratch_index_buffer(std::make_unique<ScratchBuffer<u16, MAXIBUFFERSIZE>>())
{
}

VertexManagerBase::~VertexManagerBase() = default;

bool VertexManagerBase::Initialize()
{
  VideoEvents& events = Core::System::GetInstance().GetVideoEvents();
  m_end_of_frame_hook = events.frame_end.AddHook([this] { OnFrameEnd(); });
  m_after_present_hook = events.after_present.AddHook([this](const PresentInfo& info)
                                                      { m_presented_ticks = info.emulated_ticks; });
  m_index_generator.SelectWriters();
  m_custom_shader_cache = std::make_unique<CustomShaderCache>();
  m_cpu_cull.Init(cpu_info);
  return true;
}

void VertexManagerBase::DropCustomShaders()
{
  m_custom_shader_cache.reset();
}

std::span<u8> VertexManagerBase::PrepareForAdditionalData(GXPrimitive primitive, u32 count,
                                                          u32 stride, bool cull_all)
{
  g_framebuffer_manager->FlushEFBPokes();

  // The cull kernels read a position as four floats.
  const u32 needed_vertex_bytes = count * stride + 4;

  const PrimitiveKind kind = GetPrimitiveKind(primitive);
  if (kind != m_current_primitive)
  {
    // The pending batch has to go out while m_current_primitive still names its kind, because
    // Flush builds the geometry shader key and the rasterization state from it.
    Flush();
    m_current_primitive = kind;
    m_rasterization_state_changed = true;
  }

  // The limits mean something only while a batch is pending; after a flush the pointers are stale.
  // A pending batch also ends when cull_all changes, since a batch is drawn or left out as a
  // whole. For 100 vertices of 12 bytes, 1204 bytes must be free.
  if (!m_is_flushed &&
      (cull_all != m_batch_culled || count > m_index_generator.GetRemainingIndices(primitive) ||
       count > GetIndexBufferRoom(primitive) || needed_vertex_bytes > GetRemainingSize()))
  {
    Flush();
  }

  if (m_is_flushed)
  {
    // Set after the flushes above, which still needed the old batch's flag. A culled batch goes to
    // the scratch buffers even if the backend overrides ResetBuffer, as no CommitBuffer will
    // follow.
    m_batch_culled = cull_all;
    if (cull_all)
      UseScratchBuffers();
    else
      ResetBuffer(stride);
    m_is_flushed = false;
  }

  // Measured again, as a new batch may have begun. A run that fails here doesn't fit even a fresh
  // batch; GetLongestRun tells beforehand how many vertices the indices allow.
  const u32 remaining_index_generator_indices = m_index_generator.GetRemainingIndices(primitive);
  const u32 remaining_indices = GetIndexBufferRoom(primitive);
  ASSERT_MSG(LogType::Video, count <= remaining_index_generator_indices,
             "VertexManager: Too few remaining index values ({} > {}). 32-bit indices or primitive "
             "breaking needed.",
             count, remaining_index_generator_indices);
  ASSERT_MSG(LogType::Video, count <= remaining_indices,
             "VertexManager: Buffer not large enough for all indices! ({} > {}) Increase "
             "MAXIBUFFERSIZE or we need primitive breaking after all.",
             count, remaining_indices);
  ASSERT_MSG(LogType::Video, needed_vertex_bytes <= GetRemainingSize(),
             "VertexManager: Buffer not large enough for all vertices! ({} > {}) Increase "
             "MAXVBUFFERSIZE or we need primitive breaking after all.",
             needed_vertex_bytes, GetRemainingSize());
  // This is the whole free space, not just this run's share, and the cursor stays put until AddRun
  // or AddCulledRun.
  return {m_cur_buffer_pointer, m_end_buffer_pointer};
}

void VertexManagerBase::AddRun(GXPrimitive primitive, u32 count, u32 stride)
{
  // Even an empty strip would get a restart index, for which nobody has made room.
  if (count == 0)
    return;
  m_index_generator.AddRun(primitive, count);
  m_cur_buffer_pointer += count * stride;
}

void VertexManagerBase::AddCulledRun(GXPrimitive, u32 count, u32 stride)
{
  // The skipped vertices stay in the buffer, so the numbering must pass over them: after 4 of them
  // in a new batch, the next run's indices begin at 4.
  m_index_generator.SkipVertices(count);
  m_cur_buffer_pointer += count * stride;
}

u32 VertexManagerBase::GetLongestRun(GXPrimitive primitive) const
{
  return std::min(m_index_generator.GetVertexLimit(primitive),
                  m_index_generator.GetLongestRun(primitive, MAXIBUFFERSIZE));
}

u32 VertexManagerBase::GetIndexBufferRoom(GXPrimitive primitive) const
{
  return m_index_generator.GetLongestRun(primitive,
                                         MAXIBUFFERSIZE - m_index_generator.GetIndexCount());
}

void VertexManagerBase::UseScratchBuffers()
{
  m_cur_buffer_pointer = m_batch_base_pointer = m_scratch_vertex_buffer->data();
  m_end_buffer_pointer = m_batch_base_pointer + MAXVBUFFERSIZE;
  m_index_generator.Start(m_scratch_index_buffer->data());
}

void VertexManagerBase::ResetBuffer(u32)
{
  UseScratchBuffers();
}

void VertexManagerBase::CommitBuffer(u32, u32, u32, u32& base_vertex, u32& base_index)
{
  base_vertex = 0;
  base_index = 0;
}

void VertexManagerBase::DrawCurrentBatch(u32 base_index, u32 index_count, u32 base_vertex)
{
  g_gfx->DrawIndexed(base_index, index_count, base_vertex);
}

void VertexManagerBase::UploadUniforms() {}

void VertexManagerBase::UploadUtilityUniforms(const void*, u32) {}

bool VertexManagerBase::UploadTexelBufferWithPalette(const void*, u32, TexelBufferFormat, u32&,
                                                     const void*, u32, TexelBufferFormat, u32&)
{
  return false;
}

bool VertexManagerBase::UploadTexelBuffer(const void*, u32, TexelBufferFormat, u32&)
{
  return false;
}

void VertexManagerBase::UploadUtilityVertices(const void* vertices, u32 stride, u32 vertex_count,
                                              const u16* indices, u32 index_count, u32& base_vertex,
                                              u32& base_index)
{
  // The upload takes over the buffers that batches use, so a pending batch would be lost.
  // m_is_flushed stays true, and the next batch resets them again.
  ASSERT(LogType::Video, m_is_flushed);
  ResetBuffer(std::max(stride, 1u));

  if (vertices)
  {
    const u32 copy_size = stride * vertex_count;
    if (VERIFY(LogType::Video, (m_cur_buffer_pointer + copy_size) <= m_end_buffer_pointer))
    {
      std::memcpy(m_cur_buffer_pointer, vertices, copy_size);
      m_cur_buffer_pointer += copy_size;
    }
    else
    {
      vertex_count = 0;
    }
  }
  if (!VERIFY(LogType::Video, index_count <= MAXIBUFFERSIZE))
    index_count = 0;
  if (indices)
    m_index_generator.AppendIndices(indices, index_count, vertex_count);

  CommitBuffer(vertex_count, stride, index_count, base_vertex, base_index);
}

void VertexManagerBase::MarkAllConstantsDirty()
{
  Core::System& system = Core::System::GetInstance();
  system.GetVertexShaderManager().dirty = true;
  system.GetGeometryShaderManager().dirty = true;
  PixelShaderManager& pixel = system.GetPixelShaderManager();
  pixel.dirty = true;
  pixel.custom_constants_dirty = !pixel.custom_constants.empty();
}

ProjectionStatistics VertexManagerBase::TakeProjectionStatistics()
{
  return std::exchange(m_projection_statistics, {});
}

void VertexManagerBase::RecordCPUAccess()
{
  // The counter only grows within a frame, so comparing with the last entry keeps the list
  // ascending and free of duplicates, which PlanSubmissions needs for its subtraction.
  if (m_cpu_access_draws.empty() || m_cpu_access_draws.back() != m_draws_this_frame)
    m_cpu_access_draws.push_back(m_draws_this_frame);
}

void VertexManagerBase::OnEFBCopyToMemory()
{
  if (!g_active_video_settings.defer_efb_copies)
    return RecordCPUAccess();

  // The GPU should have the copy done by the time the guest asks for it.
  if (m_draws_this_frame - m_last_efb_copy_draw >= MINIMUM_DRAWS_PER_SUBMIT)
    return Submit();
  // Too soon for a submission, so CountDraw makes it later. If the last copy was at draw 20 and
  // this one is at 25, it comes at draw 36; another copy at 30 would put it off to 41.
  m_last_efb_copy_draw = m_draws_this_frame;
  m_efb_copy_pending_submit = true;
}

void VertexManagerBase::CountDraw()
{
  ++m_draws_this_frame;
  if (m_efb_copy_pending_submit &&
      m_draws_this_frame - m_last_efb_copy_draw > MINIMUM_DRAWS_PER_SUBMIT)
  {
    Submit();
  }
  if (m_submit_planning_enabled &&
      std::ranges::binary_search(m_planned_submit_draws, m_draws_this_frame))
  {
    Submit();
  }
}

void VertexManagerBase::Submit()
{
  m_efb_copy_pending_submit = false;
  m_last_efb_copy_draw = m_draws_this_frame;
  g_gfx->Flush();
}

void VertexManagerBase::OnFrameEnd()
{
  m_draws_this_frame = 0;
  m_last_efb_copy_draw = 0;
  m_planned_submit_draws.clear();
  if (m_cpu_access_draws.empty())
    return;

  if (g_active_video_settings.command_buffer_execute_interval > 0)
    PlanSubmissions(u32(g_active_video_settings.command_buffer_execute_interval));
  m_cpu_access_draws.clear();

  // A specialised pipeline may have become ready to take over from the uber shaders.
  m_current_pipeline = nullptr;
  m_pipeline_key_changed = true;
}

/// The next frame is likely to wait for the GPU at the same draws as this one did. Work that was
/// submitted on the way there shortens the wait.
void VertexManagerBase::PlanSubmissions(u32 interval)
{
  u32 last_access = 0;
  for (const u32 access : m_cpu_access_draws)
  {
    const u32 draws = access - last_access;
    // last_access stays where it was, so draws too few for a submission count towards the next
    // stretch.
    if (draws < MINIMUM_DRAWS_PER_SUBMIT)
      continue;

    // With an interval of 250 and accesses at 5, 100 and 700, the 5 is passed over, 100 gives a
    // submission at 50, and the 600 draws up to 700 give 350 and 600.
    if (draws <= interval)
      m_planned_submit_draws.push_back(last_access + draws / 2);
    // Does nothing unless the stretch is longer than the interval. An interval of 0 would keep the
    // loop from ending; OnFrameEnd plans only with one above 0.
    for (u32 draw = interval; draw < draws; draw += interval)
      m_planned_submit_draws.push_back(last_access + draw);
    last_access = access;
  }
}
