/*
 * Sends device removal to a text with the device's own reason, and other codes, or removal without
 * a device, to the common formatter.
 */
#include "VideoBackends/D3D12/Device/DeviceResultFormatter.h"

#include "Common/HRWrap.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"

namespace D3D12
{
std::string DeviceResultFormatter::format(HRESULT result)
{
  if (result == DXGI_ERROR_DEVICE_REMOVED && g_dx_context && g_dx_context->GetDevice())
    return D3DCommon::FormatDeviceRemoval(g_dx_context->GetDevice()->GetDeviceRemovedReason());
  return Common::HRWrapFormatter::format(result);
}
}  // namespace D3D12
