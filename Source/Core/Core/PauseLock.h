#pragma once

namespace Core
{
/// Whether the calling thread is inside `PauseAndLockSystem`'s lock, with a machine or without.
bool HoldsPauseLock();
}  // namespace Core
