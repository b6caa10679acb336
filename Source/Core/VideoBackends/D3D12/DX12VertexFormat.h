/*
 * Turns a vertex declaration into a D3D12 input layout once, at construction.
 */
#pragma once

#include <vector>

#include "VideoBackends/D3DCommon/Platform/D3D12.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"

namespace D3D12
{
class DX12VertexFormat final : public NativeVertexFormat
{
public:
  explicit DX12VertexFormat(const VertexDeclaration& declaration);

  D3D12_INPUT_LAYOUT_DESC GetInputLayoutDesc() const
  {
    // The description points into m_attributes, so it must not outlive this object.
    return {m_attributes.data(), u32(m_attributes.size())};
  }

private:
  const std::vector<D3D_INPUT_ELEMENT_DESC> m_attributes;
};
}  // namespace D3D12
