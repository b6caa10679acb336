#pragma once

#include <string>

#include "Common/Types.h"

class GLInterfaceContext;

namespace OGL
{
/// Compared by value: all the desktop levels lie below those of ES.
enum class GLSLVersion : u32
{
  GLSL130,
  GLSL140,
  GLSL150,
  GLSL330,
  GLSL400,
  GLSL430,
  GLSL450,
  ES300,
  ES310,
  ES320,
};

// Through which extension a feature is had, where the shaders must name it.
enum class GeometryPointSize : u32
{
  Unsupported,
  OES,
  EXT,
};
enum class TextureBufferKind : u32
{
  Unsupported,
  Core,
  OES,
  EXT,
};
enum class MultisampleStorage : u32
{
  Unsupported,
  Core,
  OES,
};
enum class FramebufferFetch : u32
{
  Unsupported,
  EXT,
  ARM,
};

/// What only this backend needs to know of the context; the rest is in `g_backend_info`.
struct OGLConfig
{
  bool bIsES = false;
  bool bSupportsPinnedMemory = false;
  bool bSupportsSync = false;
  bool bSupportsBaseVertex = false;
  bool bSupportsBufferStorage = false;
  bool bSupportsMSAA = false;
  GLSLVersion eGLSLVersion{};
  bool bSupportsViewportArray = false;
  bool bSupportsAndroidExtensionPack = false;
  bool bSupportsDebugOutput = false;
  bool bSupportsCopyImageSubData = false;
  GeometryPointSize eGeometryPointSize{};  // ES only
  TextureBufferKind eTextureBufferKind{};  // ES only
  bool bSupportsTextureStorage = false;
  MultisampleStorage eMultisampleStorage{};
  bool bSupportsConservativeDepth = false;
  bool bSupportsImageLoadStore = false;
  bool bSupportsAnisotropicFiltering = false;
  bool bSupportsTextureSubImage = false;
  FramebufferFetch eFramebufferFetch{};
  bool bSupportsShaderSubgroup = false;
  bool bSupportsExplicitAttribLocation = false;
  std::string gl_vendor;
  std::string gl_renderer;
  std::string gl_version;
};

/// Written by the video thread while the backend starts; any thread reads it afterwards.
inline OGLConfig& g_ogl_config = *new OGLConfig;

/// Fills `g_ogl_config`, `g_backend_info` and the table of driver bugs from the current context, on
/// which `GLExtensions::Init` has run. False, after an alert, when the context is of no use.
bool PopulateConfig(const GLInterfaceContext* context);
/// Shows on the screen and in the log what that has found.
void AnnounceConfig();

/// Tells the table of driver bugs what the three texts of `g_ogl_config` say.
void DetectDriver();
}  // namespace OGL
