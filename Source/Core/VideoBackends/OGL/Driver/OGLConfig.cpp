/*
 * Finds out what the current OpenGL or OpenGL ES context can do and records it in g_ogl_config and
 * g_backend_info. PopulateConfig reads the driver's strings, identifies the driver, reads the
 * extensions, corrects the result by the rules of the context's version and then derives the
 * features that combine several others. Later steps overwrite or read what earlier ones wrote, so
 * their order matters. Problems that rule the driver out are shown as warnings and make it return
 * false. AnnounceConfig reports the finished records and so belongs after it.
 */
#include "VideoBackends/OGL/Driver/OGLConfig.h"

#include <initializer_list>
#include <string_view>
#include <utility>

#include "Common/Alert.h"
#include "Common/GL/GLExtensions/GLExtensions.h"
#include "Common/GL/GLHelpers.h"
#include "Common/GL/GLInterfaceContext.h"
#include "VideoBackends/OGL/Driver/SampleCounts.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Overlay/OnScreenMessages.h"
#include "VideoCommon/VideoSettings.h"

namespace OGL
{
namespace
{
using DriverBugTable::Bug;
using DriverBugTable::HasBug;
using GLExtensions::GetGLVersion;
using GLExtensions::HasExtension;
using GLHelpers::GetInteger;

// Folds over the names with a logical or, and stops at the first extension that is present. It
// suits features that came out under several names.
template <typename... Names>
bool HasAnyOf(Names... names)
{
  return (HasExtension(names) || ...);
}

/// The value that stands beside the first extension that is present.
template <typename Enum>
Enum FirstPresent(std::initializer_list<std::pair<const char*, Enum>> choices)
{
  // The order of the list is the order of preference when a driver has more than one of them.
  for (const auto& [extension, value] : choices)
  {
    if (HasExtension(extension))
      return value;
  }
  return Enum::Unsupported;
}

std::string GetText(GLenum name)
{
  const GLubyte* const text = glGetString(name);
  // glGetString returns null on an error, and a std::string must not be built from a null pointer.
  return text ? reinterpret_cast<const char*>(text) : "";
}

/// Names everything that is missing, so that one attempt tells the whole story.
bool CheckRequiredExtensions()
{
  bool usable = true;
  // Shows the complaint at once and carries on. A failure sticks, because later successes can't
  // turn usable back to true. The condition is returned so that a check can depend on an earlier
  // one.
  const auto require = [&](bool condition, const Common::LocatedPattern<>& complaint)
  {
    if (!condition)
      Common::ShowWarning(LogType::Alert, complaint);
    usable &= condition;
    return condition;
  };

  require(HasExtension("GL_ARB_framebuffer_object"),
          "GPU: ERROR: Need GL_ARB_framebuffer_object for multiple render targets.\n"
          "GPU: Does your video card support OpenGL 3.0?");
  require(HasExtension("GL_ARB_vertex_array_object"),
          "GPU: OGL ERROR: Need GL_ARB_vertex_array_object.\n"
          "GPU: Does your video card support OpenGL 3.0?");
  require(HasExtension("GL_ARB_map_buffer_range"),
          "GPU: OGL ERROR: Need GL_ARB_map_buffer_range.\n"
          "GPU: Does your video card support OpenGL 3.0?");
  if (require(HasExtension("GL_ARB_uniform_buffer_object"),
              "GPU: OGL ERROR: Need GL_ARB_uniform_buffer_object.\n"
              "GPU: Does your video card support OpenGL 3.1?"))
  {
    // Asked only when the extension is present, so that a driver without uniform buffers isn't
    // also called buggy. The bug table must have been started by then.
    require(!HasBug(Bug::BrokenUniformBuffers),
            "Buggy GPU driver detected.\n"
            "Please either install the closed-source GPU driver or update your Mesa 3D version.");
  }
  require(HasExtension("GL_ARB_sampler_objects"),
          "GPU: OGL ERROR: Need GL_ARB_sampler_objects.\n"
          "GPU: Does your video card support OpenGL 3.3?");
  return usable;
}

void ReadExtensions(OGLConfig& gl)
{
  gl.bSupportsPinnedMemory = HasExtension("GL_AMD_pinned_memory");
  gl.bSupportsSync = HasExtension("GL_ARB_sync");
  // The same drawing calls exist under ARB, EXT and OES names, and one of the three is enough.
  gl.bSupportsBaseVertex =
      HasAnyOf("GL_ARB_draw_elements_base_vertex", "GL_EXT_draw_elements_base_vertex",
               "GL_OES_draw_elements_base_vertex");
  gl.bSupportsBufferStorage = HasAnyOf("GL_ARB_buffer_storage", "GL_EXT_buffer_storage");
  gl.bSupportsMSAA = HasExtension("GL_ARB_texture_multisample");
  gl.bSupportsViewportArray = HasExtension("GL_ARB_viewport_array");
  gl.bSupportsDebugOutput = HasAnyOf("GL_KHR_debug", "GL_ARB_debug_output");
  gl.bSupportsCopyImageSubData =
      HasAnyOf("GL_ARB_copy_image", "GL_NV_copy_image", "GL_EXT_copy_image", "GL_OES_copy_image") &&
      !HasBug(Bug::BrokenCopyImage);
  gl.bSupportsTextureStorage = HasExtension("GL_ARB_texture_storage");
  gl.bSupportsConservativeDepth = HasExtension("GL_ARB_conservative_depth");
  gl.bSupportsImageLoadStore = HasExtension("GL_ARB_shader_image_load_store");
  gl.bSupportsAnisotropicFiltering = HasExtension("GL_EXT_texture_filter_anisotropic");
  gl.bSupportsTextureSubImage = HasExtension("GL_ARB_get_texture_sub_image");
  // The EXT form wins when both are listed. The other overload reads this result, so this one has
  // to run first.
  gl.eFramebufferFetch =
      FirstPresent<FramebufferFetch>({{"GL_EXT_shader_framebuffer_fetch", FramebufferFetch::EXT},
                                      {"GL_ARM_shader_framebuffer_fetch", FramebufferFetch::ARM}});
}

void ReadExtensions(const OGLConfig& gl, VideoBackendInfo& info)
{
  // The major version times 100 plus the minor times 10, so 3.2 is 320 and 4.5 is 450.
  const int version = GetGLVersion();
  const bool shader5 = HasExtension("GL_ARB_gpu_shader5");
  const bool storage_buffers = HasExtension("GL_ARB_shader_storage_buffer_object");

  info.supports_dual_source_blend =
      HasAnyOf("GL_ARB_blend_func_extended", "GL_EXT_blend_func_extended");
  info.supports_primitive_restart = !HasBug(Bug::BrokenPrimitiveRestart) &&
                                    (version >= 310 || HasExtension("GL_NV_primitive_restart"));
  info.supports_gs_instancing = shader5;
  // Needs both extensions, whereas instancing above needs just the first.
  info.supports_sample_shading = shader5 && HasExtension("GL_ARB_sample_shading");
  info.supports_geometry_shaders = version >= 320 && !HasBug(Bug::BrokenGeometryShaders);
  info.supports_texel_buffers =
      HasAnyOf("GL_ARB_texture_buffer_object", "GL_OES_texture_buffer", "GL_EXT_texture_buffer");
  info.supports_clip_control = HasExtension("GL_ARB_clip_control");
  info.supports_binding_layout = HasExtension("GL_ARB_shading_language_420pack");
  info.supports_depth_clamp = HasExtension("GL_ARB_depth_clamp");
  info.supports_bitfield_ops = shader5;
  info.supports_dynamic_sampler_indexing = shader5;
  info.supports_compute_shaders = HasExtension("GL_ARB_compute_shader");
  info.supports_s3tc = HasExtension("GL_EXT_texture_compression_s3tc");
  info.supports_bptc = HasExtension("GL_ARB_texture_compression_bptc");
  info.supports_coarse_derivatives = HasExtension("GL_ARB_derivative_control") || version >= 450;
  info.supports_texture_query_levels =
      HasExtension("GL_ARB_texture_query_levels") || version >= 430;
  // The extension alone isn't enough, since a driver may list it and still allow no storage blocks
  // in this shader stage. The limit is queried only if the extension is there, as the query would
  // otherwise be an error. The vertex stage below is treated the same way.
  info.supports_fragment_atomics =
      storage_buffers && GetInteger(GL_MAX_FRAGMENT_SHADER_STORAGE_BLOCKS) >= 1;
  info.supports_vs_line_point_expand =
      storage_buffers && GetInteger(GL_MAX_VERTEX_SHADER_STORAGE_BLOCKS) >= 1;
  info.supports_framebuffer_fetch = gl.eFramebufferFetch != FramebufferFetch::Unsupported;
}

void ApplyES31Rules(OGLConfig& gl, VideoBackendInfo& info)
{
  const bool pack = HasExtension("GL_ANDROID_extension_pack_es31a");
  gl.eGLSLVersion = GLSLVersion::ES310;
  gl.bSupportsAndroidExtensionPack = pack;
  // What belongs to the core of ES 3.1 is set without asking for an extension. This replaces the
  // answers read earlier.
  gl.bSupportsImageLoadStore = true;
  gl.bSupportsMSAA = true;
  if (HasExtension("GL_OES_texture_storage_multisample_2d_array"))
    gl.eMultisampleStorage = MultisampleStorage::OES;
  info.supports_binding_layout = true;
  info.supports_compute_shaders = true;
  info.supports_fragment_atomics = true;
  info.supports_bitfield_ops = true;
  // These three are not in the core of 3.1 and hang on the extension pack. On 3.2 the next set of
  // rules turns them on regardless.
  info.supports_geometry_shaders = pack;
  info.supports_sample_shading = pack;
  info.supports_dynamic_sampler_indexing = pack;
}

/// On top of those of 3.1.
void ApplyES32Rules(OGLConfig& gl, VideoBackendInfo& info)
{
  // Must run after the 3.1 rules, since it overwrites several of their results. The shading
  // language goes from ES310 to ES320, and geometry shaders no longer depend on the extension
  // pack.
  gl.eGLSLVersion = GLSLVersion::ES320;
  gl.bSupportsDebugOutput = true;
  gl.bSupportsCopyImageSubData = true;
  gl.bSupportsBaseVertex = true;
  gl.eMultisampleStorage = MultisampleStorage::Core;
  info.supports_geometry_shaders = true;
  info.supports_sample_shading = true;
  info.supports_dynamic_sampler_indexing = true;
  info.supports_texel_buffers = true;
  info.supports_object_names = true;
}

void ApplyESRules(OGLConfig& gl, VideoBackendInfo& info)
{
  gl.eGeometryPointSize =
      FirstPresent<GeometryPointSize>({{"GL_OES_geometry_point_size", GeometryPointSize::OES},
                                       {"GL_EXT_geometry_point_size", GeometryPointSize::EXT}});
  // Core is listed first, so a 3.2 context uses it even if it names one of the extensions as well.
  gl.eTextureBufferKind =
      FirstPresent<TextureBufferKind>({{"VERSION_GLES_3_2", TextureBufferKind::Core},
                                       {"GL_OES_texture_buffer", TextureBufferKind::OES},
                                       {"GL_EXT_texture_buffer", TextureBufferKind::EXT}});
  gl.bSupportsSync = true;
  gl.bSupportsTextureStorage = true;
  // Forced off whatever the extensions said, which works because ReadExtensions has already run.
  info.supports_depth_clamp = false;
  info.supports_logic_op = false;
  info.supports_depth_readback = gl.bSupportsTextureSubImage;
  info.supports_sampler_lod_bias = false;

  // ES 3.0 stops here, so nothing below may be needed by it.
  if (GetGLVersion() == 300)
  {
    gl.eGLSLVersion = GLSLVersion::ES300;
    info.supports_geometry_shaders = false;
    return;
  }
  ApplyES31Rules(gl, info);
  // 300 has returned above, so whatever isn't 310 is treated as 3.2.
  if (GetGLVersion() != 310)
    ApplyES32Rules(gl, info);
  // Replaces the answer taken from GL_ARB_gpu_shader5, and comes last because both sets of rules
  // may change supports_geometry_shaders. A 3.1 context with the extension pack but no point size
  // extension ends up without instancing.
  info.supports_gs_instancing =
      info.supports_geometry_shaders && gl.eGeometryPointSize != GeometryPointSize::Unsupported;
}

bool ApplyDesktopRules(OGLConfig& gl, VideoBackendInfo& info)
{
  const int version = GetGLVersion();
  if (HasExtension("GL_ARB_texture_storage_multisample"))
    gl.eMultisampleStorage = MultisampleStorage::Core;

  // Leaves before a shading language version is chosen. The caller still derives the other
  // capabilities, but then reports failure.
  if (version < 300)
  {
    Common::ShowWarning(LogType::Alert,
                        "GPU: OGL ERROR: Need at least GLSL 1.30\n"
                        "GPU: Does your video card support OpenGL 3.0?\n"
                        "GPU: Your driver supports GLSL {0}",
                        GetText(GL_SHADING_LANGUAGE_VERSION));
    return false;
  }

  // What a version made part of the core counts as an extension, so it has been read already.
  if (version < 320)
  {
    // OpenGL 3.0 goes with GLSL 1.30 and 3.1 with GLSL 1.40.
    gl.eGLSLVersion = version == 300 ? GLSLVersion::GLSL130 : GLSLVersion::GLSL140;
    // Their layout qualifiers need GLSL 1.50.
    gl.bSupportsConservativeDepth = false;
    gl.bSupportsImageLoadStore = false;
  }
  else if (version == 320)
  {
    gl.eGLSLVersion = GLSLVersion::GLSL150;
  }
  else if (version == 330)
  {
    gl.eGLSLVersion = GLSLVersion::GLSL330;
    gl.bSupportsExplicitAttribLocation = HasExtension("GL_ARB_explicit_attrib_location");
  }
  else if (version < 430)
  {
    // 4.0, 4.1 and 4.2 all settle for GLSL 4.00.
    gl.eGLSLVersion = GLSLVersion::GLSL400;
  }
  else
  {
    // 4.3 and 4.4 use GLSL 4.30, and from 4.5 on it is GLSL 4.50.
    gl.eGLSLVersion = version < 450 ? GLSLVersion::GLSL430 : GLSLVersion::GLSL450;
    gl.bSupportsExplicitAttribLocation = true;
    // glObjectLabel is part of the core from 4.3 on. LabelObject looks at this flag before it
    // calls it.
    info.supports_object_names = true;
  }
  // Desktop OpenGL ignores the point size that a shader writes unless this is enabled. ES has no
  // such switch, so its rules don't set one.
  glEnable(GL_PROGRAM_POINT_SIZE);
  return true;
}

bool HasUsableSubgroups(const OGLConfig& gl)
{
  constexpr GLint NEEDED = GL_SUBGROUP_FEATURE_BASIC_BIT_KHR |
                           GL_SUBGROUP_FEATURE_ARITHMETIC_BIT_KHR |
                           GL_SUBGROUP_FEATURE_BALLOT_BIT_KHR;
  // The extension is tested first because the query at the end is valid only with it. All three
  // feature bits must be set: a driver with basic and ballot but no arithmetic operations fails
  // the comparison.
  return HasExtension("GL_KHR_shader_subgroup") &&
         gl.eGLSLVersion >= (gl.bIsES ? GLSLVersion::ES320 : GLSLVersion::GLSL450) &&
         (GetInteger(GL_SUBGROUP_SUPPORTED_FEATURES_KHR) & NEEDED) == NEEDED;
}

void DeriveCapabilities(OGLConfig& gl, VideoBackendInfo& info)
{
  // From here on, flags are combined that the version rules may have changed, so this function
  // must run after them.
  info.supports_fs_layer_read =
      info.supports_geometry_shaders && gl.eGLSLVersion >= GLSLVersion::GLSL430;
  info.supports_bounding_box = info.supports_fragment_atomics;
  // Either feature is enough, so a 3.2 context without image load and store can still have it
  // through conservative depth.
  info.supports_early_z = gl.bSupportsImageLoadStore || gl.bSupportsConservativeDepth;
  info.aa_modes = FindSampleCounts();
  gl.bSupportsShaderSubgroup = HasUsableSubgroups(gl);
  // The buffers of these two kinds of shader can't be bound by their names.
  info.supports_vs_line_point_expand &= info.supports_binding_layout;
  // All four must be there. One missing part, such as texel buffers, switches the whole feature
  // off.
  info.supports_gpu_texture_decoding = info.supports_binding_layout &&
                                       info.supports_texel_buffers &&
                                       info.supports_compute_shaders && gl.bSupportsImageLoadStore;
  info.supports_background_compiling = !HasBug(Bug::BrokenSharedContextCompiling);
  // A driver may have the functions for program binaries and still offer no format to store them
  // in. With a count of 0 there is nothing to cache.
  info.supports_pipeline_cache_data = (gl.bIsES || HasExtension("GL_ARB_get_program_binary")) &&
                                      GetInteger(GL_NUM_PROGRAM_BINARY_FORMATS) > 0;
}

bool CheckWindowHasOneSample()
{
  // Reads the framebuffer that is bound at this moment, so the window's own must still be bound. A
  // count of 0 also means no multisampling.
  const GLint samples = GetInteger(GL_SAMPLES);
  if (samples <= 1)
    return true;
  Common::ShowWarning(
      LogType::Alert,
      "The graphics driver is forcibly enabling anti-aliasing for Pelorin. You need to turn this "
      "off in the graphics driver's settings in order for Pelorin to work.\n\n"
      "(MSAA with {0} samples found on default framebuffer)",
      samples);
  return false;
}

void AnnounceDriver(const OGLConfig& gl)
{
  const std::string driver =
      fmt::format("Video Info: {}, {}, {}", gl.gl_vendor, gl.gl_renderer, gl.gl_version);
  OnScreenMessages::AddMessage(driver, 5000, OnScreenMessages::YELLOW);
  // Complains only when both kinds of buffer memory are missing, as either one spares the user the
  // notice. The extension is named after the API in use, EXT for ES and ARB for desktop.
  if (!gl.bSupportsBufferStorage && !gl.bSupportsPinnedMemory)
  {
    OnScreenMessages::AddMessage(
        fmt::format("Your OpenGL driver does not support {}_buffer_storage.",
                    gl.bIsES ? "EXT" : "ARB"),
        60000, OnScreenMessages::YELLOW);
    OnScreenMessages::AddMessage("This device's performance may be poor.", 60000,
                                 OnScreenMessages::YELLOW);
  }
  LogInfo(LogType::Video, "{}", driver);
}

void LogMissingFeatures(const OGLConfig& gl, const VideoBackendInfo& info)
{
  // The blank at the end of each label separates the names once they are joined. Without Sync and
  // MSAA the text becomes "Sync MSAA ".
  const std::pair<std::string_view, bool> features[] = {
      {"DualSourceBlend ", info.supports_dual_source_blend},
      {"PrimitiveRestart ", info.supports_primitive_restart},
      {"EarlyZ ", info.supports_early_z},
      {"PinnedMemory ", gl.bSupportsPinnedMemory},
      {"ShaderCache ", info.supports_pipeline_cache_data},
      {"BaseVertex ", gl.bSupportsBaseVertex},
      {"BufferStorage ", gl.bSupportsBufferStorage},
      {"Sync ", gl.bSupportsSync},
      {"MSAA ", gl.bSupportsMSAA},
      {"SSAA ", info.supports_sample_shading},
      {"GSInstancing ", info.supports_gs_instancing},
      {"ClipControl ", info.supports_clip_control},
      {"CopyImageSubData ", gl.bSupportsCopyImageSubData},
      {"DepthClamp ", info.supports_depth_clamp},
  };
  std::string missing;
  for (const auto& [label, present] : features)
  {
    if (!present)
      missing += label;
  }
  if (missing.empty())
    LogInfo(LogType::Video, "All used OGL Extensions are available.");
  else
    LogWarning(LogType::Video, "Missing OGL Extensions: {}", missing);
}
}  // namespace

// Needs a current context, since the strings, extensions and limits are all read from it. On false
// the records are filled in but the settings haven't been adjusted to them.
bool PopulateConfig(const GLInterfaceContext* context)
{
  OGLConfig& gl = g_ogl_config;
  VideoBackendInfo& info = g_backend_info;
  // Assigning a whole new record puts the fields that aren't named back to their defaults, so
  // nothing is left over from an earlier context. g_backend_info is not reset here.
  gl = {.bIsES = context->IsGLES(),
        .gl_vendor = GetText(GL_VENDOR),
        .gl_renderer = GetText(GL_RENDERER),
        .gl_version = GetText(GL_VERSION)};
  info.adapter_name = gl.gl_renderer;
  // Needs the three strings from above, and has to come before the first question to the bug table
  // in the checks below.
  DetectDriver();

  // The required extensions go by their desktop names, so ES contexts skip the check. A failure
  // doesn't end the function yet, which lets later problems be shown too.
  bool usable = gl.bIsES || CheckRequiredExtensions();
  ReadExtensions(gl);
  ReadExtensions(gl, info);
  if (gl.bIsES)
    ApplyESRules(gl, info);
  else
    usable &= ApplyDesktopRules(gl, info);
  DeriveCapabilities(gl, info);
  // The window check stands first so that its warning appears even when the driver has already
  // been ruled out.
  if (!CheckWindowHasOneSample() || !usable)
    return false;

  // Reached only with a usable driver and complete capabilities. The choices are put right first,
  // and the active settings are updated from them afterwards.
  g_video_settings.SanitizeChoices();
  VideoSettings::UpdateActive();
  return true;
}

void AnnounceConfig()
{
  AnnounceDriver(g_ogl_config);
  LogMissingFeatures(g_ogl_config, g_backend_info);
}
}  // namespace OGL
