#pragma once

#include <map>
#include <string>
#include <vector>

#include "Common/Types.h"
#include "VideoCommon/GraphicsModSystem/Config/GraphicsMod.h"

/// The graphics mods of one game, in the order in which they act: those that its group file lists,
/// which the launcher writes, and the others that lie in its folders, which stay disabled.
class GraphicsModGroup
{
public:
  explicit GraphicsModGroup(std::string game_id);

  /// Once. A mod that can't be read is left out; after a group file that can't, all are. Of two
  /// entries for one file the later counts.
  void Load();

  const std::vector<GraphicsMod>& GetModList() const { return m_mods; }
  /// Null for none; of two, the later.
  const GraphicsMod* FindMod(const std::string& full_path) const;

  u32 GetChangeCount() const { return m_change_count; }
  void ReplaceChangeCount(u32 count) { m_change_count = count; }

  /// Of the group file.
  std::string GetFilePath() const;

private:
  /// `listed_files` gets the real path of each mod's file, and the mod's place in the list.
  bool AddModsFromGroupFile(std::map<std::string, std::size_t>* listed_files);

  std::string m_game_id;
  std::vector<GraphicsMod> m_mods;
  std::map<std::string, std::size_t> m_index_by_path;
  u32 m_change_count = 0;
};
