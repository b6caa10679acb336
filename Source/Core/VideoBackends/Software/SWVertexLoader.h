#pragma once

#include "VideoBackends/Software/SetupUnit.h"
#include "VideoCommon/Draw/VertexManagerBase.h"

namespace SW
{
/// Draws a batch by reading its vertices back and sending them through the transform unit.
class SWVertexLoader final : public VertexManagerBase
{
public:
  /// These two cull nothing: the clipper takes the plane of a depth freeze from culled triangles.
  std::span<u8> PrepareForAdditionalData(GXPrimitive primitive, u32 count, u32 stride,
                                         bool cull_all) override;
  void AddCulledRun(GXPrimitive primitive, u32 count, u32 stride) override;

private:
  void DrawCurrentBatch(u32 base_index, u32 index_count, u32 base_vertex) override;
  LoadedVertex ReadVertex(const VertexDeclaration& declaration, u32 index) const;

  SetupUnit m_setup_unit;
};
}  // namespace SW
