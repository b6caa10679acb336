#include "VideoBackends/D3D12/DX12VertexFormat.h"

#include "Common/Alert.h"
#include "VideoBackends/D3DCommon/InputElements.h"

namespace D3D12
{
namespace
{
DXGI_FORMAT VarToDXGIFormat(ComponentFormat type, int components, bool integer)
{
  ASSERT(LogType::Video, components > 0 && components <= 4);
  if (type >= ComponentFormat::Float)
    return D3DCommon::FindVertexFormat(type, components, false);
  // There are no three bytes or shorts. The shader doesn't read the fourth.
  return D3DCommon::FindVertexFormat(type, components == 3 ? 4 : components, integer);
}
}  // namespace

DX12VertexFormat::DX12VertexFormat(const VertexDeclaration& declaration)
    : NativeVertexFormat(declaration),
      m_attributes(D3DCommon::DescribeInputElements(declaration, VarToDXGIFormat))
{
}
}  // namespace D3D12
