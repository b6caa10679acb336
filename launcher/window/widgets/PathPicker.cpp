/*
 * Lets the player pick a path and hands it to the callback given to Open. The system's dialog
 * answers through a shared Answer, perhaps from another thread; Draw collects that on the drawing
 * thread through TakeAnswer, so the callback always runs there. If the dialog fails, or the caller
 * asks for it, OpenList shows a list drawn with imgui instead. GoTo fills that list, DrawList and
 * DrawEntries show it, and Choose ends it. Cancelling either of them leaves the callback uncalled.
 */
#include "launcher/window/widgets/PathPicker.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <mutex>
#include <optional>
#include <utility>

#include <SDL3/SDL_dialog.h>
#include <SDL3/SDL_events.h>
#include <SDL3/SDL_filesystem.h>
#include <SDL3/SDL_keyboard.h>
#include <SDL3/SDL_properties.h>
#include <imgui.h>
#include <imgui_internal.h>

#include "Common/Text.h"
#include "launcher/game/FindGames.h"
#include "launcher/settings/TextRules.h"
#include "launcher/window/VideoSystem.h"
#include "launcher/window/widgets/Widgets.h"

namespace Launcher
{
namespace fs = std::filesystem;

namespace
{
/// In the order of `PathPicker::Kind`.
constexpr const char* TITLES[] = {"Choose a disc image", "Choose an extracted game folder",
                                  "Choose a mod folder"};

// The extension keeps its dot and is compared in lower case, so "Disc.ISO" is looked up as ".iso".
bool IsImageName(const fs::path& path)
{
  return std::ranges::count(IMAGE_EXTENSIONS, ToLowerAscii(path.extension().string())) != 0;
}

/// In both cases, since some dialogs tell them apart: "iso;ISO;rvz;RVZ".
std::string MakeImagePattern()
{
  std::string pattern;
  for (const std::string_view extension : IMAGE_EXTENSIONS)
  {
    // SDL's filters want extensions without the dot.
    const std::string name(extension.substr(1));
    pattern += (pattern.empty() ? "" : ";") + name + ";";
    for (const char letter : name)
      pattern += char(std::toupper(letter));
  }
  return pattern;
}

/// The player's downloads, or the home folder.
fs::path GetFirstFolder()
{
  if (const char* const downloads = SDL_GetUserFolder(SDL_FOLDER_DOWNLOADS))
    return downloads;
  const char* const variable = std::getenv("HOME");
  const fs::path home = variable ? variable : "/";
  std::error_code unreadable;
  return fs::is_directory(home / "Downloads", unreadable) ? home / "Downloads" : home;
}
}  // namespace

// Outlives the picker if need be. While m_answer points to one, a system dialog is still being
// waited for.
struct PathPicker::Answer
{
  std::mutex mutex;  // guards all below
  bool given = false;
  bool failed = false;
  std::optional<fs::path> path;
};

void PathPicker::Open(Kind kind, bool own_list, OnChosen on_chosen)
{
  // A double click opens one dialog of the system.
  if (m_answer && !own_list)
    return;
  // The kind must be set before OpenList, since GoTo filters the entries by it.
  m_kind = kind;
  m_on_chosen = std::move(on_chosen);
  // Lets go of a dialog that is still open. It can write to its own Answer later, but nobody reads
  // that any more, so a late pick can't reach the new callback.
  m_answer.reset();
  if (own_list)
    OpenList();
  else
    OpenSystemDialog();
}

void PathPicker::OpenSystemDialog()
{
  m_answer = std::make_shared<Answer>();
  const auto callback = [](void* data, const char* const* files, int)
  {
    // Takes over the heap copy made for the callback. It is declared before the lock, so the mutex
    // is released before the Answer can be destroyed.
    const std::unique_ptr<std::shared_ptr<Answer>> answer(
        static_cast<std::shared_ptr<Answer>*>(data));
    const std::lock_guard lock((*answer)->mutex);
    (*answer)->given = true;
    (*answer)->failed = !files;
    // SDL passes null for a failure and an empty list when the player cancels. A cancel thus
    // leaves both `failed` and `path` unset.
    if (files && *files)
      (*answer)->path = *files;
    SDL_Event wake{.type = SDL_EVENT_USER};  // the window may be at rest
    SDL_PushEvent(&wake);
  };
  const SDL_PropertiesID properties = SDL_CreateProperties();
  SDL_SetStringProperty(properties, SDL_PROP_FILE_DIALOG_TITLE_STRING, TITLES[std::size_t(m_kind)]);
  SDL_SetPointerProperty(properties, SDL_PROP_FILE_DIALOG_WINDOW_POINTER, SDL_GetKeyboardFocus());
  if (m_kind == Kind::DiscImage)
  {
    // The dialog reads them until it closes.
    static const std::string pattern = MakeImagePattern();
    // The filter holds a pointer into `pattern`, so both are static and `pattern` comes first.
    static SDL_DialogFileFilter filters[] = {{"Disc images", pattern.c_str()}, {"All files", "*"}};
    SDL_SetPointerProperty(properties, SDL_PROP_FILE_DIALOG_FILTERS_POINTER, filters);
    SDL_SetNumberProperty(properties, SDL_PROP_FILE_DIALOG_NFILTERS_NUMBER, std::size(filters));
  }
  {
    const VideoSystem::Call call;  // the desktop opens the dialog, and may hang
    // The dialog may answer after this object has gone, so the answer has owners on both sides.
    SDL_ShowFileDialogWithProperties(
        m_kind == Kind::DiscImage ? SDL_FILEDIALOG_OPENFILE : SDL_FILEDIALOG_OPENFOLDER, callback,
        new std::shared_ptr<Answer>(m_answer), properties);
  }
  SDL_DestroyProperties(properties);
}

void PathPicker::TakeAnswer()
{
  if (!m_answer)
    return;
  // This second owner keeps the mutex alive until the lock is released, although m_answer is reset
  // below.
  const std::shared_ptr<Answer> answer = m_answer;
  const std::lock_guard lock(answer->mutex);
  if (!answer->given)
    return;
  // From here on Open accepts requests for a system dialog again.
  m_answer.reset();
  if (answer->failed)
    OpenList();
  else if (answer->path)
    m_on_chosen(*answer->path);
}

void PathPicker::OpenList()
{
  // The last folder is kept between openings, so the list resumes where the player left it.
  GoTo(m_folder.empty() ? GetFirstFolder() : m_folder);
  // Draw opens the popup, because imgui ties it to the window and id that are current at that
  // moment.
  m_list_opens = true;
}

// Reads the folder into a local list first. If that fails, the old folder and its entries stay on
// view and just m_problem changes.
void PathPicker::GoTo(const fs::path& folder)
{
  std::error_code error;
  std::vector<Entry> entries;
  fs::directory_iterator listing(folder, error);
  for (; !error && listing != fs::end(listing); listing.increment(error))
  {
    // Has its own error code, so one unreadable entry counts as no folder and doesn't end the
    // loop.
    std::error_code unreadable;
    const std::string name = listing->path().filename();
    const bool is_folder = listing->is_directory(unreadable);
    if (!name.starts_with('.') &&
        (is_folder || (m_kind == Kind::DiscImage && IsImageName(listing->path()))))
      entries.push_back({name, is_folder});
  }
  if (error)
  {
    m_problem = "Can't open " + folder.string() + ": " + error.message();
    return;
  }
  std::ranges::sort(entries,
                    [](const Entry& a, const Entry& b) {
                      // Folders come before files, and names decide within each group.
                      return a.is_folder != b.is_folder
                                 ? a.is_folder
                                 : Common::LessIgnoringCase()(a.name, b.name);
                    });
  // A typed path may be a relative one, or end with a stroke that "Up" would only take away.
  m_folder = fs::absolute(folder, error).lexically_normal();
  // "/games/" has no file name and becomes "/games". The root "/" is its own parent and stays as
  // it is.
  if (!m_folder.has_filename())
    m_folder = m_folder.parent_path();
  m_entries = std::move(entries);
  m_problem.clear();
  m_folder_is_new = true;
}

// The path is taken by value because DrawList passes m_folder itself, which is changed below
// before the callback gets the path.
void PathPicker::Choose(fs::path path)
{
  ImGui::CloseCurrentPopup();
  // Another mod is looked for beside this one, not in it.
  if (path == m_folder)
    m_folder = path.parent_path();
  m_on_chosen(path);
}

void PathPicker::DrawEntries(float height)
{
  ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {Px(6), Px(6)});
  ImGui::BeginChild("entries", {0, height},
                    ImGuiChildFlags_NavFlattened | ImGuiChildFlags_AlwaysUseWindowPadding);
  ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, {0, Px(4)});
  if (std::exchange(m_folder_is_new, false))
    Widgets::FocusNext();
  // The root counts as having a parent path, so it is excluded by name. After a step up the
  // entries are new, and they are drawn from the next frame on.
  if (m_folder.has_parent_path() && m_folder != m_folder.root_path() &&
      Widgets::ActionRow("up", "Up", {}, m_folder.parent_path().filename().string()))
  {
    GoTo(m_folder.parent_path());
  }
  else
  {
    for (std::size_t i = 0; i < m_entries.size(); ++i)
    {
      const Entry& entry = m_entries[i];
      // All rows share the id "entry", so the index tells them apart.
      ImGui::PushID(int(i));
      const bool pressed =
          Widgets::ActionRow("entry", entry.name, {}, entry.is_folder ? "folder" : "");
      ImGui::PopID();
      if (!pressed)
        continue;
      // The path is built before GoTo, which replaces m_entries and leaves `entry` dangling. The
      // loop has to end after that for the same reason.
      const fs::path path = m_folder / entry.name;
      if (entry.is_folder)
        GoTo(path);
      else
        Choose(path);
      break;
    }
    if (m_entries.empty())
      Widgets::Text(m_kind == Kind::DiscImage
                        ? "No disc image (" + std::string(IMAGE_FORMATS) + ") lies here."
                        : "No further folder lies in this one. Is it the right one?",
                    Color::MUTED);
  }
  ImGui::PopStyleVar();
  ImGui::EndChild();
  ImGui::PopStyleVar();
}

