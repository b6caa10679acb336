#include "VideoBackends/D3D12/D3D12StreamBuffer.h"

#include <algorithm>

#include "VideoBackends/D3D12/Buffers.h"
#include "VideoBackends/D3D12/D3D12Gfx.h"
#include "VideoBackends/D3D12/DX12Context.h"
#include "VideoBackends/D3D12/DeviceResultFormatter.h"

namespace D3D12
{
D3D12StreamBuffer::~D3D12StreamBuffer()
{
  if (!m_host_pointer)
    return;
  const D3D12_RANGE written{0, GetSize()};
  m_buffer->Unmap(0, &written);
}

bool D3D12StreamBuffer::AllocateBuffer(u32 size)
{
  HRESULT hr = CreateBuffer(D3D12_HEAP_TYPE_UPLOAD, size, m_buffer);
  if (!VERIFY_RESULT(hr, "Failed to allocate buffer of size {}: {}", size))
    return false;
  hr = MapBuffer(m_buffer.Get(), EMPTY_RANGE, m_host_pointer);
  if (!VERIFY_RESULT(hr, "Failed to map buffer of size {}: {}", size))
    return false;

  m_gpu_pointer = m_buffer->GetGPUVirtualAddress();
  m_ring.emplace(*g_dx_context, size);
  return true;
}

bool D3D12StreamBuffer::ReserveOrSubmit(u32 num_bytes, u32 alignment, std::string_view warning)
{
  if (ReserveMemory(num_bytes, alignment))
    return true;
  LogWarning(LogType::Video, "{}", warning);
  D3D12Gfx::GetInstance()->ExecuteCommandList(false);
  return ReserveMemory(num_bytes, alignment);
}

u32 D3D12StreamBuffer::Append(const void* data, u32 size, u32 padded_size)
{
  const u32 offset = GetCurrentOffset();
  std::copy_n(static_cast<const u8*>(data), size, GetCurrentHostPointer());
  CommitMemory(padded_size);
  return offset;
}
}  // namespace D3D12
