#pragma once

#include <optional>
#include <vector>

#include "Common/Alert.h"
#include "VideoBackends/Vulkan/Device/VulkanLoader.h"

namespace Vulkan
{
/// The message for a failed call, and the place that writes it.
struct FailureText
{
  FailureText(const char* text_, std::source_location place_ = std::source_location::current())
      : text(text_), place(place_)
  {
  }

  const char* text;
  std::source_location place;
};

/// Calls a function of the form (arguments, count, list) for the count and then for the list.
template <typename Item, typename Function, typename... Args>
std::optional<std::vector<Item>> Enumerate(FailureText failure, Function function, Args... args)
{
  u32 count = 0;
  if (!Succeeded(function(args..., &count, nullptr), failure.text, failure.place))
    return std::nullopt;

  std::vector<Item> items(count);
  if (count != 0)
  {
    const VkResult res = function(args..., &count, items.data());
    ASSERT(LogType::Video, res == VK_SUCCESS);
    items.resize(count);
  }
  return items;
}
}  // namespace Vulkan
