#pragma once

#include <filesystem>
#include <map>
#include <string>

#include "Common/FileUtil.h"

/// A file's contents, or "(missing)".
inline std::string ReadText(const std::filesystem::path& file)
{
  std::string text = "(missing)";
  FileUtil::LoadFileContents(file, &text);
  return text;
}

/// Every file below a folder with its contents, links not followed; links with their targets.
inline std::map<std::string, std::string> ReadTree(const std::filesystem::path& folder)
{
  std::map<std::string, std::string> tree;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
  {
    const std::string path = entry.path().lexically_relative(folder).string();
    if (entry.is_symlink())
      tree[path] = "-> " + std::filesystem::read_symlink(entry.path()).string();
    else if (entry.is_regular_file())
      tree[path] = ReadText(entry.path());
  }
  return tree;
}
