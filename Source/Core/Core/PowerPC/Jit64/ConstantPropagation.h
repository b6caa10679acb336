#pragma once

#include <array>

#include "Common/IndexSet.h"

/// The general registers whose values are known while a block is compiled.
class ConstantPropagation
{
public:
  bool HasGPR(u32 number) const { return m_known.Contains(number); }
  u32 GetGPR(u32 number) const { return m_values[number]; }

  void SetGPR(u32 number, u32 value)
  {
    m_values[number] = value;
    m_known.Add(number);
  }
  void Forget(Common::IndexSet registers) { m_known -= registers; }

private:
  std::array<u32, 32> m_values{};
  Common::IndexSet m_known;
};
