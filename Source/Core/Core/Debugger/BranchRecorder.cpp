/*
 * Switches branch counting on or off, clearing the block cache only on a real change.
 */
#include "Core/Debugger/BranchRecorder.h"

#include "Core/PowerPC/JitInterface.h"
#include "Core/System.h"

namespace PowerPC
{
void BranchRecorder::SetRecording(bool recording)
{
  if (recording != m_recording)
    m_system->GetJitInterface().ClearBlockCache();
  m_recording = recording;
}
}  // namespace PowerPC
