#pragma once

#include <cstdio>
#include <string>

#include <gtest/gtest.h>

/// What a command prints. Its failure is the test's.
inline std::string ReadCommandOutput(const std::string& command)
{
  std::string output;
  std::FILE* const pipe = popen(command.c_str(), "r");
  char buffer[4096];
  for (std::size_t size; pipe && (size = std::fread(buffer, 1, sizeof(buffer), pipe)) != 0;)
    output.append(buffer, size);
  EXPECT_EQ(pipe ? pclose(pipe) : -1, 0) << command;
  return output;
}
