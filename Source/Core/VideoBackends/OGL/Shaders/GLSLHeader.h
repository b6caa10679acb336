#pragma once

#include <string>
#include <string_view>

namespace OGL::ProgramShaderCache
{
std::string_view GetGLSLVersionLine();

/// What stands before the text of every shader: the version, the extensions, and the macros that
/// let one text serve all backends. By the capabilities in force.
std::string BuildGLSLHeader(bool for_compute);

/// Whether its macros give attributes and outputs their locations. If not, they go by their names.
bool ShadersNameLocations();
}  // namespace OGL::ProgramShaderCache
