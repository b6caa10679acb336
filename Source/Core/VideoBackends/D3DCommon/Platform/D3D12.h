/*
 * Declares the part of Direct3D 12 that a renderer calls: resources, descriptors, root signatures,
 * pipelines, commands and the device that makes them. Work is recorded into a command list from an
 * allocator, closed, handed to the queue and followed by a fence signal; the allocator may be
 * reset and resources dropped once the fence shows that value. The caller has to track use itself:
 * lists and descriptors hold no references, and states change through explicit barriers. A
 * pipeline is built against a root signature, whose parameter order gives the indexes for the
 * calls that set tables, constants and constant buffers.
 */
#pragma once

#include "VideoBackends/D3DCommon/Platform/Compiler.h"
#include "VideoBackends/D3DCommon/Platform/DXGI.h"
#include "VideoBackends/D3DCommon/Platform/Direct3D.h"

// Resources

using D3D12_GPU_VIRTUAL_ADDRESS = u64;

// A constant buffer starts on a multiple of this, so after one of 300 bytes the next begins at
// 512.
constexpr u32 D3D12_CONSTANT_BUFFER_ALIGNMENT = 256;
// Rows of a footprint are padded to this: 100 texels of 4 bytes are 400 bytes and take a
// `RowPitch` of 512.
constexpr u32 D3D12_TEXTURE_DATA_PITCH_ALIGNMENT = 256;
constexpr u32 D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT = 512;

constexpr u32 D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET = 1;
constexpr u32 D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL = 2;
constexpr u32 D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS = 4;

enum D3D12_HEAP_TYPE : u32
{
  // The heap fixes who can reach the memory. Default memory is for the GPU; an upload buffer is
  // created in `GENERIC_READ` and a readback buffer in `COPY_DEST`, and both keep that state for
  // life.
  D3D12_HEAP_TYPE_DEFAULT = 1,
  D3D12_HEAP_TYPE_UPLOAD = 2,
  D3D12_HEAP_TYPE_READBACK = 3,
};

enum D3D12_RESOURCE_DIMENSION : u32
{
  D3D12_RESOURCE_DIMENSION_BUFFER = 1,
  D3D12_RESOURCE_DIMENSION_TEXTURE2D = 3,
};

enum D3D12_TEXTURE_LAYOUT : u32
{
  D3D12_TEXTURE_LAYOUT_UNKNOWN = 0,
  D3D12_TEXTURE_LAYOUT_ROW_MAJOR = 1,
};

enum D3D12_RESOURCE_STATES : u32
{
  D3D12_RESOURCE_STATE_COMMON = 0,
  // The same value as `COMMON`, so a barrier between the two would change nothing and is invalid.
  D3D12_RESOURCE_STATE_PRESENT = 0,
  D3D12_RESOURCE_STATE_RENDER_TARGET = 0x4,
  D3D12_RESOURCE_STATE_UNORDERED_ACCESS = 0x8,
  D3D12_RESOURCE_STATE_DEPTH_WRITE = 0x10,
  D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE = 0x80,
  D3D12_RESOURCE_STATE_COPY_DEST = 0x400,
  D3D12_RESOURCE_STATE_COPY_SOURCE = 0x800,
  D3D12_RESOURCE_STATE_RESOLVE_DEST = 0x1000,
  D3D12_RESOURCE_STATE_RESOLVE_SOURCE = 0x2000,
  // A union of read states: 0xAC3 contains 0x800 and 0x80 from above, but none of the write bits
  // 0x4, 0x8, 0x10 and 0x400.
  D3D12_RESOURCE_STATE_GENERIC_READ = 0xAC3,
};

/// A buffer's width counts bytes. Subresources are numbered level + layer * MipLevels.
struct D3D12_RESOURCE_DESC
{
  D3D12_RESOURCE_DIMENSION Dimension;
  u64 Width;
  u32 Height;
  u32 DepthOrArraySize;
  u32 MipLevels;
  DXGI_FORMAT Format;
  DXGI_SAMPLE_DESC SampleDesc;
  D3D12_TEXTURE_LAYOUT Layout;
  u32 Flags;
};

