#pragma once

#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>

#include "Common/Files/FilesystemWatcher.h"
#include "VideoCommon/Assets/AssetFileMap.h"
#include "VideoCommon/Assets/CustomAssetLibrary.h"

namespace VideoCommon
{
/// Reads assets from plain files, and has an asset reloaded when one of its files is saved below a
/// folder that the owner has asked it to `Watch`.
class DirectFilesystemAssetLibrary final : public CustomAssetLibrary,
                                           public Common::FilesystemWatcher
{
public:
  ~DirectFilesystemAssetLibrary() override;

  LoadInfo LoadRawTexture(const std::string& asset_id, CustomTextureData* data) override;
  LoadInfo LoadTexture(const std::string& asset_id, TextureAssetData* data) override;
  LoadInfo LoadShader(const std::string& asset_id, ShaderData* data) override;
  LoadInfo LoadMaterial(const std::string& asset_id, MaterialData* data) override;
  LoadInfo LoadMesh(const std::string& asset_id, MeshAssetData* data) override;

  /// Replaces the asset's files. Whether they exist is found when it is loaded.
  void SetAssetFiles(const std::string& asset_id, AssetFileMap files);
  /// Empty for an unknown id.
  AssetFileMap GetAssetFiles(const std::string& asset_id) const;

private:
  void OnPathChanged(std::string_view path) override;

  mutable std::mutex m_asset_files_lock;  // nothing is locked inside it
  std::map<std::string, AssetFileMap> m_asset_files;

  std::mutex m_path_index_lock;  // the asset cache's dirty lock is taken inside it
  std::map<std::string, std::set<std::string>> m_asset_ids_by_path;
};
}  // namespace VideoCommon
