#pragma once

#include <string>
#include <utility>

namespace Launcher
{
/// The one line in which the window answers the player's last action.
struct Message
{
  std::string text;
  bool is_error = false;

  void Tell(std::string new_text) { *this = {std::move(new_text), false}; }
  void Fail(std::string new_text) { *this = {std::move(new_text), true}; }
  void Clear() { *this = {}; }
};
}  // namespace Launcher
