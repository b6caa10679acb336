/*
 * Turns compiled bytecode into the device's shader object for its stage and keeps the two
 * together. The object is held through the base interface that all stages share, so a caller of
 * `GetObject` must name the interface that fits the stage.
 */
#include "VideoBackends/D3D/DXShader.h"

#include "VideoBackends/D3D/D3DBase.h"

namespace D3D
{
DXShader::DXShader(ShaderStage stage, ByteCode bytecode, ComPtr<ID3D11DeviceChild> object)
    : Shader(stage, std::move(bytecode)), m_object(std::move(object))
{
}

std::unique_ptr<DXShader> DXShader::CreateFromBytecode(ShaderStage stage, ByteCode bytecode,
                                                       std::string_view name)
{
  ComPtr<ID3D11DeviceChild> object;
  // `Object` is deduced from the device's method that is passed in, so one body serves all four
  // stages.
  const auto create =
      [&]<typename Object>(HRESULT (ID3D11Device::*call)(const void*, std::size_t, Object**))
  {
    ComPtr<Object> made;
    const HRESULT result = (device.Get()->*call)(bytecode.data(), bytecode.size(), made.Out());
    object = std::move(made);
    return result;
  };

  HRESULT hr;
  switch (stage)
  {
    case ShaderStage::Vertex:
      hr = create(&ID3D11Device::CreateVertexShader);
      break;
    case ShaderStage::Geometry:
      hr = create(&ID3D11Device::CreateGeometryShader);
      break;
    case ShaderStage::Pixel:
      hr = create(&ID3D11Device::CreatePixelShader);
      break;
    case ShaderStage::Compute:
      hr = create(&ID3D11Device::CreateComputeShader);
      break;
    default:
      return nullptr;
  }

  // Indexed by the stage's number, so the order must follow `ShaderStage`. Other values have
  // already returned above.
  constexpr std::string_view STAGE_NAMES[] = {"vertex", "geometry", "pixel", "compute"};
  if (!VERIFY_SUCCEEDED(hr, "Failed to create {} shader: {}", STAGE_NAMES[u32(stage)],
                        DeviceResultFormatter::format(hr)))
    return nullptr;
  SetObjectName(*object.Get(), name);
  return std::unique_ptr<DXShader>(new DXShader(stage, std::move(bytecode), std::move(object)));
}
}  // namespace D3D
