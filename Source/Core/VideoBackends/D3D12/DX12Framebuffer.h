#pragma once

#include <memory>

#include "VideoBackends/D3D12/Device/DescriptorHeapManager.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractGfx.h"

namespace D3D12
{
/// Whatever it records, it first puts the textures concerned into the state for that.
class DX12Framebuffer final : public AbstractFramebuffer
{
public:
  static std::unique_ptr<DX12Framebuffer> Create(AbstractTexture* color, AbstractTexture* depth,
                                                 std::vector<AbstractTexture*> extra_colors);

  using AbstractFramebuffer::AbstractFramebuffer;
  ~DX12Framebuffer() override;

  /// For drawing.
  void TransitionAttachments() const;
  void Bind(bool integer) const;
  /// Without a rectangle these two clear the whole.
  void ClearRenderTargets(const ClearColor& color, const RECT* rect) const;
  void ClearDepth(float depth, const RECT* rect) const;
  void Discard() const;

private:
  bool CreateViews();
  bool CreateRTVDescriptor(AbstractTexture* texture, u32 layers);
  void WriteRTV(const FixedDescriptor& view, AbstractTexture* texture, u32 layers, bool integer);
  bool CreateDSVDescriptor();

  void TransitionRenderTargets() const;
  void TransitionDepth() const;

  std::vector<FixedDescriptor> m_render_targets;
  std::vector<D3D12_CPU_DESCRIPTOR_HANDLE> m_render_targets_raw;  // the same, as the API takes them
  FixedDescriptor m_int_render_target;
  FixedDescriptor m_depth_stencil;
};
}  // namespace D3D12
