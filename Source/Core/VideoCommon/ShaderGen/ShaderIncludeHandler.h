#pragma once

#include <cstddef>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include <glslang/Public/ShaderLang.h>

#include "Common/Files/RegularFile.h"
#include "Common/Types.h"

/// Answers the `#include` directives of shaders that come from files. Those are strangers' work, so
/// it hands out only regular files below its two folders, and only so many of them.
/// Serves one compilation at a time.
class ShaderIncludeHandler final : public glslang::TShader::Includer
{
public:
  static constexpr std::size_t MAX_DEPTH = 16;
  /// Below one directive of the main text. The depth alone is no limit: a file may include itself
  /// many times over.
  static constexpr std::size_t MAX_NESTED_INCLUDES = 256;

  /// The folders of names in double quotes and of names in angle brackets.
  ShaderIncludeHandler(std::string local_directory, std::string system_directory);

  /// Before each compilation. A whole text may be as large as a single file, and the main text
  /// takes up `size` bytes of that.
  void StartText(std::size_t size);

  /// Null when there is no such file, or no room for it. `depth` is 1 for a directive of the main
  /// text. A result lives until it is released, at most as long as the handler.
  IncludeResult* includeSystem(const char* header_name, const char* includer_name,
                               std::size_t depth) override;
  IncludeResult* includeLocal(const char* header_name, const char* includer_name,
                              std::size_t depth) override;
  void releaseInclude(IncludeResult* result) override;

private:
  struct LoadedInclude
  {
    LoadedInclude(const std::string& path, std::string contents);

    std::string text;
    IncludeResult result;  // points into the text
  };

  IncludeResult* Find(const std::string& base, const char* header_name, const char* includer_name,
                      std::size_t depth);
  IncludeResult* Load(const std::string& path);

  std::string m_local_directory;
  std::string m_system_directory;
  /// Searched from the top. The bottom entry stands for the base folder of the lookup at hand.
  std::vector<std::string> m_directory_stack;
  std::map<const IncludeResult*, std::unique_ptr<LoadedInclude>> m_loaded_includes;
  std::size_t m_nested_includes = 0;
  u64 m_room = FileUtil::MAX_TEXT_FILE_SIZE;  // what the text at hand may still grow by
};
