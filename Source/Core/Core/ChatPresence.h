#pragma once

#include <string_view>

/// By which a chat service knows this program when it shows what someone plays: 18 decimal digits.
/// The service hands them out; these belong to no account.
inline constexpr std::string_view CHAT_APPLICATION_ID = "000000000000000000";
