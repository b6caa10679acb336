/*
 * Holds the bounding box in a shader storage buffer shared between the pixel shaders and the CPU.
 * Initialize creates it and ties it to the shaders' binding point; Read and Write then reach it
 * through the generic binding, after a barrier. Without a buffer, Read returns zeros and Write
 * does nothing.
 */
#include "VideoBackends/OGL/OGLBoundingBox.h"

#include <algorithm>

#include "VideoBackends/OGL/Driver/OGLConfig.h"
#include "VideoCommon/Gfx/DriverBugTable.h"

namespace OGL
{
namespace
{
constexpr GLenum TARGET = GL_SHADER_STORAGE_BUFFER;
constexpr GLuint BINDING = 0;
constexpr s32 ZEROS[BoundingBox::VALUE_COUNT] = {};

/// Binds the buffer, and puts what follows behind the stores of earlier draws.
void BindForAccess(GLuint buffer)
{
  glBindBuffer(TARGET, buffer);
  glMemoryBarrier(GL_SHADER_STORAGE_BARRIER_BIT | GL_BUFFER_UPDATE_BARRIER_BIT);
}
}  // namespace

bool OGLBoundingBox::Initialize()
{
  m_buffer = GLBuffer::Generate();
  glBindBuffer(TARGET, m_buffer);
  glBufferData(TARGET, sizeof(ZEROS), ZEROS, GL_DYNAMIC_DRAW);
  // Sets the indexed binding that shaders use. The later glBindBuffer calls with 0 change just the
  // generic one, so the shaders keep their buffer.
  glBindBufferBase(TARGET, BINDING, m_buffer);
  return true;
}

std::vector<s32> OGLBoundingBox::Read(u32 first, u32 count)
{
  // Starts as zeros, which is also what the caller gets if mapping fails.
  std::vector<s32> values(count);
  if (!m_buffer)
    return values;

  BindForAccess(m_buffer);
  // OpenGL ES lacks glGetBufferSubData, so it takes the mapping path, as do drivers on which that
  // call is slow.
  if (!g_ogl_config.bIsES && !DriverBugTable::HasBug(DriverBugTable::Bug::SlowGetBufferSubData))
  {
    glGetBufferSubData(TARGET, first * sizeof(s32), count * sizeof(s32), values.data());
  }
  else if (const void* mapped = glMapBufferRange(TARGET, 0, sizeof(ZEROS), GL_MAP_READ_BIT))
  {
    // The whole buffer is mapped, so `first` counts elements here, while the calls above and in
    // Write need bytes: first 1 and count 2 mean bytes 4 to 11.
    std::copy_n(static_cast<const s32*>(mapped) + first, count, values.begin());
    glUnmapBuffer(TARGET);
  }
  glBindBuffer(TARGET, 0);
  return values;
}

void OGLBoundingBox::Write(u32 first, std::span<const s32> values)
{
  if (!m_buffer)
    return;
  BindForAccess(m_buffer);
  glBufferSubData(TARGET, first * sizeof(s32), values.size_bytes(), values.data());
  glBindBuffer(TARGET, 0);
}
}  // namespace OGL
