#include "AudioCommon/AudioCommon.h"

namespace AudioCommon
{
std::string DefaultAudioBackendName()
{
  return "Cubeb";
}
}  // namespace AudioCommon
