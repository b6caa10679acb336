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
/// How to ask for what a texture holds.
GLenum ToGLReadFormat(const TextureConfig& config);

/// ES can't reorder channels while it uploads. There `BGRA8` stays as it lies in the host's memory,
/// and red and blue change places when it is sampled. What is drawn has its channels in place.
bool IsSwizzled(AbstractTextureFormat format);
}  // namespace OGL
