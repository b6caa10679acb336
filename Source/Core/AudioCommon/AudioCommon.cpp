/*
 * Names the default sound backend and passes a change of the running state on to the system's
 * output stream.
 */
#include "AudioCommon/AudioCommon.h"

#include "AudioCommon/AudioOutputStream.h"
#include "Common/Log.h"
#include "Core/System.h"

namespace AudioCommon
{
std::string DefaultAudioBackendName()
{
  return "Cubeb";
}

void SetAudioStreamRunning(Core::System& system, bool running)
{
  AudioOutputStream* const stream = system.GetAudioOutputStream();
  if (!stream || system.IsAudioStreamRunning() == running)
    return;
  // Kept even when the stream then fails, so a repeated request ends at the check above.
  system.SetAudioStreamRunningFlag(running);
  if (!stream->SetRunning(running))
    Common::LogError(LogType::Audio, "Error {} stream.", running ? "starting" : "stopping");
}
}  // namespace AudioCommon