/// What a render target is cleared to fastest.
struct D3D12_CLEAR_VALUE
{
  // Must match the format of the view that clears. `Color` counts for a colour format and `Depth`
  // for a depth one; a clear to another value still works, but can be slower.
  DXGI_FORMAT Format;
  float Color[4];
  float Depth;
};

struct D3D12_RANGE
{
  // Bytes from `Begin` up to but without `End`. Equal ends say that nothing is read or written,
  // while a null range stands for the whole subresource.
  u64 Begin, End;
};

struct ID3D12Resource : ID3D12DeviceChild
{
  static constexpr IID ID = "ID3D12Resource";
  /// Buffers only. The pointer is to byte 0 whatever the range.
  virtual HRESULT Map(u32 subresource, const D3D12_RANGE* read, void** data) = 0;
  virtual void Unmap(u32 subresource, const D3D12_RANGE* written) = 0;
  virtual D3D12_RESOURCE_DESC GetDesc() = 0;
  virtual D3D12_GPU_VIRTUAL_ADDRESS GetGPUVirtualAddress() = 0;
};

/// A change of state of all subresources.
struct D3D12_RESOURCE_BARRIER
{
  ID3D12Resource* Resource;
  // Must be the state that the resource is in when the GPU gets here, not when the barrier is
  // recorded. Lists that are executed in another order than they were recorded can break a state
  // tracked during recording.
  D3D12_RESOURCE_STATES StateBefore;
  D3D12_RESOURCE_STATES StateAfter;
};

enum D3D12_TEXTURE_COPY_TYPE : u32
{
  D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX = 0,  // of a texture
  D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT = 1,   // in a buffer
};

/// Rows of texels in a buffer.
struct D3D12_PLACED_SUBRESOURCE_FOOTPRINT
{
  // A multiple of 512, as `RowPitch` is one of 256. The last row needs no padding: 100x50 texels
  // of 4 bytes with a pitch of 512 end 49 * 512 + 400 = 25488 bytes after it.
  u64 Offset;
  DXGI_FORMAT Format;
  u32 Width, Height, Depth;
  u32 RowPitch;
};

struct D3D12_TEXTURE_COPY_LOCATION
{
  ID3D12Resource* Resource;
  D3D12_TEXTURE_COPY_TYPE Type;
  u32 SubresourceIndex;
  D3D12_PLACED_SUBRESOURCE_FOOTPRINT PlacedFootprint;
};

struct D3D12_DISCARD_REGION
{
  u32 FirstSubresource;
  u32 NumSubresources;
};

// Descriptors. One holds no reference to its resource, and a view reads those of its fields that
// its dimension has.

constexpr u32 D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE = 1;
constexpr u32 D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING = 0x1688;

/// Never 0 for a descriptor that exists.
struct D3D12_CPU_DESCRIPTOR_HANDLE
{
  // Descriptor n lies at the heap's start plus n times `GetDescriptorHandleIncrementSize` for the
  // heap's type. With a start of 1000 and an increment of 32, number 5 is at 1160.
  u64 ptr;

  bool operator==(const D3D12_CPU_DESCRIPTOR_HANDLE&) const = default;
};

struct D3D12_GPU_DESCRIPTOR_HANDLE
{
  u64 ptr;
};

enum D3D12_DESCRIPTOR_HEAP_TYPE : u32
{
  D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV = 0,
  D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER = 1,
  D3D12_DESCRIPTOR_HEAP_TYPE_RTV = 2,
  D3D12_DESCRIPTOR_HEAP_TYPE_DSV = 3,
};

struct D3D12_DESCRIPTOR_HEAP_DESC
{
  D3D12_DESCRIPTOR_HEAP_TYPE Type;
  u32 NumDescriptors;
  u32 Flags;
};

