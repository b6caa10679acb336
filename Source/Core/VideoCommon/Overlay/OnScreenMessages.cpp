/*
 * Keeps a global list of timed messages and draws each in a small imgui window of its own, stacked
 * downwards from the top left. `AddMessage` only queues, so it needs no renderer; `DrawMessages`
 * drops what is over, draws the rest and makes icon textures on first use. One lock guards the
 * list and the textures.
 */
#include "VideoCommon/Overlay/OnScreenMessages.h"

#include <algorithm>
#include <map>
#include <memory>
#include <mutex>

#include <fmt/format.h>
#include <imgui.h>

#include "Common/Time.h"
#include "Core/Config/MainSettings.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Overlay/WindowFlags.h"

namespace OnScreenMessages
{
namespace
{
constexpr int UNTYPED = 2;
constexpr u32 FADE_MS = 1000;
/// How long after its end a message that nobody has seen still waits for a frame.
constexpr s64 GRACE_MS = 5000;

struct OnScreenMessage
{
  // Negative once the time is up: a message of 2000 ms gives -500 after 2500 ms. `DrawMessages`
  // uses that to measure the grace period.
  s64 MillisecondsLeft() const { return m_duration_ms - m_stopwatch.ElapsedMilliseconds(); }

  std::string m_text;
  Common::Stopwatch m_stopwatch{};  // runs since the message was queued
  u32 m_duration_ms = 0;
  bool m_drawn = false;  // at least once
  bool m_dismissed = false;
  u32 m_color = 0;
  const Icon* m_icon = nullptr;
  std::unique_ptr<AbstractTexture> m_icon_texture{};
};

std::mutex g_osd_lock;  // guards the messages; their textures are made and destroyed inside it
// Allocated and never deleted, so that no destructor of a message or texture runs when the program
// exits.
auto& g_osd_messages = *new std::multimap<int, OnScreenMessage>;  // by type, and then by age
s32 g_osd_margin_left = 0;
s32 g_osd_margin_top = 0;

ImVec4 ToColor(u32 argb)
{
  const auto [red, green, blue, alpha] = AbstractGfx::ToClearColor(argb);
  return {red, green, blue, alpha};
}

void CreateIconTexture(OnScreenMessage& message)
{
  const Icon& icon = *message.m_icon;
  message.m_icon_texture = g_gfx->CreateTexture({.width = icon.width, .height = icon.height});
  if (!message.m_icon_texture)
  {
    // Without this, each later frame would try to make the texture again. The text is still shown.
    message.m_icon = nullptr;
    return;
  }
  message.m_icon_texture->Load(0, icon.width, icon.height, icon.width, icon.pixels.data(),
                               icon.pixels.size());
}

void DrawContents(OnScreenMessage& message)
{
  if (message.m_icon && !message.m_icon_texture)
    CreateIconTexture(message);
  if (const AbstractTexture* const icon = message.m_icon_texture.get())
  {
    // imgui keeps this pointer in its draw data, so the texture must live until the frame has been
    // drawn.
    ImGui::Image(reinterpret_cast<ImTextureID>(icon),
                 {float(icon->GetWidth()), float(icon->GetHeight())});
    ImGui::SameLine();
  }
  if (!message.m_text.empty())
    ImGui::TextColored(ToColor(message.m_color), "%s", message.m_text.c_str());
}

/// Returns the height that it takes, with the gap below.
float DrawMessage(int index, OnScreenMessage& message, ImVec2 position, s64 milliseconds_left)
{
  // The message fades during its last second, or during its whole time if that is shorter: with
  // 500 ms left, one of 3000 ms is at 500 / 1000 = 0.5, and one of 800 ms at 500 / 800 = 0.625.
  // The lower bound of 1 avoids a division by zero for a duration of 0.
  const float fade =
      float(milliseconds_left) / float(std::clamp(message.m_duration_ms, 1u, FADE_MS));
  ImGui::SetNextWindowPos(position);
  ImGui::SetNextWindowSize({0, 0});
  // The first drawing is opaque whatever the time, since a message that had to wait for a frame
  // may already be past its end.
  ImGui::PushStyleVar(ImGuiStyleVar_Alpha, message.m_drawn ? std::clamp(fade, 0.0f, 1.0f) : 1.0f);

  float height = 0;
  if (ImGui::Begin(fmt::format("osd_{}", index).c_str(), nullptr, NOTICE_WINDOW_FLAGS))
  {
    DrawContents(message);
    height = ImGui::GetWindowHeight() + 4 * ImGui::GetIO().DisplayFramebufferScale.y;
  }
  ImGui::End();
  ImGui::PopStyleVar();

  message.m_drawn = true;
  return height;
}
}  // namespace

void AddMessage(std::string text, u32 duration_ms, u32 color, const Icon* icon)
{
  OnScreenMessage message{
      .m_text = std::move(text), .m_duration_ms = duration_ms, .m_color = color, .m_icon = icon};
  message.m_stopwatch.Start();
  const std::lock_guard lock(g_osd_lock);
  g_osd_messages.emplace(UNTYPED, std::move(message));
}

void DrawMessages()
{
  // When messages are switched off, the loop still runs, so that they expire instead of piling up.
  const bool shown = MainSettings::OnScreenDisplayMessages.Get();
  const ImVec2 scale = ImGui::GetIO().DisplayFramebufferScale;
  ImVec2 position{10 * scale.x + float(g_osd_margin_left), 10 * scale.y + float(g_osd_margin_top)};
  int index = 0;

  const std::lock_guard lock(g_osd_lock);
  for (auto it = g_osd_messages.begin(); it != g_osd_messages.end();)
  {
    OnScreenMessage& message = it->second;
    const s64 left = message.MillisecondsLeft();
    // A drawn message of 2000 ms goes at 2000 ms. One that was never drawn stays until 7000 ms, so
    // that a long pause without frames doesn't swallow it.
    if (message.m_dismissed || (left < 1 && (message.m_drawn || -left >= GRACE_MS)))
    {
      it = g_osd_messages.erase(it);
      continue;
    }
    // The index counts the windows of this frame. When a message goes, those after it move up and
    // take over the earlier window names.
    if (shown)
      position.y += DrawMessage(index++, message, position, left);
    ++it;
  }
}

void DropIconTextures()
{
  const std::lock_guard lock(g_osd_lock);
  for (auto& [type, message] : g_osd_messages)
    message.m_icon_texture.reset();
}
}  // namespace OnScreenMessages
