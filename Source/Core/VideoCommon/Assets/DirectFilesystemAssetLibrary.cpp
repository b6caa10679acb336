/*
 * Turns an asset id into loaded data: it looks up the id's files, checks that the expected entries
 * are mapped, then reads and parses them into the caller's `data`. Each loader works on an
 * `AssetFiles`, a copy of the id's file map, whose entry checks must pass before a role's path is
 * used. Success is told by a size in bytes and failure by an empty or zero result, after which
 * `data` may be partly filled. `SetAssetFiles` also keeps an index from normalised path to asset
 * ids, through which a reported file change finds the assets to reload.
 */
#include "VideoCommon/Assets/DirectFilesystemAssetLibrary.h"

#include <filesystem>
#include <initializer_list>
#include <optional>
#include <utility>

// An error code is formatted by the first up to version 9, and by the second from 10 on.
#include <fmt/os.h>
#include <fmt/std.h>

#include "Common/Files/RegularFile.h"
#include "Common/Files/UserPaths.h"
#include "Common/Formats/Json.h"
#include "Common/Log.h"
#include "Common/Text.h"
#include "Core/System.h"
#include "VideoCommon/Assets/MaterialAsset.h"
#include "VideoCommon/Assets/MeshAsset.h"
#include "VideoCommon/Assets/ShaderAsset.h"
#include "VideoCommon/Assets/TextureAsset.h"
#include "VideoCommon/Assets/TextureAssetFile.h"
#include "VideoCommon/Resources/CustomResourceManager.h"
#include "VideoCommon/ShaderGen/ShaderIncludeHandler.h"

namespace VideoCommon
{
namespace
{
namespace fs = std::filesystem;
using LoadInfo = CustomAssetLibrary::LoadInfo;

// 2147483648 bytes. The operand is a u64 because the result does not fit in an int.
constexpr u64 MAX_MESH_FILE_SIZE = u64(2) << 30;

/// A kind of file, and what the messages call it.
struct FileRole
{
  // The key in the asset's file map. The three metadata roles share one key and differ only in
  // what the messages call them.
  std::string_view kind;
  const char* entry_name;
  const char* file_name;
};
constexpr FileRole TEXTURE{"texture", "texture", "texture"};
constexpr FileRole TEXTURE_METADATA{"metadata", "metadata", "texture metadata"};
constexpr FileRole SHADER_METADATA{"metadata", "metadata", "shader metadata"};
constexpr FileRole VERTEX_SHADER{"vertex_shader", "vertex shader", "vertex shader source"};
constexpr FileRole PIXEL_SHADER{"pixel_shader", "pixel shader", "pixel shader source"};
constexpr FileRole MESH_METADATA{"metadata", "metadata", "mesh metadata"};
constexpr FileRole MESH{"mesh", "mesh", "mesh"};

/// The files of the asset that is being loaded. Each step logs why it fails.
struct AssetFiles
{
  // `at` throws for a kind that is not mapped, so the role must have been checked first, by `Has`
  // or `contains`.
  const std::string& Path(const FileRole& role) const { return paths.at(std::string(role.kind)); }

  bool HasCount(std::size_t count, const char* count_name) const
  {
    // One entry too many fails the asset just as one too few does. With `Has` for as many roles,
    // this leaves no room for other kinds.
    if (paths.size() != count)
      LogError(LogType::Video, "Asset '{}' expected to have {} files mapped!", id, count_name);
    return paths.size() == count;
  }

  bool Has(std::initializer_list<FileRole> roles) const
  {
    for (const FileRole& role : roles)
    {
      if (paths.contains(std::string(role.kind)))
        continue;
      LogError(LogType::Video, "Asset '{}' expected to have a {} entry mapped!", id,
               role.entry_name);
      return false;
    }
    return true;
  }

  bool HasTexture() const
  {
    // The kind of a second entry is not checked. `LoadTexture` uses it if it is metadata, and
    // `LoadRawTexture` ignores it.
    if (paths.size() == 1 || paths.size() == 2)
      return Has({TEXTURE});
    LogError(LogType::Video,
             "Asset '{}' error - raw texture expected to have one or two files mapped!", id);
    return false;
  }

  /// Only a regular file has a size.
  std::optional<u64> SumSizes(std::initializer_list<FileRole> roles) const
  {
    u64 sum = 0;
    for (const FileRole& role : roles)
    {
      std::error_code error;
      // On an error `file_size` gives the largest value of its type, which spoils the sum, but the
      // sum is dropped below. Files of 200, 1000 and 3000 bytes give 4200.
      sum += fs::file_size(Path(role), error);
      if (!error)
        continue;
      LogError(LogType::Video, "Asset '{}' error - failed to get {} file size with error '{}'!", id,
               role.file_name, error);
      return std::nullopt;
    }
    return sum;
  }

