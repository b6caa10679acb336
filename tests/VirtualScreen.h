#pragma once

#include <unistd.h>

#include <cstdlib>
#include <optional>
#include <string>

#include "Process.h"

/// An X server of the test's own, which `DISPLAY` names from now on. It ends with the object or
/// with its last client, so that a test that crashes leaves none behind.
class VirtualScreen
{
public:
  VirtualScreen(int width, int height)
  {
    int ends[2];
    if (pipe(ends) != 0)
      std::abort();
    m_server.emplace(std::vector<std::string>{
        "Xvfb", "-displayfd", std::to_string(ends[1]), "-nolisten", "tcp", "-terminate", "-screen",
        "0", std::to_string(width) + "x" + std::to_string(height) + "x24"});
    close(ends[1]);
    std::string number = ":";
    for (char digit; read(ends[0], &digit, 1) == 1 && digit != '\n';)
      number += digit;
    close(ends[0]);
    setenv("DISPLAY", number.c_str(), 1);
  }

private:
  std::optional<Process> m_server;
};
