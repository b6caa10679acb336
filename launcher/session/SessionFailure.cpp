/*
 * Builds the text for a failed session from the exit code and, where that says too little, from
 * the end of the log. A joining session has fixed texts for some codes; any other failure quotes
 * the last log lines. Both kinds end with the log's path, and code 0 gives no text at all.
 */
#include "launcher/session/SessionFailure.h"

#include <algorithm>
#include <fstream>
#include <string_view>

#include "Common/Text.h"
#include "launcher/settings/IniLines.h"
#include "launcher/settings/TextRules.h"

namespace Launcher
{
namespace
{
// Used for a joining session alone; the same code from a host or a solo run gets the general text.
struct JoinFailure
{
  int exit_code;
  std::string_view text;
};
constexpr JoinFailure JOIN_FAILURES[] = {
    {11,
     "Incompatible netplay build: the host plays with another version of this program. Both of you "
     "need the same version."},
    {12,
     "Game or recomp module mismatch: the host's game files differ from yours. Both of you have to "
     "extract the same release of the disc, and to use the same runner."},
    {13,
     "All four controller slots of this room are occupied. Join again when a player has left, or "
     "bring fewer controllers."},
    {14, "The host has already started. Join again when the host opens the room for a new race."},
    {15, "The server is full. Join again when a player has left."},
    {16, "The host rejected your nickname. Choose another one in PLAY ONLINE and join again."},
};

/// The last lines of the log, or empty.
std::string ReadLogEnd(const std::filesystem::path& log)
{
  // Both limits hold: of the last 4096 bytes, at most six lines are kept. The first of them may be
  // cut off at its start.
  constexpr std::streamoff SIZE = 4096;
  constexpr std::size_t LINES = 6;

  std::ifstream stream(log, std::ios::binary | std::ios::ate);
  const std::streamoff size = stream.tellg();
  // The stream was opened at its end, so the position is the size: 0 for an empty log, -1 for one
  // that can't be opened.
  if (size <= 0)
    return {};
  std::string text(std::size_t(std::min(size, SIZE)), '\0');
  // A log of 10000 bytes is read from 5904 on, one of 300 bytes from 0.
  stream.seekg(size - std::streamoff(text.size()));
  if (!stream.read(text.data(), std::streamsize(text.size())))
    return {};

  std::vector<std::string> lines = Common::SplitString(text, '\n');
  // Blank lines go before the count, so they don't use up the six. Of ten lines left, the first
  // four are dropped.
  std::erase_if(lines, [](const std::string& line) { return TrimAscii(line).empty(); });
  if (lines.size() > LINES)
    lines.erase(lines.begin(), lines.end() - LINES);
  return JoinLines(lines);
}
}  // namespace

std::string DescribeSessionFailure(SessionMode mode, int exit_code,
                                   const std::filesystem::path& log)
{
  if (exit_code == 0)
    return {};

  std::string text;
  const auto join_failure = std::ranges::find(JOIN_FAILURES, exit_code, &JoinFailure::exit_code);
  if (mode == SessionMode::Join && join_failure != std::end(JOIN_FAILURES))
  {
    text = std::string(join_failure->text) + "\n";
  }
  else
  {
    // SDL gives the negated signal number for a process that a signal ended: -11 becomes "signal
    // 11", while 3 becomes "code 3".
    text = exit_code < 0 ? "The game crashed (signal " + std::to_string(-exit_code) + ")."
                         : "The game ended with an error (code " + std::to_string(exit_code) + ").";
    const std::string log_end = ReadLogEnd(log);
    text += log_end.empty() ? "\n" : " Its last messages:\n\n" + log_end;
  }
  return text + "\nLog: " + log.string();
}
}  // namespace Launcher
