#pragma once

#include <optional>
#include <string>
#include <vector>

#include "Common/Types.h"
#include "VideoBackends/Vulkan/Device/VulkanLoader.h"

namespace Vulkan
{
/// What a shader reads or writes through a descriptor.
struct DescriptorUse
{
  std::string name;  // as the shader's text has it
  u32 set;
  u32 binding;
  u32 count;
  VkDescriptorType type;  // `VK_DESCRIPTOR_TYPE_MAX_ENUM` for what no draw can have
};

/// Only what the code touches: an unused declaration needs no descriptor. Nothing when the code
/// can't be analysed, after a line in the log.
std::optional<std::vector<DescriptorUse>> FindDescriptorUses(const std::vector<u32>& code);
}  // namespace Vulkan
