#pragma once

#include <array>
#include <bitset>
#include <memory>
#include <span>
#include <vector>

#include "Common/Memory/GlobalOwner.h"
#include "Common/Types.h"
#include "VideoCommon/Draw/CPUCull.h"
#include "VideoCommon/Draw/IndexGenerator.h"
#include "VideoCommon/Draw/ProjectionStatistics.h"
#include "VideoCommon/Gfx/RenderState.h"
#include "VideoCommon/Gfx/TexelBufferFormat.h"
#include "VideoCommon/Pipelines/PipelineUid.h"

class AbstractPipeline;
class CustomShaderCache;
struct CustomShaderTexts;
struct VertexDeclaration;
namespace Common
{
class HookBase;
}

/// Gathers the guest's vertices into batches and makes one draw of each. A backend derives from it
/// and supplies the buffers, the uniform uploads and the draw call. Video thread only.
class VertexManagerBase
{
public:
  /// What one batch may hold: bytes of vertices, and indices.
  static constexpr u32 MAXVBUFFERSIZE = 0x1000000;
  static constexpr u32 MAXIBUFFERSIZE = 0x40000;

  VertexManagerBase();
  virtual ~VertexManagerBase();

  /// A backend's own calls this one first.
  virtual bool Initialize();
  /// At a stop, before the shader cache goes: their compilers use its shaders.
  void DropCustomShaders();

  /// Makes room for a run of `count` vertices, in the pending batch or in a new one, and returns
  /// where to write them. With `cull_all` the batch stays in host memory and is never drawn.
  virtual std::span<u8> PrepareForAdditionalData(GXPrimitive primitive, u32 count, u32 stride,
                                                 bool cull_all);
  /// Takes the vertices that were written there into the batch.
  void AddRun(GXPrimitive primitive, u32 count, u32 stride);
  /// The same without indices: the vertices aren't drawn, but depth freeze still sees them.
  virtual void AddCulledRun(GXPrimitive primitive, u32 count, u32 stride);
  /// The longest run that fits an empty batch.
  u32 GetLongestRun(GXPrimitive primitive) const;
  /// The longest run whose indices fit the present batch.
  u32 GetIndexBufferRoom(GXPrimitive primitive) const;
  CPUCull& GetCPUCull() { return m_cpu_cull; }

  /// Draws the pending batch, if there is one. Comes before every change of what it depends on.
  void Flush();

  // For the register writers.
  void SetRasterizationStateChanged() { m_rasterization_state_changed = true; }
  void SetDepthStateChanged() { m_depth_state_changed = true; }
  void SetBlendingStateChanged() { m_blending_state_changed = true; }

  /// The texture units that the TEV stages and their indirect stages sample.
  static std::bitset<8> GetUsedTextureUnits();

  /// Brings both keys up to date with the registers and the current vertex format.
  void RefreshPipelineKeys();
  const PipelineUid& GetPipelineKey() const { return m_pipeline_key; }
  const UberPipelineUid& GetUberPipelineKey() const { return m_uber_pipeline_key; }

  /// Makes `data` the uniform block of the next utility draw.
  virtual void UploadUtilityUniforms(const void* data, u32 size);
  /// The offsets count elements. False without texel buffers, or when the data doesn't fit.
  virtual bool UploadTexelBufferWithPalette(const void* data, u32 size, TexelBufferFormat format,
                                            u32& offset, const void* palette, u32 palette_size,
                                            TexelBufferFormat palette_format, u32& palette_offset);
  virtual bool UploadTexelBuffer(const void* data, u32 size, TexelBufferFormat format, u32& offset);
  /// Puts the vertices and indices (either may be null) of a utility draw into the backend's
  /// buffers. No batch may be pending.
  void UploadUtilityVertices(const void* vertices, u32 stride, u32 vertex_count, const u16* indices,
                             u32 index_count, u32& base_vertex, u32& base_index);

  /// Uploads those of the three constant blocks that are dirty, and clears their flags.
  virtual void UploadUniforms();
  /// For a backend that has gone over to a new uniform buffer.
  static void MarkAllConstantsDirty();

