#pragma once

#include <vector>

#include "Common/Types.h"

namespace Common
{
struct MemoryPatch
{
  enum class State : u32
  {
    Enabled = 0,
    Disabled = 1,
  };

  enum class Type : u32
  {
    Once = 0,
    EachFrame = 1,
  };

  u32 address = 0;
  std::vector<u8> value;
  State state = State::Enabled;
  Type type = Type::Once;
};

/// A debugger's changes of guest memory.
class MemoryPatchList
{
protected:
  std::vector<MemoryPatch> m_patches;
};
}  // namespace Common
