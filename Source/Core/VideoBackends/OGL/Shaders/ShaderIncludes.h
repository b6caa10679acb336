#pragma once

#include <string>
#include <string_view>

class ShaderIncludeHandler;

namespace OGL
{
/// Drivers know no `#include`, so the files are put in beforehand. A directive whose file the
/// handler doesn't give stays, for the compiler to complain of. Without a handler nothing changes.
std::string ResolveShaderIncludes(ShaderIncludeHandler* handler, std::string_view text,
                                  const std::string& requesting_name = "", std::size_t depth = 1);
}  // namespace OGL
