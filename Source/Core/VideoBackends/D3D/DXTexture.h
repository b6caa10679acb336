/*
 * Declares a GPU texture together with the views through which shaders read or write it. The
 * factories hand out either a texture with all the views its flags call for, or null. After that
 * its resource and views stay the same until it is destroyed, and the getters lend them out as raw
 * pointers.
 */
#pragma once

#include <memory>
#include <string_view>

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D11.h"
#include "VideoCommon/Gfx/AbstractTexture.h"

namespace D3D
{
class DXTexture final : public AbstractTexture
{
public:
  static std::unique_ptr<DXTexture> Create(const TextureConfig& config, std::string_view name);
  /// Wraps a texture that another has made, with the views that it allows.
  static std::unique_ptr<DXTexture> CreateAdopted(ComPtr<ID3D11Texture2D> texture);
  ~DXTexture() override;

  void CopyRectangleFromTexture(const AbstractTexture* src, const Common::Rectangle<int>& src_rect,
                                u32 src_layer, u32 src_level,
                                const Common::Rectangle<int>& dst_rect, u32 dst_layer,
                                u32 dst_level) override;
  /// Always the whole level.
  void ResolveFromTexture(const AbstractTexture* src, const Common::Rectangle<int>& rect, u32 layer,
                          u32 level) override;
  void Load(u32 level, u32 width, u32 height, u32 row_length, const u8* data, std::size_t data_size,
            u32 layer) override;

  ID3D11Texture2D* GetResource() const { return m_texture.Get(); }
  // The device counts all levels of one layer before those of the next: with 3 levels, layer 2 and
  // level 1 give 1 + 2 * 3 = 7.
  u32 GetSubresource(u32 layer, u32 level) const { return level + layer * m_config.levels; }
  /// Null for a window's buffer.
  ID3D11ShaderResourceView* GetSRV() const { return m_srv.Get(); }
  /// Null unless it is a compute image.
  ID3D11UnorderedAccessView* GetUAV() const { return m_uav.Get(); }

private:
  DXTexture(const TextureConfig& config, ComPtr<ID3D11Texture2D> texture);
  // The last step of both factories. `bind_flags` are those the texture was really made with, and
  // they decide which views it gets.
  static std::unique_ptr<DXTexture> CreateWithViews(const TextureConfig& config,
                                                    ComPtr<ID3D11Texture2D> texture,
                                                    u32 bind_flags);

  bool CreateSRV();
  bool CreateUAV();

  // The getters add no reference, so a pointer from them must not be used after the texture is
  // gone.
  const ComPtr<ID3D11Texture2D> m_texture;
  ComPtr<ID3D11ShaderResourceView> m_srv;
  ComPtr<ID3D11UnorderedAccessView> m_uav;
};

}  // namespace D3D