  std::optional<JsonObject> ReadJson(const FileRole& role, bool is_material = false) const
  {
    picojson::value root;
    std::string error;
    if (!Common::ParseJsonFile(Path(role), &root, &error, Common::MAX_MOD_JSON_SIZE))
    {
      LogError(LogType::Video,
               "Asset '{}' error -  {}failed to load the json file '{}', due to parse error: {}",
               id, is_material ? "material " : "", Path(role), error);
      return std::nullopt;
    }
    if (!root.is<JsonObject>())
    {
      LogError(LogType::Video,
               "Asset '{}' error - {} failed to load the json file '{}', due to root not being an "
               "object!",
               id, is_material ? "material" : "", Path(role));
      return std::nullopt;
    }
    return std::move(root.get<JsonObject>());
  }

  template <typename Data>
  bool ReadMetadata(const FileRole& role,
                    bool (*parse)(const std::string&, const JsonObject&, Data*), Data* data) const
  {
    // `json` lives only until this returns, so `parse` must copy whatever it keeps.
    const std::optional<JsonObject> json = ReadJson(role);
    return json && parse(id, *json, data);
  }

  bool ReadSource(const FileRole& role, std::string* source) const
  {
    std::optional<std::string> text = FileUtil::ReadTextFile(Path(role));
    if (!text)
    {
      LogError(LogType::Video, "Asset '{}' error -  failed to load the {} file '{}',", id,
               role.entry_name, Path(role));
      return false;
    }
    *source = std::move(*text);
    return true;
  }

  /// The bytes of all its levels.
  std::optional<u64> ReadTexture(AbstractTextureKind kind, CustomTextureData* data) const
  {
    // Trimming comes before counting, so the sum covers just the levels that stay. One slice with
    // levels of 64, 16 and 4 bytes gives 84.
    if (!ReadTextureAssetFile(id, Path(TEXTURE), kind, data) || !TrimInvalidMipLevels(id, data))
      return std::nullopt;
    u64 bytes = 0;
    for (const CustomTextureData::Slice& slice : data->slices)
    {
      for (const CustomTextureData::Level& level : slice.levels)
        bytes += level.data.size();
    }
    return bytes;
  }

  bool ReadMesh(MeshAssetData* data) const
  {
    const std::optional<std::string> file =
        FileUtil::ReadRegularFile(Path(MESH), MAX_MESH_FILE_SIZE);
    if (!file)
    {
      LogError(LogType::Video, "Asset '{}' error - failed to open mesh file '{}'!", id, Path(MESH));
      return false;
    }
    // The span points into `file`, which is gone after the return. `FromBinary` copies the bytes
    // out, so nothing in `data` refers to it.
    if (!MeshAssetData::FromBinary({reinterpret_cast<const u8*>(file->data()), file->size()}, data))
    {
      LogError(LogType::Video, "Asset '{}' error -  failed to load the mesh file '{}'!", id,
               Path(MESH));
      return false;
    }
    return true;
  }

