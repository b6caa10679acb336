/*
 * Creates textures, or wraps existing resources, and gives them the descriptors through which
 * shaders see them. Each texture tracks the state in which the commands recorded so far leave its
 * resource, and `TransitionToState` records a barrier only when that state changes. This makes the
 * tracked state follow recording order, not what the GPU has reached. On destruction the renderer
 * is told to unbind the texture first, and the resource is released later.
 */
#include "VideoBackends/D3D12/DX12Texture.h"

#include <optional>

#include "Common/Text.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoBackends/D3D12/Device/DeviceResultFormatter.h"
#include "VideoBackends/D3DCommon/Formats.h"
#include "VideoCommon/Gfx/AbstractGfx.h"

namespace D3D12
{
namespace
{
/// What a texture is made for, apart from compute shaders.
struct Purpose
{
  // Resource flags without unordered access, which `Create` adds on its own for compute images.
  u32 flags;
  D3D12_RESOURCE_STATES first_state;
  // Unknown for a texture that isn't a target and so has no clear value.
  DXGI_FORMAT clear_format;
};

Purpose GetPurpose(const TextureConfig& config)
{
  if (!config.IsRenderTarget())
    return {0, D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE, DXGI_FORMAT_UNKNOWN};
  // Depth targets have to be sorted out before the colour case, because both carry the render
  // target flag but need different resource flags and states.
  if (AbstractTexture::IsDepthFormat(config.format))
  {
    return {D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL, D3D12_RESOURCE_STATE_DEPTH_WRITE,
            D3DCommon::GetDSVFormatForAbstractFormat(config.format)};
  }
  return {D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET, D3D12_RESOURCE_STATE_RENDER_TARGET,
          D3DCommon::GetRTVFormatForAbstractFormat(config.format, false)};
}
}  // namespace

// The former state is saved in the initialiser list, before the body changes it. If the texture is
// already in the wanted state, neither end of the scope records a barrier.
DX12Texture::ScopedState::ScopedState(const DX12Texture& texture, D3D12_RESOURCE_STATES state)
    : m_texture(texture), m_before(texture.m_resource_state)
{
  texture.TransitionToState(state);
}

std::unique_ptr<DX12Texture> DX12Texture::Create(const TextureConfig& config, std::string_view name)
{
  const Purpose purpose = GetPurpose(config);
  const D3D12_RESOURCE_DESC desc{
      .Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE2D,
      .Width = config.width,
      .Height = config.height,
      .DepthOrArraySize = config.layers,
      .MipLevels = config.levels,
      // A target's integer view needs a typeless resource.
      .Format = D3DCommon::GetDXGIFormatForAbstractFormat(config.format, config.IsRenderTarget()),
      .SampleDesc = {.Count = config.samples},
      .Layout = D3D12_TEXTURE_LAYOUT_UNKNOWN,
      .Flags = purpose.flags |
               (config.IsComputeImage() ? D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS : 0),
  };
  // Clears to zero can be fast if the resource knows that value beforehand. D3D12 accepts a clear
  // value only for render targets and depth buffers, hence the null for other textures. The format
  // must be a typed one, even where the resource is typeless.
  const D3D12_CLEAR_VALUE zeros{.Format = purpose.clear_format};
  ComPtr<ID3D12Resource> resource;
  const HRESULT hr = g_dx_context->GetDevice()->CreateCommittedResource(
      D3D12_HEAP_TYPE_DEFAULT, &desc, purpose.first_state,
      config.IsRenderTarget() ? &zeros : nullptr, resource.Out());
  if (!VERIFY_RESULT(hr, "Failed to create D3D12 texture resource: {}"))
    return nullptr;
  if (!name.empty())
    resource->SetName(Common::UTF8ToWString(name).c_str());

  // From here on the texture owns the resource, so a failure to make a descriptor cleans up
  // through the destructor. The state passed in must be the one used for creation, or the first
  // barrier would name a wrong state.
  auto texture = std::make_unique<DX12Texture>(config, std::move(resource), purpose.first_state);
  if (!texture->CreateSRVDescriptor() ||
      (config.IsComputeImage() && !texture->CreateUAVDescriptor()))
    return nullptr;
  return texture;
}

// Derives the configuration from the resource itself. Null if it isn't a 2D texture, if its format
// has no abstract counterpart, or if the view can't be made.
std::unique_ptr<DX12Texture> DX12Texture::CreateAdopted(ID3D12Resource* resource)
{
  const D3D12_RESOURCE_DESC desc = resource->GetDesc();
  TextureConfig config{
      .width = u32(desc.Width),
      .height = desc.Height,
      .levels = desc.MipLevels,
      .layers = desc.DepthOrArraySize,
      .samples = desc.SampleDesc.Count,
      .format = D3DCommon::GetAbstractFormatForDXGIFormat(desc.Format),
  };
  if (desc.Dimension != D3D12_RESOURCE_DIMENSION_TEXTURE2D ||
      config.format == AbstractTextureFormat::Undefined)
  {
    Common::ShowWarning(LogType::Video, "Unknown format for adopted texture");
    return nullptr;
  }
  if (desc.Flags &
      (D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET | D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL))
    config.flags |= AbstractTextureFlag_RenderTarget;
  if (desc.Flags & D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS)
    config.flags |= AbstractTextureFlag_ComputeImage;

  auto texture =
      std::make_unique<DX12Texture>(config, ComPtr(resource), D3D12_RESOURCE_STATE_COMMON);
  return texture->CreateSRVDescriptor() ? std::move(texture) : nullptr;
}

DX12Texture::DX12Texture(const TextureConfig& config, ComPtr<ID3D12Resource> resource,
                         D3D12_RESOURCE_STATES state)
    : AbstractTexture(config), m_resource(std::move(resource)), m_resource_state(state)
{
}

// Unbinding comes first, so that the renderer keeps no pointer to a dead texture. The GPU may
// still be using the resource, so its release is deferred.
DX12Texture::~DX12Texture()
{
  Unbind();
  g_dx_context->DeferResourceDestruction(m_resource.Get());
}

// Releases directly, without the deferral that the destructor relies on, which is why no submitted
// command may still use the texture.
void DX12Texture::DestroyResource()
{
  Unbind();
  m_uav_descriptor.FreeAtOnce();
  m_srv_descriptor.FreeAtOnce();
  m_resource.Reset();
}

void DX12Texture::Unbind() const
{
  // The swap chain's buffers come before the renderer, and go after it.
  if (g_gfx)
    g_gfx->UnbindTexture(this);
}

bool DX12Texture::CreateSRVDescriptor()
{
  if (!m_srv_descriptor.Allocate(g_dx_context->GetDescriptorHeapManager()))
  {
    Common::ShowWarning(LogType::Video, "Failed to allocate SRV descriptor");
    return false;
  }
  const std::optional dimension = D3DCommon::GetSRVDimension(m_config);
  if (!dimension)
  {
    Common::ShowWarning(LogType::Video, "Failed to allocate SRV - unhandled type");
    return false;
  }

  // The view covers all levels and layers. It needs a typed format because a render target's
  // resource may be typeless, and an explicit component mapping because zero isn't the identity.
  const D3D12_SHADER_RESOURCE_VIEW_DESC desc{
      .Format = D3DCommon::GetSRVFormatForAbstractFormat(GetFormat()),
      .ViewDimension = *dimension,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .MipLevels = GetLevels(),
      .ArraySize = GetLayers(),
  };
  g_dx_context->GetDevice()->CreateShaderResourceView(GetResource(), &desc, m_srv_descriptor.Get());
  return true;
}

bool DX12Texture::CreateUAVDescriptor()
{
  if (!m_uav_descriptor.Allocate(g_dx_context->GetDescriptorHeapManager()))
  {
    Common::ShowWarning(LogType::Video, "Failed to allocate UAV descriptor");
    return false;
  }
  // An array view even for a single layer. The level isn't set and stays 0, so compute shaders
  // write to the top level only.
  const D3D12_UNORDERED_ACCESS_VIEW_DESC desc{
      .Format = D3DCommon::GetSRVFormatForAbstractFormat(GetFormat()),
      .ViewDimension = D3D_UAV_DIMENSION_TEXTURE2DARRAY,
      .ArraySize = GetLayers(),
  };
  g_dx_context->GetDevice()->CreateUnorderedAccessView(GetResource(), &desc,
                                                       m_uav_descriptor.Get());
  return true;
}

// Const because the state is bookkeeping about recorded commands. The exchange hands the old state
// to the barrier while storing the new one; equal states are skipped, as D3D12 rejects a
// transition that changes nothing.
void DX12Texture::TransitionToState(D3D12_RESOURCE_STATES state) const
{
  if (m_resource_state != state)
    g_dx_context->RecordBarrier(GetResource(), std::exchange(m_resource_state, state), state);
}

// Makes what was rendered ready for sampling in pixel shaders.
void DX12Texture::FinishRendering()
{
  TransitionToState(D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE);
}
}  // namespace D3D12
