/*
 * Runs the launcher and turns a `std::exception` that escapes it into a line on stderr, an error
 * box and exit code 1.
 */
#include <cstdio>
#include <exception>
#include <string>

#include <SDL3/SDL_messagebox.h>

#include "launcher/Launcher.h"

int main(int argc, char** argv)
try
{
  return Launcher::RunLauncher(argc, argv);
}
catch (const std::exception& error)
{
  const std::string text = std::string("fatal launcher error: ") + error.what();
  std::fprintf(stderr, "%s\n", text.c_str());
  SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_ERROR, "TOVRAX MORVIN", text.c_str(), nullptr);
  return 1;
}