  // A reference, so the string must outlive this object. The map is a copy, so a `SetAssetFiles`
  // during a load does not change the files under it.
  const std::string& id;
  AssetFileMap paths;
};

/// "a/./b" and "a//b" are "a/b". Links stay unresolved, as they do in what the watcher reports.
std::string ToIndexKey(std::string_view path)
{
  // Works on the text alone, so the file need not exist. Whatever writes or searches the index
  // must use this, or one file would have two keys.
  return fs::path(path).lexically_normal().string();
}
}  // namespace

DirectFilesystemAssetLibrary::~DirectFilesystemAssetLibrary()
{
  // This class's members are destroyed before its watcher base. A change reported in between would
  // reach `OnPathChanged` with the index and its lock already gone.
  StopWatching();
}

LoadInfo DirectFilesystemAssetLibrary::LoadRawTexture(const std::string& asset_id,
                                                      CustomTextureData* data)
{
  const AssetFiles files{asset_id, GetAssetFiles(asset_id)};
  if (!files.HasTexture())
    return {};
  return {files.ReadTexture(AbstractTextureKind::Texture2D, data).value_or(0)};
}

LoadInfo DirectFilesystemAssetLibrary::LoadTexture(const std::string& asset_id,
                                                   TextureAssetData* data)
{
  const AssetFiles files{asset_id, GetAssetFiles(asset_id)};
  if (!files.HasTexture())
    return {};

  // Stays 0 without a metadata file, so the sum at the end works in both cases.
  std::optional<u64> metadata_size = 0;
  if (files.paths.contains(std::string(TEXTURE_METADATA.kind)))
  {
    metadata_size = files.SumSizes({TEXTURE_METADATA});
    // The metadata has to be read before the texture, because `data->type` decides what kind the
    // texture file is read as.
    if (!metadata_size || !files.ReadMetadata(TEXTURE_METADATA, TextureAssetData::FromJson, data))
      return {};
  }
  else
  {
    data->type = AbstractTextureKind::Texture2D;
    data->sampler = RenderState::GetLinearSamplerState();
  }

  // Metadata counts by its file size and the texture by its levels in memory: 300 bytes of
  // metadata and 4096 bytes of levels give 4396.
  const std::optional<u64> texture_size = files.ReadTexture(data->type, &data->texture_data);
  return {texture_size ? *metadata_size + *texture_size : 0};
}

LoadInfo DirectFilesystemAssetLibrary::LoadShader(const std::string& asset_id, ShaderData* data)
{
  const AssetFiles files{asset_id, GetAssetFiles(asset_id)};
  const auto roles = {SHADER_METADATA, VERTEX_SHADER, PIXEL_SHADER};
  if (!files.HasCount(roles.size(), "three") || !files.Has(roles))
    return {};
  // The sizes are asked first, so a file that has none stops the load before anything is read.
  // Only the three mapped files count, not what they include.
  const std::optional<u64> size = files.SumSizes(roles);
  if (!size || !files.ReadSource(VERTEX_SHADER, &data->vertex_source) ||
      !files.ReadSource(PIXEL_SHADER, &data->pixel_source) ||
      !files.ReadMetadata(SHADER_METADATA, ShaderData::ParseJson, data))
  {
    return {};
  }

  // Only the pixel shader's folder is passed on, not the vertex shader's: "mods/a/x.glsl" gives
  // "mods/a". The system folder must end in a separator, since none is added here.
  data->include_handler = std::make_unique<ShaderIncludeHandler>(
      fs::path(files.Path(PIXEL_SHADER)).parent_path().string(),
      FileUtil::GetSysFolder() + "GraphicMods/Builtin/Shaders");
  return {*size};
}

LoadInfo DirectFilesystemAssetLibrary::LoadMaterial(const std::string& asset_id, MaterialData* data)
{
  const AssetFiles files{asset_id, GetAssetFiles(asset_id)};
  if (files.paths.size() != 1)
  {
    LogError(LogType::Video, "Asset '{}' error - material expected to have one file mapped!",
             asset_id);
    return {};
  }

  // Its one file may be entered under any kind.
  const FileRole material{files.paths.begin()->first, "material", "material"};
  // `material.kind` is a view of the key inside `files.paths`, so it is valid only as long as
  // `files` is.
  const std::optional<u64> size = files.SumSizes({material});
  const std::optional<JsonObject> json = size ? files.ReadJson(material, true) : std::nullopt;
  if (!json)
    return {};
  if (!MaterialData::ParseJson(asset_id, *json, data))
  {
    LogError(LogType::Video,
             "Asset '{}' error -  material failed to load the json file '{}', as material json "
             "could not be parsed!",
             asset_id, files.Path(material));
    return {};
  }
  return {*size};
}

LoadInfo DirectFilesystemAssetLibrary::LoadMesh(const std::string& asset_id, MeshAssetData* data)
{
  const AssetFiles files{asset_id, GetAssetFiles(asset_id)};
  const auto roles = {MESH_METADATA, MESH};
  if (!files.HasCount(roles.size(), "two") || !files.Has(roles))
    return {};
  const std::optional<u64> size = files.SumSizes(roles);
  // The mesh file fills the chunks and the metadata fills the material mapping. Neither reader
  // needs the other's result.
  if (!size || !files.ReadMesh(data) ||
      !files.ReadMetadata(MESH_METADATA, MeshAssetData::FromJson, data))
  {
    return {};
  }
  return {*size};
}

void DirectFilesystemAssetLibrary::SetAssetFiles(const std::string& asset_id, AssetFileMap files)
{
  // Most mods are written on Windows.
  for (auto& [kind, path] : files)
    Common::ReplaceBackslashesInPlace(&path);

  // Fetched before the index lock is taken, so this method never holds both locks at once.
  const AssetFileMap old_files = GetAssetFiles(asset_id);
  {
    std::lock_guard lock(m_path_index_lock);
    // Erasing has to come before inserting. When {a.png} becomes {a.png, b.json}, the id leaves
    // a.png and is put back; the other way round, a.png would lose it. Sets that become empty stay
    // in the index and cause no reloads.
    for (const auto& [kind, path] : old_files)
      m_asset_ids_by_path[ToIndexKey(path)].erase(asset_id);
    for (const auto& [kind, path] : files)
      m_asset_ids_by_path[ToIndexKey(path)].insert(asset_id);
  }
  std::lock_guard lock(m_asset_files_lock);
  m_asset_files[asset_id] = std::move(files);
}

AssetFileMap DirectFilesystemAssetLibrary::GetAssetFiles(const std::string& asset_id) const
{
  // The caller gets a copy, so slow file reads happen without the lock.
  std::lock_guard lock(m_asset_files_lock);
  const auto found = m_asset_files.find(asset_id);
  return found != m_asset_files.end() ? found->second : AssetFileMap{};
}

void DirectFilesystemAssetLibrary::OnPathChanged(std::string_view path)
{
  const std::string key = ToIndexKey(path);
  std::lock_guard lock(m_path_index_lock);
  // `find` is used because `[]` would add an entry for each unrelated file saved in a watched
  // folder.
  const auto found = m_asset_ids_by_path.find(key);
  if (found == m_asset_ids_by_path.end())
    return;
  // Several assets may share a file, and each is reloaded. The index lock is held meanwhile and is
  // not recursive, so `ReloadAsset` must not lead back to `SetAssetFiles` on this thread.
  for (const std::string& asset_id : found->second)
    Core::System::GetInstance().GetCustomResourceManager().ReloadAsset(asset_id);
}
}  // namespace VideoCommon