// A heap that shaders see cannot be the source of a descriptor copy, so views that are to be
// copied are made in a heap without the flag. A descriptor in a visible heap must stay as it is
// until the GPU is done with the lists that use it.
struct ID3D12DescriptorHeap : ID3D12DeviceChild
{
  virtual D3D12_CPU_DESCRIPTOR_HANDLE GetCPUDescriptorHandleForHeapStart() = 0;
  /// Only of a heap that shaders see.
  virtual D3D12_GPU_DESCRIPTOR_HANDLE GetGPUDescriptorHandleForHeapStart() = 0;
};

struct D3D12_SHADER_RESOURCE_VIEW_DESC
{
  DXGI_FORMAT Format;
  D3D_SRV_DIMENSION ViewDimension;
  // A zeroed field is not the identity; `D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING` is what passes
  // the components through unchanged.
  u32 Shader4ComponentMapping;
  u32 MostDetailedMip;
  u32 MipLevels;
  u32 FirstArraySlice;
  u32 ArraySize;
  u32 FirstElement;
  u32 NumElements;
};

struct D3D12_UNORDERED_ACCESS_VIEW_DESC
{
  DXGI_FORMAT Format;
  D3D_UAV_DIMENSION ViewDimension;
  u32 MipSlice;
  u32 FirstArraySlice;
  u32 ArraySize;
  u32 FirstElement;
  u32 NumElements;
};

struct D3D12_RENDER_TARGET_VIEW_DESC
{
  DXGI_FORMAT Format;
  D3D_RTV_DIMENSION ViewDimension;
  u32 MipSlice;
  u32 FirstArraySlice;
  u32 ArraySize;
};

struct D3D12_DEPTH_STENCIL_VIEW_DESC
{
  DXGI_FORMAT Format;
  D3D_DSV_DIMENSION ViewDimension;
  u32 MipSlice;
  u32 FirstArraySlice;
  u32 ArraySize;
};

// Root signatures. All registers are in space 0.

constexpr u32 D3D_ROOT_SIGNATURE_VERSION_1 = 1;
constexpr u32 D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT = 0x1;
// The pipeline description has no place for a hull or domain shader, so closing the root signature
// to both takes nothing away.
constexpr u32 D3D12_ROOT_SIGNATURE_FLAG_DENY_HULL_SHADER_ROOT_ACCESS = 0x4;
constexpr u32 D3D12_ROOT_SIGNATURE_FLAG_DENY_DOMAIN_SHADER_ROOT_ACCESS = 0x8;

enum D3D12_ROOT_PARAMETER_TYPE : u32
{
  D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,  // with one range
  D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS,   // in a register b
  D3D12_ROOT_PARAMETER_TYPE_CBV,               // the same
};

enum D3D12_DESCRIPTOR_RANGE_TYPE : u32
{
  D3D12_DESCRIPTOR_RANGE_TYPE_SRV,      // registers t
  D3D12_DESCRIPTOR_RANGE_TYPE_UAV,      // u
  D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER,  // s
};

enum D3D12_SHADER_VISIBILITY : u32
{
  D3D12_SHADER_VISIBILITY_ALL,
  D3D12_SHADER_VISIBILITY_VERTEX,
  D3D12_SHADER_VISIBILITY_GEOMETRY,
  D3D12_SHADER_VISIBILITY_PIXEL,
};

// The position in `Parameters` is the `parameter` index of the root calls. A whole signature may
// cost 64 words: 1 for a table, 2 for a constant buffer address and 1 for each constant, so three
// tables, two buffers and one constant take 8.
struct D3D12_ROOT_PARAMETER
{
  D3D12_ROOT_PARAMETER_TYPE ParameterType;
  D3D12_DESCRIPTOR_RANGE_TYPE RangeType;  // of a table
  u32 ShaderRegister;                     // of a table, the first
  u32 Count;                              // descriptors in a table, or constants
  D3D12_SHADER_VISIBILITY ShaderVisibility;
};

