#pragma once

namespace Core
{
class CPUThreadGuard;
}

/// The hooks that are not about text.
namespace HLE
{
void ReturnToCaller(const Core::CPUThreadGuard& guard);
void ReloadHomebrewChannel(const Core::CPUThreadGuard& guard);
void EnterGeckoCodeHandler(const Core::CPUThreadGuard& guard);
void LeaveGeckoCodeHandler(const Core::CPUThreadGuard& guard);
}  // namespace HLE
