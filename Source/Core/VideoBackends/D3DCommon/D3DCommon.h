#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "Common/Alert.h"
#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/Compiler.h"
#include "VideoBackends/D3DCommon/Platform/DXGI.h"

/// What the Direct3D 11 and the Direct3D 12 backend share.
namespace D3DCommon
{
// Null while the libraries are not loaded. The last may be missing even then.
extern PFN_D3DCompile d3d_compile;
extern PFN_CreateDXGIFactory create_dxgi_factory;
extern PFN_CreateDXGIFactory2 create_dxgi_factory2;

/// DXGI and the shader compiler. Loads are not counted: one unload ends them all.
bool LoadLibraries();
void UnloadLibraries();

// These two need the libraries.
ComPtr<IDXGIFactory> CreateFactory(bool debug);
/// One for each adapter, so that a name's place is the adapter's index.
std::vector<std::string> GetAdapterNames();

/// For graphics debuggers; nothing happens unless validation is on.
void SetDebugObjectName(IUnknown* object, std::string_view name);

/// The text of `DXGI_ERROR_DEVICE_REMOVED` from a device that can say why.
std::string FormatDeviceRemoval(HRESULT reason);

/// The failing half of `VERIFY_SUCCEEDED`. Always false.
bool AlertFailedCall(std::string_view message, const char* file, int line, const char* function);
}  // namespace D3DCommon

/// Whether a call has succeeded. If not, the assertion alert with this message has been shown.
#define VERIFY_SUCCEEDED(hr, ...) \
  (SUCCEEDED(hr) ||               \
   ::D3DCommon::AlertFailedCall(::fmt::format(__VA_ARGS__), __FILE__, __LINE__, __func__))
