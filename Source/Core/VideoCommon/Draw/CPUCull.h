#pragma once

#include <array>
#include <memory>

#include "Common/Memory/Memory.h"
#include "Common/Types.h"
#include "VideoCommon/Draw/GXPrimitive.h"

enum class CullMode : u32;
struct VertexDeclaration;
namespace Common
{
struct CPUInfo;
}

/// Finds runs of triangles that all face away or lie beside the clip volume, so that they need not
/// go to the GPU. Video thread only.
class CPUCull
{
public:
  struct ClipVertex
  {
    float x, y, z, w;
  };
  using TransformFunction = void (*)(ClipVertex* out, const u8* vertices, u32 stride, u32 count);
  using CullFunction = bool (*)(const ClipVertex* vertices, u32 count);

  /// Picks the kernels that this processor can run.
  void Init(const Common::CPUInfo& cpu);

  /// `vertices` are as the vertex loader leaves them, with four readable bytes after the last. The
  /// vertex shaders' constants must be up to date. Lines and points are never culled.
  bool AreAllCulled(GXPrimitive primitive, CullMode mode, const VertexDeclaration& layout,
                    const u8* vertices, u32 count);

private:
  struct Free
  {
    void operator()(ClipVertex* buffer) const { Common::FreeAligned(buffer); }
  };

  std::unique_ptr<ClipVertex[], Free> m_clip_buffer;
  u32 m_capacity = 0;  // vertices
  // [the position has z][a matrix index in each vertex]
  std::array<std::array<TransformFunction, 2>, 2> m_transform_kernels{};
  // [primitive][cull mode]
  std::array<std::array<CullFunction, 4>, 5> m_cull_kernels{};
};
