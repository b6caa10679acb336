#pragma once

#include "Common/GL/GLExtensions/GLFunctions.h"
#include "VideoCommon/Gfx/TextureConfig.h"

namespace OGL
{
/// How the GPU keeps the texels. For what is no format: an alert, and RGBA8.
GLenum ToGLInternalFormat(AbstractTextureFormat format);
/// How they lie in the host's memory.
GLenum ToGLPixelFormat(AbstractTextureFormat format);
GLenum ToGLPixelType(AbstractTextureFormat format);

/// ES can't reorder channels while it copies. There `BGRA8` stays as it lies in the host's memory,
/// and red and blue change places when it is sampled.
bool IsSwizzled(AbstractTextureFormat format);
}  // namespace OGL
