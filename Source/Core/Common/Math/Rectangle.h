#pragma once

#include <algorithm>

namespace Common
{
/// Holds `left` and `top`, but not `right` and `bottom`.
template <typename T>
struct Rectangle
{
  T left{};
  T top{};
  T right{};
  T bottom{};

  bool operator==(const Rectangle&) const = default;

  /// Never negative, whichever way round the edges lie.
  constexpr T GetWidth() const { return std::max(left, right) - std::min(left, right); }
  constexpr T GetHeight() const { return std::max(top, bottom) - std::min(top, bottom); }

  /// Also when its edges lie the wrong way round.
  constexpr bool IsEmpty() const { return right <= left || bottom <= top; }

  /// With every edge moved into `bounds`.
  constexpr Rectangle ClampedTo(const Rectangle& bounds) const
  {
    return {std::clamp(left, bounds.left, bounds.right), std::clamp(top, bounds.top, bounds.bottom),
            std::clamp(right, bounds.left, bounds.right),
            std::clamp(bottom, bounds.top, bounds.bottom)};
  }
};
}  // namespace Common
