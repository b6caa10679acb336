#include "Common/Memory/MemoryFaultHandler.h"

#include <signal.h>
#include <sys/mman.h>
#include <unistd.h>
#include <map>
#include <optional>

#include <gmock/gmock.h>

namespace
{
/// A page that faults, and that our handler opens as the recompiler opens one at its first use.
volatile char* s_page;

void Leave(char mark)
{
  if (write(STDERR_FILENO, &mark, 1) != 1)
    _exit(1);
}

/// A handler of the program. A crash leaves its name, and it passes on what isn't its own; but `O`
/// is called only once and lets the next fault end the program.
template <char NAME>
struct Handler
{
  static inline struct sigaction s_earlier;

  static void Install()
  {
    struct sigaction action = {};
    action.sa_sigaction = &Handle;
    action.sa_flags = SA_SIGINFO | (NAME == 'O' ? SA_RESETHAND : 0);
    sigaction(SIGSEGV, &action, &s_earlier);
  }

  static void Remove() { sigaction(SIGSEGV, &s_earlier, nullptr); }

  static void Handle(int number, siginfo_t* info, void* context)
  {
    if (info->si_addr != s_page)
      Leave(NAME);
    if (NAME == 'O')
      return;
    if (s_earlier.sa_flags & SA_SIGINFO)
      s_earlier.sa_sigaction(number, info, context);
    else
      Remove();
  }
};

/// Parentheses are the life of our handler, `!` is a fault for it and leaves a mark when it is
/// over, `a` removes `A`, and `s` puts back by `signal` what is there.
void CrashAfter(const char* steps)
{
  signal(SIGSEGV, SIG_DFL);  // a sanitizer's own would end the program in its way
  const std::size_t size = getpagesize();
  void* const pages = mmap(nullptr, 2 * size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  s_page = static_cast<char*>(pages);
  const std::map<char, void (*)()> program = {
      {'A', &Handler<'A'>::Install}, {'a', &Handler<'A'>::Remove},
      {'B', &Handler<'B'>::Install}, {'C', &Handler<'C'>::Install},
      {'O', &Handler<'O'>::Install}, {'s', [] { signal(SIGSEGV, signal(SIGSEGV, SIG_DFL)); }}};
  std::optional<Common::MemoryFaultHandler> ours;
  for (; *steps; ++steps)
  {
    switch (*steps)
    {
      case '(':
        ours.emplace(
            [&](Common::FaultContext& context)
            { return context.GetAddress() == pages && mprotect(pages, size, PROT_WRITE) == 0; });
        break;
      case ')':
        ours.reset();
        break;
      case '!':
        *s_page = 1;
        mprotect(pages, size, PROT_NONE);
        Leave('!');
        break;
      default:
        program.at (*steps)();
    }
  }
  s_page[size] = 1;
}
}  // namespace

TEST(MemoryFaultHandler, LeavesTheProgramsOwnHandlersInPlace)
{
  const struct
  {
    const char *steps, *seen;
  } cases[] = {
      {"(!)", "!"},
      {"A(!)", "!A"},
      {"A(!", "!A"},
      {"(A!)", "!A"},
      {"A(B!)", "!BA"},
      {"A(B!)(!", "!!BA"},
      {"A(B!)(!)", "!!BA"},
      {"A(B!)(C!)(!", "!!!CBA"},
      {"O(!)", "!O"},
      {"O(!", "!O"},
      {"(A!a)", "!"},
      {"(A!)a(!)", "!!"},
      {"(A!)as(!)", "!!"},
      {"B(A!)(!)a(!)", "!!!B"},
      {"(A!)(A!)(A!", "!!!AA"},
  };
  for (const auto& c : cases)
    EXPECT_EXIT(CrashAfter(c.steps), testing::KilledBySignal(SIGSEGV), testing::Eq(c.seen))
        << c.steps;
}
