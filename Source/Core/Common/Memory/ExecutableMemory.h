#pragma once

#include <cstddef>

#include "Common/Types.h"

namespace Common
{
/// Pages that may be written and run. They take up memory once they are touched.
class ExecutableMemory
{
public:
  ExecutableMemory() = default;
  ~ExecutableMemory() { Release(); }
  ExecutableMemory(const ExecutableMemory&) = delete;
  ExecutableMemory& operator=(const ExecutableMemory&) = delete;

  /// An alert and false when the system grants none.
  bool Allocate(std::size_t size);
  void Release();

  u8* GetData() const { return m_data; }
  u8* GetEnd() const { return m_data + m_size; }
  std::size_t GetSize() const { return m_size; }
  bool Contains(const void* address) const { return address >= m_data && address < GetEnd(); }

private:
  u8* m_data = nullptr;
  std::size_t m_size = 0;
};
}  // namespace Common
