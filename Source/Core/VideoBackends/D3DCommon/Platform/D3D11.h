/*
 * Declares the part of Direct3D 11 that a renderer calls, as plain structures and abstract
 * interfaces. The function type at the end gives the device and its context; the device makes
 * resources, views, shaders and state objects, and the context binds them and issues draws, copies
 * and queries. A caller fills a description, passes it to a creation call that returns an
 * `HRESULT`, and owns the reference written through the out pointer, which `ComPtr::Out` can
 * receive. Creation may run on any thread, while the context carries the bound state and belongs
 * to one thread at a time.
 */
#pragma once

#include "VideoBackends/D3DCommon/Platform/DXGI.h"
#include "VideoBackends/D3DCommon/Platform/Direct3D.h"

constexpr u32 D3D11_SDK_VERSION = 7;
constexpr u32 D3D11_CREATE_DEVICE_DEBUG = 2;

// A resource can be bound just in the ways named at its creation. The flags combine with or: a
// texture that is drawn to and then sampled has 0x20 | 0x8 = 0x28. A constant buffer is the
// exception and takes no second flag.
constexpr u32 D3D11_BIND_VERTEX_BUFFER = 0x1;
constexpr u32 D3D11_BIND_INDEX_BUFFER = 0x2;
constexpr u32 D3D11_BIND_CONSTANT_BUFFER = 0x4;
constexpr u32 D3D11_BIND_SHADER_RESOURCE = 0x8;
constexpr u32 D3D11_BIND_RENDER_TARGET = 0x20;
constexpr u32 D3D11_BIND_DEPTH_STENCIL = 0x40;
constexpr u32 D3D11_BIND_UNORDERED_ACCESS = 0x80;

constexpr u32 D3D11_CPU_ACCESS_WRITE = 0x10000;
constexpr u32 D3D11_CPU_ACCESS_READ = 0x20000;

constexpr u32 D3D11_RESOURCE_MISC_TEXTURECUBE = 0x4;
constexpr u32 D3D11_RESOURCE_MISC_BUFFER_ALLOW_RAW_VIEWS = 0x20;

constexpr u32 D3D11_BUFFER_UAV_FLAG_RAW = 1;
constexpr u32 D3D11_CLEAR_DEPTH = 1;
// Lets `GetData` poll without submitting pending commands. A loop that polls with it needs a
// `Flush` first, or the query's end may not reach the GPU.
constexpr u32 D3D11_ASYNC_GETDATA_DONOTFLUSH = 1;
constexpr u32 D3D11_FORMAT_SUPPORT_TEXTURE2D = 0x20;
constexpr u32 D3D11_RLDO_SUMMARY = 1;
constexpr u32 D3D11_RLDO_DETAIL = 2;
constexpr u32 D3D11_MESSAGE_ID_SETPRIVATEDATA_CHANGINGPARAMS = 55;

enum D3D_DRIVER_TYPE : u32
{
  // The value that goes with an explicit adapter; the runtime rejects a hardware type next to a
  // non-null `adapter`.
  D3D_DRIVER_TYPE_UNKNOWN = 0,
};

enum D3D11_USAGE : u32
{
  D3D11_USAGE_DEFAULT = 0,
  D3D11_USAGE_DYNAMIC = 2,
  D3D11_USAGE_STAGING = 3,
};

enum D3D11_MAP : u32
{
  D3D11_MAP_READ = 1,
  D3D11_MAP_READ_WRITE = 3,
  // Gives fresh memory and loses the old contents, so the GPU can go on reading the earlier copy
  // without a wait.
  D3D11_MAP_WRITE_DISCARD = 4,
  // A promise to leave alone what earlier draws may still read. A ring of vertices appends with
  // this and goes back to a discard when it wraps to offset 0.
  D3D11_MAP_WRITE_NO_OVERWRITE = 5,
};

enum D3D11_QUERY : u32
{
  D3D11_QUERY_OCCLUSION = 1,  // answers in a u64
};

enum D3D11_FEATURE : u32
{
  D3D11_FEATURE_D3D11_OPTIONS,
};

