/*
 * Answers from the GameCube family's controller list and stops rumble under the shared state lock,
 * ignoring ports past its end.
 */
#include "InputCommon/Pad.h"

#include "InputCommon/ControllerFamilyConfig.h"

namespace Pad
{
using InputCommon::g_gamecube_pads;

bool IsInitialized()
{
  return !g_gamecube_pads.IsControllerListEmpty();
}

void ResetRumble(int pad)
{
  const auto lock = InputCommon::LockControllerState();
  if (pad < g_gamecube_pads.GetControllerCount())
    g_gamecube_pads.GetController(pad).SetRumble(0);
}
}  // namespace Pad
