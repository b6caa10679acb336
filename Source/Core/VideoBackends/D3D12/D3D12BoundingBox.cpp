/*
 * Keeps the bounding box in a GPU buffer that pixel shaders update through an unordered access
 * view, and uses two more buffers to carry values to and from the CPU. Both directions record a
 * copy in the current command list, between barriers that take the box out of the shaders' state
 * and back. A read then submits the list and waits for the GPU, so it is costly. A write takes
 * effect in order with the draws recorded around it.
 */
#include "VideoBackends/D3D12/D3D12BoundingBox.h"

#include <algorithm>

#include "VideoBackends/D3D12/D3D12Gfx.h"
#include "VideoBackends/D3D12/Device/Buffers.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoBackends/D3D12/Device/DeviceResultFormatter.h"

namespace D3D12
{
namespace
{
constexpr u32 BUFFER_SIZE = BoundingBox::VALUE_COUNT * sizeof(s32);
constexpr u32 UPLOAD_BUFFER_SIZE = 2048;
constexpr auto FOR_SHADERS = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
}  // namespace

D3D12BoundingBox::~D3D12BoundingBox()
{
  m_gpu_descriptor.FreeAtOnce();
}

bool D3D12BoundingBox::Initialize()
{
  if (!CreateBuffers())
    return false;
  D3D12Gfx::GetInstance()->SetPixelShaderUAV(m_gpu_descriptor.Get());
  return true;
}

bool D3D12BoundingBox::CreateBuffers()
{
  HRESULT hr = CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, BUFFER_SIZE, m_gpu_buffer,
                            D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  if (!VERIFY_RESULT(hr, "Creating bounding box GPU buffer failed: {}") ||
      !m_gpu_descriptor.Allocate(g_dx_context->GetDescriptorHeapManager()))
    return false;
  const D3D12_UNORDERED_ACCESS_VIEW_DESC desc{
      .Format = DXGI_FORMAT_R32_SINT,
      .ViewDimension = D3D_UAV_DIMENSION_BUFFER,
      .NumElements = VALUE_COUNT,
  };
  g_dx_context->GetDevice()->CreateUnorderedAccessView(m_gpu_buffer.Get(), &desc,
                                                       m_gpu_descriptor.Get());

  // The CPU cannot map the default heap, so reads go through this copy.
  hr = CreateBuffer(D3D12_HEAP_TYPE_READBACK, BUFFER_SIZE, m_readback_buffer);
  return VERIFY_RESULT(hr, "Creating bounding box CPU buffer failed: {}") &&
         m_upload_buffer.AllocateBuffer(UPLOAD_BUFFER_SIZE);
}

std::vector<s32> D3D12BoundingBox::Read(u32 first, u32 count)
{
  ID3D12Resource* const box = m_gpu_buffer.Get();
  g_dx_context->RecordBarrier(box, FOR_SHADERS, D3D12_RESOURCE_STATE_COPY_SOURCE);
  g_dx_context->GetCommandList()->CopyBufferRegion(m_readback_buffer.Get(), 0, box, 0, BUFFER_SIZE);
  g_dx_context->RecordBarrier(box, D3D12_RESOURCE_STATE_COPY_SOURCE, FOR_SHADERS);
  // Until the GPU has run the copy, the readback buffer holds old values, so the map has to come
  // after this wait.
  D3D12Gfx::GetInstance()->ExecuteCommandList(true);

  // These zeros are what the caller gets if the map fails.
  std::vector<s32> values(count);
  u8* bytes;
  const HRESULT hr = MapBuffer(m_readback_buffer.Get(), {0, BUFFER_SIZE}, bytes);
  if (VERIFY_RESULT(hr, "Map bounding box CPU buffer failed: {}"))
  {
    // With `first` 2 and `count` 2, this copies bytes 8 to 15. The range must lie within
    // `VALUE_COUNT`.
    std::copy_n(bytes + first * sizeof(s32), count * sizeof(s32),
                reinterpret_cast<u8*>(values.data()));
    m_readback_buffer->Unmap(0, &EMPTY_RANGE);
  }
  return values;
}

void D3D12BoundingBox::Write(u32 first, std::span<const s32> values)
{
  const u32 size = u32(values.size_bytes());
  // This may submit the list, so it comes before the barriers and the copy, which then share one
  // list. Without space the box keeps its values.
  if (!m_upload_buffer.ReserveOrSubmit(
          size, sizeof(s32),
          "Executing command list while waiting for space in bbox stream buffer"))
  {
    Common::ShowWarning(LogType::Video, "Failed to allocate bbox stream buffer space");
    return;
  }
  const u32 offset = m_upload_buffer.Append(values.data(), size, size);

  ID3D12Resource* const box = m_gpu_buffer.Get();
  g_dx_context->RecordBarrier(box, FOR_SHADERS, D3D12_RESOURCE_STATE_COPY_DEST);
  g_dx_context->GetCommandList()->CopyBufferRegion(box, first * sizeof(s32),
                                                   m_upload_buffer.GetBuffer(), offset, size);
  g_dx_context->RecordBarrier(box, D3D12_RESOURCE_STATE_COPY_DEST, FOR_SHADERS);
}
}  // namespace D3D12
