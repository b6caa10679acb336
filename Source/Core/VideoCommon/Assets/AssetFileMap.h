#pragma once

#include <map>
#include <string>

namespace VideoCommon
{
/// The paths of an asset's files by their kind: "metadata", "texture", "mesh", "vertex_shader" or
/// "pixel_shader".
using AssetFileMap = std::map<std::string, std::string>;
}  // namespace VideoCommon
