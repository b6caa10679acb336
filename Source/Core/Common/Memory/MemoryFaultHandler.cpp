#include "Common/Memory/MemoryFaultHandler.h"

#include <algorithm>
#include <atomic>

#include <signal.h>
#include <ucontext.h>

#include "Common/Alert.h"

namespace Common
{
namespace
{
constexpr int REGISTER_PLACES[] = {REG_RAX, REG_RCX, REG_RDX, REG_RBX, REG_RSP, REG_RBP,
                                   REG_RSI, REG_RDI, REG_R8,  REG_R9,  REG_R10, REG_R11,
                                   REG_R12, REG_R13, REG_R14, REG_R15};

std::atomic<const std::function<bool(FaultContext&)>*> s_handle;

using Action = struct sigaction;

/// A handler that the program has set after ours may pass faults on to it for good. So ours goes
/// only while it is the foremost, and after the next start it may stand in the row once more.
struct Signal
{
  int number;
  u32 count = 0;  // how often ours stands in the row
  /// What follows ours there each time, from 1 up to the count. The first stands for no handler.
  Action earlier[8] = {};
};
Signal s_signals[] = {{SIGSEGV}, {SIGBUS}};

Action GetForemost(int number)
{
  Action action = {};
  sigaction(number, nullptr, &action);
  return action;
}

greg_t* GetRegisters(void* context)
{
  return static_cast<ucontext_t*>(context)->uc_mcontext.gregs;
}

void PassOn(Action& action, int number, siginfo_t* info, void* context)
{
  const Action earlier = action;
  if (earlier.sa_flags & SA_RESETHAND)
    action.sa_handler = SIG_DFL;  // it counts on the next fault to end the program
  if (earlier.sa_handler == SIG_DFL || earlier.sa_handler == SIG_IGN)
  {
    // A fault comes again when its instruction does; a signal that someone has sent does not.
    sigaction(number, &earlier, nullptr);
    if (info->si_code <= 0)
      raise(number);
  }
  else if (earlier.sa_flags & SA_SIGINFO)
  {
    earlier.sa_sigaction(number, info, context);
  }
  else
  {
    earlier.sa_handler(number);
  }
}

void OnSignal(int number, siginfo_t* info, void* system_context)
{
  const auto* const handle = s_handle.load();
  const bool is_fault = info->si_code > 0;
  FaultContext context(info->si_addr, system_context);
  if (is_fault && handle && (*handle)(context))
    return;
  // The handlers hand each other the same record. A field that no fault uses counts how often it
  // has come by.
  Signal& signal = s_signals[number == SIGBUS];
  const u32 round = std::min(u32(info->si_errno++), signal.count);
  PassOn(signal.earlier[signal.count - round], number, info, system_context);
}
}  // namespace

u64 FaultContext::GetRegister(u32 number) const
{
  return u64(GetRegisters(m_context)[REGISTER_PLACES[number]]);
}

void FaultContext::SetRegister(u32 number, u64 value)
{
  GetRegisters(m_context)[REGISTER_PLACES[number]] = greg_t(value);
}

const u8* FaultContext::GetInstruction() const
{
  return reinterpret_cast<const u8*>(GetRegisters(m_context)[REG_RIP]);
}

void FaultContext::SetInstruction(const u8* address)
{
  GetRegisters(m_context)[REG_RIP] = reinterpret_cast<greg_t>(address);
}

MemoryFaultHandler::MemoryFaultHandler(std::function<bool(FaultContext&)> handle)
    : m_handle(std::move(handle))
{
  ASSERT(LogType::Alert, !s_handle);
  s_handle = &m_handle;

  Action action = {};
  action.sa_sigaction = &OnSignal;
  // Whoever reports a stack overflow needs the other stack.
  action.sa_flags = SA_SIGINFO | SA_ONSTACK;
  sigemptyset(&action.sa_mask);
  for (Signal& signal : s_signals)
  {
    const Action foremost = GetForemost(signal.number);
    if (foremost.sa_sigaction != &OnSignal)
    {
      const bool is_known =
          signal.count > 0 && foremost.sa_sigaction == signal.earlier[signal.count].sa_sigaction;
      if (!is_known && signal.count + 1 < std::size(signal.earlier))
        ++signal.count;
      signal.earlier[signal.count] = foremost;
    }
    // Where ours is in place too: who has put it back by `signal` has dropped its flags.
    sigaction(signal.number, &action, nullptr);
  }
}

MemoryFaultHandler::~MemoryFaultHandler()
{
  for (Signal& signal : s_signals)
  {
    if (signal.count > 0 && GetForemost(signal.number).sa_sigaction == &OnSignal)
      sigaction(signal.number, &signal.earlier[signal.count--], nullptr);
  }
  s_handle = nullptr;
}

void UnblockMemoryFaults()
{
  sigset_t faults;
  sigemptyset(&faults);
  sigaddset(&faults, SIGSEGV);
  sigaddset(&faults, SIGBUS);
  pthread_sigmask(SIG_UNBLOCK, &faults, nullptr);
}
}  // namespace Common
