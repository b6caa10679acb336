/*
 * Loads the system's Vulkan library at run time and fills the function pointer variables through
 * which the backend calls it. One list of entry points is expanded twice, first into the variables
 * and then into a table that the binding loops walk. The levels are bound in order, module,
 * instance, device, because each later level is looked up through a function that must already be
 * bound. Releasing the library sets every pointer back to null.
 */
#include "VideoBackends/Vulkan/Device/VulkanLoader.h"

#include "Common/SharedLibrary.h"

namespace Vulkan
{
#define VULKAN_ENTRY_POINT(name, level, need) PFN_##name name = nullptr;
#include "VideoBackends/Vulkan/Device/VulkanEntryPoints.inl"
#undef VULKAN_ENTRY_POINT

namespace
{
enum class Level : u8
{
  Module,
  Instance,
  Device,
};
enum class Need : u8
{
  Required,
  Optional,
};

// A row of the table. `store` is a lambda without captures, so it fits a plain function pointer
// while still casting the address to the type of its own variable.
struct EntryPoint
{
  const char* name;
  Level level;
  Need need;
  void (*store)(PFN_vkVoidFunction address);
};

constexpr EntryPoint VulkanEntryPoints[] = {
#define VULKAN_ENTRY_POINT(name, level, need) \
  {#name, Level::level, Need::need,           \
   [](PFN_vkVoidFunction address) { name = reinterpret_cast<PFN_##name>(address); }},
#include "VideoBackends/Vulkan/Device/VulkanEntryPoints.inl"
#undef VULKAN_ENTRY_POINT
};

// Never deleted, so that static destruction at exit does not close the library while pointers into
// it may still be called.
auto& s_library = *new Common::SharedLibrary;

/// Goes on after a missing function, so that the log names them all.
template <typename LookUp>
bool BindLevel(Level level, std::string_view level_name, LookUp look_up)
{
  bool complete = true;
  for (const EntryPoint& entry : VulkanEntryPoints)
  {
    if (entry.level != level)
      continue;
    const PFN_vkVoidFunction address = look_up(entry.name);
    // Null is stored as well, so an optional function from an earlier binding cannot linger. Users
    // of optional functions test the pointer.
    entry.store(address);
    if (!address && entry.need == Need::Required)
    {
      LogError(LogType::HostGPU, "Vulkan: Failed to load required {} function {}", level_name,
               entry.name);
      complete = false;
    }
  }
  return complete;
}

/// "Create" of "static Owner<T> Vulkan::Thing::Create(int)".
std::string_view BareFunctionName(std::string_view signature)
{
  // Without a parenthesis the whole text is kept. Without a colon or space, `find_last_of` gives
  // npos and adding 1 wraps to 0, so "main" stays "main".
  signature = signature.substr(0, signature.find('('));
  return signature.substr(signature.find_last_of(": ") + 1);
}
}  // namespace

bool OpenVulkanLoaderLibrary()
{
  using Common::SharedLibrary;
  LogWarning(LogType::HostGPU, "Loading system driver");
  // The versioned name is tried first, since on Linux the plain one is often only installed with
  // development packages.
  return s_library.Open(SharedLibrary::GetVersionedName("vulkan", 1)) ||
         s_library.Open(SharedLibrary::GetVersionedName("vulkan"));
}

bool BindVulkanModuleEntryPoints()
{
  if (!s_library.IsOpen() && !OpenVulkanLoaderLibrary())
    return false;

  for (const EntryPoint& entry : VulkanEntryPoints)
  {
    if (entry.level != Level::Module)
      continue;
    void* const address = s_library.FindSymbol(entry.name);
    entry.store(reinterpret_cast<PFN_vkVoidFunction>(address));
    if (!address && entry.need == Need::Required)
    {
      LogError(LogType::Video, "Vulkan: Failed to load required module function {}", entry.name);
      // Unlike `BindLevel` this stops at the first missing function. Releasing also clears the
      // pointers already stored by this loop, so no half-bound set remains.
      ReleaseVulkanLoaderLibrary();
      return false;
    }
  }
  return true;
}

bool BindVulkanInstanceEntryPoints(VkInstance instance)
{
  return BindLevel(Level::Instance, "instance",
                   [=](const char* name) { return vkGetInstanceProcAddr(instance, name); });
}

bool BindVulkanDeviceEntryPoints(VkDevice device)
{
  // Addresses from vkGetDeviceProcAddr belong to this one device and must not be used with
  // another.
  return BindLevel(Level::Device, "device",
                   [=](const char* name) { return vkGetDeviceProcAddr(device, name); });
}

void ClearVulkanEntryPoints()
{
  for (const EntryPoint& entry : VulkanEntryPoints)
    entry.store(nullptr);
}

void ReleaseVulkanLoaderLibrary()
{
  s_library.Close();
  // After closing, the stored addresses would point into unloaded code. Null makes them
  // recognisable as unbound.
  ClearVulkanEntryPoints();
}

const char* VkResultToString(VkResult result)
{
#define NAME(value) \
  case value:       \
    return #value
  switch (result)
  {
    NAME(VK_SUCCESS);
    NAME(VK_NOT_READY);
    NAME(VK_TIMEOUT);
    NAME(VK_EVENT_SET);
    NAME(VK_EVENT_RESET);
    NAME(VK_INCOMPLETE);
    NAME(VK_ERROR_OUT_OF_HOST_MEMORY);
    NAME(VK_ERROR_OUT_OF_DEVICE_MEMORY);
    NAME(VK_ERROR_INITIALIZATION_FAILED);
    NAME(VK_ERROR_DEVICE_LOST);
    NAME(VK_ERROR_MEMORY_MAP_FAILED);
    NAME(VK_ERROR_LAYER_NOT_PRESENT);
    NAME(VK_ERROR_EXTENSION_NOT_PRESENT);
    NAME(VK_ERROR_FEATURE_NOT_PRESENT);
    NAME(VK_ERROR_INCOMPATIBLE_DRIVER);
    NAME(VK_ERROR_TOO_MANY_OBJECTS);
    NAME(VK_ERROR_FORMAT_NOT_SUPPORTED);
    NAME(VK_ERROR_SURFACE_LOST_KHR);
    NAME(VK_ERROR_NATIVE_WINDOW_IN_USE_KHR);
    NAME(VK_SUBOPTIMAL_KHR);
    NAME(VK_ERROR_OUT_OF_DATE_KHR);
    NAME(VK_ERROR_INCOMPATIBLE_DISPLAY_KHR);
    NAME(VK_ERROR_VALIDATION_FAILED_EXT);
    NAME(VK_ERROR_INVALID_SHADER_NV);
    default:
      return "UNKNOWN_VK_RESULT";
  }
#undef NAME
}

void LogFailedVulkanCall(Common::Log::LogLevel level, std::string_view function, int line,
                         VkResult result, std::string_view message)
{
  // More verbose levels are dropped here, before any formatting is done.
  if (level > Common::Log::LogLevel::Info)
    return;
  Common::LogLine(level, LogType::Video, "({}:{}) {} ({}: {})", function, line, message,
                  int(result), VkResultToString(result));
}

// Status codes that are not errors, such as VK_INCOMPLETE or VK_SUBOPTIMAL_KHR, also give false. A
// caller that can live with them has to test the result itself.
bool Succeeded(VkResult result, std::string_view message, std::source_location place)
{
  if (result != VK_SUCCESS) [[unlikely]]
  {
    LogFailedVulkanCall(Common::Log::LogLevel::Error, BareFunctionName(place.function_name()),
                        int(place.line()), result, message);
  }
  return result == VK_SUCCESS;
}
}  // namespace Vulkan
