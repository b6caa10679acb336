/*
 * Loads Direct3D 11, creates the device that the backend shares through the globals here, and
 * takes it all down again. Create goes from libraries to factory, adapter, device and state
 * manager; Destroy starts with the state manager and ends with the libraries. The capability
 * queries borrow the running device or make a short-lived one through DeviceToAsk. Both kinds of
 * device are created by DeviceMaker.
 */
#include "VideoBackends/D3D/D3DBase.h"

#include <array>

#include "Common/HRWrap.h"
#include "VideoBackends/D3D/StateManager.h"

namespace D3D
{
// These references name heap objects that are never deleted, so no static destructor releases a
// COM object at process exit; Destroy has to do it.
Common::SharedLibrary& d3d11_library = *new Common::SharedLibrary;
ComPtr<IDXGIFactory>& dxgi_factory = *new ComPtr<IDXGIFactory>;
ComPtr<ID3D11Device>& device = *new ComPtr<ID3D11Device>;
ComPtr<ID3D11Device1>& device1 = *new ComPtr<ID3D11Device1>;
ComPtr<ID3D11DeviceContext>& context = *new ComPtr<ID3D11DeviceContext>;
ComPtr<ID3D11Debug>& debug_interface = *new ComPtr<ID3D11Debug>;
D3D_FEATURE_LEVEL feature_level;
Common::GlobalOwner<StateManager> state_manager;

namespace
{
/// The entry point of a library that is open.
class DeviceMaker
{
public:
  explicit DeviceMaker(Common::SharedLibrary& library)
  {
    // If the library or the function isn't found, m_create is null and the object tests false.
    // Make must not be called then.
    if (library.Open("d3d11.dll"))
      library.FindFunction("D3D11CreateDevice", &m_create);
  }

  explicit operator bool() const { return m_create != nullptr; }

  /// At the best level that the adapter has.
  HRESULT Make(IDXGIAdapter* adapter, u32 flags, ID3D11Device** out_device,
               D3D_FEATURE_LEVEL* out_level, ID3D11DeviceContext** out_context) const
  {
    // The runtime tries these in order and takes the first that the adapter supports, so the
    // highest must stay in front.
    static constexpr std::array LEVELS{D3D_FEATURE_LEVEL_11_0, D3D_FEATURE_LEVEL_10_1,
                                       D3D_FEATURE_LEVEL_10_0};
    return m_create(adapter, D3D_DRIVER_TYPE_UNKNOWN, flags, LEVELS.data(), u32(LEVELS.size()),
                    D3D11_SDK_VERSION, out_device, out_level, out_context);
  }

private:
  PFN_D3D11CreateDevice m_create = nullptr;
};

/// A device to ask what it can do: the running one, or one that lives as long as this.
struct DeviceToAsk
{
  explicit DeviceToAsk(u32 adapter_index) : asked(device), level(feature_level)
  {
    if (asked)
      return;
    const ComPtr<IDXGIFactory> factory = D3DCommon::CreateFactory(false);
    if (!factory)
      return;
    ComPtr<IDXGIAdapter> adapter;
    factory->EnumAdapters(adapter_index, adapter.Out());
    if (const DeviceMaker maker(library); maker)
      maker.Make(adapter.Get(), 0, asked.Out(), &level, nullptr);
  }

