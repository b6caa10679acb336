#pragma once

#include <optional>
#include <string>
#include <vector>

#include "Common/Types.h"
#include "VideoCommon/GraphicsModSystem/Config/GraphicsModAsset.h"
#include "VideoCommon/GraphicsModSystem/Config/GraphicsModFeature.h"
#include "VideoCommon/GraphicsModSystem/Config/GraphicsTargetGroup.h"

enum class ModSource : u32
{
  User = 0,
  System = 1,  // came with the program
};

/// Ends with "/". The user's is empty without a user directory.
std::string GetModBaseFolder(ModSource source);

/// What a mod's "metadata.json" says, and what the player has chosen for it in the game's group
/// file. One fault in the former makes the whole mod unusable, and is logged.
struct GraphicsMod
{
  /// `path` begins with the base folder of `source`.
  static std::optional<GraphicsMod> LoadFromFile(const std::string& path, ModSource source);
  /// The mod that an entry of the group file names, without the entry's settings.
  static std::optional<GraphicsMod> LoadFromGroupEntry(const picojson::object& entry);

  bool ReadDefinition(const picojson::object& root);
  void ReadGroupEntrySettings(const picojson::object& entry);

  /// Of its file, with links left as they are.
  std::string GetFullPath() const;

  std::string title;
  std::string author;
  std::string description;
  bool enabled = false;
  u16 weight = 0;  // the lighter mod acts first
  std::string relative_path;
  ModSource source = ModSource::User;
  std::vector<GraphicsTargetGroup> groups;
  std::vector<GraphicsModFeature> features;
  std::vector<GraphicsModAsset> assets;
};
