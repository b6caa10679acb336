/*
 * Loads whichever of the two listed module files are in the game folder and switches the flags of
 * a fixed table inside them. The change is made on a copy in memory, and the file is replaced only
 * if at least one flag differed. The first failure ends the loop, so an earlier module may already
 * be switched by then.
 */
#include "launcher/game/PatchCustomizeModule.h"

#include "Common/Files/FileUtil.h"
#include "Common/Types.h"
#include "launcher/Failure.h"

namespace Launcher
{
namespace
{
struct CustomizeModule
{
  const char* path;
  std::size_t flag_table_at;
};
constexpr CustomizeModule MODULES[] = {
    {"files/xqe.customize.rel", 0x2E7F4},
    {"files/xqp.customize.rel", 0x30728},
};

constexpr std::size_t ROWS = 5;
constexpr std::size_t ROW_SIZE = 36;
constexpr std::size_t RECORD_SIZE = 4;
constexpr std::size_t SWITCHED_RECORDS = 8;  // the ninth of a row is something else

// The flag is the low half of a record's last byte.
constexpr u8 FLAG_MASK = 0x0F;
constexpr u8 ENABLED = 0x01;
constexpr u8 DISABLED = 0x0F;

bool SwitchFlags(u8* table, bool enable)
{
  const u8 from = enable ? DISABLED : ENABLED;
  const u8 to = enable ? ENABLED : DISABLED;
  bool changed = false;
  for (std::size_t row = 0; row < ROWS; ++row)
  {
    for (std::size_t i = 0; i < SWITCHED_RECORDS; ++i)
    {
      // Row 1, record 2 starts at 1 * 36 + 2 * 4 = 44, so its flag is in byte 47 of the table.
      u8* const record = table + row * ROW_SIZE + i * RECORD_SIZE;
      u8& flag = record[3];
      // A flag that is neither ENABLED nor DISABLED stays untouched in both directions.
      if (record[0] != 1 || (flag & FLAG_MASK) != from)
        continue;
      // The high half must survive: enabling turns 0x3F into 0x31.
      flag = (flag & ~FLAG_MASK) | to;
      changed = true;
    }
  }
  return changed;
}

/// Empty on success.
std::string PatchModule(const std::filesystem::path& path, std::size_t flag_table_at, bool enable)
{
  std::string contents;
  if (!FileUtil::LoadFileContents(path, &contents))
    return "cannot open " + path.string();
  // The table takes 5 * 36 = 180 bytes, and SwitchFlags itself checks no bounds.
  if (contents.size() < flag_table_at + ROWS * ROW_SIZE)
    return path.string() + " is too small";
  if (!SwitchFlags(reinterpret_cast<u8*>(contents.data()) + flag_table_at, enable))
    return {};

  const auto failure = FileUtil::ReplaceFileContents(path, contents, ".tmp");
  if (!failure)
    return {};
  if (failure->step == FileUtil::ReplaceError::Step::Write)
    return "cannot write temporary " + path.string() + ".tmp";
  return "cannot replace " + path.string() + ": " + failure->error.message();
}
}  // namespace

bool PatchCustomizeModule(const std::filesystem::path& game_folder, bool enable, std::string* error)
{
  for (const CustomizeModule& module : MODULES)
  {
    const std::filesystem::path path = game_folder / module.path;
    if (!std::filesystem::exists(path))
      continue;
    std::string failure = PatchModule(path, module.flag_table_at, enable);
    if (failure.empty())
      continue;
    return Fail(error, std::move(failure));
  }
  return true;
}
}  // namespace Launcher
