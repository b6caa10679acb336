#pragma once

#include <string_view>

#include "Common/ConstantMap.h"
#include "Common/Types.h"

namespace IOS::HLE::USB
{
inline constexpr Common::ConstantMap<u8, std::string_view>::Row TRANSFER_TYPE_ROWS[] = {
    {0, "Control"},
    {1, "Isochronous"},
    {2, "Bulk"},
    {3, "Interrupt"},
};
/// By the numbers that USB itself gives the types.
inline constexpr Common::ConstantMap<u8, std::string_view> TransferTypeNames{TRANSFER_TYPE_ROWS};
}  // namespace IOS::HLE::USB
