/*
 * Creates textures on the device along with the views that their bind flags allow, and copies,
 * resolves and uploads into them. A new texture gets its flags from its configuration, while an
 * adopted one has its configuration read back from the device; both then go through one step that
 * makes the views or fails as a whole. Transfers go straight to the global context, one layer and
 * level at a time. On destruction the views leave the global state manager before they are
 * released.
 */
#include "VideoBackends/D3D/DXTexture.h"

#include "VideoBackends/D3D/D3DBase.h"
#include "VideoBackends/D3D/StateManager.h"
#include "VideoBackends/D3DCommon/Box.h"
#include "VideoBackends/D3DCommon/Formats.h"

namespace D3D
{
namespace
{
u32 GetBindFlags(const TextureConfig& config)
{
  u32 flags = D3D11_BIND_SHADER_RESOURCE;
  // The device has separate flags for depth and colour targets, so the format decides which one a
  // target gets.
  if (config.IsRenderTarget())
    flags |= AbstractTexture::IsDepthFormat(config.format) ? D3D11_BIND_DEPTH_STENCIL
                                                           : D3D11_BIND_RENDER_TARGET;
  if (config.IsComputeImage())
    flags |= D3D11_BIND_UNORDERED_ACCESS;
  return flags;
}
}  // namespace

DXTexture::DXTexture(const TextureConfig& config, ComPtr<ID3D11Texture2D> texture)
    : AbstractTexture(config), m_texture(std::move(texture))
{
}

DXTexture::~DXTexture()
{
  if (!state_manager)
    return;
  // The state manager holds bare pointers. If they stayed, a new view at the same address could be
  // taken for one that is already bound. A null view changes no slot.
  state_manager->UnbindTexture(m_srv.Get());
  state_manager->UnbindComputeImage(m_uav.Get());
}

std::unique_ptr<DXTexture> DXTexture::Create(const TextureConfig& config, std::string_view name)
{
  // A target is typeless, so that logic operations can see it as integers.
  const bool is_cube = config.type == AbstractTextureKind::TextureCubemap;
  const D3D11_TEXTURE2D_DESC desc{
      .Width = config.width,
      .Height = config.height,
      .MipLevels = config.levels,
      .ArraySize = config.layers,
      .Format = D3DCommon::GetDXGIFormatForAbstractFormat(config.format, config.IsRenderTarget()),
      .SampleDesc = {.Count = config.samples},
      .Usage = D3D11_USAGE_DEFAULT,
      .BindFlags = GetBindFlags(config),
      .MiscFlags = is_cube ? D3D11_RESOURCE_MISC_TEXTURECUBE : 0,
  };
  ComPtr<ID3D11Texture2D> texture;
  if (const HRESULT hr = device->CreateTexture2D(&desc, texture.Out()); FAILED(hr))
  {
    Common::ShowWarning(LogType::Video, "Failed to create {}x{}x{} D3D backing texture: {}",
                        config.width, config.height, config.layers,
                        DeviceResultFormatter::format(hr));
    return nullptr;
  }
  SetObjectName(*texture.Get(), name);
  return CreateWithViews(config, std::move(texture), desc.BindFlags);
}

std::unique_ptr<DXTexture> DXTexture::CreateAdopted(ComPtr<ID3D11Texture2D> texture)
{
  D3D11_TEXTURE2D_DESC desc{};
  // The device's description is all that is known of an adopted texture. It has no counterpart for
  // `type`, which keeps its default.
  texture->GetDesc(&desc);
  TextureConfig config{
      .width = desc.Width,
      .height = desc.Height,
      .levels = desc.MipLevels,
      .layers = desc.ArraySize,
      .samples = desc.SampleDesc.Count,
      .format = D3DCommon::GetAbstractFormatForDXGIFormat(desc.Format),
  };
  if (desc.BindFlags & D3D11_BIND_RENDER_TARGET)
    config.flags |= AbstractTextureFlag_RenderTarget;
  if (desc.BindFlags & D3D11_BIND_UNORDERED_ACCESS)
    config.flags |= AbstractTextureFlag_ComputeImage;
  return CreateWithViews(config, std::move(texture), desc.BindFlags);
}

std::unique_ptr<DXTexture> DXTexture::CreateWithViews(const TextureConfig& config,
                                                      ComPtr<ID3D11Texture2D> texture,
                                                      u32 bind_flags)
{
  // On a null return from here, `result` releases the texture and any view already made, so no
  // half-made texture gets out.
  std::unique_ptr<DXTexture> result(new DXTexture(config, std::move(texture)));
  // The texture's own flags decide, since the device refuses a view for a use that the texture was
  // not created for.
  if ((bind_flags & D3D11_BIND_SHADER_RESOURCE) && !result->CreateSRV())
    return nullptr;
  if ((bind_flags & D3D11_BIND_UNORDERED_ACCESS) && !result->CreateUAV())
    return nullptr;
  return result;
}

bool DXTexture::CreateSRV()
{
  const std::optional<D3D_SRV_DIMENSION> dimension = D3DCommon::GetSRVDimension(m_config);
  if (!dimension)
  {
    Common::ShowWarning(LogType::Video, "Failed to create D3D SRV - unhandled type");
    return false;
  }
  // A target's resource is typeless, so the view has to name a format that shaders can read. It
  // covers all levels and layers.
  const D3D11_SHADER_RESOURCE_VIEW_DESC desc{
      .Format = D3DCommon::GetSRVFormatForAbstractFormat(m_config.format),
      .ViewDimension = *dimension,
      .MipLevels = m_config.levels,
      .ArraySize = m_config.layers,
  };
  const HRESULT hr = device->CreateShaderResourceView(m_texture.Get(), &desc, m_srv.Out());
  if (FAILED(hr))
  {
    Common::ShowWarning(LogType::Video, "Failed to create {}x{}x{} D3D SRV: {}", m_config.width,
                        m_config.height, m_config.layers, DeviceResultFormatter::format(hr));
  }
  return SUCCEEDED(hr);
}

bool DXTexture::CreateUAV()
{
  // Unlike the view for reading, this one is not given a range of levels, and it is an array even
  // for a single layer.
  const D3D11_UNORDERED_ACCESS_VIEW_DESC desc{
      .Format = D3DCommon::GetSRVFormatForAbstractFormat(m_config.format),
      .ViewDimension = D3D_UAV_DIMENSION_TEXTURE2DARRAY,
      .ArraySize = m_config.layers,
  };
  const HRESULT hr = device->CreateUnorderedAccessView(m_texture.Get(), &desc, m_uav.Out());
  if (FAILED(hr))
  {
    Common::ShowWarning(LogType::Video, "Failed to create {}x{}x{} D3D UAV: {}", m_config.width,
                        m_config.height, m_config.layers, DeviceResultFormatter::format(hr));
  }
  return SUCCEEDED(hr);
}

void DXTexture::CopyRectangleFromTexture(const AbstractTexture* src,
                                         const Common::Rectangle<int>& src_rect, u32 src_layer,
                                         u32 src_level, const Common::Rectangle<int>& dst_rect,
                                         u32 dst_layer, u32 dst_level)
{
  if (!VERIFY(LogType::Video, src_rect.GetWidth() == dst_rect.GetWidth() &&
                                  src_rect.GetHeight() == dst_rect.GetHeight()))
    return;
  const auto& source = static_cast<const DXTexture&>(*src);
  // The box is in the source's texels. For the target a corner is enough, as the size is the same.
  const D3D_BOX box = D3DCommon::ToBox(src_rect);
  // Each texture works out its own index, because the two may differ in their number of levels.
  context->CopySubresourceRegion(m_texture.Get(), GetSubresource(dst_layer, dst_level),
                                 dst_rect.left, dst_rect.top, 0, source.GetResource(),
                                 source.GetSubresource(src_layer, src_level), &box);
}

void DXTexture::ResolveFromTexture(const AbstractTexture* src, const Common::Rectangle<int>&,
                                   u32 layer, u32 level)
{
  const auto& source = static_cast<const DXTexture&>(*src);
  // The resources may be typeless, so the device must be told the typed format in which to combine
  // the samples. Layer and level are the same on both sides.
  context->ResolveSubresource(m_texture.Get(), GetSubresource(layer, level), source.GetResource(),
                              source.GetSubresource(layer, level),
                              D3DCommon::GetDXGIFormatForAbstractFormat(m_config.format, false));
}

void DXTexture::Load(u32 level, u32, u32, u32 row_length, const u8* data, std::size_t, u32 layer)
{
  // Without a box the whole level is replaced, so `data` must hold all of its rows, with
  // `row_length` texels from the start of one to the next. The final zero is the distance between
  // depth slices, which a 2D texture doesn't have.
  context->UpdateSubresource(m_texture.Get(), GetSubresource(layer, level), nullptr, data,
                             GetStrideForFormat(m_config.format, row_length), 0);
}
}  // namespace D3D