// Becomes an object in two steps: the serializer turns it into a blob, and `CreateRootSignature`
// takes the blob's bytes.
struct D3D12_ROOT_SIGNATURE_DESC
{
  u32 NumParameters;
  const D3D12_ROOT_PARAMETER* Parameters;
  u32 Flags;
};

struct ID3D12RootSignature : ID3D12DeviceChild
{
};

// Pipelines

enum D3D12_INDEX_BUFFER_STRIP_CUT_VALUE : u32
{
  D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_DISABLED = 0,
  D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_0xFFFF = 1,
};

enum D3D12_PRIMITIVE_TOPOLOGY_TYPE : u32
{
  D3D12_PRIMITIVE_TOPOLOGY_TYPE_POINT = 1,
  D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE = 2,
  D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE = 3,
};

/// Empty for a stage without a shader.
struct D3D12_SHADER_BYTECODE
{
  const void* Bytes;
  std::size_t Length;
};

/// Empty where there is none.
struct D3D12_CACHED_PIPELINE_STATE
{
  // From `GetCachedBlob` of an earlier pipeline with the same description. After a change of
  // driver or adapter the creation fails, and the caller has to try again with this empty.
  const void* Bytes;
  std::size_t Length;
};

struct D3D12_INPUT_LAYOUT_DESC
{
  const D3D_INPUT_ELEMENT_DESC* Elements;
  u32 NumElements;
};

struct D3D12_GRAPHICS_PIPELINE_STATE_DESC
{
  ID3D12RootSignature* RootSignature;
  D3D12_SHADER_BYTECODE VS, GS, PS;
  D3D_BLEND_DESC BlendState;
  // 0 would mask out all samples and draw nothing; all ones keeps them.
  u32 SampleMask;
  D3D_RASTERIZER_DESC RasterizerState;
  D3D_DEPTH_STENCIL_DESC DepthStencilState;
  D3D12_INPUT_LAYOUT_DESC InputLayout;
  D3D12_INDEX_BUFFER_STRIP_CUT_VALUE IBStripCutValue;
  D3D12_PRIMITIVE_TOPOLOGY_TYPE PrimitiveTopologyType;
  u32 NumRenderTargets;
  // Entries from `NumRenderTargets` on must be the unknown format.
  DXGI_FORMAT RTVFormats[8];
  DXGI_FORMAT DSVFormat;
  DXGI_SAMPLE_DESC SampleDesc;
  D3D12_CACHED_PIPELINE_STATE CachedPSO;
};

struct D3D12_COMPUTE_PIPELINE_STATE_DESC
{
  ID3D12RootSignature* RootSignature;
  D3D12_SHADER_BYTECODE CS;
};

struct ID3D12PipelineState : ID3D12DeviceChild
{
  virtual HRESULT GetCachedBlob(ID3DBlob** blob) = 0;
};

// Commands. Every queue, allocator and list is a direct one, and every query counts occlusion.

constexpr u32 D3D12_CLEAR_FLAG_DEPTH = 1;

/// Null or empty views may be set while no draw reads them.
struct D3D12_VERTEX_BUFFER_VIEW
{
  D3D12_GPU_VIRTUAL_ADDRESS BufferLocation;
  u32 SizeInBytes;
  u32 StrideInBytes;

  bool operator==(const D3D12_VERTEX_BUFFER_VIEW&) const = default;
};

struct D3D12_INDEX_BUFFER_VIEW
{
  D3D12_GPU_VIRTUAL_ADDRESS BufferLocation;
  u32 SizeInBytes;
  DXGI_FORMAT Format;

  bool operator==(const D3D12_INDEX_BUFFER_VIEW&) const = default;
};

struct ID3D12QueryHeap : ID3D12DeviceChild
{
};

struct ID3D12CommandAllocator : ID3D12DeviceChild
{
  // Reclaims the memory of the lists recorded with it, so the GPU must have finished them: wait
  // for a fence value signalled after their execution. A list itself can be reset as soon as it
  // has been submitted.
  virtual HRESULT Reset() = 0;
};

