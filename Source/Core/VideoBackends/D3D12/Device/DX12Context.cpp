/*
 * Builds the descriptor heaps, root signatures, upload buffer and command lists, then runs the
 * cycle of recording and submission. ExecuteCommandList closes and submits the current list,
 * signals its fence value and moves on to the next list, waiting first if the GPU still uses that
 * one. Whenever WaitForFence reads the fence, it also releases what completed lists have kept
 * alive. CreateGlobalResources must succeed before anything is recorded, because its last step
 * opens the first list.
 */
#include "VideoBackends/D3D12/Device/DX12Context.h"

#include <algorithm>

#include "VideoBackends/D3D12/Device/DeviceResultFormatter.h"

namespace D3D12
{
namespace
{
constexpr u32 NUM_FIXED_VIEWS = 16384;
constexpr u32 NUM_RENDER_TARGET_VIEWS = 8192;
constexpr u32 NUM_DEPTH_VIEWS = 128;
constexpr u32 NUM_FIXED_SAMPLERS = 16384;
// Each of the three lists has a heap of this size, so there are 3 * 65536 = 196608 slots in all.
constexpr u32 NUM_VIEWS_PER_LIST = 65536;
constexpr u32 TEXTURE_UPLOAD_BUFFER_SIZE = 32 << 20;
}  // namespace

bool DX12Context::CreateGlobalResources()
{
  return CreateDescriptorHeaps() && CreateRootSignatures() && CreateTextureUploadBuffer() &&
         CreateCommandLists();
}

bool DX12Context::CreateDescriptorHeaps()
{
  ID3D12Device* const device = GetDevice();
  if (!m_descriptor_heap_manager.Create(device, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV,
                                        NUM_FIXED_VIEWS) ||
      !m_rtv_heap_manager.Create(device, D3D12_DESCRIPTOR_HEAP_TYPE_RTV, NUM_RENDER_TARGET_VIEWS) ||
      !m_dsv_heap_manager.Create(device, D3D12_DESCRIPTOR_HEAP_TYPE_DSV, NUM_DEPTH_VIEWS) ||
      !m_sampler_heap_manager.Create(device, NUM_FIXED_SAMPLERS))
    return false;

  if (!m_descriptor_heap_manager.Allocate(&m_null_srv_descriptor))
  {
    Common::ShowWarning(LogType::Video, "Failed to allocate null descriptor");
    return false;
  }
  // Without a resource to take them from, the view has to state its format and dimension itself.
  // Shaders read zeros through such a view.
  const D3D12_SHADER_RESOURCE_VIEW_DESC desc{
      .Format = DXGI_FORMAT_R8G8B8A8_UNORM,
      .ViewDimension = D3D_SRV_DIMENSION_TEXTURE2D,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
  };
  device->CreateShaderResourceView(nullptr, &desc, m_null_srv_descriptor.cpu_handle);
  return true;
}

bool DX12Context::CreateRootSignatures()
{
  return (m_gx_root_signature = RootSignature::CreateGX()) &&
         (m_utility_root_signature = RootSignature::CreateUtility()) &&
         (m_compute_root_signature = RootSignature::CreateCompute());
}

std::shared_ptr<const RootSignature> DX12Context::GetGXRootSignature() const
{
  // The caller gets a reference of its own, so the signature stays alive for it even if
  // RecreateGXRootSignature swaps in another right after.
  std::lock_guard lock(m_mutex);
  return m_gx_root_signature;
}

void DX12Context::RecreateGXRootSignature()
{
  // Declared ahead of the lock because locals are destroyed in reverse order: the swap puts the
  // old signature in here, and it is let go once the mutex is free.
  std::shared_ptr<const RootSignature> signature = RootSignature::CreateGX();
  if (!signature)
  {
    Common::ShowWarning(LogType::Video, "Failed to re-create GX root signature.");
    return;
  }
  // The old one ends after the lock, which its destructor takes.
  std::lock_guard lock(m_mutex);
  m_gx_root_signature.swap(signature);
}

bool DX12Context::CreateTextureUploadBuffer()
{
  if (m_texture_upload_buffer.AllocateBuffer(TEXTURE_UPLOAD_BUFFER_SIZE))
    return true;
  Common::ShowWarning(LogType::Video, "Failed to create texture upload buffer");
  return false;
}

bool DX12Context::CreateCommandLists()
{
  for (CommandListResources& resources : m_command_lists)
  {
    HRESULT hr = m_device->CreateCommandAllocator(resources.command_allocator.Out());
    if (!VERIFY_RESULT(hr, "Failed to create command allocator: {}"))
      return false;
    hr = m_device->CreateCommandList(resources.command_allocator.Get(),
                                     resources.command_list.Out());
    if (!VERIFY_RESULT(hr, "Failed to create command list: {}"))
      return false;
    // A new list is open, and only a closed one can be reset.
    hr = resources.command_list->Close();
    if (!VERIFY_RESULT(hr, "Closing new command list failed: {}"))
      return false;
    if (!resources.descriptor_allocator.Create(GetDevice(), D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV,
                                               NUM_VIEWS_PER_LIST) ||
        !resources.sampler_allocator.Create(GetDevice()))
      return false;
  }
  // m_current_command_list starts at 2, so this opens list (2 + 1) % 3 = 0 under fence value 1.
  // Nothing has to be waited for, as ready_fence_value is still 0.
  MoveToNextCommandList();
  return true;
}

void DX12Context::BindDescriptorHeaps()
{
  // Both heaps go into one call, because each call replaces all heaps that were set before. A list
  // that was just reset has none, so this has to be done again after a submission.
  const std::array heaps{GetDescriptorAllocator().GetDescriptorHeap(),
                         GetSamplerAllocator().GetDescriptorHeap()};
  GetCommandList()->SetDescriptorHeaps(heaps.size(), heaps.data());
}

void DX12Context::RecordBarrier(ID3D12Resource* resource, D3D12_RESOURCE_STATES before,
                                D3D12_RESOURCE_STATES after)
{
  // The barrier takes its place among the commands of the current list, so `before` must be the
  // state that the resource has at that point of the list.
  const D3D12_RESOURCE_BARRIER barrier{
      .Resource = resource, .StateBefore = before, .StateAfter = after};
  GetCommandList()->ResourceBarrier(1, &barrier);
}

void DX12Context::ResetSamplerAllocators()
{
  for (CommandListResources& resources : m_command_lists)
    resources.sampler_allocator.Reset();
}

void DX12Context::ExecuteCommandList(bool wait_for_completion)
{
  ID3D12GraphicsCommandList* const list = GetCommandList();
  // Kept because MoveToNextCommandList raises the counter. A wait for the raised value would be
  // for a list that isn't submitted yet, and would not end.
  const u64 value = m_current_fence_value;

  HRESULT hr = list->Close();
  VERIFY_RESULT(hr, "Failed to close command list: {}");
  m_command_queue->ExecuteCommandLists(1, &list);
  // The queue works in order, so the fence reaches this value only after the list above has run.
  hr = m_command_queue->Signal(m_fence.Get(), value);
  VERIFY_RESULT(hr, "Failed to signal fence: {}");

  MoveToNextCommandList();
  if (wait_for_completion)
    WaitForFence(value);
}

void DX12Context::MoveToNextCommandList()
{
  ++m_current_fence_value;
  // Lists 0, 1 and 2 record under values 1, 2 and 3. Before list 0 is taken again for value 4, the
  // GPU must have reached 1.
  const u32 next = (m_current_command_list + 1) % NUM_COMMAND_LISTS;
  CommandListResources& resources = m_command_lists[next];
  WaitForFence(resources.ready_fence_value);

  // An allocator may be reset only when the GPU is done with its commands, and descriptors may be
  // overwritten only when no running list reads them. The wait above ensures both.
  resources.command_allocator->Reset();
  resources.command_list->Reset(resources.command_allocator.Get());
  resources.descriptor_allocator.Reset();
  // Set after the wait, which needs the old value. From here on the list counts as incomplete, so
  // what is deferred to it stays alive.
  resources.ready_fence_value = m_current_fence_value;

  // Other threads read the index in DeferResourceDestruction. The video thread reads it without
  // the lock, since it alone changes it.
  std::lock_guard lock(m_mutex);
  m_current_command_list = next;
}

// GetCompletedValue gives the highest u64 once the device is removed. With the cap, the result is
// at most 4 while value 5 is being recorded, so the current list's pending objects are kept.
void DX12Context::ReadFence()
{
  // The fence of a removed device has reached everything, but we are still recording.
  m_completed_fence_value = std::min(m_fence->GetCompletedValue(), m_current_fence_value - 1);
}

void DX12Context::WaitForFence(u64 value)
{
  // Nothing is left to release here, because the loop below has run after each read that raised
  // m_completed_fence_value.
  if (m_completed_fence_value >= value)
    return;

  ReadFence();
  if (m_completed_fence_value < value)
  {
    // If the GPU gets there between the read above and this call, the event is set at once, so the
    // wait doesn't hang.
    const HRESULT hr = m_fence->SetEventOnCompletion(value, &m_fence_event);
    if (VERIFY_RESULT(hr, "Failed to set fence event on completion: {}"))
      m_fence_event.Wait();
    ReadFence();
  }

  for (CommandListResources& resources : m_command_lists)
  {
    if (resources.ready_fence_value <= m_completed_fence_value)
      DestroyPendingResources(resources);
  }
}

void DX12Context::DestroyPendingResources(CommandListResources& resources)
{
  // Only the video thread defers descriptors, so these need no lock, unlike the objects below.
  for (const auto& [manager, index] : resources.pending_descriptors)
    manager->Free(index);
  resources.pending_descriptors.clear();

  std::lock_guard lock(m_mutex);
  resources.pending_resources.clear();
}

void DX12Context::DeferResourceDestruction(ID3D12DeviceChild* object)
{
  if (!object)
    return;
  // The lock covers the choice of the list as well as the insertion. Otherwise the list could be
  // submitted and completed in between. The current list is the latest that can use the object, so
  // its fence value covers the earlier ones too.
  std::lock_guard lock(m_mutex);
  Current().pending_resources.emplace_back(object);
}

void DX12Context::DeferDescriptorDestruction(DescriptorHeapManager* manager, u32 index)
{
  Current().pending_descriptors.push_back({manager, index});
}
}  // namespace D3D12
