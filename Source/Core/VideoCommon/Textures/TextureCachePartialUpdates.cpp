// Games put a texture together from several EFB copies. This pastes those copies into its entry, so
// that they show at their own resolution.
#include <algorithm>
#include <utility>

#include "Common/Alert.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Textures/TextureCacheBase.h"
#include "VideoCommon/Textures/TextureGeometry.h"

namespace
{
using Rectangle = Common::Rectangle<int>;

struct Placement
{
  Rectangle source;       // in the copy
  Rectangle destination;  // in the target
};

/// In the guest's texels. The two have the same blocks and the same stride. Nothing when no row of
/// the copy starts inside the target, or their blocks don't meet.
std::optional<Placement> PlaceCopy(const TCacheEntry& target, const TCacheEntry& copy)
{
  const int block_bytes = int(GetBytesPerBlock(target.format));
  const int blocks_per_row = int(GetBlocksPerRow(target.format, target.native_width));

  // Where the copy's first block lies in the target's grid; above it, if it starts earlier.
  const int distance = int(copy.addr) - int(target.addr);
  if (distance % block_bytes != 0)
    return {};
  const int offset = distance / block_bytes;
  const int column = (offset % blocks_per_row + blocks_per_row) % blocks_per_row;
  const int left = column * int(GetBlockWidthInTexels(target.format));
  const int top = (offset - column) / blocks_per_row * int(GetBlockHeightInTexels(target.format));

  const Rectangle to =
      Rectangle{left, top, left + int(copy.native_width), top + int(copy.native_height)}.ClampedTo(
          {0, 0, int(target.native_width), int(target.native_height)});
  if (to.IsEmpty())
    return {};
  return Placement{{0, to.top - top, to.GetWidth(), to.bottom - top}, to};
}

bool IsScaled(const TCacheEntry& entry)
{
  return !entry.HasNativeSize(entry.texture->GetWidth(), entry.texture->GetHeight());
}

bool Holds(const TCacheEntry& entry, const Rectangle& rect)
{
  return rect.ClampedTo(entry.texture->GetRect()) == rect;
}
}  // namespace

TextureCacheBase::Entry TextureCacheBase::ApplyPartialTextureUpdates(const Entry& entry,
                                                                     const TextureInfo& info,
                                                                     const Lookup& lookup)
{
  TCacheEntry& target = *entry;
  if (!std::exchange(target.may_have_overlapping_copies, false) || target.IsCopy() ||
      lookup.next_level_is_copy)
  {
    return entry;
  }
  if (target.IsLocked())
  {
    Common::ShowWarning(
        LogType::Alert,
        "TextureCache: PartialTextureUpdates of locked textures is not implemented");
    return nullptr;
  }

  auto [position, last] = EntriesNear(target.addr, target.size_in_bytes);
  while (position != last)
  {
    const Entry copy = position->second;
    const bool is_inside = copy->IsCopy() && !copy->references.contains(&target) &&
                           copy->memory_stride == target.BytesPerRow() &&
                           copy->GetRows().Overlaps(target.GetRows());
    if (is_inside && copy->ComputeHash() != copy->hash)
    {
      position = InvalidateEntry(position);
      continue;
    }
    const Entry image = is_inside ? ConvertCopy(copy, info, lookup) : nullptr;
    if (image && PasteCopy(target, *image))
    {
      copy->CreateReference(target);
      copy->frame_count = 0;
    }
    ++position;
  }
  return entry;
}

bool TextureCacheBase::UpdateCopy(TCacheEntry& older, TCacheEntry& newer)
{
  const bool is_alike = older.efb_copy && older.format == newer.format &&
                        older.memory_stride == older.BytesPerRow() &&
                        older.memory_stride == newer.memory_stride;
  if (!is_alike || older.hash != older.ComputeHash())
    return false;
  // The rest of its last blocks, and rows that go on at the other side, would be missing.
  const std::optional<Placement> placement = PlaceCopy(older, newer);
  if (newer.native_width % GetBlockWidthInTexels(newer.format) != 0 ||
      newer.native_height % GetBlockHeightInTexels(newer.format) != 0 || !placement ||
      u32(placement->destination.GetWidth()) != newer.native_width || !PasteCopy(older, newer))
  {
    return false;
  }
  older.texture->FinishRendering();
  older.conversions.clear();
  newer.CreateReference(older);
  return true;
}

bool TextureCacheBase::PasteCopy(TCacheEntry& target, TCacheEntry& copy)
{
  std::optional<Placement> placement = PlaceCopy(target, copy);
  if (!placement)
    return false;
  auto& [source, destination] = *placement;

  if (IsScaled(target) || IsScaled(copy))
  {
    const FramebufferManager& efb = *g_framebuffer_manager;
    for (TCacheEntry* entry : {&target, &copy})
    {
      ScaleEntryTo(*entry, efb.ScaleEFBCoordinate(entry->native_width),
                   efb.ScaleEFBCoordinate(entry->native_height));
    }
    source = efb.ScaleEFBRectangle(source);
    destination = efb.ScaleEFBRectangle(destination);
  }
  if (!Holds(copy, source) || !Holds(target, destination))
    return false;
  // A replacement may be compressed.
  if (target.texture->GetFormat() != copy.texture->GetFormat())
    return false;

  const u32 layers = std::min(target.texture->GetLayers(), copy.texture->GetLayers());
  for (u32 layer = 0; layer < layers; ++layer)
  {
    target.texture->CopyRectangleFromTexture(copy.texture.get(), source, layer, 0, destination,
                                             layer, 0);
  }
  return true;
}
