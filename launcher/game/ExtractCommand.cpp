#include "launcher/game/ExtractCommand.h"

#include <cstdio>

#include "launcher/game/ExtractDisc.h"

namespace Launcher
{
int RunExtractCommand(const std::filesystem::path& image,
                      const std::filesystem::path& user_directory)
{
  // One line for each step and each tenth of it.
  u64 tenths = 0;
  ExtractionProgress progress(
      [&](const ExtractionProgress::State& state)
      {
        const u64 now = state.total == 0 ? 0 : state.done * 10 / state.total;
        if (state.total == 0)
          std::printf("%s\n", state.text.c_str());
        else if (now != tenths)
          std::printf("%s: %d %%\n", state.text.c_str(), int(now * 10));
        std::fflush(stdout);
        tenths = now;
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
