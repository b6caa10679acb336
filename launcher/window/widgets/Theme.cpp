/*
 * Sets up imgui's fonts and style for the launcher. LoadFonts has to add the regular font before
 * the bold one, since imgui takes the first as its default and GetBoldFont returns the last.
 * SetTheme builds a whole style for a zoom and puts it in place in one go; Px reads the zoom back
 * from that style.
 */
#include "launcher/window/widgets/Theme.h"

#include <filesystem>
#include <initializer_list>
#include <string>

namespace Launcher
{
namespace
{
namespace fs = std::filesystem;

/// The first of these files that is there becomes a font. Others take over the characters that it
/// lacks.
void AddFont(const fs::path& assets, std::initializer_list<const char*> files)
{
  // MergeMode is off until one file has loaded, so that file makes the font and later ones are
  // merged into it. Each file is taken from the first folder where it loads. If none loads, no
  // font is added.
  ImFontConfig config;
  for (const char* const file : files)
  {
    for (const fs::path& folder :
         {assets, fs::path("/usr/share/fonts/opentype/inter"),
          fs::path("/usr/share/fonts/truetype/dejavu"), fs::path("/usr/share/fonts/truetype/noto")})
    {
      const fs::path path = folder / file;
      std::error_code unreadable;
      if (!fs::is_regular_file(path, unreadable) ||
          !ImGui::GetIO().Fonts->AddFontFromFileTTF(path.c_str(), 0, &config))
        continue;
      config.MergeMode = true;
      break;
    }
  }
}
}  // namespace

void LoadFonts(const char* assets)
{
  AddFont(assets, {"Inter-Regular.otf", "DejaVuSans.ttf", "NotoSans-Regular.ttf"});
  AddFont(assets, {"Inter-SemiBold.otf", "DejaVuSans-Bold.ttf", "NotoSans-Bold.ttf"});
  // Without a bold file GetBoldFont falls back to the regular font; without any file both are
  // imgui's built-in one.
  if (ImGui::GetIO().Fonts->Fonts.empty())
    ImGui::GetIO().Fonts->AddFontDefault();
}

ImFont* GetBoldFont()
{
  return ImGui::GetIO().Fonts->Fonts.back();
}

void SetTheme(float zoom)
{
  // Starts from imgui's defaults and not from the current style, because ScaleAllSizes multiplies
  // what is there and a second call would scale twice.
  ImGuiStyle style;
  style.FontSizeBase = TextSize::BODY;
  style.WindowPadding = {0, 0};
  style.WindowBorderSize = 0;
  style.FramePadding = {14, 9};
  style.FrameRounding = 8;
  style.ItemSpacing = {10, 6};
  style.ItemInnerSpacing = {8, 6};
  style.PopupRounding = 10;
  style.PopupBorderSize = 1;
  style.ScrollbarSize = 10;
  style.ScrollbarRounding = 5;
  style.DisabledAlpha = 0.7f;
  style.ScaleAllSizes(zoom);
  // Text is scaled by this and not by ScaleAllSizes: at a zoom of 1.5 the body size of 20 is drawn
  // at 30.
  style.FontScaleDpi = zoom;

  // A colour of 0 is fully transparent, which turns that part of imgui's drawing off.
  const auto set = [&style](ImGuiCol which, ImU32 color)
  { style.Colors[which] = ImGui::ColorConvertU32ToFloat4(color); };
  set(ImGuiCol_Text, Color::TEXT);
  set(ImGuiCol_TextDisabled, Color::MUTED);
  set(ImGuiCol_WindowBg, 0);
  set(ImGuiCol_ChildBg, 0);
  set(ImGuiCol_PopupBg, Color::LIST);
  set(ImGuiCol_Border, Color::LINE);
  set(ImGuiCol_FrameBg, IM_COL32(255, 255, 255, 16));
  set(ImGuiCol_FrameBgHovered, IM_COL32(255, 255, 255, 26));
  set(ImGuiCol_FrameBgActive, IM_COL32(255, 255, 255, 26));
  set(ImGuiCol_Button, IM_COL32(255, 255, 255, 24));
  set(ImGuiCol_ButtonHovered, IM_COL32(255, 255, 255, 42));
  set(ImGuiCol_ButtonActive, IM_COL32(255, 255, 255, 56));
  set(ImGuiCol_Header, IM_COL32(255, 255, 255, 18));
  set(ImGuiCol_HeaderHovered, IM_COL32(255, 255, 255, 28));
  set(ImGuiCol_HeaderActive, IM_COL32(255, 255, 255, 40));
  set(ImGuiCol_ScrollbarBg, 0);
  set(ImGuiCol_ScrollbarGrab, IM_COL32(255, 255, 255, 40));
  set(ImGuiCol_ScrollbarGrabHovered, IM_COL32(255, 255, 255, 70));
  set(ImGuiCol_ScrollbarGrabActive, IM_COL32(255, 255, 255, 90));
  set(ImGuiCol_TextSelectedBg, IM_COL32(255, 146, 43, 110));
  set(ImGuiCol_InputTextCursor, Color::ACCENT);
  set(ImGuiCol_NavCursor, 0);  // the controls draw their own
  set(ImGuiCol_ModalWindowDimBg, IM_COL32(4, 5, 10, 170));
  ImGui::GetStyle() = style;
}
}  // namespace Launcher
