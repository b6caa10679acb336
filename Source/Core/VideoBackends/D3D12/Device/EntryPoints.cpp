/*
 * Opens d3d12.dll and looks up its three functions in turn, stopping at the first step that fails.
 */
#include "VideoBackends/D3D12/Device/EntryPoints.h"

namespace D3D12
{
bool EntryPoints::Load()
{
  return m_library.Open("d3d12.dll") &&
         m_library.FindFunction("D3D12CreateDevice", &create_device) &&
         m_library.FindFunction("D3D12GetDebugInterface", &get_debug_interface) &&
         m_library.FindFunction("D3D12SerializeRootSignature", &serialize_root_signature);
}
}  // namespace D3D12
