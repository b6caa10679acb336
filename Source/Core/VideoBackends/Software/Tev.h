#pragma once

#include <array>

#include "VideoBackends/Software/TextureSampler.h"
#include "VideoBackends/Software/Vertex.h"
#include "VideoCommon/Registers/TevRegisters.h"

namespace SW
{
/// The texture environment, and all that follows it on a pixel's way into the EFB.
/// Video thread only.
class Tev
{
public:
  Tev();
  Tev(const Tev&) = delete;
  Tev& operator=(const Tev&) = delete;

  /// Before each batch. Also takes the values that the colour registers start each pixel with.
  void LoadKonstColors();
  /// The pixel that the inputs below describe.
  void Draw();

  std::array<s32, 3> Position{};  // x, y and depth
  std::array<RGBA, MAX_COLOR_CHANNELS> ChannelColors{};
  std::array<TexCoord, MAX_TEXGENS> TexCoords;
  std::array<LevelOfDetail, MAX_INDIRECT_STAGES> IndirectLods;
  std::array<LevelOfDetail, MAX_TEV_STAGES> TextureLods;

private:
  /// Red, green, blue and alpha, with room for what a combiner leaves unclamped.
  using StageColor = std::array<s16, 4>;

  /// What a combiner reads for one component.
  struct Inputs
  {
    u8 a, b, c;
    s16 d;
  };
  using StageInputs = std::array<Inputs, 4>;

  TexCoord GetTexCoord(u32 index) const;
  void SampleIndirectTextures();
  void RunStage(u32 stage);
  void Indirect(u32 stage, TexCoord coord);
  void SampleStageTexture(u32 stage);
  void SelectKonstColor(u32 stage);
  void SelectRasterColor(RasColorChan channel, u32 swap_table);
  StageInputs GatherInputs(const TevCombiners& combiners) const;
  template <typename Combiner>
  void Combine(Combiner combiner, const StageInputs& inputs, u32 component);
  RGBA GetOutputColor() const;
  s32 ApplyDepthTexture(s32 depth) const;

  std::array<StageColor, 4> InitialColorRegs{};
  std::array<StageColor, 4> ColorRegs{};  // prev, c0, c1, c2
  std::array<StageColor, 4> KonstColors{};

  // Each stays, also for the next pixel, until a stage sets it.
  RGBA RawTexel{};  // before the swap table
  StageColor TexelColor{};
  StageColor RasterColor{};
  StageColor KonstColor{};
  u8 BumpAlpha = 0;
  std::array<RGBA, MAX_INDIRECT_STAGES> IndirectTexels{};
  TexCoord StageTexCoord;

  // By a register's selection, where each component comes from.
  std::array<std::array<const s16*, 3>, 16> ColorInputTable;
  std::array<const s16*, 8> AlphaInputTable;
  std::array<std::array<const s16*, 4>, 32> KonstTable;
};
}  // namespace SW
