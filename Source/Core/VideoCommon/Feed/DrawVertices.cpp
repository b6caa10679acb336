/*
 * Converts the guest's vertices to the host's layout and adds them to the vertex manager's batch.
 * A draw is first checked against its loader, so that a bad one is dropped before it touches the
 * current format or the batch. One that fits in a single run is converted straight into the
 * batch's memory; a longer one goes through a temporary buffer and is cut up. Culled runs are
 * still reported to the vertex manager, but as culled.
 */
#include "VideoCommon/Feed/DrawVertices.h"

#include <algorithm>
#include <vector>

#include "Common/Log.h"
#include "Core/System.h"
#include "VideoCommon/Draw/VertexFormatCache.h"
#include "VideoCommon/Draw/VertexLoader.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Draw/VertexShaderManager.h"
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModManager.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
bool CanLoad(const VertexLoader& loader, u32 count, std::size_t size)
{
  if (!loader.GetFault().empty())
  {
    LogError(LogType::Video, "Can't draw vertices: {}.", loader.GetFault());
    return false;
  }
  // Surplus bytes are accepted; only a shortage would make the loader read past the end.
  if (size < count * loader.GetSourceSize())
  {
    LogError(LogType::Video, "Can't draw vertices: {} bytes are too few for {} of {} bytes each.",
             size, count, loader.GetSourceSize());
    return false;
  }
  return true;
}

bool IsCulledOnCPU(GXPrimitive primitive, const VertexDeclaration& layout, const u8* vertices,
                   u32 count)
{
  if (!g_active_video_settings.cpu_cull || !FormsTriangles(primitive))
    return false;
  // A mod may move the run into view by its textures, which are not known before the flush.
  if (g_graphics_mod_manager->HasProjectionTextureActions())
    return false;

  Core::System& system = Core::System::GetInstance();
  // The cull test needs the transform as it is for this run, so the constants are prepared here
  // and not left until the flush.
  system.GetVertexShaderManager().PrepareConstants({}, system.GetXFStateTracker());
  return g_vertex_manager->GetCPUCull().AreAllCulled(primitive, bpmem.genMode.cull_mode, layout,
                                                     vertices, count);
}

void AddWhole(GXPrimitive primitive, const VertexLoader& loader, const u8* src, u32 count)
{
  const VertexDeclaration& layout = loader.GetDeclaration();
  // Lines and points have no faces, so this cull mode doesn't remove them.
  const bool cull_all = bpmem.genMode.cull_mode == CullMode::All && FormsTriangles(primitive);
  u8* const vertices =
      g_vertex_manager->PrepareForAdditionalData(primitive, count, layout.stride, cull_all).data();
  // Room was reserved for `count` vertices, but the loader may leave some out, so from here on
  // only `kept` counts.
  const u32 kept = loader.Load(src, count, vertices);

  if (cull_all || IsCulledOnCPU(primitive, layout, vertices, kept))
    g_vertex_manager->AddCulledRun(primitive, kept, layout.stride);
  else
    g_vertex_manager->AddRun(primitive, kept, layout.stride);
}

/// For more expanded lines or points than one batch holds. They are converted first, because the
/// vertices that the guest leaves out shift the places where a run can be cut.
void AddInPieces(GXPrimitive primitive, const VertexLoader& loader, const u8* src, u32 count)
{
  // The pending batch still needs the vertex caches.
  g_vertex_manager->Flush();
  const u32 stride = loader.GetDeclaration().stride;
  std::vector<u8> vertices(count * stride);
  const u32 kept = loader.Load(src, count, vertices.data());

  // An even length keeps the two ends of a separate line in one piece: a limit of 101 becomes 100.
  const u32 longest = g_vertex_manager->GetLongestRun(primitive) & ~1u;
  const u32 overlap = primitive == GXPrimitive::LineStrip ? 1 : 0;
  // Pieces of a strip share one vertex, or the line between them would be lost. With a length of
  // 100 they start at 0, 99, 198 and so on. The condition stops before a piece of the shared
  // vertex alone: with 100 kept, 99 + 1 < 100 fails after the first.
  for (u32 first = 0; first + overlap < kept; first += longest - overlap)
  {
    const u32 piece = std::min(longest, kept - first);
    const auto window = g_vertex_manager->PrepareForAdditionalData(primitive, piece, stride, false);
    std::copy_n(&vertices[first * stride], piece * stride, window.data());
    g_vertex_manager->AddRun(primitive, piece, stride);
  }
}
}  // namespace

void DrawVertices(GXPrimitive primitive, u32 group, u16 count, std::span<const u8> vertices)
{
  if (count == 0)
    return;
  // The remainder keeps any group number within the table.
  const VertexLoader& loader = VertexFormatCache::GetLoader(group % NUM_ATTRIBUTE_GROUPS);
  if (!CanLoad(loader, count, vertices.size()))
    return;

  VertexFormatCache::SetCurrentFormat(loader);
  if (count <= g_vertex_manager->GetLongestRun(primitive))
    AddWhole(primitive, loader, vertices.data(), count);
  else
    AddInPieces(primitive, loader, vertices.data(), count);

  g_video_statistics.primitives += count;
  ++g_video_statistics.primitive_joins;
}
