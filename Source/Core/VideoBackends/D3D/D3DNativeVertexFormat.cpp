/*
 * Turns a vertex declaration into Direct3D input elements, and those into an input layout once a
 * vertex shader's bytecode is at hand. The layout is cached in an atomic pointer, so threads may
 * ask for it at once without a lock.
 */
#include "VideoBackends/D3D/D3DNativeVertexFormat.h"

#include "VideoBackends/D3D/D3DBase.h"
#include "VideoBackends/D3DCommon/InputElements.h"

namespace D3D
{
DXGI_FORMAT VarToD3D(ComponentFormat type, int components, bool integer)
{
  const DXGI_FORMAT format = D3DCommon::FindVertexFormat(type, components, integer);
  if (format == DXGI_FORMAT_UNKNOWN)
    Common::ShowWarning(LogType::Video, "VarToD3D: Invalid type/size combo {}, {}, {}", type,
                        components, integer);
  return format;
}

D3DNativeVertexFormat::D3DNativeVertexFormat(const VertexDeclaration& declaration)
    : NativeVertexFormat(declaration),
      m_elements(D3DCommon::DescribeInputElements(declaration, VarToD3D))
{
}

D3DNativeVertexFormat::~D3DNativeVertexFormat()
{
  // The atomic holds a bare pointer, so the reference that Detach gave up is released by hand.
  ID3D11InputLayout* layout = m_layout;
  ComPtrReset(layout);
}

ID3D11InputLayout* D3DNativeVertexFormat::GetInputLayout(std::span<const u8> vertex_bytecode) const
{
  ID3D11InputLayout* stored = m_layout;
  if (stored)
    return stored;

  // If two threads get this far, the later exchange fails and puts the winner's layout in stored,
  // and this ComPtr frees the loser's. After a failure null is swapped for null, so a later call
  // tries again.
  ComPtr<ID3D11InputLayout> layout;
  const HRESULT hr =
      device->CreateInputLayout(m_elements.data(), u32(m_elements.size()), vertex_bytecode.data(),
                                vertex_bytecode.size(), layout.Out());
  ASSERT_MSG(LogType::Video, SUCCEEDED(hr), "Failed to create input layout: {}",
             DeviceResultFormatter::format(hr));

  // Another thread may have been faster.
  return m_layout.compare_exchange_strong(stored, layout.Get()) ? layout.Detach() : stored;
}
}  // namespace D3D
