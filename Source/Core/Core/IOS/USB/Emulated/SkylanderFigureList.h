#pragma once

#include <compare>
#include <span>
#include <string_view>

#include "Common/ConstantMap.h"
#include "Common/Types.h"

namespace IOS::HLE::USB
{
struct SkylanderKey
{
  u16 id;
  u16 variant;  // 0: the first release

  friend constexpr auto operator<=>(const SkylanderKey&, const SkylanderKey&) = default;
};

struct SkylanderFigure
{
  std::string_view name;
  u32 series;   // 0 to 4
  u32 element;  // 1 to 11
  u8 kind;      // 1 to 9
};

/// The figures of the portal whose numbers are known.
extern const Common::ConstantMap<SkylanderKey, SkylanderFigure> SkylanderFigureList;

/// The names of all figures, in the order of their numbers.
extern const std::span<const std::string_view> SkylanderFigureNames;
}  // namespace IOS::HLE::USB
