/*
 * Copies each constant into the region on its first request and returns the same copy from then
 * on, found by the address of the original. Reset has to supply a region first.
 */
#include "Core/PowerPC/Jit64/ConstantPool.h"

#include <cstring>
#include <memory>

#include "Common/Alert.h"

void ConstantPool::Reset(std::span<u8> region)
{
  m_current = region.data();
  m_remaining = region.size();
  m_constants.clear();
}

const void* ConstantPool::GetConstant(const void* value, std::size_t element_size,
                                      std::size_t element_count, std::size_t index)
{
  const std::size_t value_size = element_size * element_count;
  const auto [entry, is_new] = m_constants.try_emplace(value);
  ConstantInfo& info = entry->second;
  if (is_new)
  {
    // On success this skips the padding and takes it off m_remaining, but not the value itself,
    // which is done below.
    u8* const ptr = static_cast<u8*>(std::align(16, value_size, m_current, m_remaining));
    ASSERT_MSG(LogType::Recompiler, ptr, "Constant pool has run out of space.");
    if (!ptr)
    {
      // Otherwise the next request would find an entry without a copy.
      m_constants.erase(entry);
      return nullptr;
    }
    std::memcpy(ptr, value, value_size);
    m_current = ptr + value_size;
    m_remaining -= value_size;
    info = {ptr, value_size};
  }
  ASSERT_MSG(LogType::Recompiler, info.m_size == value_size,
             "Constant has incorrect size in constant pool.");
  return info.m_location + element_size * index;
}
