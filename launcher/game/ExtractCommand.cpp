#include "launcher/game/ExtractCommand.h"

#include <csignal>
#include <cstdio>
#include <string>

#include "launcher/game/ExtractDisc.h"

namespace Launcher
{
namespace
{
volatile std::sig_atomic_t interrupted = 0;

/// Ctrl+C: the extraction ends and takes back what it wrote. The second time the program ends.
void Interrupt(int signal)
{
  interrupted = 1;
  std::signal(signal, SIG_DFL);
}
}  // namespace

int RunExtractCommand(const std::filesystem::path& image,
                      const std::filesystem::path& user_directory)
{
  std::signal(SIGINT, Interrupt);

  // One line for each step and each tenth of it.
  std::string step;
  u64 tenths = 0;
  ExtractionProgress progress(
      [&](const ExtractionProgress::State& state)
      {
        const u64 now = state.total == 0 ? 0 : state.done * 10 / state.total;
        if (state.text != step)
          std::printf("%s\n", state.text.c_str());
        else if (now != tenths)
          std::printf("%s: %d %%\n", state.text.c_str(), int(now * 10));
        std::fflush(stdout);
        step = state.text;
        tenths = now;
        if (interrupted)
          progress.Cancel();
      });

  const ExtractedGameCheck check = ExtractDisc(image, user_directory, &progress);
  if (!check.IsValid())
  {
    std::fprintf(stderr, "can't extract %s: %s\n", image.c_str(), check.error.c_str());
    return 1;
  }
  std::printf("Ready: %s [%s] in %s\n", check.game->game_name.c_str(), check.game->disc_id.c_str(),
              check.game->root.c_str());
  return 0;
}
}  // namespace Launcher
