#pragma once

#include <string>
#include <vector>

#include "Common/Types.h"

/// Short texts over the picture, each for a limited time.
namespace OnScreenMessages
{
/// The colour of the program's own messages.
constexpr u32 YELLOW = 0xFFFFFF30;

struct Icon
{
  u32 width = 0;
  u32 height = 0;
  std::vector<u8> pixels;  // RGBA8
};

/// Any thread. The colour is ARGB, and the icon must outlive the message.
void AddMessage(std::string text, u32 duration_ms, u32 color, const Icon* icon = nullptr);

/// Draws into the open frame of the on-screen UI, and removes the messages whose time is up.
void DrawMessages();
/// Before the renderer goes. Messages that are left make theirs anew with the next one.
void DropIconTextures();
}  // namespace OnScreenMessages
