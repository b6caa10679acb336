#pragma once

#include <array>

#include "VideoBackends/D3DCommon/Platform/D3D11.h"

namespace D3D
{
class DXFramebuffer;

/// Stands between the backend and the context, so that a draw sends only what has changed. Setters
/// write the pending bindings, and `Apply` hands those over that differ from the applied ones.
///
/// It holds no references. The context keeps what is applied alive, but whoever releases an object
/// must take it out of the pending bindings first. Video thread only.
class StateManager
{
public:
  static constexpr u32 PIXEL_SLOTS = 16;
  static constexpr u32 COMPUTE_SLOTS = 8;

  void SetTexture(u32 index, ID3D11ShaderResourceView* view)
  {
    Set(m_pending.textures[index], m_applied.textures[index], view, Texture0 + index);
  }
  void SetSampler(u32 index, ID3D11SamplerState* sampler)
  {
    Set(m_pending.samplers[index], m_applied.samplers[index], sampler, Sampler0 + index);
  }

  void SetPixelConstants(ID3D11Buffer* b0, ID3D11Buffer* b1)
  {
    Set(&Bindings::pixel_constants, {b0, b1}, PixelConstants);
  }
  /// As b0 and as b1.
  void SetVertexConstants(ID3D11Buffer* buffer)
  {
    Set(&Bindings::vertex_constants, buffer, VertexConstants);
  }
  /// As b2 of the pixel and the vertex shader.
  void SetCustomConstants(ID3D11Buffer* buffer)
  {
    Set(&Bindings::custom_constants, buffer, CustomConstants);
  }
  void SetGeometryConstants(ID3D11Buffer* buffer)
  {
    Set(&Bindings::geometry_constants, buffer, GeometryConstants);
  }

  void SetVertexBuffer(ID3D11Buffer* buffer, u32 stride, u32 offset)
  {
    Set(&Bindings::vertices, {buffer, stride, offset}, VertexBuffer);
  }
  void SetIndexBuffer(ID3D11Buffer* buffer) { Set(&Bindings::indices, buffer, IndexBuffer); }
  void SetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY topology)
  {
    Set(&Bindings::topology, topology, InputAssembler);
  }
  void SetInputLayout(ID3D11InputLayout* layout) { Set(&Bindings::layout, layout, InputAssembler); }

  void SetPixelShader(ID3D11PixelShader* shader)
  {
    Set(&Bindings::pixel_shader, shader, PixelShader);
  }
  void SetVertexShader(ID3D11VertexShader* shader)
  {
    Set(&Bindings::vertex_shader, shader, VertexShader);
  }
  void SetGeometryShader(ID3D11GeometryShader* shader)
  {
    Set(&Bindings::geometry_shader, shader, GeometryShader);
  }

  void SetBlendState(ID3D11BlendState* state) { Set(&Bindings::blend, state, BlendState); }
  void SetDepthState(ID3D11DepthStencilState* state)
  {
    Set(&Bindings::depth, state, DepthStencilState);
  }
  void SetRasterizerState(ID3D11RasterizerState* state)
  {
    Set(&Bindings::rasterizer, state, RasterizerState);
  }

  void SetFramebuffer(const DXFramebuffer* framebuffer)
  {
    Set(&Bindings::framebuffer, framebuffer, Targets);
  }
  void SetBoundingBoxUAV(ID3D11UnorderedAccessView* view)
  {
    Set(&Bindings::bounding_box, view, Targets);
  }
  /// Logic operations work only on a target that is seen as integers.
  void SetIntegerTarget(bool integer) { Set(&Bindings::integer_target, integer, Targets); }

  void Apply();
  /// Of all that, only textures and samplers.
  void ApplyTextures();

  /// Takes the view out of the pending slots, and returns those in which it is still applied.
  u16 UnsetTexture(ID3D11ShaderResourceView* view);
  /// At once and from every stage, for a texture that is about to be written or released.
  void UnbindTexture(ID3D11ShaderResourceView* view);
  void UnbindComputeImage(ID3D11UnorderedAccessView* view);
  /// For its destructor: the next one may get its address, and the context would keep its views.
  void ForgetFramebuffer(const DXFramebuffer* framebuffer);

  // These two reach the context at once.
  void SetComputeUAV(u32 index, ID3D11UnorderedAccessView* view);
  void SetComputeShader(ID3D11ComputeShader* shader);
  /// Gives the compute stage the pixel stage's pending b0, textures and samplers.
  void SyncComputeBindings();

private:
  enum DirtyBit : u32
  {
    Texture0 = 0,
    Sampler0 = Texture0 + PIXEL_SLOTS,
    PixelConstants = Sampler0 + PIXEL_SLOTS,
    VertexConstants,
    CustomConstants,
    GeometryConstants,
    VertexBuffer,
    IndexBuffer,
    PixelShader,
    VertexShader,
    GeometryShader,
    InputAssembler,  // topology and layout
    BlendState,
    DepthStencilState,
    RasterizerState,
    Targets,
  };

  struct VertexBinding
  {
    ID3D11Buffer* buffer;
    u32 stride;
    u32 offset;
    bool operator==(const VertexBinding&) const = default;
  };

  struct Bindings
  {
    std::array<ID3D11ShaderResourceView*, PIXEL_SLOTS> textures;
    std::array<ID3D11SamplerState*, PIXEL_SLOTS> samplers;
    std::array<ID3D11Buffer*, 2> pixel_constants;
    ID3D11Buffer* vertex_constants;
    ID3D11Buffer* custom_constants;
    ID3D11Buffer* geometry_constants;
    VertexBinding vertices;
    ID3D11Buffer* indices;
    D3D_PRIMITIVE_TOPOLOGY topology;
    ID3D11InputLayout* layout;
    ID3D11PixelShader* pixel_shader;
    ID3D11VertexShader* vertex_shader;
    ID3D11GeometryShader* geometry_shader;
    ID3D11BlendState* blend;
    ID3D11DepthStencilState* depth;
    ID3D11RasterizerState* rasterizer;
    const DXFramebuffer* framebuffer;
    ID3D11UnorderedAccessView* bounding_box;
    bool integer_target;
  };

  struct ComputeBindings
  {
    ID3D11Buffer* constants;
    std::array<ID3D11ShaderResourceView*, COMPUTE_SLOTS> textures;
    std::array<ID3D11SamplerState*, COMPUTE_SLOTS> samplers;
    std::array<ID3D11UnorderedAccessView*, COMPUTE_SLOTS> images;
    ID3D11ComputeShader* shader;
  };

  template <typename T>
  void Set(T& pending, const T& applied, const T& value, u32 dirty_bit)
  {
    pending = value;
    m_dirty |= u64(value != applied) << dirty_bit;
  }
  template <typename T>
  void Set(T Bindings::*binding, const std::type_identity_t<T>& value, DirtyBit dirty_bit)
  {
    Set(m_pending.*binding, m_applied.*binding, value, dirty_bit);
  }

  /// Whether the binding has changed. It counts as applied from here on.
  template <typename T>
  bool Take(T Bindings::*binding);
  template <typename... Bits>
  bool IsDirty(Bits... bits) const
  {
    return m_dirty & (... | (u64(1) << bits));
  }

  void ApplyTargets();
  void ApplyConstants();
  void ApplyInputAssembler();
  void ApplyShaders();
  void ApplyStates();

  Bindings m_pending{};
  Bindings m_applied{};
  ComputeBindings m_compute{};
  u64 m_dirty = 0;  // set wherever the two may differ
};
}  // namespace D3D
