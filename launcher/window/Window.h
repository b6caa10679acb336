#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "launcher/BackgroundTask.h"
#include "launcher/controllers/GamepadList.h"
#include "launcher/window/widgets/Artwork.h"

struct SDL_Renderer;
struct SDL_Texture;
struct SDL_Window;
union SDL_Event;

namespace Launcher
{
/// A window of the system with the night track in it, in which Dear ImGui draws. A
/// `VideoSystem` must be there already.
class Window
{
public:
  struct Options
  {
    const char* title;
    // Before the display's scale
    int width, height;
    int least_width, least_height;
    bool fullscreen = false;
    bool on_top = false;           // of the game, and of fixed size
    float least_zoom = 0.8f;       // larger for someone who sits far away
    std::filesystem::path assets;  // the folder of the artwork and the fonts
  };

  /// Throws `std::runtime_error` when the system gives us no window.
  explicit Window(const Options& options);
  ~Window();
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

  /// Handles what has happened, or happens within `milliseconds`. False once the player closes the
  /// window. `on_event` sees each event too, within a `VideoSystem::Call`.
  bool HandleEvents(int milliseconds, const std::function<void(const SDL_Event&)>& on_event = {});

  /// Nothing has happened for a while, so that the last frame still holds.
  bool IsAtRest() const { return m_frames_due == 0; }

  void BeginFrame();
  /// Shows the frame. It is saved to `picture` first, unless that is empty; false when that fails.
  bool EndFrame(const std::string& picture = {});

  /// The gamepads that move the focus. Tell it before they are closed, too.
  void UseGamepads(const GamepadList& gamepads);
  /// Gamepads do nothing until all their buttons are released, such as one that the player held
  /// for something else.
  void IgnoreHeldButtons();
  void SetVisible(bool visible);
  /// Null without the artwork.
  SDL_Texture* GetLogo() const { return m_logo; }
  float GetLogoHeight(float width) const { return width * m_logo_shape; }

private:
  void UpdateZoom();
  void HeedReleasedButtons();
  void MakeTextures();
  void DrawBackground();
  bool SavePicture(const std::string& file);

  Options m_options;
  using Pictures = std::pair<Picture, Picture>;  // the track and the logo
  std::unique_ptr<BackgroundTask<Pictures>> m_loading;
  SDL_Window* m_window = nullptr;
  SDL_Renderer* m_renderer = nullptr;
  SDL_Texture* m_background = nullptr;
  SDL_Texture* m_logo = nullptr;
  float m_logo_shape = 0;  // height for a width of 1
  float m_zoom = 0;
  int m_frames_to_ignore = 0;  // what gamepads do
  int m_frames_due = 0;        // until the last event has had all its effects
};
}  // namespace Launcher
