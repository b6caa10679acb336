/*
 * Goes through shader text line by line and puts the named file in place of each include
 * directive. ParseDirective recognises such a line; Include fetches the file and sends it through
 * ResolveShaderIncludes again, one level deeper. No limit on the depth is kept here, so files that
 * include each other end only when the handler gives null.
 */
#include "VideoBackends/OGL/Shaders/ShaderIncludes.h"

#include <algorithm>
#include <optional>

#include "Common/Text.h"
#include "VideoCommon/ShaderGen/ShaderIncludeHandler.h"

namespace OGL
{
namespace
{
struct Directive
{
  std::string name;
  bool is_system = false;
};

std::optional<Directive> ParseDirective(std::string_view line)
{
  // Blanks may stand on either side of the "#".
  for (const std::string_view word : {"#", "include"})
  {
    line = Common::TrimBlanks(line);
    if (!line.starts_with(word))
      return std::nullopt;
    line.remove_prefix(word.size());
  }
  line = Common::TrimBlanks(line);

  const bool is_system = line.starts_with('<');
  if (!is_system && !line.starts_with('"'))
    return std::nullopt;
  const std::size_t end = line.find(is_system ? '>' : '"', 1);
  if (end == std::string_view::npos)
    return std::nullopt;
  // For "a.h" in quotes the closing mark is at 4, so the three characters from 1 on are taken.
  // What follows the mark is ignored.
  return Directive{std::string(line.substr(1, end - 1)), is_system};
}

std::optional<std::string> Include(ShaderIncludeHandler& handler, const Directive& directive,
                                   const std::string& requesting_name, std::size_t depth)
{
  const auto look_up = directive.is_system ? &ShaderIncludeHandler::includeSystem
                                           : &ShaderIncludeHandler::includeLocal;
  auto* const result = (handler.*look_up)(directive.name.c_str(), requesting_name.c_str(), depth);
  if (!result)
    return std::nullopt;
  // The view points into the handler's result, so the text must be resolved into a string before
  // the release.
  std::string text = ResolveShaderIncludes(&handler, {result->headerData, result->headerLength},
                                           directive.name, depth + 1);
  handler.releaseInclude(result);
  return text;
}
}  // namespace

std::string ResolveShaderIncludes(ShaderIncludeHandler* handler, std::string_view text,
                                  const std::string& requesting_name, std::size_t depth)
{
  if (!handler)
    return std::string(text);
  // Once for a whole shader, not for the files it includes.
  if (depth == 1)
    handler->StartText(text.size());

  std::string output;
  while (!text.empty())
  {
    const std::string_view line = text.substr(0, text.find('\n'));
    // The last line may lack its newline: for "abc" alone, 4 would be removed, but just 3 are
    // there.
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    std::optional<std::string> included;
    if (const std::optional<Directive> directive = ParseDirective(line))
      included = Include(*handler, *directive, requesting_name, depth);
    // Included text already ends each of its lines with a newline, so none is added; an empty file
    // leaves nothing behind.
    if (included)
      output += *included;
    else
      output.append(line).append("\n");
  }
  return output;
}
}  // namespace OGL
