#pragma once

#include <filesystem>
#include <string>

#include "Common/Swap.h"
#include "TemporaryFolder.h"

/// The smallest extracted game that passes the check.
struct SmallGame
{
  explicit SmallGame(const std::string& disc_id = "GXQE01")
  {
    boot.replace(0, 6, disc_id);
    Common::WriteBigEndian<u32>(&boot[0x1C], 0xC2339F3D);
    boot.replace(0x20, 10, "Small game");

    SetDolWord(0x00, 0x100);  // the first text section: offset, address, size
    SetDolWord(0x48, 0x80003100);
    SetDolWord(0x90, 0x20);
    SetDolWord(0xE0, 0x80003100);
  }
  void SetDolWord(std::size_t at, u32 value) { Common::WriteBigEndian<u32>(&dol[at], value); }

  /// Makes the game folder `name` and returns its path.
  std::filesystem::path Write(const TemporaryFolder& folder, const std::string& name) const
  {
    folder.Write(name + "/sys/boot.bin", boot);
    folder.Write(name + "/sys/main.dol", dol);
    folder.Write(name + "/files/course.bin", "a course");
    return folder / name;
  }

  std::string boot = std::string(0x440, '\0');
  std::string dol = std::string(0x120, '\0');
};
