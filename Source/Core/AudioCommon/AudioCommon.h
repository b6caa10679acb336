#pragma once

#include <string>

namespace Core
{
class System;
}

namespace AudioCommon
{
std::string DefaultAudioBackendName();

/// Starts or stops the system's sound output, if it has one. A failure is logged, and not tried
/// again until the opposite has been asked for.
void SetAudioStreamRunning(Core::System& system, bool running);
}  // namespace AudioCommon
