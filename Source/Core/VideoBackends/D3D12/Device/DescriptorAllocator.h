#pragma once

#include <array>
#include <map>

#include "VideoBackends/D3D12/Device/DescriptorHeapManager.h"
#include "VideoCommon/Gfx/RenderState.h"

// The heaps that shaders see. Each command list has a pair. Video thread only.
namespace D3D12
{
/// Of textures, and of samplers.
constexpr u32 NUM_TEXTURE_SLOTS = 16;

using SamplerStateSet = std::array<SamplerState, NUM_TEXTURE_SLOTS>;

/// Deals out runs of descriptors, and takes them all back at once.
class DescriptorAllocator : public DescriptorHeap
{
public:
  bool Create(ID3D12Device* device, D3D12_DESCRIPTOR_HEAP_TYPE type, u32 num_descriptors);

  bool Allocate(u32 num_handles, DescriptorHandle* first);
  void Reset() { m_current_offset = 0; }

private:
  u32 m_current_offset = 0;
};

/// A heap of samplers is small, so a run is kept for every draw that has the same set.
class SamplerAllocator : private DescriptorAllocator
{
public:
  using DescriptorAllocator::GetDescriptorHeap;

  bool Create(ID3D12Device* device);

  /// False when the set is new and the heap is full.
  bool GetGroupHandle(const SamplerStateSet& set, D3D12_GPU_DESCRIPTOR_HANDLE* handle);
  void Reset();

private:
  struct ByKeys
  {
    bool operator()(const SamplerStateSet& a, const SamplerStateSet& b) const;
  };

  std::map<SamplerStateSet, D3D12_GPU_DESCRIPTOR_HANDLE, ByKeys> m_sampler_groups;
};
}  // namespace D3D12
