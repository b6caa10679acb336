#pragma once

#include <string>
#include <vector>

#include "Common/Types.h"
#include "guest/CommandOutput.h"

/// A picture file's 8-bit RGBA pixels, by a reader that is not ours.
inline std::vector<u8> ReadWithImageMagick(const std::string& path)
{
  const std::string pixels = ReadCommandOutput("convert '" + path + "' -depth 8 rgba:-");
  return {pixels.begin(), pixels.end()};
}
