#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "VideoBackends/Vulkan/Device/VulkanLoader.h"

namespace Vulkan
{
/// Picks the extensions to enable from those that an instance or a device offers.
class ExtensionList
{
public:
  /// Logs each as "`heading`: name".
  void Offer(std::span<const VkExtensionProperties> extensions, std::string_view heading);

  /// Both answer whether the extension is on offer. The name must outlive the list.
  bool AddOptional(const char* name);
  bool AddRequired(const char* name);

  bool IsEnabled(std::string_view name) const;
  std::span<const char* const> Enabled() const { return m_enabled; }

private:
  std::vector<VkExtensionProperties> m_offered;
  std::vector<const char*> m_enabled;
};

bool ContainsExtension(std::span<const VkExtensionProperties> extensions, std::string_view name);
}  // namespace Vulkan
