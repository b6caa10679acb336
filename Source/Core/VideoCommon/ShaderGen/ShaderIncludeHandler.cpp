/*
 * Turns the name in an include directive into a loaded text by trying folders from the top of a
 * stack down to a base folder. Find picks the candidates and keeps the limits on depth and number;
 * Load decides whether a candidate may be read and takes its size out of m_room. StartText has to
 * refill that room before each compilation, because releasing a result gives none back. Loaded
 * texts stay in a map, keyed by the address of their result.
 */
#include "VideoCommon/ShaderGen/ShaderIncludeHandler.h"

#include <algorithm>
#include <filesystem>
#include <string_view>
#include <utility>

#include "Common/Files/FolderWalk.h"
#include "Common/Text.h"

namespace
{
namespace fs = std::filesystem;

std::string DirectoryOf(std::string_view path)
{
  // "a/b.glsl" gives "a", and a bare "b.glsl" gives ".", for which Find puts in the base folder.
  const std::size_t slash = path.rfind('/');
  return std::string(slash == std::string_view::npos ? "." : path.substr(0, slash));
}

/// The folder is resolved too: that of an active mod is a symbolic link.
bool LiesBelow(const fs::path& real_file, const std::string& folder)
{
  std::error_code error;
  const fs::path real_folder = fs::canonical(Common::ReplaceBackslashes(folder), error);
  return !error && Common::IsSameOrInside(real_file, real_folder);
}
}  // namespace

// The text is declared before the result and so is filled before its address is taken. The object
// must not move afterwards, since a short string may keep its characters inside itself.
ShaderIncludeHandler::LoadedInclude::LoadedInclude(const std::string& path, std::string contents)
    : text(std::move(contents)), result(path, text.data(), text.size(), nullptr)
{
}

ShaderIncludeHandler::ShaderIncludeHandler(std::string local_directory,
                                           std::string system_directory)
    : m_local_directory(std::move(local_directory)), m_system_directory(std::move(system_directory))
{
}

void ShaderIncludeHandler::StartText(std::size_t size)
{
  // A main text above the limit leaves a room of 0; without the min the unsigned difference would
  // wrap to a huge one.
  m_room = FileUtil::MAX_TEXT_FILE_SIZE - std::min<u64>(size, FileUtil::MAX_TEXT_FILE_SIZE);
}

auto ShaderIncludeHandler::includeSystem(const char* header_name, const char* includer_name,
                                         std::size_t depth) -> IncludeResult*
{
  return Find(m_system_directory, header_name, includer_name, depth);
}

auto ShaderIncludeHandler::includeLocal(const char* header_name, const char* includer_name,
                                        std::size_t depth) -> IncludeResult*
{
  return Find(m_local_directory, header_name, includer_name, depth);
}

void ShaderIncludeHandler::releaseInclude(IncludeResult* result)
{
  m_loaded_includes.erase(result);
}

auto ShaderIncludeHandler::Find(const std::string& base, const char* header_name,
                                const char* includer_name, std::size_t depth) -> IncludeResult*
{
  if (depth <= 1)
    m_nested_includes = 0;
  if (depth > MAX_DEPTH || m_nested_includes >= MAX_NESTED_INCLUDES)
    return nullptr;

  m_directory_stack.resize(depth);
  if (depth == 1)
  {
    const std::string start = DirectoryOf(includer_name);
    m_directory_stack.push_back(start == "." ? base : start);
  }

  // The index is tested before it is lowered, so the loop ends after entry 0 instead of wrapping.
  for (std::size_t entry = m_directory_stack.size(); entry-- > 0;)
  {
    const std::string& directory = entry == 0 ? base : m_directory_stack[entry];
    const std::string path = Common::ReplaceBackslashes(directory + "/" + header_name);
    if (IncludeResult* const result = Load(path))
    {
      m_directory_stack.push_back(DirectoryOf(path));
      if (depth > 1)
        ++m_nested_includes;
      return result;
    }
  }
  return nullptr;
}

auto ShaderIncludeHandler::Load(const std::string& path) -> IncludeResult*
{
  std::error_code error;
  // Links and ".." are resolved before the folder test, which thus sees where the file really is.
  // A path that does not exist fails here, and Find goes on to the next folder.
  const fs::path real_file = fs::canonical(path, error);
  if (error)
    return nullptr;
  if (!LiesBelow(real_file, m_local_directory) && !LiesBelow(real_file, m_system_directory))
    return nullptr;

  std::optional<std::string> text = FileUtil::ReadTextFile(real_file.string(), m_room);
  if (!text)
    return nullptr;
  m_room -= text->size();

  auto loaded = std::make_unique<LoadedInclude>(path, std::move(*text));
  // Taken before the move empties the pointer; the object itself stays where it is on the heap.
  IncludeResult* const result = &loaded->result;
  m_loaded_includes.emplace(result, std::move(loaded));
  return result;
}
