#pragma once

#include <string>
#include <string_view>

namespace Launcher
{
/// Without the white space of the C locale at both ends.
std::string TrimAscii(std::string_view text);
std::string ToLowerAscii(std::string_view text);

/// "true", "1", "yes", "on" and their opposites, in lower case. Any other text leaves `value`.
bool ParseBoolValue(std::string_view text, bool* value);

/// "D3D", "D3D12", "Vulkan" or "OGL" from any of their usual names; empty for anything else.
std::string NormalizeBackendName(std::string_view text);

/// An IPv4 address, a host name or a room code.
bool IsValidHostName(std::string_view text);

/// "Axis 0+", "Full Axis 12-"
bool IsValidAxisBinding(std::string_view text);

/// Whether a gamepad input may serve as the Z button. Inputs that the game itself needs may not.
bool IsAllowedZTrigger(std::string_view input);
}  // namespace Launcher