/// Holds no reference to anything that it names. It is open when new, and after `Reset` no state is
/// set. Without rectangles a clear takes the whole view.
struct ID3D12GraphicsCommandList : ID3D12DeviceChild
{
  // Reports errors made while recording, as the recording calls return nothing. The list must be
  // closed before it is executed or reset.
  virtual HRESULT Close() = 0;
  virtual HRESULT Reset(ID3D12CommandAllocator* allocator) = 0;

  virtual void ResourceBarrier(u32 count, const D3D12_RESOURCE_BARRIER* barriers) = 0;
  virtual void CopyBufferRegion(ID3D12Resource* dst, u64 dst_offset, ID3D12Resource* src,
                                u64 src_offset, u64 size) = 0;
  virtual void CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* dst, u32 x, u32 y, u32 z,
                                 const D3D12_TEXTURE_COPY_LOCATION* src, const D3D_BOX* box) = 0;
  virtual void ResolveSubresource(ID3D12Resource* dst, u32 dst_subresource, ID3D12Resource* src,
                                  u32 src_subresource, DXGI_FORMAT format) = 0;
  virtual void DiscardResource(ID3D12Resource* resource, const D3D12_DISCARD_REGION* region) = 0;
  virtual void ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view, const float color[4],
                                     u32 rect_count, const RECT* rects) = 0;
  virtual void ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view, u32 flags, float depth,
                                     u8 stencil, u32 rect_count, const RECT* rects) = 0;

  virtual void SetPipelineState(ID3D12PipelineState* pipeline) = 0;
  // Replaces the heaps set before, so the resource heap and the sampler heap go in one call.
  // Tables point into these heaps and have to be set after them.
  virtual void SetDescriptorHeaps(u32 count, ID3D12DescriptorHeap* const* heaps) = 0;
  // Reads the descriptors while recording, so their slots may be reused straight after, unlike
  // those in a table.
  virtual void OMSetRenderTargets(u32 count, const D3D12_CPU_DESCRIPTOR_HANDLE* targets,
                                  const D3D12_CPU_DESCRIPTOR_HANDLE* depth) = 0;
  virtual void RSSetViewports(u32 count, const D3D_VIEWPORT* viewports) = 0;
  // The scissor test cannot be switched off: without a rectangle nothing is drawn.
  virtual void RSSetScissorRects(u32 count, const RECT* rects) = 0;
  virtual void IASetVertexBuffers(u32 slot, u32 count, const D3D12_VERTEX_BUFFER_VIEW* views) = 0;
  virtual void IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view) = 0;
  virtual void IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY topology) = 0;

  // Draws and dispatches each have a signature and parameters of their own. An address of 0 may be
  // set for a constant buffer that no shader reads.
  virtual void SetGraphicsRootSignature(ID3D12RootSignature* signature) = 0;
  virtual void SetGraphicsRootConstantBufferView(u32 parameter, D3D12_GPU_VIRTUAL_ADDRESS at) = 0;
  virtual void SetGraphicsRootDescriptorTable(u32 parameter, D3D12_GPU_DESCRIPTOR_HANDLE first) = 0;
  virtual void SetGraphicsRoot32BitConstant(u32 parameter, u32 value, u32 index) = 0;
  // A different signature drops the parameters set under the old one, so they must be set again.
  virtual void SetComputeRootSignature(ID3D12RootSignature* signature) = 0;
  virtual void SetComputeRootConstantBufferView(u32 parameter, D3D12_GPU_VIRTUAL_ADDRESS at) = 0;
  virtual void SetComputeRootDescriptorTable(u32 parameter, D3D12_GPU_DESCRIPTOR_HANDLE first) = 0;

  virtual void DrawInstanced(u32 vertex_count, u32 instances, u32 first_vertex,
                             u32 first_instance) = 0;
  virtual void DrawIndexedInstanced(u32 index_count, u32 instances, u32 first_index,
                                    s32 base_vertex, u32 first_instance) = 0;
  virtual void Dispatch(u32 groups_x, u32 groups_y, u32 groups_z) = 0;

  virtual void BeginQuery(ID3D12QueryHeap* heap, u32 index) = 0;
  // Pairs with a `BeginQuery` of the same index in the same list and comes before
  // `ResolveQueryData`, which writes query `first` + i at `dst_offset` + 8 * i.
  virtual void EndQuery(ID3D12QueryHeap* heap, u32 index) = 0;
  /// One u64 for each query.
  virtual void ResolveQueryData(ID3D12QueryHeap* heap, u32 first, u32 count, ID3D12Resource* dst,
                                u64 dst_offset) = 0;
};

