#pragma once

#include <atomic>
#include <span>
#include <vector>

#include "VideoBackends/D3DCommon/Platform/D3D11.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"

namespace D3D
{
/// `DXGI_FORMAT_UNKNOWN`, after an alert, for what Direct3D can't read.
DXGI_FORMAT VarToD3D(ComponentFormat type, int components, bool integer);

class D3DNativeVertexFormat final : public NativeVertexFormat
{
public:
  explicit D3DNativeVertexFormat(const VertexDeclaration& declaration);
  ~D3DNativeVertexFormat() override;

  /// Made for the first vertex shader that asks, on any thread. Null when that fails.
  ID3D11InputLayout* GetInputLayout(std::span<const u8> vertex_bytecode) const;

private:
  const std::vector<D3D_INPUT_ELEMENT_DESC> m_elements;
  mutable std::atomic<ID3D11InputLayout*> m_layout = nullptr;  // holds a reference
};
}  // namespace D3D
