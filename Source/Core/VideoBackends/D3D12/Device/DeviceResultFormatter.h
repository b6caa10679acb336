#pragma once

#include <string>

#include "VideoBackends/D3DCommon/D3DCommon.h"

namespace D3D12
{
/// Words a result code, and adds the device's reason to the one that says it was removed.
struct DeviceResultFormatter
{
  static std::string format(HRESULT result);
};
}  // namespace D3D12

/// `VERIFY_SUCCEEDED` with a message whose last field is the result.
#define VERIFY_RESULT(hr, ...) \
  VERIFY_SUCCEEDED(hr, __VA_ARGS__, ::D3D12::DeviceResultFormatter::format(hr))
