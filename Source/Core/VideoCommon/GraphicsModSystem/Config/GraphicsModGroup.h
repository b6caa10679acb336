#pragma once

#include <map>
#include <set>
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

  /// Once. A mod that can't be read is left out; after a group file that can't, all are.
  void Load();

  const std::vector<GraphicsMod>& GetModList() const { return m_mods; }
  /// Null for none; of two, the later.
  const GraphicsMod* FindMod(const std::string& full_path) const;

  u32 GetChangeCount() const { return m_change_count; }
  void ReplaceChangeCount(u32 count) { m_change_count = count; }

  /// Of the group file.
  std::string GetFilePath() const;

private:
  bool AddModsFromGroupFile(std::set<std::string>* known_paths);
  void AddModsFromFolder(const std::string& folder, ModSource source,
                         const std::set<std::string>& known_paths);

  std::string m_game_id;
  std::vector<GraphicsMod> m_mods;
  std::map<std::string, std::size_t> m_index_by_path;
  u32 m_change_count = 0;
};
