#pragma once

#include <cstddef>
#include <map>
#include <span>

#include "Common/Types.h"

/// Copies of constants, close enough to the generated code for RIP-relative operands, and aligned
/// for SSE.
class ConstantPool
{
public:
  /// Forgets all copies: only together with the code that uses them.
  void Reset(std::span<u8> region);

  /// The address of one element of the copy. `value` identifies the constant, so it must be static.
  const void* GetConstant(const void* value, std::size_t element_size, std::size_t element_count,
                          std::size_t index);

private:
  struct ConstantInfo
  {
    u8* m_location = nullptr;
    std::size_t m_size = 0;
  };

  void* m_current = nullptr;
  std::size_t m_remaining = 0;
  std::map<const void*, ConstantInfo> m_constants;
};
