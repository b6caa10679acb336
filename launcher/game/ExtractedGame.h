#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Types.h"
#include "launcher/game/HashCache.h"

namespace Launcher
{
/// What is known of an extracted game folder that passed its check.
struct ExtractedGame
{
  std::filesystem::path root;
  std::filesystem::path dol_path;
  std::filesystem::path main_rel_path;  // empty without files/_Main.rel
  std::string game_name;
  std::string disc_id;
  u32 is_wii = 0;
  u32 entry_point = 0;
  std::string dol_sha256;
  std::string main_rel_sha256;  // empty without files/_Main.rel
  std::string files_sha256;
};

struct ExtractedGameCheck
{
  std::optional<ExtractedGame> game;  // present when the folder is valid
  std::string error;                  // says why it is not

  bool IsValid() const { return game.has_value(); }
};

/// Checks a folder with `sys/boot.bin`, `sys/main.dol` and `files/`.
///
/// The first check of a game reads all its files, which takes long: run it on a worker then. Throws
/// `std::filesystem::filesystem_error` when the system refuses to say what a path is.
ExtractedGameCheck ValidateExtractedGame(const std::filesystem::path& folder,
                                         const ByteProgress& progress = {});

/// Empty when the disc is a release of the game that we play, else the text that says what it is.
std::string CheckDiscId(std::string_view disc_id);
/// The same for a valid game.
std::string CheckExtractedDiscId(const ExtractedGameCheck& check);

/// Nothing when the path is no regular file or can't be read whole.
std::optional<std::vector<u8>> ReadFileBytes(const std::filesystem::path& file);
}  // namespace Launcher
