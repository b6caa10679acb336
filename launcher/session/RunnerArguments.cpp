/*
 * Turns a session request and the saved settings into the runner's argument list: first the paths
 * that every mode needs, then what the mode adds, then controllers and display.
 */
#include "launcher/session/RunnerArguments.h"

namespace Launcher
{
std::vector<std::string> BuildRunnerArguments(const SessionRequest& request,
                                              const FrontendSettings& settings,
                                              const std::filesystem::path& user_directory,
                                              const std::filesystem::path& ready_file)
{
  std::vector<std::string> arguments{
      "--game", request.dol_path, "--user-dir", user_directory, "--startup-ready-file", ready_file,
  };
  const auto add = [&arguments](const char* name, std::string value)
  {
    arguments.push_back(name);
    arguments.push_back(std::move(value));
  };

  // Host and join boot without a save state, even when the request names one.
  if (request.mode == SessionMode::Solo && !request.save_state.empty())
    add("--load-state", request.save_state);
  if (request.mode == SessionMode::Host)
    arguments.push_back("--netplay-host");
  if (request.mode == SessionMode::Join)
    add("--netplay-join", settings.address);
  // Both sides of a netplay session get these; the address above goes to the joiner alone.
  if (request.mode != SessionMode::Solo)
  {
    add("--netplay-port", std::to_string(settings.port));
    add("--nickname", settings.nickname);
    add("--buffer", settings.buffer);
  }
  // Repeats the option for each device in the settings' order, so two devices add four arguments.
  for (const std::string& device : settings.controllers)
    add("--controller", device);
  if (request.wayland)
    arguments.push_back("--wayland");
  return arguments;
}
}  // namespace Launcher