enum D3D11_MESSAGE_SEVERITY : u32
{
  D3D11_MESSAGE_SEVERITY_CORRUPTION,
  D3D11_MESSAGE_SEVERITY_ERROR,
};

// `CheckFeatureSupport` wants the exact size: 1 + 13 values of 4 bytes make 56.
struct D3D11_FEATURE_DATA_D3D11_OPTIONS
{
  s32 OutputMergerLogicOp;
  s32 OtherOptions[13];
};

struct D3D11_INFO_QUEUE_FILTER
{
  u32 NumDeniedIDs;
  const u32* DeniedIDs;
};

struct D3D11_BUFFER_DESC
{
  // In bytes. For a constant buffer it must be a multiple of 16, so 20 bytes of constants take 32.
  u32 ByteWidth;
  D3D11_USAGE Usage;
  u32 BindFlags;
  u32 CPUAccessFlags;
  u32 MiscFlags;
  u32 StructureByteStride;
};

/// Subresources are numbered level + layer * MipLevels.
struct D3D11_TEXTURE2D_DESC
{
  u32 Width;
  u32 Height;
  // 0 asks for the full chain down to 1x1; `GetDesc` then tells the real count, which the
  // subresource numbers need. With 3 levels, level 1 of layer 2 is subresource 1 + 2 * 3 = 7.
  u32 MipLevels;
  u32 ArraySize;
  DXGI_FORMAT Format;
  DXGI_SAMPLE_DESC SampleDesc;
  D3D11_USAGE Usage;
  u32 BindFlags;
  u32 CPUAccessFlags;
  u32 MiscFlags;
};

struct D3D11_SUBRESOURCE_DATA
{
  const void* Data;
  u32 RowPitch;
};

struct D3D11_MAPPED_SUBRESOURCE
{
  void* Data;
  // Bytes from one row to the next, chosen by the driver. It can exceed the texels' own size: 100
  // texels of 4 bytes may lie 512 apart rather than 400, so copy row by row.
  u32 RowPitch;
};

// A view reads those of its fields that its dimension has.

struct D3D11_SHADER_RESOURCE_VIEW_DESC
{
  DXGI_FORMAT Format;
  D3D_SRV_DIMENSION ViewDimension;
  u32 MostDetailedMip;
  u32 MipLevels;
  u32 FirstArraySlice;
  u32 ArraySize;
  u32 FirstElement;
  u32 NumElements;
};

struct D3D11_UNORDERED_ACCESS_VIEW_DESC
{
  DXGI_FORMAT Format;
  D3D_UAV_DIMENSION ViewDimension;
  u32 MipSlice;
  u32 FirstArraySlice;
  u32 ArraySize;
  u32 FirstElement;
  u32 NumElements;
  u32 Flags;
};

struct D3D11_RENDER_TARGET_VIEW_DESC
{
  DXGI_FORMAT Format;
  D3D_RTV_DIMENSION ViewDimension;
  u32 MipSlice;
  u32 FirstArraySlice;
  u32 ArraySize;
};

struct D3D11_DEPTH_STENCIL_VIEW_DESC
{
  DXGI_FORMAT Format;
  D3D_DSV_DIMENSION ViewDimension;
  u32 Flags;
  u32 MipSlice;
  u32 FirstArraySlice;
  u32 ArraySize;
};

// clang-format off
struct ID3D11Resource : ID3D11DeviceChild {};
struct ID3D11Buffer : ID3D11Resource {};
// A view holds a reference to its resource.
struct ID3D11ShaderResourceView : ID3D11DeviceChild {};
struct ID3D11UnorderedAccessView : ID3D11DeviceChild {};
struct ID3D11RenderTargetView : ID3D11DeviceChild {};
struct ID3D11DepthStencilView : ID3D11DeviceChild {};
struct ID3D11VertexShader : ID3D11DeviceChild {};
struct ID3D11GeometryShader : ID3D11DeviceChild {};
struct ID3D11PixelShader : ID3D11DeviceChild {};
struct ID3D11ComputeShader : ID3D11DeviceChild {};
struct ID3D11InputLayout : ID3D11DeviceChild {};
struct ID3D11BlendState : ID3D11DeviceChild {};
struct ID3D11DepthStencilState : ID3D11DeviceChild {};
struct ID3D11RasterizerState : ID3D11DeviceChild {};
struct ID3D11SamplerState : ID3D11DeviceChild {};
struct ID3D11Query : ID3D11DeviceChild {};
// clang-format on

