#include "launcher/settings/FirstLaunchSetup.h"

#include <string_view>

#include "Common/Files/FileUtil.h"
#include "launcher/Failure.h"
#include "launcher/settings/FrontendSettings.h"

namespace Launcher
{
namespace
{
namespace fs = std::filesystem;

constexpr std::size_t SAVE_SIZE = 64 + 4 * 8192;  // the header and four blocks
constexpr std::size_t REGION_AT = 3;

bool IsWidescreenSave(std::string_view save)
{
  using namespace std::string_view_literals;
  return save.size() == SAVE_SIZE && save.starts_with("GXQE8P"sv) &&
         save.substr(8, 11) == "tovrax.dat\0"sv && save.substr(56, 2) == "\0\4"sv;
}

/// Writes both memory cards below `folder`, which will be renamed to `cards`. Empty on success.
std::string WriteMemoryCards(const fs::path& folder, const fs::path& cards, std::string save)
{
  const struct
  {
    const char* card;
    const char* file;
    char region;
  } copies[] = {
      {"USA/Card A", "8P-GXQE-tovrax.dat.gci", 'E'},
      {"EUR/Card A", "8P-GXQP-tovrax.dat.gci", 'P'},
  };
  for (const auto& copy : copies)
  {
    const fs::path path = folder / copy.card / copy.file;
    fs::create_directories(path.parent_path());
    save[REGION_AT] = copy.region;
    if (FileUtil::ReplaceFileContents(path, save))  // it stays after a power cut
      return "can't write " + (cards / copy.card / copy.file).string();
  }
  return {};
}

/// The folder `GC` says that the set-up is done, so it has this name until it is complete.
fs::path GetUnfinishedFolder(const fs::path& user_directory)
{
  return user_directory / "GC.morvin-tmp";
}

/// Empty on success.
std::string SetUp(const fs::path& user_directory, const fs::path& save_template)
{
  const fs::path cards = user_directory / "GC";
  for (const fs::path& marker : {user_directory / "config.ini", user_directory / "Config", cards})
  {
    if (fs::exists(marker))
      return {};
  }
  if (!fs::exists(save_template))
    return {};

  std::string save;
  if (!FileUtil::LoadFileContents(save_template, &save) || !IsWidescreenSave(save))
    return "Invalid GXQE01 widescreen save template";

  const fs::path unfinished = GetUnfinishedFolder(user_directory);
  std::string error = WriteMemoryCards(unfinished, cards, std::move(save));
  if (!error.empty())
    return error;
  fs::rename(unfinished, cards);

  FrontendSettings settings;
  settings.resolution = "1920x1080";
  settings.aspect_ratio = "16:9";
  if (!SaveFrontendSettings(user_directory, settings, &error))
    fs::remove_all(cards);
  return error;
}
}  // namespace

bool RunFirstLaunchSetup(const fs::path& user_directory, const fs::path& save_template,
                         std::string* error)
{
  std::string failure;
  try
  {
    failure = SetUp(user_directory, save_template);
  }
  catch (const fs::filesystem_error& exception)
  {
    failure = exception.what();
  }
  std::error_code ignored;  // also when a killed launcher left it
  fs::remove_all(GetUnfinishedFolder(user_directory), ignored);
  return Report(error, failure);
}
}  // namespace Launcher