  /// The CPU reads or writes the EFB. The next frame is submitted in pieces ahead of such points.
  void RecordCPUAccess();
  void OnEFBCopyToMemory();

  /// Starts the counts anew.
  ProjectionStatistics TakeProjectionStatistics();

protected:
  template <typename T, u32 size>
  struct alignas(32) ScratchBuffer : std::array<T, size>
  {
  };

  /// Begins a batch: sets the three buffer pointers to room for `MAXVBUFFERSIZE` bytes and starts
  /// the index generator on room for `MAXIBUFFERSIZE` indices. The base takes the scratch buffers.
  /// A batch that isn't drawn gets no `CommitBuffer`.
  virtual void ResetBuffer(u32 stride);
  /// Ends it, and tells where it starts in the backend's buffers, in vertices and in indices.
  virtual void CommitBuffer(u32 vertex_count, u32 stride, u32 index_count, u32& base_vertex,
                            u32& base_index);
  virtual void DrawCurrentBatch(u32 base_index, u32 index_count, u32 base_vertex);

  u8* m_cur_buffer_pointer = nullptr;
  u8* m_batch_base_pointer = nullptr;
  u8* m_end_buffer_pointer = nullptr;
  const std::unique_ptr<ScratchBuffer<u8, MAXVBUFFERSIZE>> m_scratch_vertex_buffer;
  const std::unique_ptr<ScratchBuffer<u16, MAXIBUFFERSIZE>> m_scratch_index_buffer;

  PipelineUid m_pipeline_key{};
  UberPipelineUid m_uber_pipeline_key{};
  const AbstractPipeline* m_current_pipeline = nullptr;
  PrimitiveKind m_current_primitive = PrimitiveKind::Points;
  IndexGenerator m_index_generator;

private:
  /// The plane of the last triangle that was drawn before the guest froze the depth.
  struct DepthSlope
  {
    float dfdx = 0, dfdy = 0, f0 = 0;
    bool dirty = false;
  };

  void UseScratchBuffers();
  u32 GetRemainingSize() const { return u32(m_end_buffer_pointer - m_cur_buffer_pointer); }

  // The steps of `Flush`.
  void RecordProjectionStatistics();
  void UpdateElapsedTime() const;
  void UpdateDepthSlope(const VertexDeclaration& layout);
  void ComputeDepthSlope(const VertexDeclaration& layout);
  /// Null when the draw is to be left out.
  const AbstractPipeline* ChoosePipeline();
  /// What takes the place of the current pipeline for a draw that mods give shaders to.
  const AbstractPipeline* ChooseCustomPipeline(const std::vector<CustomShaderTexts>& shaders);
  void DrawBatch(u32 stride, const std::vector<CustomShaderTexts>& custom_shaders,
                 std::span<const u8> custom_uniforms);
  void Draw(u32 stride);
  void CountDraw();

  void Submit();
  void OnFrameEnd();
  void PlanSubmissions(u32 interval);

  DepthSlope m_depth_slope;
  bool m_pipeline_key_changed = true;
  bool m_rasterization_state_changed = true;
  bool m_depth_state_changed = true;
  bool m_blending_state_changed = true;
  bool m_batch_culled = false;
  bool m_is_flushed = true;
  CPUCull m_cpu_cull;
  ProjectionStatistics m_projection_statistics;

  u32 m_draws_this_frame = 0;
  u32 m_last_efb_copy_draw = 0;
  bool m_efb_copy_pending_submit = false;
  std::vector<u32> m_cpu_access_draws;
  std::vector<u32> m_planned_submit_draws;  // ascending
  bool m_submit_planning_enabled = true;

  std::unique_ptr<CustomShaderCache> m_custom_shader_cache;
  u64 m_presented_ticks = 0;
  std::unique_ptr<Common::HookBase> m_end_of_frame_hook;
  std::unique_ptr<Common::HookBase> m_after_present_hook;
};

extern Common::GlobalOwner<VertexManagerBase> g_vertex_manager;
