#pragma once

#include <cstddef>
#include <cstring>
#include <type_traits>

#include "Common/Types.h"

/// Walks a saved state in one of three ways, so that one function describes a component's state for
/// restoring, storing and measuring. A value that does not fit switches to measuring; the position
/// advances in every mode.
class SaveStateStream
{
public:
  enum class Mode : u8
  {
    Restore = 0,
    Store = 1,
    Measure = 2,
  };

  SaveStateStream(u8* data, std::size_t size, Mode mode) : m_data(data), m_size(size), m_mode(mode)
  {
  }

  Mode GetMode() const { return m_mode; }
  std::size_t GetPosition() const { return m_position; }

  void DoBytes(void* value, std::size_t size)
  {
    if (size == 0)
      return;
    if (m_mode != Mode::Measure && size > m_size - m_position)
      m_mode = Mode::Measure;
    if (m_mode == Mode::Restore)
      std::memcpy(value, m_data + m_position, size);
    else if (m_mode == Mode::Store)
      std::memcpy(m_data + m_position, value, size);
    m_position += size;
  }

  template <typename T>
  requires std::is_trivially_copyable_v<T>
  void Do(T& value) { DoBytes(&value, sizeof(value)); }

private:
  u8* m_data;
  std::size_t m_size;
  std::size_t m_position = 0;
  Mode m_mode;
};
