/*
 * Carries out a copy from the EFB to guest memory by describing it completely before anything is
 * copied. The registers and the request are gathered into one `EFBCopy`, whose destination is then
 * checked. Graphics mods may resize or cancel it, and the texture cache makes what is left. If the
 * cache returns an entry, the mods' materials are drawn onto it last.
 */
#include "VideoCommon/Feed/CopyEFB.h"

#include <algorithm>
#include <array>
#include <optional>

#include "Common/Log.h"
#include "Common/Math/SaturatingCast.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModManager.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Resources/MaterialResource.h"
#include "VideoCommon/Textures/EFBCopy.h"
#include "VideoCommon/Textures/TextureCacheBase.h"
#include "VideoCommon/Textures/TextureGeometry.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
/// The size of the result, and where it lies in memory.
void SetDestination(EFBCopy& copy, u32 address)
{
  // Halving rounds up, so that an odd last row or column still counts: 5 becomes 3.
  const auto shrink = [&](int side) { return u32(copy.scale_by_half ? (side + 1) / 2 : side); };
  copy.native_width = shrink(copy.source.GetWidth());
  // A scaled height beyond 16 bits stops at 65535 instead of wrapping round to a small one that
  // would pass the later check.
  copy.native_height =
      Common::SaturatingCast<u16>(float(shrink(copy.source.GetHeight())) * copy.y_scale);

  // The scale enlarges only the scaled size. The layout in guest memory below comes from the
  // native size, and so stays the same at any internal resolution.
  const u32 scale =
      g_active_video_settings.efb_scaled_copy ? g_framebuffer_manager->GetEFBScale() : 1;
  copy.scaled_width = copy.native_width * scale;
  copy.scaled_height = copy.native_height * scale;

  const TextureFormat format = copy.texture_format;
  // The stride register counts units of 32 bytes: 40 means 1280 bytes from one row of blocks to
  // the next.
  copy.destination = {
      .address = ToPhysicalAddress(address),
      .bytes_per_row = GetBlocksPerRow(format, copy.native_width) * GetBytesPerBlock(format),
      .count = GetRowsOfBlocks(format, copy.native_height),
      .stride = bpmem.copy_stride * 32,
  };
}

EFBCopy DescribeCopy(const EFBCopyRequest& request, TextureFormat texture_format)
{
  const bool is_xfb = texture_format == TextureFormat::XFB;
  const bool is_depth = bpmem.pe_control.pixel_format == PixelFormat::Z24;
  // An XFB ignores the half scale bit, and in turn is the only copy that takes the vertical scale
  // of the request.
  const bool is_half = bpmem.copy_trigger.half_scale && !is_xfb;
  const CopyFilterCoefficients filter = CopyFilterCoefficients::FromBP(bpmem);

  EFBCopy copy{
      .params = {.efb_format = bpmem.pe_control.pixel_format,
                 .copy_format = request.format,
                 .depth = is_depth,
                 .yuv = request.intensity && !is_xfb,
                 .all_copy_filter_coefs_needed = filter.NeedsAdjacentRows(),
                 .copy_filter_can_overflow = filter.CanOverflow(),
                 .apply_gamma = request.gamma != 1.0f},
      .source = bpmem.CopyRectangle(),
      .scale_by_half = is_half,
      // The average of two depths is the depth of nothing.
      .linear_filter = !is_depth && (is_half || g_framebuffer_manager->GetEFBScale() > 1),
      .y_scale = is_xfb ? request.y_scale : 1.0f,
      .gamma = request.gamma,
      .clamp_top = bpmem.copy_trigger.clamp_top,
      .clamp_bottom = bpmem.copy_trigger.clamp_bottom,
      .filter = filter,
      .texture_format = texture_format,
      .destination = {},
  };
  // Has to come last, as it works from the source, scales and format filled in above.
  SetDestination(copy, request.address);
  return copy;
}

/// Null for a copy that can be made.
const char* FindFault(const GuestRows& destination)
{
  if (destination.bytes_per_row == 0 || destination.count == 0)
    return "it is empty";
  // These are rows of blocks, not of pixels.
  if (destination.count > MAX_COPY_ROWS)
    return "it has too many rows";
  if (!destination.Find())
    return "it is not all in RAM";
  return nullptr;
}

void LogSkipped(const EFBCopyRequest& request, const char* fault)
{
  LogError(LogType::Video, "Skipping EFB copy of format {} to {:#010x}: {}", u32(request.format),
           request.address, fault);
}

GraphicsModManager::Actions FindModActions(const EFBCopy& copy)
{
  if (!g_active_video_settings.graphics_mods_enabled)
    return {};
  // The key uses the native size, so a mod finds the same copy whatever the resolution scale is.
  const auto key =
      FramebufferKey::OfCopy(copy.native_width, copy.native_height, copy.texture_format);
  return copy.texture_format == TextureFormat::XFB ? g_graphics_mod_manager->GetXFBActions(key)
                                                   : g_graphics_mod_manager->GetEFBActions(key);
}

/// False when the copy is not to be made.
bool LetModsAdjust(EFBCopy& copy, GraphicsModManager::Actions actions)
{
  // The actions get the addresses of this flag and of the scaled size, so what they write takes
  // effect in the copy directly. Each action runs, even after an earlier one has asked to skip.
  bool skip = false;
  EFBArguments arguments{copy.native_width, copy.native_height, &skip, &copy.scaled_width,
                         &copy.scaled_height};
  for (GraphicsModAction* const action : actions)
    action->OnEFB(&arguments);

  // This also holds without mods, where a large scale alone could exceed what the backend can
  // create. The native size is left as it is.
  copy.scaled_width = std::clamp(copy.scaled_width, 1u, g_backend_info.max_texture_size);
  copy.scaled_height = std::clamp(copy.scaled_height, 1u, g_backend_info.max_texture_size);
  return !skip;
}

void DrawModMaterials(TCacheEntry& entry, GraphicsModManager::Actions actions)
{
  for (GraphicsModAction* const action : actions)
  {
    // A fresh slot for each action keeps one action's material from being drawn again for the
    // next. A material that isn't ready is passed over, not waited for.
    MaterialArguments slot;
    action->OnCustomMaterial(&slot);
    if (slot.material && slot.material->GetState() == VideoCommon::Resource::State::Ready)
      g_texture_cache->DrawMaterial(entry, *slot.material);
  }
}
}  // namespace

void CopyEFB(const EFBCopyRequest& request)
{
  // What the guest drew before the copy must be in the EFB before it is read.
  g_vertex_manager->Flush();
  if (!g_framebuffer_manager->HasEFB())
    return;

  const std::optional<TextureFormat> texture_format = GetTextureFormatOfCopy(request.format);
  if (!texture_format)
    return LogSkipped(request, "there is no such format");

  EFBCopy copy = DescribeCopy(request, *texture_format);
  if (const char* const fault = FindFault(copy.destination))
    return LogSkipped(request, fault);

  const GraphicsModManager::Actions actions = FindModActions(copy);
  // The clamping in here is needed even when no action was found. After a skip the texture cache
  // is not told of the copy at all.
  if (!LetModsAdjust(copy, actions))
    return;
  if (const TextureCacheBase::Entry entry = g_texture_cache->TakeEFBCopy(copy))
    DrawModMaterials(*entry, actions);
}
