#pragma once

#include <unordered_map>
#include <vector>

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D12.h"

struct SamplerState;

// The heaps that only the CPU sees. Draws get copies of their descriptors. Video thread only.
namespace D3D12
{
struct DescriptorHandle
{
  D3D12_CPU_DESCRIPTOR_HANDLE cpu_handle{};  // 0 for none
  D3D12_GPU_DESCRIPTOR_HANDLE gpu_handle{};  // 0 unless shaders see the heap
  u32 index = 0;

  explicit operator bool() const { return cpu_handle.ptr != 0; }
};

/// A heap of any kind, and where its slots lie.
class DescriptorHeap
{
public:
  ID3D12DescriptorHeap* GetDescriptorHeap() const { return m_descriptor_heap.Get(); }

protected:
  HRESULT CreateHeap(ID3D12Device* device, const D3D12_DESCRIPTOR_HEAP_DESC& desc);
  DescriptorHandle GetHandle(u32 index) const;

  u32 m_num_descriptors = 0;

private:
  ComPtr<ID3D12DescriptorHeap> m_descriptor_heap;
  u32 m_descriptor_increment_size = 0;
  u64 m_heap_base_cpu = 0;
  u64 m_heap_base_gpu = 0;
};

/// Slots for views that live as long as their resources.
class DescriptorHeapManager : public DescriptorHeap
{
public:
  bool Create(ID3D12Device* device, D3D12_DESCRIPTOR_HEAP_TYPE type, u32 num_descriptors);

  /// The lowest free slot. Without one it shows an alert, and the handle is none.
  bool Allocate(DescriptorHandle* handle);
  void Free(const DescriptorHandle& handle);
  void Free(u32 index);

private:
  std::vector<u64> m_free_slots;  // a bit for each
};

/// Owns a slot of a `DescriptorHeapManager`, or none. The slot is free again once the commands that
/// were recorded before the owner's end have run.
class FixedDescriptor
{
public:
  FixedDescriptor() = default;
  FixedDescriptor(FixedDescriptor&& other) noexcept;
  ~FixedDescriptor();

  bool Allocate(DescriptorHeapManager& manager);
  /// For when the GPU is idle.
  void FreeAtOnce();

  explicit operator bool() const { return bool(m_handle); }
  const D3D12_CPU_DESCRIPTOR_HANDLE& Get() const { return m_handle.cpu_handle; }

private:
  DescriptorHeapManager* m_manager = nullptr;
  DescriptorHandle m_handle;
};

/// One descriptor for each sampler state that was asked for.
class SamplerHeapManager : public DescriptorHeap
{
public:
  bool Create(ID3D12Device* device, u32 num_descriptors);

  /// Good until the next call, which may start a full heap anew.
  D3D12_CPU_DESCRIPTOR_HANDLE Lookup(const SamplerState& state);
  void Clear();

private:
  u32 m_current_offset = 0;
  std::unordered_map<u64, D3D12_CPU_DESCRIPTOR_HANDLE> m_sampler_map;  // by the state's key
};
}  // namespace D3D12
