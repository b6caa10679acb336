/*
 * Takes a snapshot of a physical device's identity, limits and features, and works out whose
 * driver runs it. The constructor reads the Vulkan 1.0 data first and then, if the version allows,
 * the later properties. DetectDriver uses the finished snapshot to set up the table of driver
 * bugs, so it has to run before anyone asks that table.
 */
#include "VideoBackends/Vulkan/Device/GPUInfo.h"

#include <algorithm>

#include "VideoCommon/Gfx/DriverBugTable.h"

namespace Vulkan
{
namespace
{
using DriverBugTable::Driver;
using DriverBugTable::Vendor;

// Only the features in this list are copied from the device. VulkanContext passes the copy to
// vkCreateDevice, so a feature that isn't listed stays disabled even where the device has it.
constexpr VkBool32 VkPhysicalDeviceFeatures::*USED_FEATURES[] = {
    &VkPhysicalDeviceFeatures::dualSrcBlend,
    &VkPhysicalDeviceFeatures::geometryShader,
    &VkPhysicalDeviceFeatures::samplerAnisotropy,
    &VkPhysicalDeviceFeatures::logicOp,
    &VkPhysicalDeviceFeatures::fragmentStoresAndAtomics,
    &VkPhysicalDeviceFeatures::sampleRateShading,
    &VkPhysicalDeviceFeatures::largePoints,
    &VkPhysicalDeviceFeatures::shaderStorageImageMultisample,
    &VkPhysicalDeviceFeatures::shaderTessellationAndGeometryPointSize,
    &VkPhysicalDeviceFeatures::occlusionQueryPrecise,
    &VkPhysicalDeviceFeatures::shaderClipDistance,
    &VkPhysicalDeviceFeatures::depthClamp,
    &VkPhysicalDeviceFeatures::textureCompressionBC,
    &VkPhysicalDeviceFeatures::shaderSampledImageArrayDynamicIndexing,
};

/// What only Vulkan 1.1 and 1.2 tell.
void ReadLaterProperties(VkPhysicalDevice device, GPUInfo& gpu)
{
  // The structures form a chain that Vulkan fills in one call. On 1.2 it runs from `properties`
  // through `of_1_2` to `subgroups`. On 1.1 it skips `of_1_2`, which such a device doesn't know,
  // and the driver ID stays 0.
  VkPhysicalDeviceSubgroupProperties subgroups{
      .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_SUBGROUP_PROPERTIES};
  VkPhysicalDeviceVulkan12Properties of_1_2{
      .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_2_PROPERTIES, .pNext = &subgroups};
  VkPhysicalDeviceProperties2 properties{.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_PROPERTIES_2,
                                         .pNext = &subgroups};
  if (gpu.apiVersion >= VK_API_VERSION_1_2)
    properties.pNext = &of_1_2;
  vkGetPhysicalDeviceProperties2(device, &properties);

  // All four groups of operations are needed, and in fragment shaders. A device with only the
  // basic and ballot operations fails the comparison.
  constexpr VkSubgroupFeatureFlags needed =
      VK_SUBGROUP_FEATURE_BASIC_BIT | VK_SUBGROUP_FEATURE_ARITHMETIC_BIT |
      VK_SUBGROUP_FEATURE_BALLOT_BIT | VK_SUBGROUP_FEATURE_SHUFFLE_BIT;
  gpu.subgroupSize = subgroups.subgroupSize;
  gpu.driverID = of_1_2.driverID;
  gpu.shaderSubgroupOperations = (subgroups.supportedOperations & needed) == needed &&
                                 (subgroups.supportedStages & VK_SHADER_STAGE_FRAGMENT_BIT);
}

struct MesaDriver
{
  u32 id;
  Driver driver;
};
// The rows with an unknown driver matter too: they make IdentifyDriver answer Mesa as the vendor
// instead of going on to the vendor ID.
constexpr MesaDriver MESA_DRIVERS[] = {
    {3, Driver::MesaRadeon}, {6, Driver::MesaIntel}, {18, Driver::Freedreno}, {24, Driver::Nouveau},
    {13, Driver::Unknown},   {19, Driver::Unknown},  {20, Driver::Unknown},   {22, Driver::Unknown},
    {23, Driver::Unknown},   {25, Driver::Unknown},  {26, Driver::Unknown},
};

// The driver ID is the best evidence and is tried first. It is 0 on devices below Vulkan 1.2,
// which matches no row, so there the vendor ID and then words in the device name decide. The first
// match wins, so the order of the tests counts.
std::pair<Vendor, Driver> IdentifyDriver(const GPUInfo& gpu)
{
  const auto mesa = std::ranges::find(MESA_DRIVERS, gpu.driverID, &MesaDriver::id);
  if (mesa != std::end(MESA_DRIVERS))
    return {Vendor::Mesa, mesa->driver};

  const u32 id = gpu.vendorID;
  const auto named = [&](const char* word)
  { return gpu.deviceName.find(word) != std::string::npos; };
  if (id == 0x10DE)
    return {Vendor::NVIDIA, Driver::NVIDIA};
  if (id == 0x1002 || id == 0x1022 || named("AMD"))
  {
    // Two drivers share these vendor IDs. Without a driver ID, the device name is what tells them
    // apart.
    if (named("RADV"))
      return {Vendor::Mesa, Driver::MesaRadeon};
    return {Vendor::ATI, Driver::ATI};
  }
  if (id == 0x8086 || id == 0x8087 || named("Intel"))
    return {Vendor::Intel, Driver::Intel};
  if (id == 0x5143 || named("Adreno"))
    return {Vendor::Qualcomm, Driver::Qualcomm};
  if (id == 0x13B6 || named("Mali"))
    return {Vendor::ARM, Driver::ARM};
  if (id == 0x1010 || named("PowerVR"))
    return {Vendor::Imagination, Driver::Imagination};
  if (named("Apple"))
    return {Vendor::Apple, Driver::Portability};

  LogWarning(LogType::Video, "Unknown Vulkan driver vendor, please report it to us.");
  LogWarning(LogType::Video, "Vendor ID: {:#X}, Device Name: {}", id, gpu.deviceName);
  return {Vendor::Unknown, Driver::Unknown};
}
}  // namespace

GPUInfo::GPUInfo(VkPhysicalDevice device)
{
  VkPhysicalDeviceProperties properties;
  vkGetPhysicalDeviceProperties(device, &properties);
  deviceName = properties.deviceName;
  pipelineCacheUUID = std::to_array(properties.pipelineCacheUUID);
  // The version stays at 1.0 when this function wasn't loaded, which keeps ReadLaterProperties
  // from calling a null pointer.
  if (vkGetPhysicalDeviceProperties2)
    apiVersion = properties.apiVersion;
  driverVersion = properties.driverVersion;
  vendorID = properties.vendorID;
  deviceID = properties.deviceID;

  const VkPhysicalDeviceLimits& limits = properties.limits;
  // At least 1, because rounding to an alignment of 0 would divide by zero or give nonsense.
  minUniformBufferOffsetAlignment = std::max<u64>(limits.minUniformBufferOffsetAlignment, 1);
  bufferImageGranularity = std::max<u64>(limits.bufferImageGranularity, 1);
  maxTexelBufferElements = limits.maxTexelBufferElements;
  maxImageDimension2D = limits.maxImageDimension2D;
  framebufferColorSampleCounts = limits.framebufferColorSampleCounts;
  framebufferDepthSampleCounts = limits.framebufferDepthSampleCounts;
  pointSizeRange = std::to_array(limits.pointSizeRange);
  maxSamplerAnisotropy = limits.maxSamplerAnisotropy;

  VkPhysicalDeviceFeatures offered;
  vkGetPhysicalDeviceFeatures(device, &offered);
  // `features` starts out zeroed, so whatever the list leaves out reads as VK_FALSE.
  for (const auto feature : USED_FEATURES)
    features.*feature = offered.*feature;

  // This comes last because it depends on the `apiVersion` set above.
  if (apiVersion >= VK_API_VERSION_1_1)
    ReadLaterProperties(device, *this);
}

void DetectDriver(const GPUInfo& gpu)
{
  // MoltenVK replaces the driver but not the vendor: an Intel GPU under it is entered as Intel
  // with the portability driver.
  auto [vendor, driver] = IdentifyDriver(gpu);
  if (gpu.driverID == VK_DRIVER_ID_MOLTENVK)
    driver = Driver::Portability;
  // The version goes in as Vulkan's packed integer, not as major and minor parts. A double holds
  // any 32-bit value exactly.
  DriverBugTable::Init(DriverBugTable::API::Vulkan, vendor, driver, double(gpu.driverVersion),
                       DriverBugTable::Family::Any, gpu.deviceName);
}
}  // namespace Vulkan