struct ID3D11Texture2D : ID3D11Resource
{
  static constexpr IID ID = "ID3D11Texture2D";
  virtual void GetDesc(D3D11_TEXTURE2D_DESC* desc) = 0;
};

/// For one thread at a time. It holds a reference to whatever is bound; null unbinds.
struct ID3D11DeviceContext : ID3D11DeviceChild
{
  virtual void IASetVertexBuffers(u32 slot, u32 count, ID3D11Buffer* const* buffers,
                                  const u32* strides, const u32* offsets) = 0;
  virtual void IASetIndexBuffer(ID3D11Buffer* buffer, DXGI_FORMAT format, u32 offset) = 0;
  virtual void IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY topology) = 0;
  virtual void IASetInputLayout(ID3D11InputLayout* layout) = 0;

  virtual void VSSetShader(ID3D11VertexShader* shader) = 0;
  virtual void GSSetShader(ID3D11GeometryShader* shader) = 0;
  virtual void PSSetShader(ID3D11PixelShader* shader) = 0;
  virtual void CSSetShader(ID3D11ComputeShader* shader) = 0;
  // Each stage has slots of its own: a buffer set for the vertex stage is not seen by the pixel
  // stage until it is set there too.
  virtual void VSSetConstantBuffers(u32 slot, u32 count, ID3D11Buffer* const* buffers) = 0;
  virtual void GSSetConstantBuffers(u32 slot, u32 count, ID3D11Buffer* const* buffers) = 0;
  virtual void PSSetConstantBuffers(u32 slot, u32 count, ID3D11Buffer* const* buffers) = 0;
  virtual void CSSetConstantBuffers(u32 slot, u32 count, ID3D11Buffer* const* buffers) = 0;
  // The runtime puts null in place of a view whose texture is still bound as a target, so the
  // target must be unbound first.
  virtual void PSSetShaderResources(u32 slot, u32 count,
                                    ID3D11ShaderResourceView* const* views) = 0;
  virtual void CSSetShaderResources(u32 slot, u32 count,
                                    ID3D11ShaderResourceView* const* views) = 0;
  virtual void PSSetSamplers(u32 slot, u32 count, ID3D11SamplerState* const* samplers) = 0;
  virtual void CSSetSamplers(u32 slot, u32 count, ID3D11SamplerState* const* samplers) = 0;
  virtual void CSSetUnorderedAccessViews(u32 slot, u32 count,
                                         ID3D11UnorderedAccessView* const* views) = 0;

  virtual void RSSetState(ID3D11RasterizerState* state) = 0;
  virtual void RSSetViewports(u32 count, const D3D_VIEWPORT* viewports) = 0;
  virtual void RSSetScissorRects(u32 count, const RECT* rects) = 0;
  virtual void OMSetBlendState(ID3D11BlendState* state, const float* blend_factor,
                               u32 sample_mask) = 0;
  virtual void OMSetDepthStencilState(ID3D11DepthStencilState* state, u32 stencil_reference) = 0;
  /// Both replace all targets and all unordered-access views of the pixel stage.
  virtual void OMSetRenderTargets(u32 count, ID3D11RenderTargetView* const* targets,
                                  ID3D11DepthStencilView* depth) = 0;
  // Targets and unordered-access views share one range of slots, so `uav_slot` is at least
  // `count`: with 2 targets the first view can sit in slot 2.
  virtual void OMSetRenderTargetsAndUnorderedAccessViews(
      u32 count, ID3D11RenderTargetView* const* targets, ID3D11DepthStencilView* depth,
      u32 uav_slot, u32 uav_count, ID3D11UnorderedAccessView* const* uavs) = 0;

  virtual void Draw(u32 vertex_count, u32 base_vertex) = 0;
  // `base_index` is a position in the index buffer, while `base_vertex` is added to each index
  // read: index 3 with a base of 100 fetches vertex 103.
  virtual void DrawIndexed(u32 index_count, u32 base_index, s32 base_vertex) = 0;
  // Counts groups, not threads. With groups of 8x8 threads, a 256x128 image takes 32x16x1; a 0 in
  // any place runs nothing.
  virtual void Dispatch(u32 groups_x, u32 groups_y, u32 groups_z) = 0;
  virtual void ClearRenderTargetView(ID3D11RenderTargetView* view, const float colour[4]) = 0;
  virtual void ClearDepthStencilView(ID3D11DepthStencilView* view, u32 flags, float depth,
                                     u8 stencil) = 0;

  // Reading a staging resource waits until the GPU has finished the copies into it. After a
  // success, `Unmap` with the same subresource must come before the GPU uses the resource again.
  virtual HRESULT Map(ID3D11Resource* resource, u32 subresource, D3D11_MAP type, u32 flags,
                      D3D11_MAPPED_SUBRESOURCE* mapped) = 0;
  virtual void Unmap(ID3D11Resource* resource, u32 subresource) = 0;
  /// No box is the whole subresource, here and in a copy.
  virtual void UpdateSubresource(ID3D11Resource* resource, u32 subresource, const D3D_BOX* box,
                                 const void* data, u32 row_pitch, u32 depth_pitch) = 0;
  // `box` lies in the source and its right, bottom and back edges are exclusive; for a buffer,
  // left and right count bytes. The two regions may not overlap within one subresource.
  virtual void CopySubresourceRegion(ID3D11Resource* destination, u32 destination_subresource,
                                     u32 x, u32 y, u32 z, ID3D11Resource* source,
                                     u32 source_subresource, const D3D_BOX* box) = 0;
  virtual void CopyResource(ID3D11Resource* destination, ID3D11Resource* source) = 0;
  virtual void ResolveSubresource(ID3D11Resource* destination, u32 destination_subresource,
                                  ID3D11Resource* source, u32 source_subresource,
                                  DXGI_FORMAT format) = 0;

  virtual void Begin(ID3D11Query* query) = 0;
  virtual void End(ID3D11Query* query) = 0;
  /// `S_FALSE` while the result is not there.
  virtual HRESULT GetData(ID3D11Query* query, void* data, u32 size, u32 flags) = 0;

  virtual void ClearState() = 0;
  // Submits queued commands without waiting for them. The destruction of released objects can also
  // be put off until such a point.
  virtual void Flush() = 0;
};

