#pragma once

#include <span>
#include <string>

#include "Common/Matrix.h"
#include "Common/Types.h"
#include "VideoCommon/ShaderGen/ShaderConstants.h"

struct XFStateTracker;

/// The constants of the vertex shaders. Video thread only.
class VertexShaderManager
{
public:
  void Init();
  /// Once for each draw, with the names of its textures.
  void PrepareConstants(std::span<const std::string> texture_names, XFStateTracker& tracker);

  /// By the last projection, without the free-look camera and a mod's changes.
  void ProjectToClipSpace(const float* position, float* out, u32 position_matrix);
  static bool UsesVertexDepthRange();

  VSBlock constants{};
  bool dirty = false;

private:
  Common::Matrix44 m_last_projection;
  bool m_had_projection_actions = false;
};
