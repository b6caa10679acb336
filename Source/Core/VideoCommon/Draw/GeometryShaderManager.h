#pragma once

#include "VideoCommon/ShaderGen/ShaderConstants.h"

enum class PrimitiveKind : u32;

/// The constants of the geometry shaders. Video thread only.
class GeometryShaderManager
{
public:
  void Init();
  /// Once for each draw.
  void PrepareConstants(PrimitiveKind primitive);

  /// After a write of the line and point size, or of a texture coordinate's s scale.
  void UpdateLinesAndPoints();

  GSBlock constants{};
  bool dirty = false;
  bool projection_changed = false;
  bool viewport_changed = false;

private:
  void UpdateStereo();
};
