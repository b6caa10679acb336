/*
 * Builds the text that precedes every GLSL shader, from the GL configuration and the backend's
 * capabilities. Tables of conditions and text passages are filtered by Join, once each for
 * extensions, macros and default precisions, and BuildGLSLHeader strings the results together
 * behind the version line. The order is part of the contract, since GLSL restricts where version
 * and extension lines may stand. Nothing is stored, so a header reflects the globals at the time
 * of the call.
 */
#include "VideoBackends/OGL/Shaders/GLSLHeader.h"

#include <initializer_list>
#include <iterator>

#include "VideoBackends/OGL/Driver/OGLConfig.h"
#include "VideoBackends/Shared/ShaderDialect.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"

namespace OGL::ProgramShaderCache
{
namespace
{
using enum GLSLVersion;

// Indexed by GLSLVersion, so both must keep the same order. Desktop versions come before the ES
// ones, which the comparisons further down rely on.
constexpr std::string_view VERSION_LINES[] = {
    "#version 130", "#version 140", "#version 150",    "#version 330",    "#version 400",
    "#version 430", "#version 450", "#version 300 es", "#version 310 es", "#version 320 es"};

// The passage brings its own extension line, so it has to stand before the first statement of the
// shader.
constexpr std::string_view NAMED_LOCATIONS = R"(#extension GL_ARB_explicit_attrib_location : enable
#define ATTRIBUTE_LOCATION(x) layout(location = x)
#define FRAGMENT_OUTPUT_LOCATION(x) layout(location = x)
#define FRAGMENT_OUTPUT_LOCATION_INDEXED(x, y) layout(location = x, index = y))";

// The same macros expand to nothing here, so shader text can use them either way.
constexpr std::string_view NO_LOCATIONS = R"(#define ATTRIBUTE_LOCATION(x)
#define FRAGMENT_OUTPUT_LOCATION(x)
#define FRAGMENT_OUTPUT_LOCATION_INDEXED(x, y))";

constexpr std::string_view NAMED_BINDINGS =
    R"(#define UBO_BINDING(packing, x) layout(packing, binding = x)
#define SAMPLER_BINDING(x) layout(binding = x)
#define TEXEL_BUFFER_BINDING(x) layout(binding = x)
#define SSBO_BINDING(x) layout(std430, binding = x)
#define IMAGE_BINDING(format, x) layout(format, binding = x))";

// Only the binding numbers are dropped. The packing, std430 and image format stay, since they
// decide how the data is laid out and read.
constexpr std::string_view NO_BINDINGS = R"(#define UBO_BINDING(packing, x) layout(packing)
#define SAMPLER_BINDING(x)
#define TEXEL_BUFFER_BINDING(x)
#define SSBO_BINDING(x) layout(std430)
#define IMAGE_BINDING(format, x) layout(format))";

// This and UNCHANGED_DEPTH define the same macro by different means, so DefineMacros must never
// emit both.
constexpr std::string_view EARLY_TESTS = "#define FORCE_EARLY_Z layout(early_fragment_tests) in";

// The extension may follow the define because a macro's text only counts where the shader uses it.
constexpr std::string_view UNCHANGED_DEPTH =
    R"(#define FORCE_EARLY_Z layout(depth_unchanged) out float gl_FragDepth
#extension GL_ARB_conservative_depth : enable)";

// With this extension an inout output already holds the old colour when the shader starts, so no
// separate name for it is needed.
constexpr std::string_view FETCH_EXT = R"(#extension GL_EXT_shader_framebuffer_fetch: enable
#define FRAGMENT_INOUT inout)";

// Here the old colour comes from a built-in variable, so the output itself stays a plain out and
// shaders read FB_FETCH_VALUE instead.
constexpr std::string_view FETCH_ARM = R"(#extension GL_ARM_shader_framebuffer_fetch: enable
#define FB_FETCH_VALUE gl_LastFragColorARM
#define FRAGMENT_INOUT out)";

// SUBGROUP_MIN and SUBGROUP_MAX assign the result back to their argument, so it has to be a
// variable and not an expression. subgroupElect is true for exactly one active invocation of a
// subgroup.
constexpr std::string_view SUBGROUPS = R"(#extension GL_KHR_shader_subgroup_basic : enable
#extension GL_KHR_shader_subgroup_arithmetic : enable
#extension GL_KHR_shader_subgroup_ballot : enable

#define SUPPORTS_SUBGROUP_REDUCTION 1
#define IS_HELPER_INVOCATION gl_HelperInvocation
#define IS_FIRST_ACTIVE_INVOCATION (subgroupElect())
#define SUBGROUP_MIN(value) value = subgroupMin(value)
#define SUBGROUP_MAX(value) value = subgroupMax(value))";

// The two literals are joined at compile time, so HLSL_NAMES has to remain a macro that expands to
// a string literal.
constexpr std::string_view COMMON_NAMES = "#define API_OPENGL 1\n" HLSL_NAMES;

// One row of the tables below: a piece of text and whether it goes into the header.
struct Passage
{
  bool applies;
  std::string_view text;
};

// Puts each passage that applies on a line of its own, in the order given. With "precision highp "
// before and ";" after, "float" becomes "precision highp float;". If none applies, the result is
// empty.
std::string Join(std::initializer_list<Passage> passages, std::string_view before = "",
                 std::string_view after = "")
{
  std::string result;
  for (const auto& [applies, text] : passages)
  {
    if (applies)
      result.append(before).append(text).append(after).append("\n");
  }
  return result;
}

// Asks for what the language version lacks by itself. As ES versions compare greater than all
// desktop ones, a test such as level < GLSL400 also rules out ES. With geometry shader instancing,
// GLSL330 gets GL_ARB_gpu_shader5, while GLSL400 has the feature built in and gets no line. The
// compute extension is left out of headers for other stages.
std::string EnableExtensions(const OGLConfig& gl, const VideoBackendInfo& info, bool for_compute)
{
  const GLSLVersion level = gl.eGLSLVersion;
  // clang-format off
  return Join({
      {level < GLSL140,                                                   "GL_ARB_uniform_buffer_object"},
      {level < GLSL140 && info.supports_texel_buffers,                    "GL_ARB_texture_buffer_object"},
      {level < GLSL150 && gl.bSupportsMSAA,                               "GL_ARB_texture_multisample"},
      {level < GLSL400 && info.supports_gs_instancing,                    "GL_ARB_gpu_shader5"},
      {level < GLSL400 && info.supports_sample_shading,                   "GL_ARB_sample_shading"},
      {level < GLSL430 && info.supports_compute_shaders && for_compute,   "GL_ARB_compute_shader"},
      {(level < GLSL430 || level == ES300) && gl.bSupportsImageLoadStore, "GL_ARB_shader_image_load_store"},
      {level < ES300 && info.supports_fragment_atomics,                   "GL_ARB_shader_storage_buffer_object"},
      {level < ES310 && info.supports_binding_layout,                     "GL_ARB_shading_language_420pack"},
      {level >= ES300 && info.supports_dual_source_blend,                 "GL_EXT_blend_func_extended"},
      {info.supports_coarse_derivatives,                                  "GL_ARB_derivative_control"},
      {info.supports_texture_query_levels,                                "GL_ARB_texture_query_levels"},
      {gl.bSupportsAndroidExtensionPack,                                  "GL_ANDROID_extension_pack_es31a"},
      {gl.eGeometryPointSize == GeometryPointSize::OES,                   "GL_OES_geometry_point_size"},
      {gl.eGeometryPointSize == GeometryPointSize::EXT,                   "GL_EXT_geometry_point_size"},
      {gl.eTextureBufferKind == TextureBufferKind::OES,                   "GL_OES_texture_buffer"},
      {gl.eTextureBufferKind == TextureBufferKind::EXT,                   "GL_EXT_texture_buffer"},
      {gl.eMultisampleStorage == MultisampleStorage::OES,                 "GL_OES_texture_storage_multisample_2d_array"},
  }, "#extension ", " : enable");
  // clang-format on
}

// Image load/store is preferred for FORCE_EARLY_Z, and conservative depth is the fallback; with
// neither, the macro stays undefined. The location row asks ShadersNameLocations, which reads the
// globals, so gl and info must be those same globals for the rows to agree.
std::string DefineMacros(const OGLConfig& gl, const VideoBackendInfo& info)
{
  return Join({
      {gl.bSupportsImageLoadStore, EARLY_TESTS},
      {!gl.bSupportsImageLoadStore && gl.bSupportsConservativeDepth, UNCHANGED_DEPTH},
      {true, ShadersNameLocations() ? NAMED_LOCATIONS : NO_LOCATIONS},
      {true, info.supports_binding_layout ? NAMED_BINDINGS : NO_BINDINGS},
      {true, "#define VARYING_LOCATION(x)"},
      {gl.eFramebufferFetch == FramebufferFetch::EXT, FETCH_EXT},
      {gl.eFramebufferFetch == FramebufferFetch::ARM, FETCH_ARM},
      {gl.bSupportsShaderSubgroup, SUBGROUPS},
  });
}

// ES gives many of these types no default precision, and a shader that uses one without it fails
// to compile. Types that depend on a capability are named only where it is present, because an
// unknown type name would be an error in itself.
std::string SetPrecisions(const OGLConfig& gl, const VideoBackendInfo& info)
{
  const GLSLVersion level = gl.eGLSLVersion;
  const bool has_multisample_storage = gl.eMultisampleStorage != MultisampleStorage::Unsupported;
  // clang-format off
  return Join({
      {level >= ES300,                                "float"},
      {level >= ES300,                                "int"},
      {level >= ES300,                                "sampler2DArray"},
      {level >= ES300 && info.supports_texel_buffers, "usamplerBuffer"},
      {level >= ES320 || has_multisample_storage,     "sampler2DMSArray"},
      {level >= ES310,                                "image2DArray"},
  }, "precision highp ", ";");
  // clang-format on
}
}  // namespace

// Both capabilities are needed; with just one of them the location macros are empty.
bool ShadersNameLocations()
{
  return g_backend_info.supports_binding_layout && g_ogl_config.bSupportsExplicitAttribLocation;
}

std::string_view GetGLSLVersionLine()
{
  // A value beyond the table yields a line that no compiler accepts, so the shader fails visibly
  // instead of the lookup reading past the end.
  const auto level = std::size_t(g_ogl_config.eGLSLVersion);
  return level < std::size(VERSION_LINES) ? VERSION_LINES[level] : "#version ERROR";
}

// The version has to be the first line of the shader. DefineMacros can emit extension lines too,
// so it must also stay ahead of SetPrecisions.
std::string BuildGLSLHeader(bool for_compute)
{
  // The precisions are statements, and no extension may be enabled after a statement.
  return std::string(GetGLSLVersionLine()) + "\n" +
         EnableExtensions(g_ogl_config, g_backend_info, for_compute) +
         DefineMacros(g_ogl_config, g_backend_info) + SetPrecisions(g_ogl_config, g_backend_info) +
         std::string(COMMON_NAMES);
}
}  // namespace OGL::ProgramShaderCache
