#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "Common/Memory/GlobalOwner.h"
#include "Common/SharedLibrary.h"
#include "VideoBackends/D3DCommon/D3DCommon.h"
#include "VideoBackends/D3DCommon/Platform/D3D11.h"

/// The Direct3D 11 backend.
namespace D3D
{
class StateManager;

// From `Create` to `Destroy`. Any thread may use the device; the context and the state manager are
// the video thread's.
extern Common::SharedLibrary& d3d11_library;
extern ComPtr<IDXGIFactory>& dxgi_factory;
extern ComPtr<ID3D11Device>& device;
extern ComPtr<ID3D11Device1>& device1;  // null without Direct3D 11.1
extern ComPtr<ID3D11DeviceContext>& context;
extern ComPtr<ID3D11Debug>& debug_interface;  // null without the debug layer
extern D3D_FEATURE_LEVEL feature_level;
extern Common::GlobalOwner<StateManager> state_manager;

/// An adapter that isn't there is the default one. A failure leaves nothing behind.
bool Create(u32 adapter_index, bool enable_debug_layer);
void Destroy();

// While there is no device these two make one for a moment, for which the common libraries must be
// loaded.
std::vector<u32> GetAAModes(u32 adapter_index);
bool SupportsLogicOp(u32 adapter_index);

bool SupportsTextureFormat(DXGI_FORMAT format);

/// For graphics debuggers, whether or not validation is on. An empty name is none.
void SetObjectName(ID3D11DeviceChild& object, std::string_view name);

struct DeviceResultFormatter
{
  /// The text of a result code. A device that was removed also says why.
  static std::string format(HRESULT hr);
};
}  // namespace D3D
