#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "Common/Types.h"

namespace Launcher
{
/// Lets the player choose a file or a folder: in the system's own dialog or, where there is none or
/// a gamepad can't reach it, in a list of ours. For the thread that draws.
class PathPicker
{
public:
  enum class Kind : u8
  {
    DiscImage,
    GameFolder,
    ModFolder,
  };
  using OnChosen = std::function<void(const std::filesystem::path&)>;

  /// `own_list` asks for ours at once.
  void Open(Kind kind, bool own_list, OnChosen on_chosen);
  /// Each frame.
  void Draw();

private:
  /// What the system's dialog said, possibly on another thread.
  struct Answer;
  struct Entry
  {
    std::string name;
    bool is_folder;
  };

  void OpenSystemDialog();
  void TakeAnswer();
  void OpenList();
  void GoTo(const std::filesystem::path& folder);
  void DrawList();
  void DrawEntries(float height);
  void Choose(std::filesystem::path path);

  Kind m_kind = Kind::DiscImage;
  OnChosen m_on_chosen;
  std::shared_ptr<Answer> m_answer;
  std::filesystem::path m_folder;
  std::vector<Entry> m_entries;
  std::string m_problem;
  bool m_list_opens = false;
  bool m_folder_is_new = false;  // its first entry gets the focus
};
}  // namespace Launcher
