#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>

/// A folder that goes with the test.
class TemporaryFolder
{
public:
  TemporaryFolder()
  {
    std::string name = (std::filesystem::temp_directory_path() / "morvin-test-XXXXXX").string();
    if (!mkdtemp(name.data()))
      std::abort();
    m_path = name;
  }
  ~TemporaryFolder()
  {
    std::error_code error;
    std::filesystem::remove_all(m_path, error);
  }
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  const std::filesystem::path& Path() const { return m_path; }
  /// The path of something inside.
  std::string operator/(std::string_view name) const { return (m_path / name).string(); }

  /// Writes a file, with the folders that it lies in, and returns its path.
  std::string Write(std::string_view name, std::string_view contents) const
  {
    const std::filesystem::path file = m_path / name;
    std::filesystem::create_directories(file.parent_path());
    std::ofstream(file, std::ios::binary) << contents;
    return file.string();
  }

private:
  std::filesystem::path m_path;
};
