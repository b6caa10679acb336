/*
 * Follows the guest's chain of stack frames to name the callers of the code that it is in.
 * WalkStack does the reading and hands out bare return addresses; GetCallstack turns them into
 * entries of a list, PrintCallstack into log lines. Both of these look at LR before they walk,
 * since WalkStack takes return addresses from memory alone. The caller's CPUThreadGuard is passed
 * on to the memory accesses.
 */
#include "Core/Debugger/Callstack.h"

#include <fmt/format.h>

#include "Core/Core.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

namespace Pelorin_Debugger
{
namespace
{
std::string DescribeCaller(const Core::CPUThreadGuard& guard, u32 return_address)
{
  std::string name = guard.GetSystem().GetPPCSymbolDatabase().DescribeAddress(return_address);
  return name.empty() || name == "Invalid" ? "(unknown)" : name;
}
}  // namespace

void WalkStack(const Core::CPUThreadGuard& guard,
               const std::function<void(u32 return_address)>& callback)
{
  // Also ends the walk when damaged frames point back to each other in a ring.
  constexpr int MAX_FRAMES = 20;

  PowerPC::MMU& mmu = guard.GetSystem().GetMMU();
  const auto is_readable = [&](u32 address)
  { return address != 0 && PowerPC::HostIsRAMAddress(guard, address); };

  const u32 stack = guard.GetSystem().GetPowerPC().GetState().gpr[1];
  if (!is_readable(stack))
    return;

  // Each frame starts with the address of its caller's; the return address stands behind it.
  u32 frame = mmu.HostReadU32(guard, stack);
  for (int i = 0; i < MAX_FRAMES && is_readable(frame + 4); ++i)
  {
    callback(mmu.HostReadU32(guard, frame + 4));
    // The slot behind it may be readable where the frame's own start isn't, as with address 0, so
    // this needs its own check.
    if (!is_readable(frame))
      return;
    frame = mmu.HostReadU32(guard, frame);
  }
}

bool GetCallstack(const Core::CPUThreadGuard& guard, std::vector<CallstackEntry>* output)
{
  const PowerPC::PowerPCState& state = guard.GetSystem().GetPowerPC().GetState();
  if (!Core::IsRunning() || !PowerPC::HostIsRAMAddress(guard, state.gpr[1]))
    return false;

  const u32 lr = state.spr[PowerPC::SPR_LR];
  if (lr == 0)
  {
    output->push_back({"(error: LR=0)", 0});
    return false;
  }

  const std::string name = guard.GetSystem().GetPPCSymbolDatabase().DescribeAddress(lr);
  output->push_back({fmt::format(" * {} [ LR = {:08x} ]\n", name, lr - 4), lr - 4});
  WalkStack(guard,
            [&](u32 return_address)
            {
              // Instructions are 4 bytes long, so a return to 0x80003104 belongs to the call at
              // 0x80003100.
              const u32 call = return_address - 4;
              output->push_back({fmt::format(" * {} [ addr = {:08x} ]\n",
                                             DescribeCaller(guard, return_address), call),
                                 call});
            });
  return true;
}

void PrintCallstack(const Core::CPUThreadGuard& guard, Common::Log::LogType type,
                    Common::Log::LogLevel level)
{
  if (level > Common::Log::LogLevel::Info)
    return;

  const PowerPC::PowerPCState& state = guard.GetSystem().GetPowerPC().GetState();
  const PPCSymbolDatabase& symbols = guard.GetSystem().GetPPCSymbolDatabase();
  const u32 lr = state.spr[PowerPC::SPR_LR];

  Common::LogLine(level, type, "== STACK TRACE - SP = {:08x} ==", state.gpr[1]);
  if (lr == 0)
    Common::LogLine(level, type, " LR = 0 - this is bad");

  const std::string lr_name = symbols.DescribeAddress(lr);
  // An LR inside the function that is running was left by a call it has made itself, so it names
  // no caller.
  if (lr_name != symbols.DescribeAddress(state.pc))
    Common::LogLine(level, type, " * {}  [ LR = {:08x} ]", lr_name, lr);

  WalkStack(guard,
            [&](u32 return_address)
            {
              Common::LogLine(level, type, " * {} [ addr = {:08x} ]",
                              DescribeCaller(guard, return_address), return_address);
            });
}
}  // namespace Pelorin_Debugger
