#pragma once

#include <filesystem>
#include <functional>
#include <mutex>
#include <string>

#include "Common/Types.h"
#include "launcher/game/ExtractedGame.h"

namespace Launcher
{
/// How far an extraction is. The thread that extracts writes it; any thread may read it or cancel.
class ExtractionProgress
{
public:
  struct State
  {
    std::string text;  // what is being done
    u64 done = 0;      // bytes
    u64 total = 0;     // 0 while nobody knows
  };

  /// `on_change` is told each change, on the thread that extracts.
  explicit ExtractionProgress(std::function<void(const State&)> on_change = {});

  State Get() const;
  void Cancel();
  bool IsCancelled() const;

  void Begin(std::string text);
  /// False once cancelled.
  bool Advance(u64 done, u64 total);

private:
  void Set(State state);

  std::function<void(const State&)> m_on_change;
  mutable std::mutex m_mutex;  // guards all below; only the thread that extracts writes the state
  State m_state;
  bool m_cancelled = false;
};

/// Extracts the game from a disc image to a folder named after its disc ID, beside the image or,
/// where nothing can be written there, in `games` of the user directory. A sound game that is
/// already there is taken as it is. Then it becomes the default game.
///
/// The folder gets its name only once everything in it was checked, and a failed or cancelled
/// extraction leaves nothing behind. The result is the check of the game, or a text for the player.
ExtractedGameCheck ExtractDisc(const std::filesystem::path& image,
                               const std::filesystem::path& user_directory,
                               ExtractionProgress* progress);
}  // namespace Launcher
