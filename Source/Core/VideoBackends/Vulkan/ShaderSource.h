#pragma once

#include <string>
#include <string_view>

namespace Vulkan
{
/// What gives the generators' dialect its meaning on Vulkan. The binding macros of the two headers
/// agree with the descriptor set layouts of draws and of compute work.
extern const std::string_view GRAPHICS_SHADER_HEADER;
extern const std::string_view COMPUTE_SHADER_HEADER;

/// The text that is compiled: one of the headers, what the device offers and its driver needs, then
/// the source. Needs no device.
std::string BuildVulkanShaderSource(std::string_view source, std::string_view header,
                                    bool has_subgroup_operations);
}  // namespace Vulkan
