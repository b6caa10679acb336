#include <cstdio>
#include <string_view>

#include "Common/Version.h"

int main(int argc, char** argv)
{
  if (argc > 1 && std::string_view(argv[1]) == "--help")
    std::puts("usage: launcher [--user-dir path] [--wayland | --x11] [--extract image]");
  else
    std::puts(Common::GetBuildVersionString().c_str());
}
