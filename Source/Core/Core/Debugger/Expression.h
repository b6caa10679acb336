#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "Common/Types.h"

namespace Core
{
class System;
}

/// A breakpoint's condition over the guest's registers and memory. Everything is a number of double
/// precision; 0 means that the breakpoint is not hit.
///
/// There are the operators of C, and "**" for powers, which binds like "*". All but "=" group to
/// the left. Comparisons bind tighter than "&", that tighter than "|", that tighter than "^". Names
/// are r0 to r31, f0 to f31, pc, msr, lr, ctr and spr with a number; all but pc can be assigned to.
/// Functions:
///   read_u8 read_s8 read_u16 read_s16 read_u32 read_s32 read_f32 read_f64 (address)
///   write_u8 write_u16 write_u32 write_f32 write_f64 (value, address)
///   u8 s8 u16 s16 u32 s32 (value)
///   callstack (text or address)  whether a caller has it
///   streq (a, b)                 each a text, or the address of one
class Expression
{
public:
  /// Nothing on an error, which `error` then describes.
  static std::optional<Expression> Parse(std::string_view text, std::string* error);

  Expression(Expression&& other) noexcept;
  Expression& operator=(Expression&& other) noexcept;
  ~Expression();

  /// CPU thread only.
  double Evaluate(Core::System& system);

  /// As the user has written it.
  const std::string& GetText() const;

  /// The registers that it reads: bit n for register n.
  u32 GetGprMask() const;
  u32 GetFprMask() const;
  /// Whether it may change registers.
  bool HasAssignment() const;

private:
  struct Data;

  explicit Expression(std::unique_ptr<Data> data);

  std::unique_ptr<Data> m_data;
};
