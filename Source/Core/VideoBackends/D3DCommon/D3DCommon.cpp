/*
 * Loads DXGI and the shader compiler, and keeps their functions in global pointers for both
 * Direct3D backends. `LoadLibraries` must have succeeded before factories are created or adapters
 * listed, since those call through the pointers. The rest are helpers that need no loading of
 * their own: naming objects for debuggers, wording a device removal, and alerting about a failed
 * call.
 */
#include "VideoBackends/D3DCommon/D3DCommon.h"

#include "Common/HRWrap.h"
#include "Common/SharedLibrary.h"
#include "Common/Text.h"
#include "VideoBackends/D3DCommon/Platform/Direct3D.h"
#include "VideoCommon/Gfx/BackendValidation.h"

namespace D3DCommon
{
PFN_D3DCompile d3d_compile;
PFN_CreateDXGIFactory create_dxgi_factory;
PFN_CreateDXGIFactory2 create_dxgi_factory2;

namespace
{
constexpr const char* COMPILER_LIBRARY = "d3dcompiler_47.dll";

// Allocated and never deleted, so that no destructor closes the libraries at process exit. Only
// `UnloadLibraries` does.
auto& s_dxgi_library = *new Common::SharedLibrary;
auto& s_compiler_library = *new Common::SharedLibrary;
bool s_libraries_loaded = false;

bool OpenAndResolve()
{
  if (!s_dxgi_library.Open("dxgi.dll"))
  {
    Common::ShowWarning(LogType::Video, "Failed to load dxgi.dll");
    return false;
  }
  if (!s_compiler_library.Open(COMPILER_LIBRARY))
  {
    Common::ShowWarning(LogType::Video,
                        "Failed to load {0}. If you are using Windows 7, try installing the "
                        "KB4019990 update package.",
                        COMPILER_LIBRARY);
    return false;
  }
  if (!s_compiler_library.FindFunction("D3DCompile", &d3d_compile) ||
      !s_dxgi_library.FindFunction("CreateDXGIFactory", &create_dxgi_factory))
  {
    Common::ShowWarning(LogType::Video, "Failed to find one or more D3D symbols");
    return false;
  }
  // Optional, so the result is ignored and `CreateFactory` checks the pointer before use.
  s_dxgi_library.FindFunction("CreateDXGIFactory2", &create_dxgi_factory2);
  return true;
}

/// False when the object is no such child.
template <typename DeviceChild>
bool SetNameAs(IUnknown* object, std::string_view name)
{
  ComPtr<DeviceChild> child;
  if (FAILED(object->QueryInterface(DeviceChild::ID, child.OutVoid())))
    return false;
  child->SetPrivateData(WKPDID_D3DDebugObjectName, u32(name.size()), name.data());
  return true;
}
}  // namespace

bool LoadLibraries()
{
  if (!s_libraries_loaded)
    s_libraries_loaded = OpenAndResolve();
  // Undoes a partial load. If dxgi.dll opened but the compiler did not, this closes the first
  // again, and a later call starts from nothing.
  if (!s_libraries_loaded)
    UnloadLibraries();
  return s_libraries_loaded;
}

void UnloadLibraries()
{
  // Cleared along with the libraries, so that no pointer is left into unloaded code.
  d3d_compile = nullptr;
  create_dxgi_factory = nullptr;
  create_dxgi_factory2 = nullptr;
  s_compiler_library.Close();
  s_dxgi_library.Close();
  s_libraries_loaded = false;
}

ComPtr<IDXGIFactory> CreateFactory(bool debug)
{
  ComPtr<IDXGIFactory> factory;
  const u32 flags = debug ? DXGI_CREATE_FACTORY_DEBUG : 0;
  // Only this function takes the debug flag. If it is missing or fails, as it can when the debug
  // layer is not installed, the older function below still gives a factory, without debugging.
  if (create_dxgi_factory2 &&
      SUCCEEDED(create_dxgi_factory2(flags, IDXGIFactory::ID, factory.OutVoid())))
    return factory;

  const HRESULT hr = create_dxgi_factory(IDXGIFactory::ID, factory.OutVoid());
  if (SUCCEEDED(hr))
    return factory;
  Common::ShowWarning(LogType::Video, "CreateDXGIFactory() failed: {}",
                      Common::HRWrapFormatter::format(hr));
  return nullptr;
}

std::vector<std::string> GetAdapterNames()
{
  ComPtr<IDXGIFactory> factory;
  if (FAILED(create_dxgi_factory(IDXGIFactory::ID, factory.OutVoid())))
    return {};

  std::vector<std::string> names;
  ComPtr<IDXGIAdapter> adapter;
  // The number of names doubles as the next index. With two adapters this asks for 0, 1 and 2, and
  // the failure at 2 ends the loop.
  while (SUCCEEDED(factory->EnumAdapters(u32(names.size()), adapter.Out())))
  {
    DXGI_ADAPTER_DESC desc{};
    const bool described = SUCCEEDED(adapter->GetDesc(&desc));
    // An adapter that cannot be described still gets an entry, or the names after it would move to
    // the wrong index.
    names.push_back(described ? Common::EncodeUTF16ToUTF8(desc.Description) : "");
  }
  return names;
}

void SetDebugObjectName(IUnknown* object, std::string_view name)
{
  // The Direct3D 12 interface is tried only if the object turns out not to be a Direct3D 11 child.
  if (g_backend_validation && !SetNameAs<ID3D11DeviceChild>(object, name))
    SetNameAs<ID3D12DeviceChild>(object, name);
}

std::string FormatDeviceRemoval(HRESULT reason)
{
  return fmt::format("{}\nDevice removal reason: {}",
                     Common::HRWrapFormatter::format(DXGI_ERROR_DEVICE_REMOVED),
                     Common::HRWrapFormatter::format(reason));
}

bool AlertFailedCall(std::string_view message, const char* file, int line, const char* function)
{
  if (!Common::AlertAssertionFailure(LogType::Video, message, "SUCCEEDED(hr)", file, line,
                                     function))
    Common::BreakIntoDebugger();
  return false;
}
}  // namespace D3DCommon
