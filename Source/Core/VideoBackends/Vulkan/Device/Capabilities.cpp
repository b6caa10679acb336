/*
 * Translates what Vulkan reports about the devices into the flags and lists of VideoBackendInfo.
 * The defaults come first, then the adapter names, and once a device is chosen, its features and
 * multisample modes. Known driver bugs are applied on top and can only take a feature away.
 * Nothing here keeps state of its own: the results go into the structure that the caller passes.
 */
#include "VideoBackends/Vulkan/Device/Capabilities.h"

#include "Common/Alert.h"
#include "VideoBackends/Vulkan/Device/GPUInfo.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"

namespace Vulkan
{
namespace
{
VkSampleCountFlags SampleCountsOf(VkPhysicalDevice device, VkFormat format, VkImageUsageFlags usage)
{
  // The call's result can be ignored: a format that the device can't use this way leaves the
  // sample counts at zero, which empties the caller's mask.
  VkImageFormatProperties properties{};
  vkGetPhysicalDeviceImageFormatProperties(device, format, VK_IMAGE_TYPE_2D,
                                           VK_IMAGE_TILING_OPTIMAL, usage, 0, &properties);
  return properties.sampleCounts;
}

void ApplyDriverBugs(VideoBackendInfo& info)
{
  using DriverBugTable::Bug;
  using DriverBugTable::HasBug;
  if (HasBug(Bug::BrokenPrimitiveRestart))
    info.supports_primitive_restart = false;
  if (HasBug(Bug::BrokenReversedDepthRange))
    info.supports_reversed_depth_range = false;
  if (HasBug(Bug::BrokenDynamicSamplerIndexing))
    info.supports_dynamic_sampler_indexing = false;
  // This bug changes no flag. The user is only warned, and the backend carries on.
  if (HasBug(Bug::BrokenDiscardWithEarlyDepth))
  {
    Common::ShowWarning(LogType::Video,
                        "You are attempting to use the Vulkan backend on an unsupported operating "
                        "system. To prevent visual glitches and artifacts, please use the Metal "
                        "backend or update to macOS Sonoma 14 or newer.");
  }
}
}  // namespace

void FillBackendInfoDefaults(VideoBackendInfo& info)
{
  info.api_type = APIType::Vulkan;
  info.supports_primitive_restart = true;
  info.supports_compute_shaders = true;
  info.supports_early_z = true;
  info.supports_texel_buffers = true;
  info.supports_clip_control = true;
  info.supports_reversed_depth_range = true;
  info.supports_gpu_texture_decoding = true;
  info.supports_bitfield_ops = true;
  info.supports_dynamic_sampler_indexing = true;
  info.supports_background_compiling = true;
  info.supports_partial_depth_copies = true;
  info.supports_shader_binaries = true;
  info.supports_coarse_derivatives = true;
  info.supports_texture_query_levels = true;
  info.supports_partial_multisample_resolve = true;
  info.supports_dynamic_vertex_loader = true;
  info.supports_vs_line_point_expand = true;

  info.supports_exclusive_fullscreen = false;
  info.supports_binding_layout = false;
  info.supports_pipeline_cache_data = false;
  info.supports_framebuffer_fetch = false;
  info.supports_unrestricted_depth_range = false;

  // For the instance and the device to decide.
  info.supports_dual_source_blend = false;
  info.supports_geometry_shaders = false;
  info.supports_bounding_box = false;
  info.supports_gs_instancing = false;
  info.supports_sample_shading = false;
  info.supports_fragment_atomics = false;
  info.supports_depth_clamp = false;
  info.supports_logic_op = false;
  info.supports_s3tc = false;
  info.supports_bptc = false;
  info.supports_large_points = false;
  info.supports_sampler_lod_bias = false;
  // NameObject does nothing while this is off. FillBackendInfoFeatures leaves it alone, since
  // naming comes from an instance extension and not from a device feature.
  info.supports_object_names = false;
}

void FillBackendInfoAdapters(VideoBackendInfo& info, std::span<const VkPhysicalDevice> gpus)
{
  // Without this, a second call would list the devices twice. An adapter's position then equals
  // its index in `gpus`.
  info.adapters.clear();
  for (const VkPhysicalDevice device : gpus)
  {
    VkPhysicalDeviceProperties properties;
    vkGetPhysicalDeviceProperties(device, &properties);
    info.adapters.emplace_back(properties.deviceName);
  }
}

// Call this after FillBackendInfoDefaults, which would otherwise switch back on what
// ApplyDriverBugs switches off.
void FillBackendInfoFeatures(VideoBackendInfo& info, const GPUInfo& gpu)
{
  const VkPhysicalDeviceFeatures& has = gpu.features;
  info.max_texture_size = gpu.maxImageDimension2D;
  info.uses_lower_left_origin = false;
  info.supports_dual_source_blend = has.dualSrcBlend;
  // Our geometry shaders pass the point size on.
  info.supports_geometry_shaders = has.geometryShader && has.shaderTessellationAndGeometryPointSize;
  // Vulkan has no separate feature for instanced geometry shaders, so this follows the flag above.
  info.supports_gs_instancing = info.supports_geometry_shaders;
  info.supports_fragment_atomics = has.fragmentStoresAndAtomics;
  info.supports_bounding_box = has.fragmentStoresAndAtomics;
  info.supports_sample_shading = has.sampleRateShading;
  info.supports_logic_op = has.logicOp;
  info.supports_sampler_lod_bias = gpu.driverID != VK_DRIVER_ID_MOLTENVK;
  // Depth clamping in Vulkan turns off clipping at the near and far planes, so shaders need clip
  // distances if they are to clip there themselves.
  info.supports_depth_clamp = has.depthClamp && has.shaderClipDistance;
  info.supports_s3tc = has.textureCompressionBC;
  info.supports_bptc = has.textureCompressionBC;
  // The device's range must cover sizes 1 to 16 in full: 1 to 64 passes, but 1 to 8 doesn't.
  info.supports_large_points =
      has.largePoints && gpu.pointSizeRange[0] <= 1.0f && gpu.pointSizeRange[1] >= 16.0f;
  ApplyDriverBugs(info);
}

void FillBackendInfoMultisampleModes(VideoBackendInfo& info, VkPhysicalDevice device,
                                     const GPUInfo& gpu)
{
  // A mode has to work for colour and depth together, both in the device's general limits and for
  // these two formats, so one missing bit in any of the four masks rules it out.
  const VkSampleCountFlags counts =
      gpu.framebufferColorSampleCounts & gpu.framebufferDepthSampleCounts &
      SampleCountsOf(device, VK_FORMAT_R8G8B8A8_UNORM, VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT) &
      SampleCountsOf(device, VK_FORMAT_D32_SFLOAT, VK_IMAGE_USAGE_DEPTH_STENCIL_ATTACHMENT_BIT);

  // The flag of a sample count is that count.
  info.aa_modes.assign(1, 1);
  // Single sampling is in the list without a test, so the loop starts at 2. A mask of 0xD, for 1,
  // 4 and 8 samples, gives the list 1, 4, 8.
  for (u32 samples = 2; samples <= 64; samples *= 2)
  {
    if (counts & samples)
      info.aa_modes.push_back(samples);
  }
}
}  // namespace Vulkan
