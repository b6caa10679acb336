#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "VideoBackends/D3DCommon/Platform/Compiler.h"
#include "VideoBackends/D3DCommon/Platform/Direct3D.h"
#include "VideoCommon/Gfx/AbstractShader.h"

class ShaderIncludeHandler;

namespace D3DCommon
{
/// A shader that keeps its bytecode.
class Shader : public AbstractShader
{
public:
  using ByteCode = std::vector<u8>;

  /// On any thread, while the libraries are loaded. What the compiler refuses leaves a numbered
  /// dump and an alert.
  static std::optional<ByteCode> CompileShader(D3D_FEATURE_LEVEL level, ShaderStage stage,
                                               std::string_view source,
                                               ShaderIncludeHandler* includes);
  static ByteCode CreateByteCode(const void* data, std::size_t length);

  const ByteCode& GetByteCode() const { return m_bytecode; }
  std::vector<u8> GetBinary() const override { return m_bytecode; }

protected:
  Shader(ShaderStage stage, ByteCode bytecode)
      : AbstractShader(stage), m_bytecode(std::move(bytecode))
  {
  }

private:
  const ByteCode m_bytecode;
};

/// What a blob of messages says. Empty without one.
std::string_view GetBlobText(ID3DBlob* blob);
}  // namespace D3DCommon
