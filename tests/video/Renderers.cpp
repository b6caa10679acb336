#include "video/Renderers.h"

#include <dlfcn.h>

#include <cstdlib>

#include "video/Direct3DRig.h"
#include "video/direct3d/Layer.h"

#include "VideoCommon/VideoBackendBase.h"
#include "video/DisguisedGL.h"

/// The layer keeps a few tables for as long as it is loaded. The driver compiles a large shader
/// anew for the uniforms of each draw, and loses those variants; objects that we fail to destroy
/// are reported by the layer. OpenGL's driver keeps its list of formats and its compiler's types,
/// and loses an answer of the X server, which libxcb allocates and nobody but the driver asks for.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions()
{
  return "leak:libVkLayer_khronos_validation.so\nleak:libvulkan_lvp.so\n"
         "leak:libGLX_mesa.so\nleak:libgallium-\nleak:libxcb.so\n";
}

/// The drivers order their threads by futexes and counts that the sanitizer can't see, so it takes
/// their own use of `free` and of mutexes for races. Only the first, OpenGL's before Mesa 25, can
/// be ignored call by call: with the others a library's unlocking would be taken for the driver's,
/// and be missed.
extern "C" __attribute__((visibility("default"))) const char* __tsan_default_suppressions()
{
  return "called_from_lib:swrast_dri.so\nrace:libgallium-\nrace:libvulkan_lvp.so\n";
}

namespace
{
void PrepareMesa()
{
  setenv("MESA_SHADER_CACHE_DIR", MESA_SHADER_CACHE, 1);
  // Tests run side by side.
  setenv("LP_NUM_THREADS", "2", 0);
}

void PrepareLavapipe()
{
  PrepareMesa();
  setenv("VK_LOADER_DRIVERS_SELECT", "lvp_icd.*", 1);
  // Only the second sees from one command buffer into the next.
  setenv("VK_LAYER_ENABLES",
         "VK_VALIDATION_FEATURE_ENABLE_SYNCHRONIZATION_VALIDATION_EXT:"
         "VALIDATION_CHECK_ENABLE_SYNCHRONIZATION_VALIDATION_QUEUE_SUBMIT",
         1);
  // The leak check must find them loaded, or it takes all their memory for lost.
  for (const char* library : {"libvulkan_lvp.so", "libVkLayer_khronos_validation.so"})
    ASSERT_TRUE(dlopen(library, RTLD_LAZY | RTLD_NODELETE)) << dlerror();
}

void PrepareLlvmpipe()
{
  PrepareMesa();
  setenv("LIBGL_ALWAYS_SOFTWARE", "1", 1);
  setenv("GALLIUM_DRIVER", "llvmpipe", 1);
}

/// Takes the slow way for every upload, copy and binding.
std::unique_ptr<VideoBackendBase> MakeReducedGL33()
{
  return MakeDisguisedGLBackend(
      {.version = 330,
       .hidden_extensions = {"GL_AMD_pinned_memory", "GL_ARB_buffer_storage",
                             "GL_ARB_texture_storage", "GL_ARB_texture_storage_multisample",
                             "GL_ARB_copy_image", "GL_NV_copy_image",
                             "GL_ARB_get_texture_sub_image", "GL_ARB_shading_language_420pack",
                             "GL_ARB_ES2_compatibility", "GL_ARB_viewport_array"}});
}

std::unique_ptr<VideoBackendBase> MakeES32()
{
  return MakeDisguisedGLBackend({.es = true});
}

constexpr Renderer Direct3DRow(const char* label, const char* backend_name, void (*prepare)())
{
  return {.label = label,
          .backend_name = backend_name,
          .prepare = prepare,
          .open_window = OpenPlatformWindow,
          .draws_pixels = false};
}

void PrepareFeatureLevel10()
{
  InstallDirect3D();
  Direct3DLayer::GetSettings().feature_level = D3D_FEATURE_LEVEL_10_0;
  Direct3DLayer::GetSettings().has_device1 = false;
}

void PreparePromptFences()
{
  InstallDirect3D();
  Direct3DLayer::GetSettings().prompt_fences = true;
}
}  // namespace

constexpr Renderer SOFTWARE{
    .label = "Software", .backend_name = "Software Renderer", .prepare = PrepareLlvmpipe};
constexpr Renderer VULKAN{.label = "Vulkan", .backend_name = "Vulkan", .prepare = PrepareLavapipe};
constexpr Renderer OPENGL{
    .label = "OpenGL", .backend_name = "OGL", .prepare = PrepareLlvmpipe, .needs_window = true};
constexpr Renderer OPENGL_3_3{.label = "OpenGL33",
                              .backend_name = "OGL",
                              .prepare = PrepareLlvmpipe,
                              .needs_window = true,
                              .make_backend = MakeReducedGL33};
constexpr Renderer OPENGL_ES{.label = "OpenGLES",
                             .backend_name = "OGL",
                             .prepare = PrepareLlvmpipe,
                             .needs_window = true,
                             .counts_pixels = false,
                             .make_backend = MakeES32};
constexpr Renderer DIRECT3D_11 = Direct3DRow("D3D11", "D3D", InstallDirect3D);
constexpr Renderer DIRECT3D_11_LEVEL_10 = Direct3DRow("D3D11Level10", "D3D", PrepareFeatureLevel10);
constexpr Renderer DIRECT3D_12 = Direct3DRow("D3D12", "D3D12", InstallDirect3D);
constexpr Renderer DIRECT3D_12_PROMPT = Direct3DRow("D3D12Prompt", "D3D12", PreparePromptFences);

std::vector<Renderer> HardwareRenderers()
{
  return {VULKAN,      OPENGL,
          OPENGL_3_3,  OPENGL_ES,
          DIRECT3D_11, DIRECT3D_11_LEVEL_10,
          DIRECT3D_12, DIRECT3D_12_PROMPT};
}

std::vector<Renderer> PixelRenderers()
{
  std::vector<Renderer> rows = HardwareRenderers();
  std::erase_if(rows, [](const Renderer& row) { return !row.draws_pixels; });
  return rows;
}
