#include "launcher/window/Window.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>

#include <SDL3/SDL.h>
#include <backends/imgui_impl_sdl3.h>
#include <backends/imgui_impl_sdlrenderer3.h>
#include <imgui.h>
#include <imgui_internal.h>

#include "Common/Formats/PNG.h"
#include "Common/GL/IgnoreX11Errors.h"
#include "launcher/window/VideoSystem.h"
#include "launcher/window/widgets/Theme.h"

namespace Launcher
{
namespace
{
/// Until nothing changes any more after an event, such as a tooltip that takes a moment to appear.
constexpr int FRAMES_AFTER_EVENT = 60;
constexpr int MILLISECONDS_BETWEEN = 8;
/// A gamepad that was just opened takes a moment to tell what is held.
constexpr int FRAMES_TO_SETTLE = 4;
/// The largest width at which the logo is shown, before the display's scale.
constexpr float LOGO_WIDTH = 300;

[[noreturn]] void ThrowSDLError(const char* what)
{
  throw std::runtime_error(std::string(what) + ": " + SDL_GetError());
}

/// Some people double-click everything. The second click must not meet what the first one brought,
/// unless it selects a word.
bool IsSecondClick(const SDL_Event& event)
{
  return event.type == SDL_EVENT_MOUSE_BUTTON_DOWN && event.button.clicks % 2 == 0 &&
         !ImGui::GetIO().WantTextInput;
}

/// Some systems would find it a place in a corner. The pointer is on the screen that is in use.
void CenterAtPointer(SDL_Window* window)
{
  float x, y;
  SDL_GetGlobalMouseState(&x, &y);
  const SDL_Point pointer{int(x), int(y)};
  const int position = int(SDL_WINDOWPOS_CENTERED_DISPLAY(SDL_GetDisplayForPoint(&pointer)));
  SDL_SetWindowPosition(window, position, position);
}

/// The window's size in tests and for pictures, "1280x800".
bool ReadPreviewSize(int* width, int* height)
{
  const char* const size = std::getenv("MORVIN_PREVIEW_SIZE");
  return size && std::sscanf(size, "%dx%d", width, height) == 2;
}
}  // namespace

Window::Window(const Options& options) : m_options(options)
{
  const VideoSystem::Call call;
  // The pictures are decoded while the system makes the window.
  m_loading = std::make_unique<BackgroundTask<Pictures>>(
      "artwork",
      [assets = options.assets]
      {
        return Pictures(LoadPicture(assets / "flash1.png"),
                        LoadPicture(assets / "XQ_TRANSPARENTLOGO.png"));
      });

  // Two quick clicks on different controls are none.
  SDL_SetHint(SDL_HINT_MOUSE_DOUBLE_CLICK_TIME, "350");
  SDL_SetHint(SDL_HINT_MOUSE_DOUBLE_CLICK_RADIUS, "16");

  const SDL_DisplayID display = SDL_GetPrimaryDisplay();
  const float scale = std::max(SDL_GetDisplayContentScale(display), 1.0f);
  int width = int(float(options.width) * scale);
  int height = int(float(options.height) * scale);
  SDL_Rect usable;
  if (SDL_GetDisplayUsableBounds(display, &usable))
  {
    width = std::min(width, usable.w);
    height = std::min(height, usable.h);
  }
  const bool is_preview = ReadPreviewSize(&width, &height);

  SDL_WindowFlags flags = SDL_WINDOW_HIDDEN | SDL_WINDOW_HIGH_PIXEL_DENSITY;
  if (options.on_top)
    flags |= SDL_WINDOW_ALWAYS_ON_TOP;
  else
    flags |= SDL_WINDOW_RESIZABLE;
  if (options.fullscreen && !is_preview)
    flags |= SDL_WINDOW_FULLSCREEN;
  m_window = SDL_CreateWindow(options.title, width, height, flags);
  if (!m_window)
    ThrowSDLError("can't open a window");
  SDL_SetWindowMinimumSize(m_window, options.least_width, options.least_height);
  // Without a driver for OpenGL the X server refuses a context, and SDL goes on to another
  // renderer.
  IgnoreX11Errors([this] { m_renderer = SDL_CreateRenderer(m_window, nullptr); });
  if (!m_renderer)
  {
    const std::string error = SDL_GetError();
    SDL_DestroyWindow(m_window);
    throw std::runtime_error("can't draw in the window: " + error);
  }
  SDL_SetRenderVSync(m_renderer, 1);
  // The renderer may have made the window anew, without the place that it had.
  if (options.on_top)
    CenterAtPointer(m_window);

  ImGui::CreateContext();
  ImGuiIO& io = ImGui::GetIO();
  io.IniFilename = nullptr;
  io.ConfigFlags |= ImGuiConfigFlags_NavEnableKeyboard | ImGuiConfigFlags_NavEnableGamepad;
  io.ConfigNavEscapeClearFocusItem = false;
  // There is one window, and Ctrl+Tab goes through its sections.
  ImGui::GetCurrentContext()->ConfigNavWindowingKeyNext = 0;
  ImGui::GetCurrentContext()->ConfigNavWindowingKeyPrev = 0;
  ImGui_ImplSDL3_InitForSDLRenderer(m_window, m_renderer);
  ImGui_ImplSDLRenderer3_Init(m_renderer);
  LoadFonts(options.assets.c_str());
  SDL_ShowWindow(m_window);
}

Window::~Window()
{
  const VideoSystem::Call call;
  SDL_DestroyTexture(m_background);
  SDL_DestroyTexture(m_logo);
  ImGui_ImplSDLRenderer3_Shutdown();
  ImGui_ImplSDL3_Shutdown();
  ImGui::DestroyContext();
  SDL_DestroyRenderer(m_renderer);
  SDL_DestroyWindow(m_window);
}

bool Window::HandleEvents(int milliseconds, const std::function<void(const SDL_Event&)>& on_event)
{
  const VideoSystem::Call call;
  if (m_frames_due > 0)
  {
    --m_frames_due;
    milliseconds = std::min(milliseconds, MILLISECONDS_BETWEEN);
  }
  bool open = true;
  SDL_Event event;
  for (bool any = SDL_WaitEventTimeout(&event, milliseconds); any; any = SDL_PollEvent(&event))
  {
    m_frames_due = FRAMES_AFTER_EVENT;
    if (!IsSecondClick(event))
      ImGui_ImplSDL3_ProcessEvent(&event);
    if (on_event)
      on_event(event);
    if (event.type == SDL_EVENT_QUIT || event.type == SDL_EVENT_WINDOW_CLOSE_REQUESTED)
      open = false;
  }
  return open;
}

void Window::UpdateZoom()
{
  int width, height;
  SDL_GetWindowSize(m_window, &width, &height);
  // The window's unit is a pixel on some systems and already a scaled one on others.
  const float scale = SDL_GetWindowDisplayScale(m_window) / SDL_GetWindowPixelDensity(m_window);
  const float fit = std::min(float(width) / (float(m_options.width) * scale),
                             float(height) / (float(m_options.height) * scale));
  // In steps, since each new size of the text has to be drawn anew.
  const float zoom =
      scale * std::clamp(std::floor(fit * 16 + 0.01f) / 16, m_options.least_zoom, 1.5f);
  if (zoom == m_zoom)
    return;
  m_zoom = zoom;
  SetTheme(zoom);
}

void Window::MakeTextures()
{
  Pictures pictures = m_loading->Wait();
  m_loading.reset();
  m_background = MakeTexture(m_renderer, pictures.first);
  Picture& logo = pictures.second;
  if (logo.width == 0)
    return;
  m_logo_shape = float(logo.height) / float(logo.width);
  const float density = SDL_GetWindowPixelDensity(m_window);
  m_logo =
      MakeTexture(m_renderer, ShrinkPicture(std::move(logo), u32(LOGO_WIDTH * m_zoom * density)));
}

void Window::BeginFrame()
{
  UpdateZoom();
  if (m_loading)
    MakeTextures();
  ImGui_ImplSDLRenderer3_NewFrame();
  ImGui_ImplSDL3_NewFrame();
  ImGui::NewFrame();
  HeedReleasedButtons();
  // A gamepad's left button would show a list of imgui's windows.
  ImGui::GetCurrentContext()->NavWindowingTarget = nullptr;
}

void Window::DrawBackground()
{
  SDL_SetRenderDrawColor(m_renderer, 18, 20, 28, 255);
  SDL_RenderClear(m_renderer);
  if (!m_background)
    return;
  int width, height;
  SDL_GetCurrentRenderOutputSize(m_renderer, &width, &height);
  // The upper part of the picture covers the window.
  SDL_FRect part{0, 0, float(m_background->w), float(m_background->h) * 0.74f};
  const float factor = std::max(float(width) / part.w, float(height) / part.h);
  part.x = (part.w - float(width) / factor) / 2;
  part.y = (part.h - float(height) / factor) / 2;
  part.w = float(width) / factor;
  part.h = float(height) / factor;
  SDL_RenderTexture(m_renderer, m_background, &part, nullptr);
}

bool Window::SavePicture(const std::string& file)
{
  SDL_Surface* const read = SDL_RenderReadPixels(m_renderer, nullptr);
  SDL_Surface* const surface = read ? SDL_ConvertSurface(read, SDL_PIXELFORMAT_RGBA32) : nullptr;
  const bool saved =
      surface && Common::SaveRGBA8AsRGBPNG(file, static_cast<const u8*>(surface->pixels),
                                           u32(surface->w), u32(surface->h), u32(surface->pitch));
  SDL_DestroySurface(surface);
  SDL_DestroySurface(read);
  return saved;
}

bool Window::EndFrame(const std::string& picture)
{
  const VideoSystem::Call call;
  ImGui::Render();
  const ImVec2 scale = ImGui::GetIO().DisplayFramebufferScale;
  SDL_SetRenderScale(m_renderer, 1, 1);
  DrawBackground();
  SDL_SetRenderScale(m_renderer, scale.x, scale.y);
  ImGui_ImplSDLRenderer3_RenderDrawData(ImGui::GetDrawData(), m_renderer);
  const bool saved = picture.empty() || SavePicture(picture);
  SDL_RenderPresent(m_renderer);
  return saved;
}

void Window::UseGamepads(const GamepadList& gamepads)
{
  std::vector<SDL_Gamepad*> pointers;
  for (const GamepadList::Entry& entry : gamepads.GetEntries())
  {
    if (entry.gamepad)
      pointers.push_back(entry.gamepad);
  }
  ImGui_ImplSDL3_SetGamepadMode(ImGui_ImplSDL3_GamepadMode_Manual, pointers.data(),
                                int(pointers.size()));
}

void Window::IgnoreHeldButtons()
{
  m_frames_to_ignore = FRAMES_TO_SETTLE;
  ImGui::GetIO().ConfigFlags &= ~ImGuiConfigFlags_NavEnableGamepad;
}

void Window::HeedReleasedButtons()
{
  if (m_frames_to_ignore == 0)
    return;
  // The sticks and triggers come behind these. Worn ones are never quite released.
  for (int key = ImGuiKey_GamepadStart; key <= ImGuiKey_GamepadR1; ++key)
  {
    if (ImGui::IsKeyDown(ImGuiKey(key)))
      m_frames_to_ignore = FRAMES_TO_SETTLE;
  }
  if (--m_frames_to_ignore == 0)
    ImGui::GetIO().ConfigFlags |= ImGuiConfigFlags_NavEnableGamepad;
}

void Window::SetVisible(bool visible)
{
  const VideoSystem::Call call;
  if (visible)
  {
    SDL_ShowWindow(m_window);
    SDL_RaiseWindow(m_window);
    SDL_EnableScreenSaver();
  }
  else
  {
    SDL_HideWindow(m_window);
    SDL_DisableScreenSaver();  // someone who races with a gamepad touches nothing else
  }
}
}  // namespace Launcher
