/*
 * Deals out descriptors of a shader-visible heap by moving an offset forward; none is freed
 * singly, and Reset takes back the lot. For samplers, a set that is asked for again gets the run
 * it had before. A new set gets 16 slots, filled with copies from the CPU-side sampler heap, and
 * is remembered until Reset.
 */
#include "VideoBackends/D3D12/Device/DescriptorAllocator.h"

#include <algorithm>

#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoBackends/D3D12/Device/DeviceResultFormatter.h"

namespace D3D12
{
namespace
{
constexpr u32 NUM_VISIBLE_SAMPLERS = 2048;  // the most that the API allows
}

bool DescriptorAllocator::Create(ID3D12Device* device, D3D12_DESCRIPTOR_HEAP_TYPE type,
                                 u32 num_descriptors)
{
  const HRESULT hr = CreateHeap(device, {.Type = type,
                                         .NumDescriptors = num_descriptors,
                                         .Flags = D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE});
  return VERIFY_RESULT(hr, "Creating descriptor heap for linear allocator failed: {}");
}

bool DescriptorAllocator::Allocate(u32 num_handles, DescriptorHandle* first)
{
  // A run may end exactly at the heap's end: with 2040 of 2048 slots used, 8 more fit and 9 don't.
  // A refusal changes nothing.
  if (m_current_offset + num_handles > m_num_descriptors)
    return false;
  *first = GetHandle(m_current_offset);
  m_current_offset += num_handles;
  return true;
}

bool SamplerAllocator::ByKeys::operator()(const SamplerStateSet& a, const SamplerStateSet& b) const
{
  // Two sets count as the same when all 16 keys agree, slot by slot, so the same samplers in
  // another order make a new group.
  return std::ranges::lexicographical_compare(a, b, {}, &SamplerState::GetKey,
                                              &SamplerState::GetKey);
}

bool SamplerAllocator::Create(ID3D12Device* device)
{
  return DescriptorAllocator::Create(device, D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER,
                                     NUM_VISIBLE_SAMPLERS);
}

bool SamplerAllocator::GetGroupHandle(const SamplerStateSet& set,
                                      D3D12_GPU_DESCRIPTOR_HANDLE* handle)
{
  if (const auto known = m_sampler_groups.find(set); known != m_sampler_groups.end())
  {
    *handle = known->second;
    return true;
  }

  DescriptorHandle group;
  if (!Allocate(NUM_TEXTURE_SLOTS, &group))
    return false;
  // One by one, because a look-up may overwrite what an earlier one has found.
  for (u32 i = 0; i < NUM_TEXTURE_SLOTS; ++i)
  {
    g_dx_context->GetDevice()->CopyDescriptorsSimple(
        1, GetHandle(group.index + i).cpu_handle,
        g_dx_context->GetSamplerHeapManager().Lookup(set[i]), D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER);
  }
  m_sampler_groups.emplace(set, group.gpu_handle);
  *handle = group.gpu_handle;
  return true;
}

void SamplerAllocator::Reset()
{
  // Both steps belong together: a group that outlived the offset would point to slots that are
  // dealt out again.
  DescriptorAllocator::Reset();
  m_sampler_groups.clear();
}
}  // namespace D3D12
