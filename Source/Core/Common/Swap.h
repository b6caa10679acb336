#pragma once

#include <bit>
#include <concepts>
#include <cstring>
#include <type_traits>

#include "Common/Types.h"

namespace Common
{
/// Reverses the order of a value's bytes.
template <typename T>
constexpr T SwapBytes(T value)
{
  if constexpr (sizeof(T) == 1)
    return value;
  else if constexpr (sizeof(T) == 2)
    return std::bit_cast<T>(__builtin_bswap16(std::bit_cast<u16>(value)));
  else if constexpr (sizeof(T) == 4)
    return std::bit_cast<T>(__builtin_bswap32(std::bit_cast<u32>(value)));
  else
    return std::bit_cast<T>(__builtin_bswap64(std::bit_cast<u64>(value)));
}

/// Big-endian values at any address: the guest's memory and its disc images.
template <typename T>
T ReadBigEndian(const void* address)
{
  T value;
  std::memcpy(&value, address, sizeof(T));
  return SwapBytes(value);
}

template <typename T>
void WriteBigEndian(void* address, std::type_identity_t<T> value)
{
  value = SwapBytes(value);
  std::memcpy(address, &value, sizeof(T));
}
}  // namespace Common
