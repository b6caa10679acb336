/*
 * Collects the regular files in StateSaves whose names start with the disc ID and sorts them by
 * write time; a missing folder gives an empty list.
 */
#include "launcher/session/SaveStates.h"

#include <algorithm>

namespace Launcher
{
namespace fs = std::filesystem;

std::vector<SaveState> ListSaveStates(const fs::path& user_directory, std::string_view disc_id)
{
  std::vector<SaveState> states;
  std::error_code error;
  fs::directory_iterator listing(user_directory / "StateSaves", error);
  for (; !error && listing != fs::end(listing); listing.increment(error))
  {
    // Kept apart from `error`, which ends the listing: a single unreadable file is left out and
    // the rest still count.
    std::error_code unreadable;
    const std::string name = listing->path().filename();
    const fs::file_time_type time = listing->last_write_time(unreadable);
    if (name.starts_with(disc_id) && listing->is_regular_file(unreadable) && !unreadable)
      states.push_back({listing->path(), name, time});
  }
  std::ranges::sort(states, std::ranges::greater(), &SaveState::time);
  return states;
}
}  // namespace Launcher
