/*
 * Moves texels between the GPU's textures and memory that the CPU can reach, through a texture of
 * one level and one layer. To read, the caller copies into it and then maps it for a pointer and a
 * stride; to write, it maps, fills and then copies out. Both copies unmap first, because the
 * context can't copy a mapped resource, so a pointer from `Map` must not be used after either.
 */
#include "VideoBackends/D3D/DXStagingTexture.h"

#include "Common/EnumMap.h"
#include "VideoBackends/D3D/D3DBase.h"
#include "VideoBackends/D3D/DXTexture.h"
#include "VideoBackends/D3DCommon/Box.h"
#include "VideoBackends/D3DCommon/Formats.h"

namespace D3D
{
namespace
{
using Rect = Common::Rectangle<int>;

// What the device is told for each direction: the first three at creation, `map_type` at each
// mapping. They must agree, since the device refuses a mapping that the CPU access flags don't
// allow.
struct Access
{
  D3D11_USAGE usage;
  u32 bind_flags;
  u32 cpu_access;
  D3D11_MAP map_type;
};

// In the order of `StagingTextureType`. Direct3D 11 takes no dynamic texture without a bind flag,
// and no staging texture with one.
constexpr Common::EnumMap<Access, StagingTextureType::ReadWrite> ACCESS{
    Access{D3D11_USAGE_STAGING, 0, D3D11_CPU_ACCESS_READ, D3D11_MAP_READ},
    Access{D3D11_USAGE_DYNAMIC, D3D11_BIND_SHADER_RESOURCE, D3D11_CPU_ACCESS_WRITE,
           D3D11_MAP_WRITE_DISCARD},
    Access{D3D11_USAGE_STAGING, 0, D3D11_CPU_ACCESS_READ | D3D11_CPU_ACCESS_WRITE,
           D3D11_MAP_READ_WRITE},
};

/// One end of a copy.
struct Region
{
  ID3D11Texture2D* resource;
  u32 subresource;
  Rect rect;
  Rect whole;
};

Region GetRegion(const AbstractTexture* abstract, const Rect& rect, u32 layer, u32 level)
{
  const auto& texture = static_cast<const DXTexture&>(*abstract);
  return {texture.GetResource(), texture.GetSubresource(layer, level), rect,
          texture.GetConfig().GetMipRect(level)};
}

void Copy(const Region& from, const Region& to)
{
  // Depth can only be copied without a box.
  const bool whole = from.rect == from.whole && to.rect == to.whole;
  const D3D_BOX box = D3DCommon::ToBox(from.rect);
  // A null box means the entire subresource. On 64x64 levels, 0,0 to 64,64 at both ends goes
  // without a box, while 0,0 to 32,32 gets one. Only the corner of the target is passed, as a copy
  // can't scale.
  context->CopySubresourceRegion(to.resource, to.subresource, to.rect.left, to.rect.top, 0,
                                 from.resource, from.subresource, whole ? nullptr : &box);
}
}  // namespace

DXStagingTexture::DXStagingTexture(StagingTextureType type, const TextureConfig& config,
                                   ComPtr<ID3D11Texture2D> texture)
    : AbstractStagingTexture(type, config), m_texture(std::move(texture))
{
}

DXStagingTexture::~DXStagingTexture()
{
  // The mapping has to end before the reference to the texture is released.
  Unmap();
}

std::unique_ptr<DXStagingTexture> DXStagingTexture::Create(StagingTextureType type,
                                                           const TextureConfig& config)
{
  const Access& access = ACCESS[type];
  const D3D11_TEXTURE2D_DESC desc{
      .Width = config.width,
      .Height = config.height,
      .MipLevels = 1,
      .ArraySize = 1,
      .Format = D3DCommon::GetDXGIFormatForAbstractFormat(config.format, false),
      .SampleDesc = {.Count = 1},
      .Usage = access.usage,
      .BindFlags = access.bind_flags,
      .CPUAccessFlags = access.cpu_access,
  };
  ComPtr<ID3D11Texture2D> texture;
  const HRESULT hr = device->CreateTexture2D(&desc, texture.Out());
  if (!VERIFY_SUCCEEDED(hr, "Failed to create staging texture: {}",
                        DeviceResultFormatter::format(hr)))
    return nullptr;
  return std::unique_ptr<DXStagingTexture>(new DXStagingTexture(type, config, std::move(texture)));
}

void DXStagingTexture::CopyFromTexture(const AbstractTexture* src, const Rect& src_rect,
                                       u32 src_layer, u32 src_level, const Rect& dst_rect)
{
  if (!VERIFY(LogType::Video,
              m_type == StagingTextureType::Readback || m_type == StagingTextureType::ReadWrite) ||
      !VERIFY(LogType::Video, src_rect.GetWidth() == dst_rect.GetWidth() &&
                                  src_rect.GetHeight() == dst_rect.GetHeight()) ||
      !VERIFY(LogType::Video,
              src_rect.left >= 0 && static_cast<u32>(src_rect.right) <= src->GetWidth() &&
                  src_rect.top >= 0 && static_cast<u32>(src_rect.bottom) <= src->GetHeight()) ||
      !VERIFY(LogType::Video,
              dst_rect.left >= 0 && static_cast<u32>(dst_rect.right) <= m_config.width &&
                  dst_rect.top >= 0 && static_cast<u32>(dst_rect.bottom) <= m_config.height))
  {
    // Nothing is copied, and a mapping stays as it was.
    return;
  }
  Unmap();
  Copy(GetRegion(src, src_rect, src_layer, src_level),
       {m_texture.Get(), 0, dst_rect, m_config.GetRect()});
  // The copy is only queued at this point, so the texels can't be read until `Map` has returned.
  m_flush_pending = true;
}

void DXStagingTexture::CopyToTexture(const Rect& src_rect, AbstractTexture* dst,
                                     const Rect& dst_rect, u32 dst_layer, u32 dst_level)
{
  if (!VERIFY(LogType::Video,
              m_type == StagingTextureType::Upload || m_type == StagingTextureType::ReadWrite) ||
      !VERIFY(LogType::Video, src_rect.GetWidth() == dst_rect.GetWidth() &&
                                  src_rect.GetHeight() == dst_rect.GetHeight()) ||
      !VERIFY(LogType::Video,
              src_rect.left >= 0 && static_cast<u32>(src_rect.right) <= GetWidth() &&
                  src_rect.top >= 0 && static_cast<u32>(src_rect.bottom) <= GetHeight()) ||
      !VERIFY(LogType::Video,
              dst_rect.left >= 0 && static_cast<u32>(dst_rect.right) <= dst->GetWidth() &&
                  dst_rect.top >= 0 && static_cast<u32>(dst_rect.bottom) <= dst->GetHeight()))
  {
    return;
  }
  // The CPU's writes must be handed back before the copy can read them.
  Unmap();
  Copy({m_texture.Get(), 0, src_rect, m_config.GetRect()},
       GetRegion(dst, dst_rect, dst_layer, dst_level));
}

bool DXStagingTexture::Map()
{
  // Keeps the pointer of the first call. Mapping an `Upload` texture a second time would discard
  // what has been written.
  if (IsMapped())
    return true;
  D3D11_MAPPED_SUBRESOURCE mapped;
  // Without flags, a read waits here until the GPU has finished the queued copy. A discarding map
  // gets fresh memory instead.
  const HRESULT hr = context->Map(m_texture.Get(), 0, ACCESS[m_type].map_type, 0, &mapped);
  if (!VERIFY_SUCCEEDED(hr, "Failed to map readback texture: {}",
                        DeviceResultFormatter::format(hr)))
    return false;
  m_mapped_pointer = static_cast<u8*>(mapped.Data);
  // The driver may pad its rows, so the stride can be larger than the width in bytes.
  m_mapped_stride = mapped.RowPitch;
  return true;
}

void DXStagingTexture::Unmap()
{
  if (!IsMapped())
    return;
  context->Unmap(m_texture.Get(), 0);
  m_mapped_pointer = nullptr;
}
}  // namespace D3D
