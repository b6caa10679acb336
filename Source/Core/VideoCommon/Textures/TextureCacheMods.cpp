// What the texture cache does for graphics mods.
#include <utility>

#include "VideoCommon/GraphicsModSystem/Config/GraphicsModGroup.h"
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModManager.h"
#include "VideoCommon/Resources/MaterialPass.h"
#include "VideoCommon/Textures/TextureCacheBase.h"
#include "VideoCommon/VideoSettings.h"

u32 TextureCacheBase::GetModChangeCount()
{
  const auto& group = g_active_video_settings.graphics_mod_group;
  // Without a mod group the count is 0, so callers need no test for one.
  return group ? group->GetChangeCount() : 0;
}

// The name is returned for GetTexture to store, since no entry exists yet when the actions run. It
// is empty while mods are disabled.
std::string TextureCacheBase::AnnounceCreation(const TextureInfo& info)
{
  if (!g_active_video_settings.graphics_mods_enabled)
    return {};

  std::string name = info.CalculateNameParts().GetFullName();
  TextureCreateArguments arguments{name, info.GetRawWidth(), info.GetRawHeight()};
  for (GraphicsModAction* const action : g_graphics_mod_manager->GetTextureCreateActions(name))
    action->OnTextureCreate(&arguments);
  return name;
}

void TextureCacheBase::AnnounceFirstLoad(TCacheEntry& entry, const TextureInfo& info)
{
  // The flag is set only if mods are enabled, as the first test ends the expression otherwise. An
  // entry loaded before they are switched on is thus still announced, once, at its next full load.
  if (!g_active_video_settings.graphics_mods_enabled || std::exchange(entry.load_announced, true))
    return;

  // A name from GetTexture or NameCopy is kept. It is empty if mods were off when the entry was
  // made.
  if (entry.texture_name.empty())
    entry.texture_name = info.CalculateNameParts().GetFullName();
  TextureLoadArguments arguments{entry.texture_name};
  for (GraphicsModAction* const action :
       g_graphics_mod_manager->GetTextureLoadActions(entry.texture_name))
  {
    action->OnTextureLoad(&arguments);
  }
}

void TextureCacheBase::NameCopy(TCacheEntry& entry)
{
  if (!g_active_video_settings.graphics_mods_enabled)
    return;
  const auto key = FramebufferKey::OfCopy(entry.native_width, entry.native_height, entry.format);
  // The name is built from size and format alone, so different copies of one kind share it, and
  // actions that match it apply to all of them.
  entry.texture_name = fmt::format("{}_{}x{}_{}", entry.xfb_copy ? "xfb1" : "efb1", key.width,
                                   key.height, u32(key.format));
}

void TextureCacheBase::DrawMaterial(TCacheEntry& copy,
                                    const VideoCommon::MaterialResource& material)
{
  const Entry scratch = AllocateEntry(copy.texture->GetConfig());
  // Without a scratch texture the passes don't run, and the copy keeps its picture.
  if (!scratch)
    return;
  VideoCommon::DrawMaterialPasses(material, *copy.framebuffer, *scratch->texture);

  // Older copies that it covers in part show it as it was.
  for (TCacheEntry* const older : copy.references)
  {
    // Entries that the copy can't be pasted into are left alone, and only changed ones are
    // finished for sampling.
    if (PasteCopy(*older, copy))
      older->texture->FinishRendering();
  }
}
