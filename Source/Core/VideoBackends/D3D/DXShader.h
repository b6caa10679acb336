#pragma once

#include <memory>

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D11.h"
#include "VideoBackends/D3DCommon/Shader.h"

namespace D3D
{
class DXShader final : public D3DCommon::Shader
{
public:
  static std::unique_ptr<DXShader> CreateFromBytecode(ShaderStage stage, ByteCode bytecode,
                                                      std::string_view name);

  /// The device's object of a shader, which may be null. `Object` is the interface of its stage.
  template <typename Object>
  static Object* GetObject(const AbstractShader* shader)
  {
    return shader ? static_cast<Object*>(static_cast<const DXShader*>(shader)->m_object.Get())
                  : nullptr;
  }

private:
  DXShader(ShaderStage stage, ByteCode bytecode, ComPtr<ID3D11DeviceChild> object);

  const ComPtr<ID3D11DeviceChild> m_object;
};
}  // namespace D3D
