#pragma once

#include <functional>
#include <string>
#include <vector>

#include "Common/Log.h"
#include "Common/Types.h"

namespace Core
{
class CPUThreadGuard;
}

namespace Pelorin_Debugger
{
struct CallstackEntry
{
  std::string name;  // a whole line, with its end
  u32 address = 0;   // of the call
};

/// Calls back with the return address of each stack frame, the innermost first, 20 at most.
void WalkStack(const Core::CPUThreadGuard& guard,
               const std::function<void(u32 return_address)>& callback);

/// False when the guest has no usable stack; `output` may hold the reason.
bool GetCallstack(const Core::CPUThreadGuard& guard, std::vector<CallstackEntry>* output);

void PrintCallstack(const Core::CPUThreadGuard& guard, Common::Log::LogType type,
                    Common::Log::LogLevel level);
}  // namespace Pelorin_Debugger
