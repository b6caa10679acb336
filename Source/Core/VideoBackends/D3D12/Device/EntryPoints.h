#pragma once

#include "Common/SharedLibrary.h"
#include "VideoBackends/D3DCommon/Platform/D3D12.h"

namespace D3D12
{
/// The functions of d3d12.dll, which stays loaded for as long as this lives.
class EntryPoints
{
public:
  /// False when the library is missing, or one of them.
  bool Load();

  PFN_D3D12CreateDevice create_device = nullptr;
  PFN_D3D12GetDebugInterface get_debug_interface = nullptr;
  PFN_D3D12SerializeRootSignature serialize_root_signature = nullptr;

private:
  Common::SharedLibrary m_library;
};
}  // namespace D3D12
