/*
 * Records copies between textures, resolves of multisampled ones, and uploads from CPU memory.
 * `Load` first writes the rows into an upload buffer, either the shared ring or one made for the
 * occasion, and then records a copy from there into the texture. Textures are put into the
 * matching copy or resolve state before the command is recorded; a source returns to its former
 * state afterwards, while a destination is left for its next use to transition.
 */
#include <algorithm>
#include <optional>
#include <span>

#include "Common/Align.h"
#include "VideoBackends/D3D12/DX12Texture.h"
#include "VideoBackends/D3D12/Device/Buffers.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoBackends/D3D12/Device/DeviceResultFormatter.h"
#include "VideoBackends/D3DCommon/Box.h"
#include "VideoBackends/D3DCommon/Formats.h"

namespace D3D12
{
namespace
{
/// From this size on an upload gets a buffer of its own, so that it doesn't crowd the ring.
constexpr u32 LARGE_UPLOAD_SIZE = 4 << 20;

/// Rows of blocks on their way into an upload buffer.
struct Rows
{
  // May be shorter than `count` full strides; `WriteTo` stops where it ends.
  std::span<const u8> source;
  u32 source_stride;
  u32 count;

  // Rounds up to 512, a multiple of the 256 that D3D12 demands of a row pitch. A stride of 400
  // becomes 512, one of 1000 becomes 1024.
  u32 GetPitch() const
  {
    return Common::AlignUp(source_stride, D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT);
  }
  u32 GetSize() const { return GetPitch() * count; }

