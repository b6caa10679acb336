/*
 * Handlers for the table of hooks, run at the entry of the guest's print functions: they read the
 * call's arguments from its registers, and only `HandleOSPanic` sets the next pc.
 */
#pragma once

namespace Core
{
class CPUThreadGuard;
}

/// The hooks that show what the guest prints.
namespace HLE
{
void LogGuestPrint(const Core::CPUThreadGuard& guard);
void LogGuestPrintVaList(const Core::CPUThreadGuard& guard);
void LogGuestDescriptorPrint(const Core::CPUThreadGuard& guard);
void LogGuestDescriptorPrintVaList(const Core::CPUThreadGuard& guard);
void LogGuestStreamPrint(const Core::CPUThreadGuard& guard);
void LogGuestStreamPrintVaList(const Core::CPUThreadGuard& guard);
void HandleOSPanic(const Core::CPUThreadGuard& guard);
void HandleWriteConsole(const Core::CPUThreadGuard& guard);
}  // namespace HLE
