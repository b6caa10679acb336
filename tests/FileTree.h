/*
 * Reads and writes files whole and byte for byte, and turns a folder into a map, so that two
 * folders compare with one `==`.
 */
#pragma once

#include <filesystem>
#include <fstream>
#include <map>
#include <string>

/// Everything below a folder: contents by relative path; folders end in "/".
using FileTree = std::map<std::string, std::string>;

inline std::string ReadWholeFile(const std::filesystem::path& path)
{
  // A missing file throws here, before the stream is opened.
  std::string contents(std::filesystem::file_size(path), '\0');
  std::ifstream(path, std::ios::binary).read(contents.data(), std::streamsize(contents.size()));
  return contents;
}

// `size()` is taken as the number of bytes, so elements must be one byte each. An existing file is
// replaced.
inline void WriteWholeFile(const std::filesystem::path& path, const auto& contents)
{
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(contents.data()), std::streamsize(contents.size()));
}

inline FileTree ReadFileTree(const std::filesystem::path& folder)
{
  FileTree tree;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
  {
    const std::string path = entry.path().lexically_relative(folder);
    // Naming the key is enough to add it, so empty folders show up too.
    if (entry.is_directory())
      tree[path + "/"];
    else
      tree[path] = ReadWholeFile(entry.path());
  }
  return tree;
}
