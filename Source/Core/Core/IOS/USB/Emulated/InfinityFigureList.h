#pragma once

#include <string_view>

#include "Common/ConstantMap.h"
#include "Common/Types.h"

namespace IOS::HLE::USB
{
/// The figures of the base by number. The leading digit tells the group: 1 figures, 2 play sets,
/// 3 abilities, 4 toys and customizations.
extern const Common::ConstantMap<u32, std::string_view> InfinityFigureList;
}  // namespace IOS::HLE::USB
