/*
 * Backs a stream buffer with one upload heap resource that stays mapped from AllocateBuffer to the
 * destructor. The base class is given the host pointer, and its SubmitCommands hook submits the
 * command list recorded so far.
 */
#include "VideoBackends/D3D12/D3D12StreamBuffer.h"

#include "VideoBackends/D3D12/D3D12Gfx.h"
#include "VideoBackends/D3D12/Device/Buffers.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoBackends/D3D12/Device/DeviceResultFormatter.h"

namespace D3D12
{
D3D12StreamBuffer::~D3D12StreamBuffer()
{
  if (!HasMemory())
    return;
  const D3D12_RANGE written{0, GetSize()};
  m_buffer->Unmap(0, &written);
}

bool D3D12StreamBuffer::AllocateBuffer(u32 size)
{
  HRESULT hr = CreateBuffer(D3D12_HEAP_TYPE_UPLOAD, size, m_buffer);
  if (!VERIFY_RESULT(hr, "Failed to allocate buffer of size {}: {}", size))
    return false;
  u8* host_pointer;
  // The empty range says that the CPU will not read through this pointer.
  hr = MapBuffer(m_buffer.Get(), EMPTY_RANGE, host_pointer);
  if (!VERIFY_RESULT(hr, "Failed to map buffer of size {}: {}", size))
    return false;

  m_gpu_pointer = m_buffer->GetGPUVirtualAddress();
  UseMemory(host_pointer, size, *g_dx_context);
  return true;
}

void D3D12StreamBuffer::SubmitCommands()
{
  D3D12Gfx::GetInstance()->ExecuteCommandList(false);
}
}  // namespace D3D12
