/*
 * Moves texels between textures and memory that the CPU can map, through a linear buffer. A copy
 * is only recorded: `BeginCopy` unmaps the buffer and notes the fence of the current command list,
 * and `Flush` later sees to it that this list is executed. To read texels back, call
 * `CopyFromTexture`, then `Flush`, then `Map`; for an upload, map and fill the buffer before
 * `CopyToTexture`.
 */
#include "VideoBackends/D3D12/DX12StagingTexture.h"

#include "Common/Align.h"
#include "VideoBackends/D3D12/D3D12Gfx.h"
#include "VideoBackends/D3D12/DX12Texture.h"
#include "VideoBackends/D3D12/Device/Buffers.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoBackends/D3D12/Device/DeviceResultFormatter.h"
#include "VideoBackends/D3DCommon/Formats.h"

namespace D3D12
{
std::unique_ptr<DX12StagingTexture> DX12StagingTexture::Create(StagingTextureType type,
                                                               const TextureConfig& config)
{
  ASSERT(LogType::Video, config.levels == 1 && config.layers == 1 && config.samples == 1);

  auto texture = std::make_unique<DX12StagingTexture>(type, config);
  // An upload buffer is for CPU writes; the other types get readback memory, which the CPU can
  // read quickly.
  const HRESULT hr = CreateBuffer(
      type == StagingTextureType::Upload ? D3D12_HEAP_TYPE_UPLOAD : D3D12_HEAP_TYPE_READBACK,
      texture->m_buffer_size, texture->m_resource);
  if (!VERIFY_RESULT(hr, "Failed to create staging texture resource: {}"))
    return nullptr;
  return texture;
}

DX12StagingTexture::DX12StagingTexture(StagingTextureType type, const TextureConfig& config)
    : AbstractStagingTexture(type, config)
{
  // Rows in a buffer must start at multiples of 256 bytes. A width of 100 at 4 bytes per texel
  // takes 400 bytes and is padded to 512, so 50 rows need 25600 bytes. Whoever walks the mapped
  // memory has to step by this stride and not by the width.
  m_mapped_stride =
      Common::AlignUp(u32(m_bytes_per_texel) * config.width, D3D12_TEXTURE_DATA_PITCH_ALIGNMENT);
  m_buffer_size = u32(m_mapped_stride) * config.height;
}

DX12StagingTexture::~DX12StagingTexture()
{
  Unmap();
  g_dx_context->DeferResourceDestruction(m_resource.Get());
}

// Describes the whole buffer as one placed image; the caller's rectangle selects the part to copy.
// Unmapping comes first, which ends the CPU's access and invalidates any pointer taken from the
// mapping. With several copies before a `Flush`, the fence of the last one stands for all, since
// earlier lists finish before it.
D3D12_TEXTURE_COPY_LOCATION DX12StagingTexture::BeginCopy()
{
  Unmap();
  m_flush_pending = true;
  m_completed_fence = g_dx_context->GetCurrentFenceValue();
  return {
      .Resource = m_resource.Get(),
      .Type = D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT,
      .PlacedFootprint = {.Format =
                              D3DCommon::GetDXGIFormatForAbstractFormat(m_config.format, false),
                          .Width = m_config.width,
                          .Height = m_config.height,
                          .Depth = 1,
                          .RowPitch = u32(m_mapped_stride)},
  };
}

void DX12StagingTexture::CopyFromTexture(const AbstractTexture* src,
                                         const Common::Rectangle<int>& src_rect, u32 src_layer,
                                         u32 src_level, const Common::Rectangle<int>& dst_rect)
{
  const auto* const src_tex = static_cast<const DX12Texture*>(src);
  ASSERT(LogType::Video,
         m_type == StagingTextureType::Readback || m_type == StagingTextureType::ReadWrite);
  ASSERT(LogType::Video, src_rect.GetWidth() == dst_rect.GetWidth() &&
                             src_rect.GetHeight() == dst_rect.GetHeight());
  ASSERT(LogType::Video,
         src_rect.left >= 0 && static_cast<u32>(src_rect.right) <= src_tex->GetWidth() &&
             src_rect.top >= 0 && static_cast<u32>(src_rect.bottom) <= src_tex->GetHeight());
  ASSERT(LogType::Video, dst_rect.left >= 0 && static_cast<u32>(dst_rect.right) <= m_config.width &&
                             dst_rect.top >= 0 &&
                             static_cast<u32>(dst_rect.bottom) <= m_config.height);

  // Puts the source back into its former state when the scope ends, after the copy has been
  // recorded.
  const DX12Texture::ScopedState reading(*src_tex, D3D12_RESOURCE_STATE_COPY_SOURCE);
  CopyRegion(src_tex->GetCopyLocation(src_layer, src_level), src_rect, BeginCopy(), dst_rect);
}

void DX12StagingTexture::CopyToTexture(const Common::Rectangle<int>& src_rect, AbstractTexture* dst,
                                       const Common::Rectangle<int>& dst_rect, u32 dst_layer,
                                       u32 dst_level)
{
  const auto* const dst_tex = static_cast<const DX12Texture*>(dst);
  ASSERT(LogType::Video,
         m_type == StagingTextureType::Upload || m_type == StagingTextureType::ReadWrite);
  ASSERT(LogType::Video, src_rect.GetWidth() == dst_rect.GetWidth() &&
                             src_rect.GetHeight() == dst_rect.GetHeight());
  ASSERT(LogType::Video, src_rect.left >= 0 && static_cast<u32>(src_rect.right) <= m_config.width &&
                             src_rect.top >= 0 &&
                             static_cast<u32>(src_rect.bottom) <= m_config.height);
  ASSERT(LogType::Video,
         dst_rect.left >= 0 && static_cast<u32>(dst_rect.right) <= dst_tex->GetWidth() &&
             dst_rect.top >= 0 && static_cast<u32>(dst_rect.bottom) <= dst_tex->GetHeight());

  const DX12Texture::ScopedState writing(*dst_tex, D3D12_RESOURCE_STATE_COPY_DEST);
  CopyRegion(BeginCopy(), src_rect, dst_tex->GetCopyLocation(dst_layer, dst_level), dst_rect);
}

// Doesn't wait for the GPU, so texels of a recorded copy are there only after `Flush`. Mapping
// twice is harmless and keeps the same pointer.
bool DX12StagingTexture::Map()
{
  if (IsMapped())
    return true;
  // The range tells which bytes the CPU may read: none for an upload, otherwise the whole buffer.
  const D3D12_RANGE read{0, m_type == StagingTextureType::Upload ? 0 : m_buffer_size};
  const HRESULT hr = MapBuffer(m_resource.Get(), read, m_mapped_pointer);
  return VERIFY_RESULT(hr, "Map resource failed: {}");
}

void DX12StagingTexture::Unmap()
{
  if (!IsMapped())
    return;
  // The counterpart for writes: after a pure readback the CPU has changed nothing, which the empty
  // range states.
  const D3D12_RANGE written{0, m_type == StagingTextureType::Readback ? 0 : m_buffer_size};
  m_resource->Unmap(0, &written);
  m_mapped_pointer = nullptr;
}

void DX12StagingTexture::Flush()
{
  // Clears the flag as it tests it, so a second call without a new copy returns at once.
  if (!std::exchange(m_flush_pending, false))
    return;
  // If the copy was noted with fence 7 and the current value is still 7, its list is still being
  // recorded, and must be executed before its fence can be reached. If the value has moved on to
  // 8, that list is already submitted, and waiting for 7 is enough.
  if (m_completed_fence == g_dx_context->GetCurrentFenceValue())
    D3D12Gfx::GetInstance()->ExecuteCommandList(true);
  else
    g_dx_context->WaitForFence(m_completed_fence);
}
}  // namespace D3D12
