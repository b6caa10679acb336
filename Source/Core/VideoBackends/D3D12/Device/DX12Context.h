#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <vector>

#include "Common/Memory/GlobalOwner.h"
#include "VideoBackends/D3D12/D3D12StreamBuffer.h"
#include "VideoBackends/D3D12/Device/DescriptorAllocator.h"
#include "VideoBackends/D3D12/Device/EntryPoints.h"
#include "VideoBackends/D3D12/Device/RootSignature.h"

namespace D3D12
{
/// The device, its queue, and what all users of the two share.
///
/// Commands go into one of three lists in turn. Each submission signals the next value of one
/// fence, and what is let go while a list is recorded lives until that list's value is reached.
///
/// It belongs to the video thread. Any thread may use the device and the root signatures, and defer
/// the release of an object.
class DX12Context final : public VideoCommon::FenceCounters
{
public:
  static constexpr D3D_FEATURE_LEVEL FEATURE_LEVEL = D3D_FEATURE_LEVEL_11_0;

  /// Loads the libraries and makes `g_dx_context`, up to its fence. A failure leaves nothing.
  static bool Create(u32 adapter_index, bool enable_debug_layer);
  /// Doesn't wait for the GPU.
  static void Destroy();
  /// Null outside those two.
  static const EntryPoints* GetEntryPoints();

  /// The rest. It reads the active settings, which depend on what the device can do.
  bool CreateGlobalResources();

  /// Sample counts. Without a context it asks a device of its own, and needs DXGI loaded.
  static std::vector<u32> GetAAModes(u32 adapter_index);
  bool SupportsTextureFormat(DXGI_FORMAT format) const;

  IDXGIFactory* GetDXGIFactory() const { return m_dxgi_factory.Get(); }
  ID3D12Device* GetDevice() const { return m_device.Get(); }
  ID3D12CommandQueue* GetCommandQueue() const { return m_command_queue.Get(); }

  DescriptorHeapManager& GetDescriptorHeapManager() { return m_descriptor_heap_manager; }
  DescriptorHeapManager& GetRTVHeapManager() { return m_rtv_heap_manager; }
  DescriptorHeapManager& GetDSVHeapManager() { return m_dsv_heap_manager; }
  SamplerHeapManager& GetSamplerHeapManager() { return m_sampler_heap_manager; }
  /// For a texture slot without a texture.
  D3D12_CPU_DESCRIPTOR_HANDLE GetNullSRVDescriptor() const
  {
    return m_null_srv_descriptor.cpu_handle;
  }
  D3D12StreamBuffer& GetTextureUploadBuffer() { return m_texture_upload_buffer; }

  std::shared_ptr<const RootSignature> GetGXRootSignature() const;
  std::shared_ptr<const RootSignature> GetUtilityRootSignature() const
  {
    return m_utility_root_signature;
  }
  ID3D12RootSignature* GetComputeRootSignature() const
  {
    return m_compute_root_signature->object.Get();
  }
  /// For the active settings. After a failure the old one stays.
  void RecreateGXRootSignature();

  // Of the list that is being recorded.
  ID3D12GraphicsCommandList* GetCommandList() { return Current().command_list.Get(); }
  DescriptorAllocator& GetDescriptorAllocator() { return Current().descriptor_allocator; }
  SamplerAllocator& GetSamplerAllocator() { return Current().sampler_allocator; }
  u64 GetCurrentFenceValue() const { return m_current_fence_value; }
  void BindDescriptorHeaps();
  void RecordBarrier(ID3D12Resource* resource, D3D12_RESOURCE_STATES before,
                     D3D12_RESOURCE_STATES after);

  /// Of all lists. None may be asked for a group again before the present list is submitted.
  void ResetSamplerAllocators();

  /// For the renderer, which knows what must be done round a submission.
  void ExecuteCommandList(bool wait_for_completion);
  /// As last read from the fence.
  u64 GetCompletedFenceValue() const { return m_completed_fence_value; }
  /// For that of a submitted list. Releases what the lists that are complete have kept alive.
  void WaitForFence(u64 value);

  /// Takes a reference of its own. Null is ignored.
  void DeferResourceDestruction(ID3D12DeviceChild* object);
  void DeferDescriptorDestruction(DescriptorHeapManager* manager, u32 index);

private:
  static constexpr u32 NUM_COMMAND_LISTS = 3;

  struct PendingDescriptor
  {
    DescriptorHeapManager* manager;
    u32 index;
  };
  struct CommandListResources
  {
    ComPtr<ID3D12CommandAllocator> command_allocator;
    ComPtr<ID3D12GraphicsCommandList> command_list;
    DescriptorAllocator descriptor_allocator;
    SamplerAllocator sampler_allocator;  // keeps its groups from one use of the list to the next
    std::vector<ComPtr<ID3D12DeviceChild>> pending_resources;
    std::vector<PendingDescriptor> pending_descriptors;
    u64 ready_fence_value = 0;
  };

  u64 GetCurrentFenceCounter() const override { return m_current_fence_value; }
  u64 GetCompletedFenceCounter() const override { return m_completed_fence_value; }
  void WaitForFenceCounter(u64 counter) override { WaitForFence(counter); }

  bool CreateDevice(u32 adapter_index, bool enable_debug_layer);
  bool EnableDebugLayer();
  void FilterDebugMessages();
  bool CreateCommandQueue();
  bool CreateFence();
  bool CreateDescriptorHeaps();
  bool CreateRootSignatures();
  bool CreateTextureUploadBuffer();
  bool CreateCommandLists();

  CommandListResources& Current() { return m_command_lists[m_current_command_list]; }
  void MoveToNextCommandList();
  void ReadFence();
  void DestroyPendingResources(CommandListResources& resources);

  /// Guards `m_gx_root_signature`, every `pending_resources`, and changes of
  /// `m_current_command_list`. Nothing of ours is locked inside it.
  mutable std::mutex m_mutex;

  ComPtr<IDXGIFactory> m_dxgi_factory;
  ComPtr<ID3D12Debug> m_debug_interface;
  ComPtr<ID3D12Device> m_device;
  ComPtr<ID3D12CommandQueue> m_command_queue;

  ComPtr<ID3D12Fence> m_fence;
  FenceEvent m_fence_event;
  u64 m_current_fence_value = 0;
  u64 m_completed_fence_value = 0;

  std::array<CommandListResources, NUM_COMMAND_LISTS> m_command_lists;
  u32 m_current_command_list = NUM_COMMAND_LISTS - 1;

  DescriptorHeapManager m_descriptor_heap_manager;
  DescriptorHeapManager m_rtv_heap_manager;
  DescriptorHeapManager m_dsv_heap_manager;
  SamplerHeapManager m_sampler_heap_manager;
  DescriptorHandle m_null_srv_descriptor;

  std::shared_ptr<const RootSignature> m_gx_root_signature;
  std::shared_ptr<const RootSignature> m_utility_root_signature;
  std::shared_ptr<const RootSignature> m_compute_root_signature;

  D3D12StreamBuffer m_texture_upload_buffer;
};

/// Null outside `DX12Context::Create` and `DX12Context::Destroy`.
extern Common::GlobalOwner<DX12Context> g_dx_context;
}  // namespace D3D12
