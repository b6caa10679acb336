// Decoded textures as PNG files, under the names by which a texture pack replaces them.
#include "Common/Config/Layers.h"
#include "Common/Files/FileUtil.h"
#include "Common/Files/FolderWalk.h"
#include "Common/Files/UserPaths.h"
#include "Common/Log.h"
#include "Common/Text.h"
#include "Core/Config/GraphicsSettings.h"
#include "VideoCommon/Textures/TextureCacheBase.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
/// Of the files that earlier runs have left, wherever they have been sorted to.
std::unordered_set<std::string> FindDumpedNames(const std::string& folder)
{
  // Only the bare file name is kept, without folder or extension, so that it compares equal to
  // what DumpFileName gives even if the file was moved to a subfolder.
  std::unordered_set<std::string> names;
  for (const std::string& path : Common::DoFileSearch({folder}, {".png"}, true))
  {
    std::string name;
    Common::SplitPath(path, nullptr, &name, nullptr);
    names.insert(std::move(name));
  }
  LogNotice(LogType::Video, "Found {} dumped textures that will not be re-dumped.", names.size());
  return names;
}
}  // namespace

std::string DumpFileName(const std::string& full_name, u32 level, bool arbitrary_mipmaps)
{
  // Level 2 of a texture with arbitrary mipmaps gets "_arb_mip2" after its name. The base level
  // gets no level suffix.
  return full_name + (arbitrary_mipmaps ? "_arb" : "") +
         (level > 0 ? fmt::format("_mip{}", level) : "");
}

void TextureCacheBase::DumpLevels(const TCacheEntry& entry, const TextureInfo& info)
{
  const VideoSettings& settings = g_active_video_settings;
  const std::string name = info.CalculateNameParts().GetFullName();
  for (u32 level = 0; level < info.GetLevelCount(); ++level)
  {
    // The base level and the smaller ones have separate settings, so either kind can be dumped
    // without the other.
    if (level == 0 ? settings.dump_base_textures : settings.dump_mip_textures)
      DumpTexture(*entry.texture, name, level, entry.arbitrary_mipmaps);
  }
}

void TextureCacheBase::DumpTexture(const AbstractTexture& texture, const std::string& full_name,
                                   u32 level, bool arbitrary_mipmaps)
{
  const std::string folder =
      FileUtil::LookUpUserPath(FileUtil::UserPathIndex::TextureDumps) + Config::GetGameId();
  // The folder is searched when no names are known yet. After that the set alone decides, and
  // files removed while it is filled are not noticed.
  if (m_dumped_texture_names.empty())
  {
    if (!FileUtil::IsDirectory(folder))
      FileUtil::CreateDir(folder);
    m_dumped_texture_names = FindDumpedNames(folder);
  }

  const std::string name = DumpFileName(full_name, level, arbitrary_mipmaps);
  // The insertion is both test and record: it succeeds once for each name, so a texture that is
  // decoded again is not saved again.
  if (m_dumped_texture_names.insert(name).second)
  {
    texture.Save(fmt::format("{}/{}.png", folder, name), level,
                 GraphicsSettings::TexturePNGCompressionLevel.Get());
  }
}
