#pragma once

#include <filesystem>
#include <string>

#include "FileTree.h"
#include "Source/Core/DiscIO/TestDisc.h"
#include "TemporaryFolder.h"

/// A launcher's folder with the stand-in runner, a fresh user directory and a home.
struct PlayersDesk
{
  PlayersDesk()
  {
    namespace fs = std::filesystem;
    for (const fs::path& made : {launcher, user, home / "Downloads"})
      fs::create_directories(made);
    fs::copy_file(STAND_IN_RUNNER, launcher / "vantorel-run");
    setenv("HOME", home.c_str(), 1);
  }

  std::filesystem::path WriteImage(const std::string& name) const
  {
    WriteWholeFile(home / name, MakeSampleDisc().Build());
    return home / name;
  }

  /// What the runner was started with, or nothing yet.
  std::string GetArguments() const
  {
    const std::filesystem::path file = user / "runner-arguments";
    return std::filesystem::exists(file) ? ReadWholeFile(file) : "";
  }

  TemporaryFolder folder;
  std::filesystem::path launcher = folder / "launcher";
  std::filesystem::path user = folder / "user";
  std::filesystem::path home = folder / "home";
};
