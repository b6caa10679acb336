#pragma once

#include <memory>

namespace Core
{
class System;
}

namespace VideoCommon
{
/// Owns the textures, shaders and materials that graphics mods bring.
class CustomResourceManager
{
public:
  explicit CustomResourceManager(Core::System& system);
  ~CustomResourceManager();

private:
  struct Data;

  Core::System& m_system;
  std::unique_ptr<Data> m_data;
};
}  // namespace VideoCommon
