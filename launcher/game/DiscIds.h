#pragma once

#include <string_view>

namespace Launcher
{
// The two releases of the game that can be played.
constexpr std::string_view AMERICAN_DISC_ID = "GXQE01";
constexpr std::string_view EUROPEAN_DISC_ID = "GXQP01";
constexpr std::string_view ACCEPTED_DISC_IDS[] = {AMERICAN_DISC_ID, EUROPEAN_DISC_ID};
}  // namespace Launcher
