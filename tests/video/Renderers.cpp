#include "video/Renderers.h"

#include <dlfcn.h>

#include <cstdlib>

/// The layer keeps a few tables for as long as it is loaded.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions()
{
  return "leak:libVkLayer_khronos_validation.so\n";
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
  setenv("VK_ICD_FILENAMES", "/usr/share/vulkan/icd.d/lvp_icd.x86_64.json", 1);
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
}  // namespace

constexpr Renderer SOFTWARE{
    .label = "Software", .backend_name = "Software Renderer", .prepare = PrepareLlvmpipe};
constexpr Renderer VULKAN{.label = "Vulkan", .backend_name = "Vulkan", .prepare = PrepareLavapipe};
constexpr Renderer OPENGL{
    .label = "OpenGL", .backend_name = "OGL", .prepare = PrepareLlvmpipe, .needs_window = true};

std::vector<Renderer> HardwareRenderers()
{
  return {VULKAN, OPENGL};
}
