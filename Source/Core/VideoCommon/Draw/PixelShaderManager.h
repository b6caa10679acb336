#pragma once

#include <span>
#include <type_traits>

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
  void SetCustomConstants(std::span<const u8> bytes);

  // For the register writer: each takes over from `bpmem` what its name says.
  void UpdateGenMode();
  void UpdateIndirectMatrix(u32 matrix);
  void UpdateIndirectScale(u32 pair);
  void UpdateTevOrder(u32 pair);
  void UpdateTexCoordScale(u32 coordinate);
  void UpdateCombiners(u32 stage);
  void UpdateTevColor(u32 half);
  void UpdateKonstSelect(u32 pair);
  void UpdateFogParameters();
  void UpdateFogRangeBase();
  void UpdateFogColor();
  void UpdateAlphaTest();
  void UpdateDepthTexture();
  void UpdateDepthTextureBias();
  void UpdateDepthTestTiming();
  void UpdateBlending();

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

private:
  void PrepareFogRange();
  void PrepareDepthRange();
  void PrepareIndirectStages();
  void PrepareOutput();

  /// Marks the block dirty only if the value is new.
  template <typename T>
  void Set(T& constant, const std::type_identity_t<T>& value)
  {
    dirty |= constant != value;
    constant = value;
  }
};
