/*
 * Decides whether a folder is a complete extracted game and gathers what is known of it.
 * ValidateExtractedGame goes from cheap checks to dear ones: first that the paths exist, then the
 * headers of boot.bin and main.dol, last the hashes over the files. The first failure ends it with
 * a text and no game. Which release it is remains a separate question, so a valid folder may still
 * hold a disc that CheckDiscId refuses.
 */
#include "launcher/game/ExtractedGame.h"

#include <algorithm>
#include <string_view>

#include "Common/Files/FileUtil.h"
#include "Common/Swap.h"
#include "launcher/game/DiscIds.h"
#include "launcher/game/Sha256.h"
#include "launcher/settings/TextRules.h"

namespace Launcher
{
namespace
{
namespace fs = std::filesystem;
using Common::ReadBigEndian;

// The name field ends at 0x20 + 64 = 96, so a boot.bin of this size covers the fields below.
constexpr std::size_t BOOT_MINIMUM_SIZE = 96;
constexpr std::size_t DISC_ID_SIZE = 6;
constexpr std::size_t WII_MAGIC_AT = 0x18;
constexpr u32 WII_MAGIC = 0x5D1C9EA3;
constexpr std::size_t GAMECUBE_MAGIC_AT = 0x1C;
constexpr u32 GAMECUBE_MAGIC = 0xC2339F3D;
constexpr std::size_t GAME_NAME_AT = 0x20;
constexpr std::size_t GAME_NAME_SIZE = 64;

constexpr std::size_t DOL_HEADER_SIZE = 256;
constexpr std::size_t DOL_TEXT_SECTIONS = 7;  // the first ones
constexpr std::size_t DOL_SECTIONS = 18;
// Three tables of 18 four-byte numbers follow one another: 18 * 4 = 0x48, so the addresses start
// at 0x48 and the sizes at 0x90.
constexpr std::size_t DOL_OFFSETS_AT = 0x00;
constexpr std::size_t DOL_ADDRESSES_AT = 0x48;
constexpr std::size_t DOL_SIZES_AT = 0x90;
constexpr std::size_t DOL_ENTRY_POINT_AT = 0xE0;

/// Empty when the section table is sound and the entry point lies in a text section.
std::string CheckDol(const std::vector<u8>& dol)
{
  // The caller must have checked that the file holds the whole header. The numbers are widened to
  // 64 bits because the sum of two 32-bit ones could wrap around and pass the checks below.
  const u64 entry_point = ReadBigEndian<u32>(&dol[DOL_ENTRY_POINT_AT]);
  bool entry_point_found = false;
  for (std::size_t i = 0; i < DOL_SECTIONS; ++i)
  {
    const u64 offset = ReadBigEndian<u32>(&dol[DOL_OFFSETS_AT + 4 * i]);
    const u64 address = ReadBigEndian<u32>(&dol[DOL_ADDRESSES_AT + 4 * i]);
    const u64 size = ReadBigEndian<u32>(&dol[DOL_SIZES_AT + 4 * i]);
    if (size == 0)
      continue;
    // A section may end exactly at 4 GiB: 0xFFFFFF00 + 0x100 is accepted, one byte more is not.
    if (offset == 0 || address == 0 || offset + size > dol.size() || address + size > 1ULL << 32)
      return "malformed DOL section table";
    // The end is exclusive: a section at 0x80003100 with a size of 0x100 holds entry points up to
    // 0x800031FF.
    if (i < DOL_TEXT_SECTIONS && address <= entry_point && entry_point < address + size)
      entry_point_found = true;
  }
  return entry_point_found ? "" : "DOL entry point is outside its text sections";
}

bool IsAsciiAlphanumeric(char c)
{
  return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

// The view points into the vector and must not be used after that is gone or resized.
std::string_view GetText(const std::vector<u8>& bytes, std::size_t offset, std::size_t size)
{
  return std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size())
      .substr(offset, size);
}
}  // namespace

std::optional<std::vector<u8>> ReadFileBytes(const fs::path& file)
{
  std::error_code unreadable;
  std::string contents;
  if (!fs::is_regular_file(file, unreadable) || !FileUtil::LoadFileContents(file, &contents))
    return std::nullopt;
  return std::vector<u8>(contents.begin(), contents.end());
}

ExtractedGameCheck ValidateExtractedGame(const fs::path& folder, const ByteProgress& progress)
{
  const auto fail = [](std::string error) { return ExtractedGameCheck{{}, std::move(error)}; };

  std::error_code error;
  const fs::path root = fs::weakly_canonical(folder, error);
  if (error || !fs::is_directory(root))
    return fail("game root is not a readable directory");

  const fs::path dol_path = root / "sys/main.dol";
  const fs::path files_path = root / "files";
  if (!fs::is_regular_file(dol_path))
    return fail("missing sys/main.dol");
  if (!fs::is_directory(files_path))
    return fail("missing files directory");

  const std::optional<std::vector<u8>> boot = ReadFileBytes(root / "sys/boot.bin");
  const std::optional<std::vector<u8>> dol = ReadFileBytes(dol_path);
  if (!boot || boot->size() < BOOT_MINIMUM_SIZE)
    return fail("missing or malformed sys/boot.bin");
  if (!dol || dol->size() < DOL_HEADER_SIZE)
    return fail("malformed sys/main.dol");
  if (std::string dol_error = CheckDol(*dol); !dol_error.empty())
    return fail(std::move(dol_error));

  ExtractedGame game;
  game.disc_id = GetText(*boot, 0, DISC_ID_SIZE);
  if (!std::ranges::all_of(game.disc_id, IsAsciiAlphanumeric))
    return fail("invalid six-character disc ID in boot.bin");

  // A name that fills its 64 bytes has no zero after it; find then gives npos and the whole field
  // is kept.
  const std::string_view name = GetText(*boot, GAME_NAME_AT, GAME_NAME_SIZE);
  // Only the end is trimmed; the dot holds the start.
  game.game_name = TrimAscii("." + std::string(name.substr(0, name.find('\0')))).substr(1);
  if (game.game_name.empty())
    game.game_name = game.disc_id;

  game.is_wii = ReadBigEndian<u32>(&(*boot)[WII_MAGIC_AT]) == WII_MAGIC;
  if (!game.is_wii && ReadBigEndian<u32>(&(*boot)[GAMECUBE_MAGIC_AT]) != GAMECUBE_MAGIC)
    return fail("boot.bin has neither Wii nor GameCube disc magic");

  game.root = root;
  game.dol_path = dol_path;
  game.entry_point = ReadBigEndian<u32>(&(*dol)[DOL_ENTRY_POINT_AT]);
  game.dol_sha256 = Sha256Hex(*dol);

  // This module is optional: without it both fields stay empty, but one that is there and can't be
  // hashed fails the check.
  if (const fs::path main_rel = files_path / "_Main.rel"; fs::is_regular_file(main_rel))
  {
    const std::optional<std::string> digest = HashFileSha256(main_rel);
    if (!digest)
      return fail("can't hash files/_Main.rel");
    game.main_rel_path = main_rel;
    game.main_rel_sha256 = *digest;
  }

  // The hashes are cached as .files.sha256-cache in the root of the game. That file moves along
  // when the folder is renamed, so a game checked before its renaming needn't be read again.
  const std::optional<std::string> fingerprint = UpdateHashCache(files_path, progress);
  if (!fingerprint)
    return fail("can't hash the files directory");
  game.files_sha256 = *fingerprint;
  return {std::move(game), {}};
}

std::string CheckDiscId(std::string_view disc_id)
{
  if (std::ranges::find(ACCEPTED_DISC_IDS, disc_id) != std::end(ACCEPTED_DISC_IDS))
    return {};
  return "expected disc ID GXQE01,GXQP01, found " + std::string(disc_id);
}

std::string CheckExtractedDiscId(const ExtractedGameCheck& check)
{
  // value() throws without a game, so callers ask IsValid first.
  return CheckDiscId(check.game.value().disc_id);
}
}  // namespace Launcher
