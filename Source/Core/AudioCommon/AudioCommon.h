#pragma once

#include <string>

namespace AudioCommon
{
std::string DefaultAudioBackendName();
}  // namespace AudioCommon