/// Any thread may call it. Each of its children holds a reference to it.
struct ID3D11Device : IUnknown
{
  virtual HRESULT CreateBuffer(const D3D11_BUFFER_DESC* desc, const D3D11_SUBRESOURCE_DATA* data,
                               ID3D11Buffer** buffer) = 0;
  // Takes no initial data, so the texels are undefined until a clear, a copy, a draw or an update
  // writes them.
  virtual HRESULT CreateTexture2D(const D3D11_TEXTURE2D_DESC* desc, ID3D11Texture2D** texture) = 0;
  virtual HRESULT CreateShaderResourceView(ID3D11Resource* resource,
                                           const D3D11_SHADER_RESOURCE_VIEW_DESC* desc,
                                           ID3D11ShaderResourceView** view) = 0;
  virtual HRESULT CreateUnorderedAccessView(ID3D11Resource* resource,
                                            const D3D11_UNORDERED_ACCESS_VIEW_DESC* desc,
                                            ID3D11UnorderedAccessView** view) = 0;
  virtual HRESULT CreateRenderTargetView(ID3D11Resource* resource,
                                         const D3D11_RENDER_TARGET_VIEW_DESC* desc,
                                         ID3D11RenderTargetView** view) = 0;
  virtual HRESULT CreateDepthStencilView(ID3D11Resource* resource,
                                         const D3D11_DEPTH_STENCIL_VIEW_DESC* desc,
                                         ID3D11DepthStencilView** view) = 0;

