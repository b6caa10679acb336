/*
 * Creates committed buffers on a given kind of heap and maps them for the CPU, leaving it to the
 * caller to report a failed HRESULT.
 */
#include "VideoBackends/D3D12/Device/Buffers.h"

#include "VideoBackends/D3D12/Device/DX12Context.h"

namespace D3D12
{
HRESULT CreateBuffer(D3D12_HEAP_TYPE heap, u32 size, ComPtr<ID3D12Resource>& buffer, u32 flags)
{
  const D3D12_RESOURCE_DESC desc{
      .Dimension = D3D12_RESOURCE_DIMENSION_BUFFER,
      .Width = size,
      .Height = 1,
      .DepthOrArraySize = 1,
      .MipLevels = 1,
      .Format = DXGI_FORMAT_UNKNOWN,
      .SampleDesc = {.Count = 1},
      .Layout = D3D12_TEXTURE_LAYOUT_ROW_MAJOR,
      .Flags = flags,
  };
  // D3D12 demands GENERIC_READ for a new upload resource and COPY_DEST for a readback one, and
  // creation fails in another state.
  D3D12_RESOURCE_STATES state = D3D12_RESOURCE_STATE_COMMON;
  if (heap == D3D12_HEAP_TYPE_UPLOAD)
    state = D3D12_RESOURCE_STATE_GENERIC_READ;
  else if (heap == D3D12_HEAP_TYPE_READBACK)
    state = D3D12_RESOURCE_STATE_COPY_DEST;
  return g_dx_context->GetDevice()->CreateCommittedResource(heap, &desc, state, nullptr,
                                                            buffer.Out());
}

HRESULT MapBuffer(ID3D12Resource* buffer, const D3D12_RANGE& read, u8*& pointer)
{
  void* data = nullptr;
  const HRESULT hr = buffer->Map(0, &read, &data);
  // After a failure the caller gets null, not what its pointer held before.
  pointer = SUCCEEDED(hr) ? static_cast<u8*>(data) : nullptr;
  return hr;
}
}  // namespace D3D12