  // Spreads tightly packed rows to the wider pitch and leaves the padding unwritten. With 3 rows,
  // a stride of 400 and 1100 bytes of source, it copies 400, 400 and 300 bytes to offsets 0, 512
  // and 1024.
  void WriteTo(u8* out) const
  {
    // The last row may end with its texels, short of its stride.
    std::span<const u8> rest = source;
    for (u32 row = 0; row < count && !rest.empty(); ++row, out += GetPitch())
    {
      const std::size_t length = std::min<std::size_t>(source_stride, rest.size());
      std::copy_n(rest.data(), length, out);
      rest = rest.subspan(length);
    }
  }
};

struct Upload
{
  ID3D12Resource* buffer;  // lives until the present command list has run
  u32 offset;
};

// When the ring is full, reserving may execute the commands recorded so far to gain space. Nothing
// is returned if that doesn't help either.
std::optional<Upload> UploadThroughRing(const Rows& rows)
{
  D3D12StreamBuffer& ring = g_dx_context->GetTextureUploadBuffer();
  if (!ring.ReserveOrSubmit(
          rows.GetSize(), D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT,
          "Executing command list while waiting for space in texture upload buffer"))
  {
    Common::ShowWarning(LogType::Video, "Failed to allocate texture upload buffer");
    return std::nullopt;
  }
  // Has to be taken before `CommitMemory`, which moves the ring's offset past these rows.
  const Upload upload{ring.GetBuffer(), ring.GetCurrentOffset()};
  rows.WriteTo(ring.GetCurrentHostPointer());
  ring.CommitMemory(rows.GetSize());
  return upload;
}

// The buffer serves one upload, so its rows start at offset 0.
std::optional<Upload> UploadThroughOwnBuffer(const Rows& rows)
{
  ComPtr<ID3D12Resource> buffer;
  HRESULT hr = CreateBuffer(D3D12_HEAP_TYPE_UPLOAD, rows.GetSize(), buffer);
  if (!VERIFY_RESULT(hr, "Failed to create texture upload buffer: {}"))
  {
    Common::ShowWarning(LogType::Video, "Failed to allocate temporary texture upload buffer");
    return std::nullopt;
  }
  u8* pointer;
  // The empty range says that the CPU will read nothing from the mapping.
  hr = MapBuffer(buffer.Get(), EMPTY_RANGE, pointer);
  if (FAILED(hr))
  {
    Common::ShowWarning(LogType::Video, "Failed to map temporary texture upload buffer: {}",
                        DeviceResultFormatter::format(hr));
    return std::nullopt;
  }

  rows.WriteTo(pointer);
  const D3D12_RANGE written{0, rows.GetSize()};
  buffer->Unmap(0, &written);
  // Keeps the buffer alive beyond the local pointer, until the GPU has run the copy that the
  // caller is about to record. That makes the raw pointer in the result usable.
  g_dx_context->DeferResourceDestruction(buffer.Get());
  return Upload{buffer.Get(), 0};
}
}  // namespace

// The source box sets the size; of the destination rectangle only the left and top edges count.
// Textures must already be in their copy states.
void CopyRegion(const D3D12_TEXTURE_COPY_LOCATION& src, const Common::Rectangle<int>& src_rect,
                const D3D12_TEXTURE_COPY_LOCATION& dst, const Common::Rectangle<int>& dst_rect)
{
  const D3D_BOX box = D3DCommon::ToBox(src_rect);
  g_dx_context->GetCommandList()->CopyTextureRegion(&dst, dst_rect.left, dst_rect.top, 0, &src,
                                                    &box);
}

// Subresources are numbered level by level within each layer: in a texture with 5 levels, level 2
// of layer 1 is 2 + 1 * 5 = 7.
D3D12_TEXTURE_COPY_LOCATION DX12Texture::GetCopyLocation(u32 layer, u32 level) const
{
  return {.Resource = GetResource(),
          .Type = D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX,
          .SubresourceIndex = GetSubresource(layer, level)};
}

void DX12Texture::CopyRectangleFromTexture(const AbstractTexture* src,
                                           const Common::Rectangle<int>& src_rect, u32 src_layer,
                                           u32 src_level, const Common::Rectangle<int>& dst_rect,
                                           u32 dst_layer, u32 dst_level)
{
  ASSERT(LogType::Video, static_cast<u32>(src_rect.right) <= src->GetWidth() &&
                             static_cast<u32>(src_rect.bottom) <= src->GetHeight() &&
                             src_layer <= src->GetLayers() && src_level <= src->GetLevels() &&
                             static_cast<u32>(dst_rect.right) <= GetWidth() &&
                             static_cast<u32>(dst_rect.bottom) <= GetHeight() &&
                             dst_layer <= GetLayers() && dst_level <= GetLevels() &&
                             src_rect.GetWidth() == dst_rect.GetWidth() &&
                             src_rect.GetHeight() == dst_rect.GetHeight());

  const auto& source = *static_cast<const DX12Texture*>(src);
  const ScopedState reading(source, D3D12_RESOURCE_STATE_COPY_SOURCE);
  TransitionToState(D3D12_RESOURCE_STATE_COPY_DEST);
  CopyRegion(source.GetCopyLocation(src_layer, src_level), src_rect,
             GetCopyLocation(dst_layer, dst_level), dst_rect);
}

// The rectangle is ignored, and the same layer and level are used on both sides. The format is
// given explicitly because a render target's resource may be typeless, and a resolve needs a typed
// one.
void DX12Texture::ResolveFromTexture(const AbstractTexture* src, const Common::Rectangle<int>&,
                                     u32 layer, u32 level)
{
  const auto& source = *static_cast<const DX12Texture*>(src);
  const ScopedState reading(source, D3D12_RESOURCE_STATE_RESOLVE_SOURCE);
  TransitionToState(D3D12_RESOURCE_STATE_RESOLVE_DEST);
  g_dx_context->GetCommandList()->ResolveSubresource(
      GetResource(), GetSubresource(layer, level), source.GetResource(),
      source.GetSubresource(layer, level),
      D3DCommon::GetRTVFormatForAbstractFormat(GetFormat(), false));
}

// If no upload buffer can be had, the texture keeps its contents and its state. `row_length` gives
// the stride of the source and may exceed `width`; the surplus is uploaded, but lies outside the
// copied rectangle.
void DX12Texture::Load(u32 level, u32 width, u32 height, u32 row_length, const u8* data,
                       std::size_t data_size, u32 layer)
{
  const u32 block = GetBlockSizeForFormat(GetFormat());
  // Compressed formats are copied in whole blocks. With blocks of 4, a level of 10 by 10 texels
  // becomes 12 by 12, which is 3 rows of blocks. Where the block size is 1 nothing changes.
  width = Common::AlignUp(width, block);
  height = Common::AlignUp(height, block);

  const Rows rows{{data, data_size}, GetStrideForFormat(GetFormat(), row_length), height / block};
  // The padded size decides. At 4 bytes per texel, 1024 by 1024 gives a pitch of 4096 and exactly
  // 4 MiB, which already gets its own buffer.
  const std::optional upload =
      rows.GetSize() < LARGE_UPLOAD_SIZE ? UploadThroughRing(rows) : UploadThroughOwnBuffer(rows);
  if (!upload)
    return;

  const D3D12_TEXTURE_COPY_LOCATION source{
      .Resource = upload->buffer,
      .Type = D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT,
      .PlacedFootprint = {.Offset = upload->offset,
                          .Format = D3DCommon::GetDXGIFormatForAbstractFormat(GetFormat(), false),
                          .Width = width,
                          .Height = height,
                          .Depth = 1,
                          .RowPitch = rows.GetPitch()},
  };
  const Common::Rectangle<int> rect{0, 0, int(width), int(height)};
  // Only the texture needs a barrier, since upload memory stays readable for the GPU throughout.
  // For the later levels of a layer the state already matches, and no barrier is recorded.
  TransitionToState(D3D12_RESOURCE_STATE_COPY_DEST);
  CopyRegion(source, rect, GetCopyLocation(layer, level), rect);

  // Levels are loaded in order, and need no barrier between them.
  if (level + 1 == GetLevels())
    TransitionToState(D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE);
}
}  // namespace D3D12
