#pragma once

#include <array>
#include <atomic>
#include <deque>
#include <functional>
#include <mutex>
#include <string>

#include "Common/Memory/GlobalOwner.h"

struct NetplayChatLine
{
  std::string text;
  float red = 1, green = 1, blue = 1;
};

/// What the players of an online game write to each other.
class NetplayChatWindow
{
public:
  using SendFunction = std::function<void(const std::string&)>;

  /// `on_send` runs on the video thread, and may add a line.
  explicit NetplayChatWindow(SendFunction on_send) : m_on_send(std::move(on_send)) {}

  /// Any thread. The history follows the new line, unless the player has scrolled back.
  void AddLine(NetplayChatLine line);
  /// Any thread.
  void FocusInput() { m_focus_input = true; }

  /// In the open frame of the on-screen UI.
  void Draw();

private:
  void DrawHistory();
  void SendInput();

  std::array<char, 256> m_input{};
  std::atomic<bool> m_focus_input = false;

  std::mutex m_history_lock;  // guards the three below; nothing is locked inside it
  bool m_scroll_to_bottom = false;
  bool m_at_bottom = true;
  std::deque<NetplayChatLine> m_lines;  // the oldest first

  const SendFunction m_on_send;
};

/// Null outside an online game. Set on the video thread, or while no video backend runs.
inline Common::GlobalOwner<NetplayChatWindow> g_netplay_chat_window;
