#pragma once

#include <memory>
#include <string_view>

#include "VideoBackends/D3D12/Device/DescriptorHeapManager.h"
#include "VideoCommon/Gfx/AbstractTexture.h"

namespace D3D12
{
class DX12Texture final : public AbstractTexture
{
public:
  /// Puts a texture into a state for the length of a scope, and then back.
  class ScopedState
  {
  public:
    ScopedState(const DX12Texture& texture, D3D12_RESOURCE_STATES state);
    ~ScopedState() { m_texture.TransitionToState(m_before); }

  private:
    const DX12Texture& m_texture;
    const D3D12_RESOURCE_STATES m_before;
  };

  static std::unique_ptr<DX12Texture> Create(const TextureConfig& config, std::string_view name);
  /// Round a resource that the platform has made, and that is in the common state.
  static std::unique_ptr<DX12Texture> CreateAdopted(ID3D12Resource* resource);

  DX12Texture(const TextureConfig& config, ComPtr<ID3D12Resource> resource,
              D3D12_RESOURCE_STATES state);
  ~DX12Texture() override;

  void CopyRectangleFromTexture(const AbstractTexture* src, const Common::Rectangle<int>& src_rect,
                                u32 src_layer, u32 src_level,
                                const Common::Rectangle<int>& dst_rect, u32 dst_layer,
                                u32 dst_level) override;
  /// Always the whole level.
  void ResolveFromTexture(const AbstractTexture* src, const Common::Rectangle<int>& rect, u32 layer,
                          u32 level) override;
  void Load(u32 level, u32 width, u32 height, u32 row_length, const u8* data, std::size_t data_size,
            u32 layer) override;
  void FinishRendering() override;

  ID3D12Resource* GetResource() const { return m_resource.Get(); }
  D3D12_CPU_DESCRIPTOR_HANDLE GetSRVDescriptor() const { return m_srv_descriptor.Get(); }
  /// Only of a compute image.
  D3D12_CPU_DESCRIPTOR_HANDLE GetUAVDescriptor() const { return m_uav_descriptor.Get(); }
  D3D12_TEXTURE_COPY_LOCATION GetCopyLocation(u32 layer, u32 level) const;

  /// Comes before every use.
  void TransitionToState(D3D12_RESOURCE_STATES state) const;
  /// Lets go of all at once, while the GPU is idle. Only the destructor may follow.
  void DestroyResource();

private:
  bool CreateSRVDescriptor();
  bool CreateUAVDescriptor();
  void Unbind() const;
  u32 GetSubresource(u32 layer, u32 level) const { return level + layer * GetLevels(); }

  ComPtr<ID3D12Resource> m_resource;
  FixedDescriptor m_srv_descriptor;
  FixedDescriptor m_uav_descriptor;
  mutable D3D12_RESOURCE_STATES m_resource_state;  // in which the recorded commands leave it
};

/// Records the copy of a rectangle, between textures or between a texture and a buffer.
void CopyRegion(const D3D12_TEXTURE_COPY_LOCATION& src, const Common::Rectangle<int>& src_rect,
                const D3D12_TEXTURE_COPY_LOCATION& dst, const Common::Rectangle<int>& dst_rect);
}  // namespace D3D12
