/*
 * Matches the extensions that the backend wants against those on offer and collects the names to
 * enable. Offers have to be made before names are added, because a name is looked up only among
 * the offers so far.
 */
#include "VideoBackends/Vulkan/Device/ExtensionList.h"

#include <algorithm>

namespace Vulkan
{
void ExtensionList::Offer(std::span<const VkExtensionProperties> extensions,
                          std::string_view heading)
{
  for (const VkExtensionProperties& extension : extensions)
  {
    LogInfo(LogType::Video, "{}: {}", heading, std::string_view(extension.extensionName));
    // Offers add up over several calls; none replaces an earlier one.
    m_offered.push_back(extension);
  }
}

bool ExtensionList::AddOptional(const char* name)
{
  if (!ContainsExtension(m_offered, name))
    return false;
  LogInfo(LogType::Video, "Enabling extension: {}", name);
  // Only the pointer is stored, and a name that is added twice is listed twice.
  m_enabled.push_back(name);
  return true;
}

bool ExtensionList::AddRequired(const char* name)
{
  if (AddOptional(name))
    return true;
  LogError(LogType::Video, "Vulkan: Missing required extension {}.", name);
  return false;
}

bool ExtensionList::IsEnabled(std::string_view name) const
{
  return std::find(m_enabled.begin(), m_enabled.end(), name) != m_enabled.end();
}

bool ContainsExtension(std::span<const VkExtensionProperties> extensions, std::string_view name)
{
  return std::ranges::any_of(
      extensions, [&](const VkExtensionProperties& offer) { return offer.extensionName == name; });
}
}  // namespace Vulkan