  virtual HRESULT CreateVertexShader(const void* bytecode, std::size_t length,
                                     ID3D11VertexShader** shader) = 0;
  virtual HRESULT CreateGeometryShader(const void* bytecode, std::size_t length,
                                       ID3D11GeometryShader** shader) = 0;
  virtual HRESULT CreatePixelShader(const void* bytecode, std::size_t length,
                                    ID3D11PixelShader** shader) = 0;
  virtual HRESULT CreateComputeShader(const void* bytecode, std::size_t length,
                                      ID3D11ComputeShader** shader) = 0;
  // `bytecode` is that of a vertex shader, against whose inputs the elements are checked. The
  // layout then works with other shaders of the same input signature.
  virtual HRESULT CreateInputLayout(const D3D_INPUT_ELEMENT_DESC* elements, u32 count,
                                    const void* bytecode, std::size_t length,
                                    ID3D11InputLayout** layout) = 0;

  /// Knows no logic operations: those need `ID3D11Device1`.
  virtual HRESULT CreateBlendState(const D3D_BLEND_DESC* desc, ID3D11BlendState** state) = 0;
  virtual HRESULT CreateDepthStencilState(const D3D_DEPTH_STENCIL_DESC* desc,
                                          ID3D11DepthStencilState** state) = 0;
  // An equal description gives the existing object with one more reference, so two callers can
  // hold the same pointer.
  virtual HRESULT CreateRasterizerState(const D3D_RASTERIZER_DESC* desc,
                                        ID3D11RasterizerState** state) = 0;
  virtual HRESULT CreateSamplerState(const D3D_SAMPLER_DESC* desc, ID3D11SamplerState** state) = 0;
  virtual HRESULT CreateQuery(D3D11_QUERY type, ID3D11Query** query) = 0;

  virtual HRESULT CheckFormatSupport(DXGI_FORMAT format, u32* support) = 0;
  // `levels` of 0 means that the sample count is not supported; otherwise a quality runs from 0 to
  // `levels` - 1.
  virtual HRESULT CheckMultisampleQualityLevels(DXGI_FORMAT format, u32 samples, u32* levels) = 0;
  virtual HRESULT CheckFeatureSupport(D3D11_FEATURE feature, void* data, u32 size) = 0;
  virtual HRESULT GetDeviceRemovedReason() = 0;
};

/// Direct3D 11.1. The same object as the device, with the same count.
struct ID3D11Device1 : ID3D11Device
{
  static constexpr IID ID = "ID3D11Device1";
  // A logic operation in `desc` needs a device that reports `OutputMergerLogicOp`; without it the
  // creation fails.
  virtual HRESULT CreateBlendState1(const D3D_BLEND_DESC* desc, ID3D11BlendState** state) = 0;
};

/// Asked of a device that has the debug layer. It holds one reference to the device.
struct ID3D11Debug : IUnknown
{
  static constexpr IID ID = "ID3D11Debug";
  // Objects whose destruction is still pending show up as alive, so `ClearState` and `Flush` come
  // before a report at shutdown.
  virtual HRESULT ReportLiveDeviceObjects(u32 flags) = 0;
};

/// Asked of `ID3D11Debug`.
struct ID3D11InfoQueue : IUnknown
{
  static constexpr IID ID = "ID3D11InfoQueue";
  virtual HRESULT SetBreakOnSeverity(D3D11_MESSAGE_SEVERITY severity, bool enable) = 0;
  virtual HRESULT AddStorageFilterEntries(const D3D11_INFO_QUEUE_FILTER* filter) = 0;
};

/// The entry point of d3d11.dll. No adapter is the default one; `context` may be null.
using PFN_D3D11CreateDevice = HRESULT (*)(IDXGIAdapter* adapter, D3D_DRIVER_TYPE driver_type,
                                          u32 flags, const D3D_FEATURE_LEVEL* levels,
                                          u32 level_count, u32 sdk_version, ID3D11Device** device,
                                          D3D_FEATURE_LEVEL* level, ID3D11DeviceContext** context);
