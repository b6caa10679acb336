#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "Common/Types.h"

namespace Core
{
class System;
}

/// A breakpoint's condition over the guest's registers and memory.
class Expression
{
public:
  Expression(Expression&& other) noexcept;
  Expression& operator=(Expression&& other) noexcept;
  ~Expression();

  double Evaluate(Core::System& system);

  /// The registers that it reads: bit n for register n.
  u32 GetGprMask() const;
  u32 GetFprMask() const;

private:
  struct Data;

  explicit Expression(std::unique_ptr<Data> data);

  std::unique_ptr<Data> m_data;
};
