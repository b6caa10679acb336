#pragma once

#include <vector>

#include "Common/Types.h"

enum class ShaderStage : u32
{
  Vertex = 0,
  Geometry = 1,
  Pixel = 2,
  Compute = 3,
};

/// A compiled shader.
class AbstractShader
{
public:
  explicit AbstractShader(ShaderStage stage) : m_stage(stage) {}
  virtual ~AbstractShader() = default;
  AbstractShader(const AbstractShader&) = delete;
  AbstractShader& operator=(const AbstractShader&) = delete;

  ShaderStage GetStage() const { return m_stage; }
  /// What `AbstractGfx::CreateShaderFromBinary` takes back. Empty when the backend keeps none.
  virtual std::vector<u8> GetBinary() const { return {}; }

protected:
  const ShaderStage m_stage;
};