struct ID3D12Fence : ID3D12DeviceChild
{
  /// All ones once the device is removed.
  virtual u64 GetCompletedValue() = 0;
  // Fires at once if the fence is already at `value` or past it.
  virtual HRESULT SetEventOnCompletion(u64 value, FenceEvent* event) = 0;
};

struct ID3D12CommandQueue : ID3D12DeviceChild
{
  static constexpr IID ID = "ID3D12CommandQueue";
  virtual void ExecuteCommandLists(u32 count, ID3D12GraphicsCommandList* const* lists) = 0;
  // Takes effect after the lists executed before it. Values should rise: after a list and a signal
  // of 7, a completed value of 7 or more means that the list is done. The all-ones value of a
  // removed device passes the same test, so a wait for it ends there too.
  virtual HRESULT Signal(ID3D12Fence* fence, u64 value) = 0;
};

// The device

constexpr u32 D3D12_FORMAT_SUPPORT1_TEXTURE2D = 0x20;
constexpr u32 D3D12_FORMAT_SUPPORT1_TEXTURECUBE = 0x80;
constexpr u32 D3D12_FORMAT_SUPPORT1_SHADER_SAMPLE = 0x200;

enum D3D12_FEATURE : u32
{
  D3D12_FEATURE_FORMAT_SUPPORT,
  D3D12_FEATURE_MULTISAMPLE_QUALITY_LEVELS,
};

struct D3D12_FEATURE_DATA_FORMAT_SUPPORT
{
  DXGI_FORMAT Format;
  u32 Support1;  // the answer
  u32 Support2;
};

struct D3D12_FEATURE_DATA_MULTISAMPLE_QUALITY_LEVELS
{
  DXGI_FORMAT Format;
  u32 SampleCount;
  u32 Flags;
  // 0 if `SampleCount` is not supported for the format.
  u32 NumQualityLevels;  // the answer
};

/// Any thread may create objects.
struct ID3D12Device : IUnknown
{
  virtual HRESULT CheckFeatureSupport(D3D12_FEATURE feature, void* data, u32 size) = 0;
  virtual HRESULT GetDeviceRemovedReason() = 0;

  virtual HRESULT CreateCommandQueue(ID3D12CommandQueue** queue) = 0;
  virtual HRESULT CreateFence(u64 value, ID3D12Fence** fence) = 0;
  virtual HRESULT CreateCommandAllocator(ID3D12CommandAllocator** allocator) = 0;
  // The new list records into `allocator` straight away, so it must be closed before its first
  // `Reset`.
  virtual HRESULT CreateCommandList(ID3D12CommandAllocator* allocator,
                                    ID3D12GraphicsCommandList** list) = 0;
  virtual HRESULT CreateQueryHeap(u32 count, ID3D12QueryHeap** heap) = 0;
  /// `clear_value` may be null.
  virtual HRESULT CreateCommittedResource(D3D12_HEAP_TYPE heap, const D3D12_RESOURCE_DESC* desc,
                                          D3D12_RESOURCE_STATES state,
                                          const D3D12_CLEAR_VALUE* clear_value,
                                          ID3D12Resource** resource) = 0;
  virtual HRESULT CreateRootSignature(const void* serialized, std::size_t size,
                                      ID3D12RootSignature** signature) = 0;
  virtual HRESULT CreateGraphicsPipelineState(const D3D12_GRAPHICS_PIPELINE_STATE_DESC* desc,
                                              ID3D12PipelineState** pipeline) = 0;
  virtual HRESULT CreateComputePipelineState(const D3D12_COMPUTE_PIPELINE_STATE_DESC* desc,
                                             ID3D12PipelineState** pipeline) = 0;

