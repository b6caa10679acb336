#pragma once

/// The GameCube pads, as the machine's core needs them.
namespace Pad
{
/// Whether there is any.
bool IsInitialized();
/// Port 0 to 3.
void ResetRumble(int pad);
}  // namespace Pad