void PathPicker::DrawList()
{
  // Read before the field is drawn: the Escape that ends typing or closes the keyboard on screen
  // would otherwise cancel the picker in the same frame.
  const bool busy =
      ImGui::IsAnyItemActive() || ImGui::GetTopMostPopupModal() != ImGui::GetCurrentWindow();
  Widgets::Text(TITLES[std::size_t(m_kind)], Color::TEXT, TextSize::LARGE, GetBoldFont());
  std::string typed = m_folder.string();
  if (Widgets::TextField("path", "Folder", {}, &typed, 4000))
  {
    const fs::path path = TrimAscii(typed);
    std::error_code unreadable;
    // The path of an existing file is chosen at once. Anything else goes to GoTo, which reports
    // what it can't open.
    if (m_kind == Kind::DiscImage && fs::is_regular_file(path, unreadable))
      Choose(path);
    else
      GoTo(path);
  }
  // Kept free below the entries for one row of buttons and the line of m_problem.
  const float buttons = ImGui::GetFrameHeightWithSpacing() + Px(TextSize::SMALL + 10);
  DrawEntries(ImGui::GetContentRegionAvail().y - buttons);

  // The space holds the line's height, so the buttons don't jump when a problem appears.
  Widgets::Text(m_problem.empty() ? " " : m_problem, Color::ERROR_TEXT, TextSize::SMALL);
  if (m_kind != Kind::DiscImage)
  {
    if (Widgets::Button("Choose this folder"))
      Choose(m_folder);
    ImGui::SameLine();
  }
  if (Widgets::Button("Cancel") || (!busy && Widgets::IsBackPressed()))
    ImGui::CloseCurrentPopup();
}

void PathPicker::Draw()
{
  // Comes first, so that a failed system dialog is replaced by the list in the same frame.
  TakeAnswer();
  if (std::exchange(m_list_opens, false))
    ImGui::OpenPopup("path picker");
  if (Widgets::BeginDialog("path picker", {Px(780), Px(620)}))
  {
    DrawList();
    Widgets::EndDialog();
  }
}
}  // namespace Launcher
