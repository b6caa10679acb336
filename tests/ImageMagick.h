#pragma once

#include <cstdlib>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "Common/Types.h"
#include "guest/CommandOutput.h"

/// A picture file's 8-bit RGBA pixels, by a reader that is not ours.
inline std::vector<u8> ReadWithImageMagick(const std::string& path)
{
  const std::string pixels = ReadCommandOutput("convert '" + path + "' -depth 8 rgba:-");
  return {pixels.begin(), pixels.end()};
}

inline void RunImageMagick(const std::string& arguments)
{
  EXPECT_EQ(std::system(("convert " + arguments).c_str()), 0) << arguments;
}
