#pragma once

#include <memory>

namespace VideoCommon
{
/// One that is neither pending nor holds anything stands for a compile that has failed.
template <typename Object>
struct ShaderCacheEntry
{
  std::unique_ptr<Object> object;
  bool pending = false;  // a worker has it, or will
};

/// The entry for `key` if its compile is over, one way or the other.
template <typename Map>
const typename Map::mapped_type* FindSettled(const Map& map, const typename Map::key_type& key)
{
  const auto entry = map.find(key);
  return entry != map.end() && !entry->second.pending ? &entry->second : nullptr;
}
}  // namespace VideoCommon
