#pragma once

#include <span>
#include <string>

#include "Common/Math/Matrix.h"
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
  void ProjectToClipSpace(const float* position, float* out, u32 position_matrix) const;
  /// Whether the vertex shader applies the depth range, because the host's viewport can't.
  static bool UsesVertexDepthRange();

  VSBlock constants{};
  bool dirty = false;

private:
  void PrepareMissingColor();
  void PrepareMatrixMemory(XFStateTracker& tracker);
  void PrepareLights(XFStateTracker& tracker);
  void PrepareMaterials(XFStateTracker& tracker);
  void PrepareSelectedMatrices(XFStateTracker& tracker);
  void PrepareViewport(XFStateTracker& tracker);
  void PrepareProjection(std::span<const std::string> texture_names, XFStateTracker& tracker);
  void PrepareRegisterWords(XFStateTracker& tracker);

  Common::Matrix44 BuildProjection();

  Common::Matrix44 m_last_projection;
  bool m_had_projection_actions = false;
};