  virtual HRESULT CreateDescriptorHeap(const D3D12_DESCRIPTOR_HEAP_DESC* desc,
                                       ID3D12DescriptorHeap** heap) = 0;
  // Differs between devices and heap types, so it has to be asked for and not assumed.
  virtual u32 GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE type) = 0;
  /// These two make a null view when there is no resource.
  virtual void CreateShaderResourceView(ID3D12Resource* resource,
                                        const D3D12_SHADER_RESOURCE_VIEW_DESC* desc,
                                        D3D12_CPU_DESCRIPTOR_HANDLE at) = 0;
  virtual void CreateUnorderedAccessView(ID3D12Resource* resource,
                                         const D3D12_UNORDERED_ACCESS_VIEW_DESC* desc,
                                         D3D12_CPU_DESCRIPTOR_HANDLE at) = 0;
  virtual void CreateRenderTargetView(ID3D12Resource* resource,
                                      const D3D12_RENDER_TARGET_VIEW_DESC* desc,
                                      D3D12_CPU_DESCRIPTOR_HANDLE at) = 0;
  virtual void CreateDepthStencilView(ID3D12Resource* resource,
                                      const D3D12_DEPTH_STENCIL_VIEW_DESC* desc,
                                      D3D12_CPU_DESCRIPTOR_HANDLE at) = 0;
  virtual void CreateSampler(const D3D_SAMPLER_DESC* desc, D3D12_CPU_DESCRIPTOR_HANDLE at) = 0;
  /// Gathers `count` single descriptors into one run. Both copies happen at once.
  virtual void CopyDescriptors(u32 count, D3D12_CPU_DESCRIPTOR_HANDLE dst,
                               const D3D12_CPU_DESCRIPTOR_HANDLE* sources,
                               D3D12_DESCRIPTOR_HEAP_TYPE type) = 0;
  /// From one run to another.
  virtual void CopyDescriptorsSimple(u32 count, D3D12_CPU_DESCRIPTOR_HANDLE dst,
                                     D3D12_CPU_DESCRIPTOR_HANDLE src,
                                     D3D12_DESCRIPTOR_HEAP_TYPE type) = 0;
};

// The debug layer

enum D3D12_MESSAGE_SEVERITY : u32
{
  D3D12_MESSAGE_SEVERITY_ERROR,
  D3D12_MESSAGE_SEVERITY_WARNING,
};

struct D3D12_INFO_QUEUE_FILTER
{
  u32 NumDeniedIDs;
  const u32* DeniedIDs;
};

struct ID3D12Debug : IUnknown
{
  // Has to come before the device is created; enabling the layer later removes an existing device.
  virtual void EnableDebugLayer() = 0;
};

/// A device has it while the debug layer is enabled.
struct ID3D12InfoQueue : IUnknown
{
  static constexpr IID ID = "ID3D12InfoQueue";
  virtual HRESULT SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY severity, bool enable) = 0;
  virtual HRESULT PushStorageFilter(const D3D12_INFO_QUEUE_FILTER* filter) = 0;
};

// The entry points of d3d12.dll. A null adapter is the default one, and `*errors` may stay null.
using PFN_D3D12CreateDevice = HRESULT (*)(IDXGIAdapter* adapter, D3D_FEATURE_LEVEL level,
                                          ID3D12Device** device);
using PFN_D3D12GetDebugInterface = HRESULT (*)(ID3D12Debug** debug);
using PFN_D3D12SerializeRootSignature = HRESULT (*)(const D3D12_ROOT_SIGNATURE_DESC* desc,
                                                    u32 version, ID3DBlob** serialized,
                                                    ID3DBlob** errors);
