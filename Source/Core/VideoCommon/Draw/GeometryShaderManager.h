#pragma once

#include "VideoCommon/ShaderGen/ShaderConstants.h"

enum class PrimitiveType : u32;

/// The constants of the geometry shaders. Video thread only.
class GeometryShaderManager
{
public:
  void Init();
  /// Once for each draw.
  void PrepareConstants(PrimitiveType primitive);

  GSBlock constants{};
  bool dirty = false;
  bool projection_changed = false;
  bool viewport_changed = false;
};
