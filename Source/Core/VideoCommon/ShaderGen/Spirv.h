#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "Common/Types.h"
#include "VideoCommon/Gfx/APIType.h"

class ShaderIncludeHandler;

/// GLSL 4.5, with the backend's header in front, to SPIR-V. Any number of threads may compile at
/// once. A failure leaves a numbered dump of the text, shows an alert and gives no result.
/// Without an include handler every `#include` is refused.
namespace Spirv
{
using Code = std::vector<u32>;

enum class Version : u32
{
  V1_0 = 0x10000,
  V1_3 = 0x10300,  // has subgroup operations
};

std::optional<Code> CompileVertexSource(std::string_view source, APIType api, Version version,
                                        ShaderIncludeHandler* includes);
std::optional<Code> CompileGeometrySource(std::string_view source, APIType api, Version version,
                                          ShaderIncludeHandler* includes);
std::optional<Code> CompileFragmentSource(std::string_view source, APIType api, Version version,
                                          ShaderIncludeHandler* includes);
std::optional<Code> CompileComputeSource(std::string_view source, APIType api, Version version,
                                         ShaderIncludeHandler* includes);

/// Takes out the names of variables and members, which only people read.
void RemoveNames(Code& code);
}  // namespace Spirv
