/*
 * Translates the common texture format into the enums that OpenGL wants when it stores, uploads
 * and reads back texels. The answers come from one constant table, which `LookUp` indexes by the
 * format's value. On ES the host side of `BGRA8` departs from the table: it is uploaded as if it
 * were RGBA, and `IsSwizzled` tells callers that the channels are still to be put right when
 * sampling.
 */
#include "VideoBackends/OGL/TextureFormats.h"

#include <iterator>

#include "Common/Alert.h"
#include "VideoBackends/OGL/Driver/OGLConfig.h"

namespace OGL
{
namespace
{
// A row's place in `FORMATS` is its meaning. The assertion below checks only how many rows there
// are, so two swapped rows would still compile.
struct Format
{
  GLenum internal_format;
  GLenum pixel_format;
  GLenum pixel_type;
};

// clang-format off
constexpr Format FORMATS[] = {
    {GL_RGBA8,                         GL_RGBA,            GL_UNSIGNED_BYTE},                   // RGBA8
    {GL_RGBA8,                         GL_BGRA,            GL_UNSIGNED_BYTE},                   // BGRA8
    {GL_RGB10_A2,                      GL_RGBA,            GL_UNSIGNED_INT_2_10_10_10_REV},     // RGB10_A2
    {GL_RGBA16F,                       GL_RGBA,            GL_HALF_FLOAT},                      // RGBA16F
    {GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, GL_RGBA,            GL_UNSIGNED_BYTE},                   // DXT1
    {GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, GL_RGBA,            GL_UNSIGNED_BYTE},                   // DXT3
    {GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, GL_RGBA,            GL_UNSIGNED_BYTE},                   // DXT5
    {GL_COMPRESSED_RGBA_BPTC_UNORM,    GL_RGBA,            GL_UNSIGNED_BYTE},                   // BPTC
    {GL_R16,                           GL_RED,             GL_UNSIGNED_SHORT},                  // R16
    {GL_DEPTH_COMPONENT16,             GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT},                  // D16
    {GL_DEPTH24_STENCIL8,              GL_DEPTH_STENCIL,   GL_UNSIGNED_INT_24_8},               // D24_S8
    {GL_R32F,                          GL_RED,             GL_FLOAT},                           // R32F
    {GL_DEPTH_COMPONENT32F,            GL_DEPTH_COMPONENT, GL_FLOAT},                           // D32F
    {GL_DEPTH32F_STENCIL8,             GL_DEPTH_STENCIL,   GL_FLOAT_32_UNSIGNED_INT_24_8_REV},  // D32F_S8
};
// clang-format on
static_assert(std::size(FORMATS) == std::size_t(AbstractTextureFormat::Undefined));

const Format& LookUp(AbstractTextureFormat format)
{
  // `Undefined` and anything above it take row 0, so no value reads past the table.
  return FORMATS[format < AbstractTextureFormat::Undefined ? std::size_t(format) : 0];
}
}  // namespace

GLenum ToGLInternalFormat(AbstractTextureFormat format)
{
  if (format >= AbstractTextureFormat::Undefined)
    Common::ShowWarning(LogType::Alert, "Unhandled texture format.");
  return LookUp(format).internal_format;
}

bool IsSwizzled(AbstractTextureFormat format)
{
  return format == AbstractTextureFormat::BGRA8 && g_ogl_config.bIsES;
}

GLenum ToGLPixelFormat(AbstractTextureFormat format)
{
  return IsSwizzled(format) ? GL_RGBA : LookUp(format).pixel_format;
}

// A render target has its channels in place, so the table's format is asked for even on ES. Other
// textures are read the way they were uploaded, which gives back the same bytes.
GLenum ToGLReadFormat(const TextureConfig& config)
{
  // ES needs GL_EXT_read_format_bgra for that, so copies to guest memory are drawn into RGBA8.
  return config.IsRenderTarget() ? LookUp(config.format).pixel_format
                                 : ToGLPixelFormat(config.format);
}

GLenum ToGLPixelType(AbstractTextureFormat format)
{
  return LookUp(format).pixel_type;
}
}  // namespace OGL
