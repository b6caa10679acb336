#include "VideoBackends/D3D12/Device/EntryPoints.h"

namespace D3D12
{
bool EntryPoints::Load()
{
  const auto find = [this]<typename Function>(Function& function, const char* name)
  {
    function = reinterpret_cast<Function>(m_library.FindSymbol(name));
    return function != nullptr;
  };
  return m_library.Open("d3d12.dll") && find(create_device, "D3D12CreateDevice") &&
         find(get_debug_interface, "D3D12GetDebugInterface") &&
         find(serialize_root_signature, "D3D12SerializeRootSignature");
}
}  // namespace D3D12
