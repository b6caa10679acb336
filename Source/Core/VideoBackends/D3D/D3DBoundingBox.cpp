/*
 * Keeps the bounding box values in a GPU buffer that shaders reach through an unordered access
 * view. Initialize creates the buffers and the view and, once all have succeeded, hands the view
 * to the state manager. Read copies to a staging buffer first, while Write updates the GPU buffer
 * directly; both need a successful Initialize.
 */
#include "VideoBackends/D3D/D3DBoundingBox.h"

#include <algorithm>

#include "VideoBackends/D3D/D3DBase.h"
#include "VideoBackends/D3D/StateManager.h"

namespace D3D
{
namespace
{
constexpr u32 VALUE_SIZE = sizeof(s32);
constexpr u32 BUFFER_SIZE = BoundingBox::VALUE_COUNT * VALUE_SIZE;

constexpr D3D11_BUFFER_DESC BUFFER{
    .ByteWidth = BUFFER_SIZE,
    .Usage = D3D11_USAGE_DEFAULT,
    .BindFlags = D3D11_BIND_UNORDERED_ACCESS,
    .MiscFlags = D3D11_RESOURCE_MISC_BUFFER_ALLOW_RAW_VIEWS,
    .StructureByteStride = VALUE_SIZE,
};
// The CPU can map a staging buffer, but the pipeline can't bind one, so Read copies the values
// into it.
constexpr D3D11_BUFFER_DESC STAGING_BUFFER{
    .ByteWidth = BUFFER_SIZE,
    .Usage = D3D11_USAGE_STAGING,
    .CPUAccessFlags = D3D11_CPU_ACCESS_READ,
    .StructureByteStride = VALUE_SIZE,
};
// A raw view has to be typeless R32, over a buffer that allows raw views. Its elements are 32-bit
// words, not bytes.
constexpr D3D11_UNORDERED_ACCESS_VIEW_DESC VIEW{
    .Format = DXGI_FORMAT_R32_TYPELESS,
    .ViewDimension = D3D_UAV_DIMENSION_BUFFER,
    .NumElements = BoundingBox::VALUE_COUNT,
    .Flags = D3D11_BUFFER_UAV_FLAG_RAW,
};
}  // namespace

D3DBoundingBox::~D3DBoundingBox()
{
  // Must run while the state manager still exists, thus before D3D::Destroy.
  state_manager->SetBoundingBoxUAV(nullptr);
}

bool D3DBoundingBox::Initialize()
{
  constexpr std::array<s32, VALUE_COUNT> zeros{};
  const D3D11_SUBRESOURCE_DATA data{zeros.data(), BUFFER_SIZE};
  HRESULT hr = device->CreateBuffer(&BUFFER, &data, m_buffer.Out());
  if (!VERIFY_SUCCEEDED(hr, "Failed to create BoundingBox Buffer: {}",
                        DeviceResultFormatter::format(hr)))
    return false;
  hr = device->CreateBuffer(&STAGING_BUFFER, nullptr, m_staging_buffer.Out());
  if (!VERIFY_SUCCEEDED(hr, "Failed to create BoundingBox Staging Buffer: {}",
                        DeviceResultFormatter::format(hr)))
    return false;
  hr = device->CreateUnorderedAccessView(m_buffer.Get(), &VIEW, m_uav.Out());
  if (!VERIFY_SUCCEEDED(hr, "Failed to create BoundingBox UAV: {}",
                        DeviceResultFormatter::format(hr)))
    return false;

  D3DCommon::SetDebugObjectName(m_buffer.Get(), "BoundingBox Buffer");
  D3DCommon::SetDebugObjectName(m_staging_buffer.Get(), "BoundingBox Staging Buffer");
  D3DCommon::SetDebugObjectName(m_uav.Get(), "BoundingBox UAV");
  state_manager->SetBoundingBoxUAV(m_uav.Get());
  return true;
}

std::vector<s32> D3DBoundingBox::Read(u32 first, u32 count)
{
  std::vector<s32> values(count);
  context->CopyResource(m_staging_buffer.Get(), m_buffer.Get());
  D3D11_MAPPED_SUBRESOURCE mapped;
  // Map blocks here until the GPU has finished the copy. If it fails, the caller gets `count`
  // zeros. `first` plus `count` must not exceed VALUE_COUNT.
  if (SUCCEEDED(context->Map(m_staging_buffer.Get(), 0, D3D11_MAP_READ, 0, &mapped)))
  {
    std::copy_n(static_cast<const s32*>(mapped.Data) + first, count, values.begin());
    context->Unmap(m_staging_buffer.Get(), 0);
  }
  return values;
}

void D3DBoundingBox::Write(u32 first, std::span<const s32> values)
{
  // For a buffer the box is measured in bytes: `first` 1 with two values covers bytes 4 up to 12.
  const D3D_BOX box{first * VALUE_SIZE, 0, 0, (first + u32(values.size())) * VALUE_SIZE, 1, 1};
  context->UpdateSubresource(m_buffer.Get(), 0, &box, values.data(), 0, 0);
}
}  // namespace D3D
