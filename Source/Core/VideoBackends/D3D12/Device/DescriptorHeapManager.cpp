/*
 * Keeps descriptor heaps and decides which slot is used for what. DescriptorHeap turns an index
 * into handles, and DescriptorHeapManager adds a bitmap of free slots. A FixedDescriptor owns one
 * such slot and at its end passes it to g_dx_context, which frees it when the current list has
 * run. SamplerHeapManager has no bitmap: it fills its heap in order, finds known states by key and
 * starts over when full.
 */
#include "VideoBackends/D3D12/Device/DescriptorHeapManager.h"

#include <algorithm>
#include <bit>

#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoBackends/D3D12/Device/DeviceResultFormatter.h"
#include "VideoBackends/D3DCommon/RenderStates.h"

namespace D3D12
{
HRESULT DescriptorHeap::CreateHeap(ID3D12Device* device, const D3D12_DESCRIPTOR_HEAP_DESC& desc)
{
  const HRESULT hr = device->CreateDescriptorHeap(&desc, m_descriptor_heap.Out());
  if (FAILED(hr))
    return hr;

  m_num_descriptors = desc.NumDescriptors;
  m_descriptor_increment_size = device->GetDescriptorHandleIncrementSize(desc.Type);
  m_heap_base_cpu = m_descriptor_heap->GetCPUDescriptorHandleForHeapStart().ptr;
  // Only a shader-visible heap has a GPU address. For others the base stays 0, and GetHandle then
  // gives a GPU handle of 0.
  if (desc.Flags & D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE)
    m_heap_base_gpu = m_descriptor_heap->GetGPUDescriptorHandleForHeapStart().ptr;
  return hr;
}

DescriptorHandle DescriptorHeap::GetHandle(u32 index) const
{
  // Widened before the multiplication, so the product can't wrap at 32 bits. With an increment of
  // 32, index 3 lies 96 bytes past the base.
  const u64 offset = u64(index) * m_descriptor_increment_size;
  return {{m_heap_base_cpu + offset}, {m_heap_base_gpu ? m_heap_base_gpu + offset : 0}, index};
}

bool DescriptorHeapManager::Create(ID3D12Device* device, D3D12_DESCRIPTOR_HEAP_TYPE type,
                                   u32 num_descriptors)
{
  const HRESULT hr = CreateHeap(device, {.Type = type, .NumDescriptors = num_descriptors});
  if (!VERIFY_RESULT(hr, "Failed to create descriptor heap: {}"))
    return false;

  // A set bit is a free slot. For 130 slots there are two full words and a third of (1 << 2) - 1 =
  // 3. For a multiple of 64 the last word is 0 and never yields a slot.
  m_free_slots.assign(num_descriptors / 64, ~u64(0));
  m_free_slots.push_back((u64(1) << num_descriptors % 64) - 1);
  return true;
}

bool DescriptorHeapManager::Allocate(DescriptorHandle* handle)
{
  // The lowest set bit of the first nonzero word is taken. If that is word 1 with bits 1100, the
  // index is 64 + 2 = 66, and the and with word - 1 leaves 1000.
  const auto word = std::ranges::find_if(m_free_slots, [](u64 bits) { return bits != 0; });
  if (word == m_free_slots.end())
  {
    Common::ShowWarning(LogType::Video, "Out of fixed descriptors");
    *handle = {};
    return false;
  }

  *handle = GetHandle(u32(word - m_free_slots.begin()) * 64 + std::countr_zero(*word));
  *word &= *word - 1;
  return true;
}

void DescriptorHeapManager::Free(const DescriptorHandle& handle)
{
  // The index of none is that of the first slot.
  if (handle)
    Free(handle.index);
}

void DescriptorHeapManager::Free(u32 index)
{
  if (VERIFY(LogType::Video, index < m_num_descriptors))
    m_free_slots[index / 64] |= u64(1) << index % 64;
}

// The source is left with an empty handle, so its destructor doesn't give up the slot as well.
FixedDescriptor::FixedDescriptor(FixedDescriptor&& other) noexcept
    : m_manager(other.m_manager), m_handle(std::exchange(other.m_handle, {}))
{
}

FixedDescriptor::~FixedDescriptor()
{
  // The context must still exist when an owner that holds a slot ends.
  if (m_handle)
    g_dx_context->DeferDescriptorDestruction(m_manager, m_handle.index);
}

bool FixedDescriptor::Allocate(DescriptorHeapManager& manager)
{
  // Meant for an owner without a slot, since the handle is overwritten.
  m_manager = &manager;
  return manager.Allocate(&m_handle);
}

void FixedDescriptor::FreeAtOnce()
{
  // The handle is emptied, so the destructor won't defer the same slot again. The manager is null
  // if Allocate was never called.
  if (m_manager)
    m_manager->Free(std::exchange(m_handle, {}));
}

bool SamplerHeapManager::Create(ID3D12Device* device, u32 num_descriptors)
{
  const HRESULT hr = CreateHeap(
      device, {.Type = D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, .NumDescriptors = num_descriptors});
  return VERIFY_RESULT(hr, "Failed to create sampler descriptor heap: {}");
}

D3D12_CPU_DESCRIPTOR_HANDLE SamplerHeapManager::Lookup(const SamplerState& state)
{
  if (const auto known = m_sampler_map.find(state.GetKey()); known != m_sampler_map.end())
    return known->second;

  // Old slots can be overwritten because SamplerAllocator copies each descriptor right after its
  // look-up.
  if (m_current_offset == m_num_descriptors)
  {
    LogWarning(LogType::Video, "Out of samplers, resetting CPU heap");
    Clear();
  }
  const D3D12_CPU_DESCRIPTOR_HANDLE handle = GetHandle(m_current_offset++).cpu_handle;
  const D3D_SAMPLER_DESC desc = D3DCommon::DescribeSampler(state);
  g_dx_context->GetDevice()->CreateSampler(&desc, handle);
  m_sampler_map.emplace(state.GetKey(), handle);
  return handle;
}

void SamplerHeapManager::Clear()
{
  // Both go together: an entry left in the map would lead to a slot that soon holds another
  // sampler.
  m_sampler_map.clear();
  m_current_offset = 0;
}
}  // namespace D3D12