  // Declared before `asked` and so destroyed after it: the device's code must stay loaded until
  // the device is released.
  Common::SharedLibrary library;
  ComPtr<ID3D11Device> asked;  // null after a failure
  D3D_FEATURE_LEVEL level;
};

ComPtr<IDXGIAdapter> FindAdapter(u32 index)
{
  ComPtr<IDXGIAdapter> adapter;
  if (const HRESULT hr = dxgi_factory->EnumAdapters(index, adapter.Out()); FAILED(hr))
  {
    LogWarning(LogType::Video, "Adapter {} not found, using default: {}", index,
               DeviceResultFormatter::format(hr));
  }
  return adapter;
}

void SetUpDebugMessages()
{
  ComPtr<ID3D11InfoQueue> queue;
  if (FAILED(debug_interface.As(&queue)))
    return;
  queue->SetBreakOnSeverity(D3D11_MESSAGE_SEVERITY_CORRUPTION, true);
  queue->SetBreakOnSeverity(D3D11_MESSAGE_SEVERITY_ERROR, true);

  // Naming an object a second time is no fault.
  const u32 denied = D3D11_MESSAGE_ID_SETPRIVATEDATA_CHANGINGPARAMS;
  const D3D11_INFO_QUEUE_FILTER filter{.NumDeniedIDs = 1, .DeniedIDs = &denied};
  queue->AddStorageFilterEntries(&filter);
}

bool CreateDebugDevice(const DeviceMaker& maker, IDXGIAdapter* adapter)
{
  HRESULT hr =
      maker.Make(adapter, D3D11_CREATE_DEVICE_DEBUG, device.Out(), &feature_level, context.Out());
  if (SUCCEEDED(hr))
    hr = device.As(&debug_interface);
  if (FAILED(hr))
  {
    LogWarning(LogType::Video, "Debug layer requested but not available: {}",
               DeviceResultFormatter::format(hr));
    return false;
  }
  SetUpDebugMessages();
  return true;
}

bool CreatePlainDevice(const DeviceMaker& maker, IDXGIAdapter* adapter)
{
  const HRESULT hr = maker.Make(adapter, 0, device.Out(), &feature_level, context.Out());
  if (FAILED(hr))
  {
    Common::ShowWarning(
        LogType::Video,
        "Failed to initialize Direct3D.\nMake sure your video card supports at least D3D 10.0\n{0}",
        DeviceResultFormatter::format(hr));
  }
  return SUCCEEDED(hr);
}

bool LoadAndCreateDevice(u32 adapter_index, bool enable_debug_layer)
{
  const DeviceMaker maker(d3d11_library);
  if (!maker)
  {
    Common::ShowWarning(LogType::Video, "Failed to load d3d11.dll");
    return false;
  }
  if (!D3DCommon::LoadLibraries())
    return false;

  dxgi_factory = D3DCommon::CreateFactory(enable_debug_layer);
  if (!dxgi_factory)
  {
    Common::ShowWarning(LogType::Video, "Failed to create DXGI factory");
    return false;
  }

  const ComPtr<IDXGIAdapter> adapter = FindAdapter(adapter_index);
  // A debug device that can't be made is only logged, and a plain one is tried next. Only the
  // plain one's failure is shown to the user.
  return (enable_debug_layer && CreateDebugDevice(maker, adapter.Get())) ||
         CreatePlainDevice(maker, adapter.Get());
}

void ReleaseFactoryAndLibraries()
{
  // The factory's code lives in the libraries, so it must be released before they are unloaded.
  dxgi_factory.Reset();
  D3DCommon::UnloadLibraries();
  d3d11_library.Close();
}

/// Returns how many references others still hold. Every child that was leaked holds one.
u32 ReleaseDevice()
{
  // The context and device1 go first, or their references to the device would be counted as leaks.
  // For example, with the debug interface and two leaked textures, device.Reset() returns 3; the
  // decrement leaves 2, so the live objects are reported and 2 is returned.
  context.Reset();
  device1.Reset();
  u32 remaining = device.Reset();
  if (debug_interface)
  {
    // One of them is its own.
    if (--remaining != 0)
      debug_interface->ReportLiveDeviceObjects(D3D11_RLDO_SUMMARY | D3D11_RLDO_DETAIL);
    debug_interface.Reset();
  }
  return remaining;
}
}  // namespace

bool Create(u32 adapter_index, bool enable_debug_layer)
{
  if (!LoadAndCreateDevice(adapter_index, enable_debug_layer))
  {
    ReleaseFactoryAndLibraries();
    return false;
  }
  if (const HRESULT hr = device.As(&device1); FAILED(hr))
  {
    LogWarning(LogType::Video,
               "Missing Direct3D 11.1 support. Logical operations will not be supported.\n{}",
               DeviceResultFormatter::format(hr));
  }
  state_manager = std::make_unique<StateManager>();
  return true;
}

void Destroy()
{
  state_manager.reset();
  if (context)
  {
    // Bindings keep objects alive, and Direct3D 11 may put off destroying released ones. Clearing
    // and flushing lets them go before ReleaseDevice counts.
    context->ClearState();
    context->Flush();
  }

  if (const u32 remaining = ReleaseDevice(); remaining != 0)
    LogError(LogType::Video, "Unreleased references: {}.", remaining);
  else
    LogNotice(LogType::Video, "Successfully released all device references!");
  ReleaseFactoryAndLibraries();
}

std::vector<u32> GetAAModes(u32 adapter_index)
{
  // Shader model 4.0 can't read the samples of a depth buffer.
  const DeviceToAsk gpu(adapter_index);
  if (!gpu.asked || gpu.level == D3D_FEATURE_LEVEL_10_0)
    return {};

  std::vector<u32> modes;
  // Direct3D 11 allows at most 32 samples per pixel. Unsupported counts report zero quality levels
  // and are left out, so support for 1, 2, 4 and 8 gives exactly these four entries.
  for (u32 samples = 1; samples <= 32; ++samples)
  {
    u32 qualities = 0;
    const HRESULT hr =
        gpu.asked->CheckMultisampleQualityLevels(DXGI_FORMAT_R8G8B8A8_UNORM, samples, &qualities);
    if (SUCCEEDED(hr) && qualities != 0)
      modes.push_back(samples);
  }
  return modes;
}

bool SupportsLogicOp(u32 adapter_index)
{
  const DeviceToAsk gpu(adapter_index);
  // Declared after `gpu`, so it is released first, while the library of a short-lived device is
  // still open. If the running device has no device1, this stays null and the answer is false.
  ComPtr<ID3D11Device1> asked = device1;
  if (!device && gpu.asked)
    gpu.asked.As(&asked);

  D3D11_FEATURE_DATA_D3D11_OPTIONS options{};
  return asked &&
         SUCCEEDED(
             asked->CheckFeatureSupport(D3D11_FEATURE_D3D11_OPTIONS, &options, sizeof(options))) &&
         options.OutputMergerLogicOp != 0;
}

bool SupportsTextureFormat(DXGI_FORMAT format)
{
  // Uses `device` without a test, so it may be called only between Create and Destroy.
  u32 support = 0;
  return SUCCEEDED(device->CheckFormatSupport(format, &support)) &&
         (support & D3D11_FORMAT_SUPPORT_TEXTURE2D);
}

void SetObjectName(ID3D11DeviceChild& object, std::string_view name)
{
  if (!name.empty())
    object.SetPrivateData(WKPDID_D3DDebugObjectName, u32(name.size()), name.data());
}

std::string DeviceResultFormatter::format(HRESULT hr)
{
  // The code only tells that the device is gone; the device itself knows the cause. It can be null
  // here, because errors are also formatted before it exists.
  if (hr == DXGI_ERROR_DEVICE_REMOVED && device)
    return D3DCommon::FormatDeviceRemoval(device->GetDeviceRemovedReason());
  return Common::HRWrapFormatter::format(hr);
}
}  // namespace D3D
