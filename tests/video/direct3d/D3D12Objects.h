#pragma once

#include <memory>

#include "VideoBackends/D3DCommon/Platform/D3D12.h"
#include "video/direct3d/Drawing.h"
#include "video/direct3d/Object.h"

// What a device of Direct3D 12 makes and its lists name. An object alone owns its data and a list
// only points at that weakly, which is how a list finds out that it has come too late.
namespace Direct3DLayer::Twelve
{
/// Null until it is written. A handle is its address.
using Descriptor = std::shared_ptr<const View>;
using Descriptors = std::vector<Descriptor>;
using Signature = std::vector<D3D12_ROOT_PARAMETER>;
using QueryResults = std::vector<u64>;

struct Pipeline
{
  Signature signature;
  Shaders shaders;
  Draw fixed;
  std::vector<DXGI_FORMAT> target_formats;
  DXGI_FORMAT depth_format = DXGI_FORMAT_UNKNOWN;
  u32 samples = 1;
};

/// A base of every object that has data for lists.
template <typename Data>
struct Owner
{
  explicit Owner(std::shared_ptr<Data> data_) : data(std::move(data_)) {}
  virtual ~Owner() = default;

  const std::shared_ptr<Data> data;
};

/// Empty for null, with a complaint.
template <typename Data>
std::weak_ptr<Data> DataOf(IUnknown* object, std::string_view call)
{
  if (!Require(object, "{} of nothing", call))
    return {};
  return dynamic_cast<Owner<Data>&>(*object).data;
}

/// The parameter that holds a register for a stage.
std::optional<u32> FindParameter(const Signature& signature, StageIndex stage, u32 kind,
                                 u32 number);
/// From there to the buffer's end. Complains of an address in no buffer that lives.
std::span<const u8> ReadAddress(D3D12_GPU_VIRTUAL_ADDRESS address);

ID3D12CommandAllocator* MakeAllocator(IUnknown* device);
ID3D12GraphicsCommandList* MakeList(IUnknown* device, ID3D12CommandAllocator* allocator);
/// A closed list's commands as they are now. Its allocator is busy until the function is destroyed.
std::function<void()> Submit(ID3D12GraphicsCommandList* list);

ID3D12CommandQueue* MakeQueue(IUnknown* device);
ID3D12Fence* MakeFence(IUnknown* device, u64 value);
ID3D12Resource* MakeResource(IUnknown* device, std::shared_ptr<Storage> storage, u32 flags,
                             bool mappable);
}  // namespace Direct3DLayer::Twelve
