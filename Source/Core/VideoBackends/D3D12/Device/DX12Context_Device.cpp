/*
 * Creates and destroys the context with its device, queue and fence, and answers what an adapter
 * can do. Create loads the libraries, then makes the factory, device, queue and fence in that
 * order, and calls Destroy if one of these steps fails. The loaded entry points are static and
 * last as long as the context. GetAAModes loads a set of its own when there is no context.
 */
#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoBackends/D3D12/Device/DeviceResultFormatter.h"
#include "VideoBackends/D3DCommon/Formats.h"

namespace D3D12
{
namespace
{
constexpr u32 MAX_SAMPLE_COUNT = 31;

/// What the debug layer says about things that we do on purpose.
constexpr std::array<u32, 5> HARMLESS_MESSAGES{820, 821, 679, 245, 695};

// Never deleted, so no destructor runs for it when the program exits.
auto& s_entry_points = *new std::optional<EntryPoints>;

std::vector<u32> FindSampleCounts(ID3D12Device* device)
{
  std::vector<u32> counts;
  for (u32 count = 1; count <= MAX_SAMPLE_COUNT; ++count)
  {
    // Members that aren't named start at zero, so a query that fails without writing counts as no
    // support. A device that takes 1, 2, 4 and 8 samples gives {1, 2, 4, 8}.
    D3D12_FEATURE_DATA_MULTISAMPLE_QUALITY_LEVELS levels{
        .Format = D3DCommon::GetDXGIFormatForAbstractFormat(AbstractTextureFormat::RGBA8, false),
        .SampleCount = count,
    };
    device->CheckFeatureSupport(D3D12_FEATURE_MULTISAMPLE_QUALITY_LEVELS, &levels, sizeof(levels));
    if (levels.NumQualityLevels != 0)
      counts.push_back(count);
  }
  return counts;
}
}  // namespace

Common::GlobalOwner<DX12Context> g_dx_context;

const EntryPoints* DX12Context::GetEntryPoints()
{
  return s_entry_points ? &*s_entry_points : nullptr;
}

bool DX12Context::Create(u32 adapter_index, bool enable_debug_layer)
{
  // An earlier context has to go first, because the emplace below destroys the entry points that
  // it was made with.
  if (!VERIFY(LogType::Video, !g_dx_context))
    Destroy();

  const bool has_library = s_entry_points.emplace().Load();
  if (!has_library)
    Common::ShowWarning(LogType::Video, "d3d12.dll could not be loaded.");
  if (!has_library || !D3DCommon::LoadLibraries())
  {
    s_entry_points.reset();
    return false;
  }

  // Set before the remaining steps, so that Destroy can take down a context that is only partly
  // built.
  g_dx_context = std::make_unique<DX12Context>();
  DX12Context& context = *g_dx_context;
  context.m_dxgi_factory = D3DCommon::CreateFactory(enable_debug_layer);
  if (context.m_dxgi_factory && context.CreateDevice(adapter_index, enable_debug_layer) &&
      context.CreateCommandQueue() && context.CreateFence())
    return true;
  Destroy();
  return false;
}

void DX12Context::Destroy()
{
  // The order matters: releasing the context's objects runs code in the libraries, which must
  // still be loaded.
  g_dx_context.reset();
  s_entry_points.reset();
  D3DCommon::UnloadLibraries();
}

bool DX12Context::CreateDevice(u32 adapter_index, bool enable_debug_layer)
{
  ComPtr<IDXGIAdapter> adapter;
  HRESULT hr = m_dxgi_factory->EnumAdapters(adapter_index, adapter.Out());
  // Not fatal: adapter stays null, and D3D12 then picks the default one.
  if (FAILED(hr))
  {
    LogError(LogType::Video, "Adapter {} not found, using default: {}", adapter_index,
             DeviceResultFormatter::format(hr));
  }

  // The debug layer must be on before the device is created. Turning it on later would remove the
  // device.
  const bool has_debug_layer = enable_debug_layer && EnableDebugLayer();
  hr = s_entry_points->create_device(adapter.Get(), FEATURE_LEVEL, m_device.Out());
  if (!VERIFY_RESULT(hr, "Failed to create D3D12 device: {}"))
    return false;
  if (has_debug_layer)
    FilterDebugMessages();
  return true;
}

bool DX12Context::EnableDebugLayer()
{
  const HRESULT hr = s_entry_points->get_debug_interface(m_debug_interface.Out());
  if (FAILED(hr))
  {
    LogError(LogType::Video, "Debug layer requested but not available: {}",
             DeviceResultFormatter::format(hr));
    return false;
  }
  m_debug_interface->EnableDebugLayer();
  return true;
}

void DX12Context::FilterDebugMessages()
{
  ComPtr<ID3D12InfoQueue> messages;
  if (FAILED(m_device.As(&messages)))
    return;
  // Under a debugger, errors and warnings stop the program where they arise.
  messages->SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY_ERROR, true);
  messages->SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY_WARNING, true);
  const D3D12_INFO_QUEUE_FILTER filter{.NumDeniedIDs = HARMLESS_MESSAGES.size(),
                                       .DeniedIDs = HARMLESS_MESSAGES.data()};
  messages->PushStorageFilter(&filter);
}

bool DX12Context::CreateCommandQueue()
{
  const HRESULT hr = m_device->CreateCommandQueue(m_command_queue.Out());
  return VERIFY_RESULT(hr, "Failed to create command queue: {}");
}

bool DX12Context::CreateFence()
{
  // Starts at 0 in a new context. The first list is signalled with 1, so it doesn't count as
  // complete before it has run.
  const HRESULT hr = m_device->CreateFence(m_completed_fence_value, m_fence.Out());
  return VERIFY_RESULT(hr, "Failed to create fence: {}");
}

std::vector<u32> DX12Context::GetAAModes(u32 adapter_index)
{
  if (g_dx_context)
    return FindSampleCounts(g_dx_context->GetDevice());

  // Declared before the factory, adapter and device, so that it is destroyed after them and the
  // library outlasts the device.
  EntryPoints library;
  const ComPtr<IDXGIFactory> factory = D3DCommon::CreateFactory(false);
  ComPtr<IDXGIAdapter> adapter;
  ComPtr<ID3D12Device> device;
  // Here an adapter that isn't found gives an empty list, whereas CreateDevice falls back to the
  // default one.
  if (!factory || FAILED(factory->EnumAdapters(adapter_index, adapter.Out())) || !library.Load() ||
      FAILED(library.create_device(adapter.Get(), FEATURE_LEVEL, device.Out())))
    return {};
  return FindSampleCounts(device.Get());
}

bool DX12Context::SupportsTextureFormat(DXGI_FORMAT format) const
{
  // All three uses are needed: a format that can be sampled in a 2D texture but not in a cube map
  // is refused.
  constexpr u32 required = D3D12_FORMAT_SUPPORT1_TEXTURE2D | D3D12_FORMAT_SUPPORT1_TEXTURECUBE |
                           D3D12_FORMAT_SUPPORT1_SHADER_SAMPLE;
  D3D12_FEATURE_DATA_FORMAT_SUPPORT support{.Format = format};
  return SUCCEEDED(m_device->CheckFeatureSupport(D3D12_FEATURE_FORMAT_SUPPORT, &support,
                                                 sizeof(support))) &&
         (support.Support1 & required) == required;
}
}  // namespace D3D12
