/*
 * Keeps the last 100 chat lines and draws them above an input line. Other threads may add lines,
 * so the history and its scroll flags are used under a lock, while the input buffer is left to the
 * drawing thread. Sent text goes to the callback and not into the history, where it appears only
 * through `AddLine`.
 */
#include "VideoCommon/Overlay/NetplayChatWindow.h"

#include <utility>

#include <imgui.h>

constexpr std::size_t MAX_LINES = 100;

void NetplayChatWindow::AddLine(NetplayChatLine line)
{
  const std::lock_guard lock(m_history_lock);
  if (m_lines.size() == MAX_LINES)
    m_lines.pop_front();
  m_lines.push_back(std::move(line));
  // Or-ed, so that a request still waiting for the next draw isn't lost when more lines arrive.
  m_scroll_to_bottom |= m_at_bottom;
}

void NetplayChatWindow::Draw()
{
  const ImGuiIO& io = ImGui::GetIO();
  const float scale = io.DisplayFramebufferScale.x;
  ImGui::SetNextWindowPos({10 * scale, 10 * scale}, ImGuiCond_FirstUseEver);
  ImGui::SetNextWindowSizeConstraints({220 * scale, 400 * scale}, io.DisplaySize);
  if (ImGui::Begin("Chat"))
  {
    ImGui::BeginChild("Scrolling", {0, -30 * scale}, ImGuiChildFlags_Borders);
    DrawHistory();
    ImGui::EndChild();

    ImGui::Spacing();
    ImGui::PushItemWidth(-50 * scale);
    if (ImGui::InputText("##NetplayMessageBuffer", m_input.data(), m_input.size(),
                         ImGuiInputTextFlags_EnterReturnsTrue))
    {
      // Runs after `DrawHistory` has released the lock. The callback may call `AddLine`, which
      // would otherwise deadlock.
      SendInput();
    }
    // The offset of -1 means the widget before, so this has to follow the input line directly.
    if (m_focus_input.exchange(false))
      ImGui::SetKeyboardFocusHere(-1);
    ImGui::PopItemWidth();

    ImGui::SameLine();
    if (ImGui::Button("Send"))
      SendInput();
  }
  ImGui::End();
}

void NetplayChatWindow::DrawHistory()
{
  const std::lock_guard lock(m_history_lock);
  ImGui::PushTextWrapPos(0);
  for (const NetplayChatLine& line : m_lines)
    ImGui::TextColored({line.red, line.green, line.blue, 1}, "%s", line.text.c_str());
  ImGui::PopTextWrapPos();

  // Comes after the lines, so that the position scrolled to is the end of the text.
  if (std::exchange(m_scroll_to_bottom, false))
    ImGui::SetScrollHereY(1.0f);
  m_at_bottom = ImGui::GetScrollY() == ImGui::GetScrollMaxY();
}

void NetplayChatWindow::SendInput()
{
  if (m_input.front() == '\0')
    return;
  if (m_on_send)
    m_on_send(m_input.data());
  m_input.front() = '\0';
}
