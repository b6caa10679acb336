#pragma once

#include <span>

#include "Common/Types.h"
#include "VideoCommon/ShaderGen/ShaderConstants.h"

/// The constants of the pixel shaders. Video thread only.
class PixelShaderManager
{
public:
  void Init();
  /// Once for each draw.
  void PrepareConstants();

  void UpdateEfbScaleAndFog();
  void SetTextureSize(u32 unit, u32 width, u32 height);
  void SetTextureModes(u32 unit, u32 mode0, u32 mode1);
  void SetDepthSlope(float dfdx, float dfdy, float f0);

  PSBlock constants{};
  bool dirty = false;  // the backend clears it when it has uploaded the block

  // Given for a draw by a graphics mod's actions.
  std::span<const u8> custom_constants;
  bool custom_constants_dirty = false;

  // Set by the register writers.
  bool fog_range_changed = false;
  bool viewport_changed = false;
  bool indirect_changed = false;
  bool destination_alpha_changed = false;
};
