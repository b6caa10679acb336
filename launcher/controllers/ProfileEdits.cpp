/*
 * Reads the devices of the controller profile and edits its X, Y and Z bindings, while the other
 * lines keep their text. An edit loads the whole file, changes the lines in memory and replaces
 * the file only at the end, so that a refused one leaves it untouched. The inner functions return
 * the message of a failure, or an empty text, and the public ones hand that to Report.
 */
#include "launcher/controllers/ProfileEdits.h"

#include <optional>

#include "Common/Files/FileUtil.h"
#include "Common/Text.h"
#include "launcher/Failure.h"
#include "launcher/UserFile.h"
#include "launcher/settings/IniLines.h"
#include "launcher/settings/TextRules.h"

namespace Launcher
{
namespace
{
namespace fs = std::filesystem;

constexpr char TEMPORARY_SUFFIX[] = ".morvin-tmp";

bool IsSectionHeader(std::string_view trimmed_line)
{
  return trimmed_line.starts_with('[');
}

/// 1 to 4 for "[GCPad1]" to "[GCPad4]", else 0.
std::size_t GetPort(std::string_view header)
{
  for (std::size_t port = 1; port <= 4; ++port)
  {
    if (header == "[GCPad" + std::to_string(port) + "]")
      return port;
  }
  return 0;
}

bool HasKey(std::string_view line, std::string_view key, std::string* value)
{
  std::string line_key;
  // `value` is passed on before the key is compared, so it means something only if this returns
  // true.
  return SplitSetting(line, &line_key, value) && line_key == key;
}

/// A new line that ends like the one whose place it takes.
std::string MakeLine(std::string_view key, std::string_view value, std::string_view old_line)
{
  return std::string(key) + " = " + std::string(value) + (old_line.ends_with('\r') ? "\r" : "");
}

/// The binding that this one becomes, or empty for one that no profile of ours has there.
std::string_view GetBoostBinding(std::string_view binding, bool is_x, bool boost_on_x)
{
  // X without boost and Y with boost get the first of a pair, the other two cases the second: for
  // X with boost, true != true is false, which gives `Button Y`. The old binding only tells
  // gamepad from keyboard, so doing it twice changes nothing more.
  const bool first = is_x != boost_on_x;
  if (binding == "`Button X`" || binding == "`Button Y`")
    return first ? "`Button X`" : "`Button Y`";
  if (binding == "`C`" || binding == "`S`")
    return first ? "`C`" : "`S`";
  return {};
}

/// Empty on success.
std::string EditBoost(const fs::path& profile, bool boost_on_x)
{
  // Asked first, because ReadUserFile takes a missing file for a success.
  if (!FileUtil::Exists(profile))
    return "Generate a GameCube controller profile first.";
  std::string text;
  if (std::string error; !ReadUserFile(profile, &text, &error))
    return error;

  std::vector<std::string> lines = Common::SplitString(text, '\n');
  std::size_t port = 0;
  std::size_t x_lines = 0;
  std::size_t y_lines = 0;
  for (std::string& line : lines)
  {
    // Another section's header sets the port to 0, so its lines are passed over.
    if (const std::string trimmed = TrimAscii(line); IsSectionHeader(trimmed))
      port = GetPort(trimmed);

    std::string binding;
    const bool is_x = HasKey(line, "Buttons/X", &binding);
    if (port == 0 || !(is_x || HasKey(line, "Buttons/Y", &binding)))
      continue;
    const std::string_view new_binding = GetBoostBinding(binding, is_x, boost_on_x);
    // One custom binding refuses the whole edit. Lines changed before it were changed only in
    // memory.
    if (new_binding.empty())
    {
      return "Custom X/Y bindings detected; edit those manually or generate a standard profile.";
    }
    ++(is_x ? x_lines : y_lines);
    line = MakeLine(is_x ? "Buttons/X" : "Buttons/Y", new_binding, line);
  }
  // Two complete ports give 2 and 2. If one of their Y lines is gone it is 2 and 1, and nothing is
  // written.
  if (x_lines == 0 || x_lines != y_lines)
    return "Incomplete GameCube X/Y bindings; profile was not changed.";

  const auto failure = FileUtil::ReplaceFileContents(profile, JoinLines(lines), TEMPORARY_SUFFIX);
  if (!failure)
    return {};
  if (failure->step == FileUtil::ReplaceError::Step::Write)
    return "Could not write controller bindings.";
  return "Could not replace controller bindings: " + failure->error.message();
}

/// Binds Z in the lines of one section, if `device` drives it.
bool EditZ(std::vector<std::string>* section, std::string_view device, std::string_view binding)
{
  std::vector<std::string> edited;
  bool found = false;
  for (const std::string& line : *section)
  {
    std::string value;
    // The old binding is dropped wherever it stands in the section, and the new one goes right
    // below the `Device` line.
    if (HasKey(line, "Buttons/Z", &value))
      continue;
    edited.push_back(line);
    if (HasKey(line, "Device", &value) && value == device)
    {
      found = true;
      edited.push_back(MakeLine("Buttons/Z", binding, line));
    }
  }
  // The copy lacks the old Z line, so it is taken only if the device matched. The sections of
  // other pads keep theirs.
  if (found)
    *section = std::move(edited);
  return found;
}

/// Empty on success.
std::string EditZBinding(const fs::path& profile, std::string_view device, std::string_view binding,
                         bool* found)
{
  if (!binding.empty() && !IsAllowedZTrigger(binding))
    return "invalid Z button binding";
  std::string text;
  if (std::string error; !ReadUserFile(profile, &text, &error))
    return error;

  // The binding comes without backticks and gets them here; the default has its own.
  const std::string quoted =
      binding.empty() ? std::string(DEFAULT_Z_BINDING) : "`" + std::string(binding) + "`";
  std::string new_text;
  std::vector<std::string> section;
  const auto finish_section = [&]
  {
    const std::string header = section.empty() ? "" : TrimAscii(section[0]);
    // Text ahead of the first header has some other first line and passes unchanged. EditZ runs
    // for each port even after a match, so a device that drives two ports is bound on both.
    if (header.starts_with("[GCPad") && header.ends_with(']'))
      *found |= EditZ(&section, device, quoted);
    new_text += JoinLines(section);
    section.clear();
  };
  for (std::string& line : Common::SplitString(text, '\n'))
  {
    if (IsSectionHeader(TrimAscii(line)))
      finish_section();
    section.push_back(std::move(line));
  }
  // No header follows the last section to finish it.
  finish_section();
  // A device without a port is no failure. The caller learns of it through `found`, and the file
  // isn't written.
  if (!*found)
    return {};

  const auto failure = FileUtil::ReplaceFileContents(profile, new_text, TEMPORARY_SUFFIX);
  if (!failure)
    return {};
  if (failure->step == FileUtil::ReplaceError::Step::Write)
    return "can't write " + profile.string() + TEMPORARY_SUFFIX;
  return "can't replace " + profile.string() + ": " + failure->error.message();
}
}  // namespace

fs::path GetProfilePath(const fs::path& user_directory)
{
  return user_directory / "Config/GCPadNew.ini";
}

std::vector<std::string> ReadProfileDevices(const fs::path& user_directory)
{
  std::string text;
  // A missing file and an unreadable one look the same to the caller.
  if (!FileUtil::LoadFileContents(GetProfilePath(user_directory), &text))
    return {};

  std::vector<std::string> devices(4);
  std::size_t port = 0;
  for (const std::string& line : Common::SplitString(text, '\n'))
  {
    const std::string trimmed = TrimAscii(line);
    std::string device;
    if (IsSectionHeader(trimmed) && trimmed.ends_with(']'))
      port = GetPort(trimmed);
    else if (port != 0 && HasKey(trimmed, "Device", &device) && !device.empty())
      devices[port - 1] = device;
  }
  // Closes the gaps: devices on ports 1 and 3 come back as two entries, so an index in the result
  // is not a port number.
  std::erase(devices, "");
  return devices;
}

bool ApplyBoostOnX(const fs::path& user_directory, bool boost_on_x, std::string* error)
{
  return Report(error, EditBoost(GetProfilePath(user_directory), boost_on_x));
}

bool WriteZBinding(const fs::path& user_directory, std::string_view device,
                   std::string_view binding, bool* found, std::string* error)
{
  *found = false;
  return Report(error, EditZBinding(GetProfilePath(user_directory), device, binding, found));
}
}  // namespace Launcher
