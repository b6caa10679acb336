#pragma once

#include <array>
#include <memory>

#include "VideoBackends/D3D12/Device/DescriptorAllocator.h"
#include "VideoBackends/D3D12/Device/RootSignature.h"
#include "VideoCommon/Gfx/AbstractGfx.h"

namespace D3D12
{
class D3D12SwapChain;
class DX12Framebuffer;
class DX12Pipeline;
class DX12Texture;

enum class ConstantSlot : u32
{
  Pixel = 0,  // also the block of a utility draw or a dispatch
  Vertex = 1,
  Custom = 2,
  Geometry = 3,
};

/// The renderer. Its setters only take note; a draw sends what has changed since the last.
class D3D12Gfx final : public AbstractGfx
{
public:
  /// Without a swap chain it is headless.
  D3D12Gfx(std::unique_ptr<D3D12SwapChain> swap_chain, float backbuffer_scale);
  ~D3D12Gfx() override;

  static D3D12Gfx* GetInstance() { return static_cast<D3D12Gfx*>(g_gfx.get()); }

  bool IsHeadless() const override { return !m_swap_chain; }
  SurfaceInfo GetSurfaceInfo() const override;

  std::unique_ptr<AbstractTexture> CreateTexture(const TextureConfig& config,
                                                 std::string_view name) override;
  std::unique_ptr<AbstractStagingTexture> CreateStagingTexture(
      StagingTextureType type, const TextureConfig& config) override;
  std::unique_ptr<AbstractFramebuffer> CreateFramebuffer(
      AbstractTexture* color, AbstractTexture* depth,
      std::vector<AbstractTexture*> extra_colors) override;
  std::unique_ptr<AbstractShader> CreateShaderFromSource(ShaderStage stage, std::string_view source,
                                                         ShaderIncludeHandler* include_handler,
                                                         std::string_view name) override;
  std::unique_ptr<AbstractShader> CreateShaderFromBinary(ShaderStage stage,
                                                         std::span<const u8> binary,
                                                         std::string_view name) override;
  std::unique_ptr<NativeVertexFormat> CreateNativeVertexFormat(
      const VertexDeclaration& declaration) override;
  std::unique_ptr<AbstractPipeline> CreatePipeline(const AbstractPipelineConfig& config,
                                                   std::span<const u8> cache_data) override;

  void SetPipeline(const AbstractPipeline* pipeline) override;
  void SetScissorRect(const Common::Rectangle<int>& rect) override;
  void SetViewport(float x, float y, float width, float height, float near_depth,
                   float far_depth) override;
  void SetTexture(u32 index, const AbstractTexture* texture) override;
  void SetSamplerState(u32 index, const SamplerState& state) override;
  /// There is one image, whatever the index.
  void SetComputeImageTexture(u32 index, AbstractTexture* texture, bool read, bool write) override;
  void UnbindTexture(const AbstractTexture* texture) override;
  void SetFramebuffer(AbstractFramebuffer* framebuffer) override;
  void SetAndDiscardFramebuffer(AbstractFramebuffer* framebuffer) override;
  void SetAndClearFramebuffer(AbstractFramebuffer* framebuffer, const ClearColor& color,
                              float depth) override;

  void Draw(u32 base_vertex, u32 vertex_count) override;
  void DrawIndexed(u32 base_index, u32 index_count, u32 base_vertex) override;
  void DispatchComputeShader(const AbstractShader* shader, u32 group_size_x, u32 group_size_y,
                             u32 group_size_z, u32 groups_x, u32 groups_y, u32 groups_z) override;
  void ClearRegion(const Common::Rectangle<int>& target_rect, bool color_enable, bool alpha_enable,
                   bool depth_enable, u32 color, u32 depth) override;

  void Flush() override { ExecuteCommandList(false); }
  void WaitForGPUIdle() override { ExecuteCommandList(true); }
  bool BindBackbuffer(const ClearColor& color) override;
  void PresentBackbuffer() override;
  void OnConfigChanged(u32 changed_bits) override;

  /// Submits the command list. Nothing is bound in the next.
  void ExecuteCommandList(bool wait_for_completion);

  void SetConstantBuffer(ConstantSlot slot, D3D12_GPU_VIRTUAL_ADDRESS address);
  /// `view` is the same buffer for the shaders that fetch from it.
  void SetVertexBuffer(D3D12_GPU_VIRTUAL_ADDRESS address, D3D12_CPU_DESCRIPTOR_HANDLE view,
                       u32 stride, u32 size);
  void SetIndexBuffer(D3D12_GPU_VIRTUAL_ADDRESS address, u32 size, DXGI_FORMAT format);
  void SetPixelShaderUAV(D3D12_CPU_DESCRIPTOR_HANDLE view);
  void SetTextureDescriptor(u32 index, D3D12_CPU_DESCRIPTOR_HANDLE view);
  /// It is being destroyed, and another may come to lie at its address.
  void ForgetPipeline(const DX12Pipeline* pipeline);

