#pragma once

#include <memory>

#include "VideoBackends/OGL/StreamBuffer.h"

namespace OGL
{
enum UniformBinding : GLuint
{
  PIXEL_BINDING = 1,
  VERTEX_BINDING = 2,
  CUSTOM_BINDING = 3,
  GEOMETRY_BINDING = 4,
  UBER_BINDING = 5,
};

/// Brings uniform blocks to the GPU, as ranges of one ring. Each upload replaces all bindings, so
/// none is left pointing at what the ring is about to overwrite. Video thread only.
class UniformStream
{
public:
  UniformStream();

  void UploadShaderConstants();
  void UploadUtilityConstants(const void* data, u32 size);

private:
  /// Every upload is rounded, so the ring's position is always aligned.
  u32 RoundUp(std::size_t size) const;

  const u32 m_alignment;
  const std::unique_ptr<StreamBuffer> m_buffer;
};
}  // namespace OGL