  /// Makes the command list ready for a draw, which may take a new list. False without a pipeline
  /// or a framebuffer.
  bool ApplyState();

private:
  /// What the command list has yet to hear of. A change of descriptors takes two steps: they are
  /// copied into a new table, and that is set as a root parameter.
  enum DirtyBit : u32
  {
    Framebuffer = 1 << 0,
    Pipeline = 1 << 1,
    Textures = 1 << 2,
    Samplers = 1 << 3,
    Viewport = 1 << 4,
    Scissor = 1 << 5,
    ComputeImage = 1 << 6,
    PixelUAV = 1 << 7,
    PixelConstants = 1 << 8,  // these four in the order of `ConstantSlot`
    VertexConstants = 1 << 9,
    CustomConstants = 1 << 10,
    GeometryConstants = 1 << 11,
    TextureTable = 1 << 12,
    SamplerTable = 1 << 13,
    UAVTable = 1 << 14,
    VertexBuffer = 1 << 15,
    IndexBuffer = 1 << 16,
    Topology = 1 << 17,
    GraphicsSignature = 1 << 18,
    ComputeSignature = 1 << 19,
    DescriptorHeaps = 1 << 20,
    VertexSRV = 1 << 21,
    VertexSRVTable = 1 << 22,

    RootParameters = PixelConstants | VertexConstants | CustomConstants | GeometryConstants |
                     TextureTable | SamplerTable | UAVTable | VertexSRVTable,
    Everything = (1 << 23) - 1,
  };

  struct BindingState
  {
    std::shared_ptr<const RootSignature> root_signature;
    std::array<D3D12_GPU_VIRTUAL_ADDRESS, 4> constant_buffers{};
    std::array<D3D12_CPU_DESCRIPTOR_HANDLE, NUM_TEXTURE_SLOTS> textures{};
    D3D12_CPU_DESCRIPTOR_HANDLE vertex_srv{};
    D3D12_CPU_DESCRIPTOR_HANDLE ps_uav{};
    SamplerStateSet samplers{};
    const DX12Texture* compute_image_texture = nullptr;
    HostViewport viewport;
    Common::Rectangle<int> scissor;
    D3D12_GPU_DESCRIPTOR_HANDLE vertex_srv_table{};
    D3D12_GPU_DESCRIPTOR_HANDLE srv_table{};
    D3D12_GPU_DESCRIPTOR_HANDLE sampler_table{};
    D3D12_GPU_DESCRIPTOR_HANDLE uav_table{};
    D3D12_GPU_DESCRIPTOR_HANDLE compute_uav_table{};
    D3D12_VERTEX_BUFFER_VIEW vertex_buffer{};
    D3D12_INDEX_BUFFER_VIEW index_buffer{};
    D3D_PRIMITIVE_TOPOLOGY primitive_topology = D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST;
    bool using_integer_rtv = false;
  };

  template <typename T>
  void Update(T& field, const std::type_identity_t<T>& value, u32 dirty_bits)
  {
    if (field == value)
      return;
    field = value;
    m_dirty_bits |= dirty_bits;
  }
  /// Whether it was set.
  bool TakeDirtyBit(DirtyBit bit) { return std::exchange(m_dirty_bits, m_dirty_bits & ~bit) & bit; }

  const DX12Pipeline* GetPipeline() const;
  const DX12Framebuffer* GetFramebuffer() const;
  D3D12_GPU_VIRTUAL_ADDRESS GetConstantBuffer(ConstantSlot slot) const
  {
    return m_state.constant_buffers[u32(slot)];
  }

  /// Those of a draw with that pipeline; without one, those of a dispatch.
  void UpdateDescriptorTables(const DX12Pipeline* pipeline);
  // These are false when the command list's heap is full.
  bool UpdateViewTables(const DX12Pipeline* pipeline);
  bool UpdateViewTable(DirtyBit views_bit, std::span<const D3D12_CPU_DESCRIPTOR_HANDLE> views,
                       DirtyBit table_bit, D3D12_GPU_DESCRIPTOR_HANDLE& table);
  bool UpdateComputeUAVTable();
  bool UpdateSamplerTable();

  void BindFramebuffer();
  void ApplyFixedFunctionState();
  void ApplyRootParameters();
  void ApplyGXRootParameters();

  void FollowWindow();

  const float m_backbuffer_scale;
  std::unique_ptr<D3D12SwapChain> m_swap_chain;
  BindingState m_state;
  u32 m_dirty_bits = Everything;
};
}  // namespace D3D12
