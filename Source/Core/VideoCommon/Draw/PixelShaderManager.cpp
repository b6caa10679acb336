/*
 * Keeps the pixel shaders' constant block in step with the guest's registers, the settings and the
 * framebuffer scale. The Update methods copy or decode registers from `bpmem` into `constants` as
 * soon as they are called. Values that hang on the viewport or on several registers wait instead:
 * a flag is raised, and `PrepareConstants` works them out before the draw and lowers it. Both ways
 * end in `dirty`, by which the backend knows that it has to upload the block. Many vectors are
 * shared, with different methods owning different components, so a method must leave alone the
 * ones it doesn't own.
 */
#include "VideoCommon/Draw/PixelShaderManager.h"

#include <algorithm>
#include <utility>

#include "Common/Alert.h"
#include "Common/Math/SaturatingCast.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/RenderState.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/ShaderGen/PixelShaderUid.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
enum Component : u32
{
  X,
  Y,
  Z,
  W,
};

// Konst selections of the four konst colours: whole, and one component spread over all four.
constexpr u32 FIRST_KONST_COLOR = 12;
// Sixteen entries grouped by component: 16 to 19 are the red of colours 0 to 3, 20 to 23 their
// green, then blue, then alpha.
constexpr u32 FIRST_KONST_COMPONENT = 16;

/// Screen positions count from this far left of the EFB.
constexpr float SCREEN_MARGIN = 342;

int4 Splat(s32 value)
{
  return {value, value, value, value};
}
}  // namespace

// Needs the framebuffer manager to exist, since the EFB scale is read from it at the end.
void PixelShaderManager::Init()
{
  // This goes past `Set`, so nothing is marked yet. `UpdateFogParameters`, reached through the
  // last call, sets `dirty` in any case and so gets the cleared block uploaded.
  constants = {};
  custom_constants = {};
  custom_constants_dirty = false;
  viewport_changed = false;

  for (u32 matrix = 0; matrix < bpmem.indirect_matrices.size(); ++matrix)
    UpdateIndirectMatrix(matrix);
  UpdateDepthTexture();
  for (u32 coordinate = 0; coordinate < MAX_TEXGENS; ++coordinate)
    UpdateTexCoordScale(coordinate);
  // Fills the table from entry 0 on with constant fractions. The entries from 12 on follow the
  // konst colours and are written by `UpdateTevColor`.
  std::ranges::transform(KONST_FRACTIONS, constants.konstLookup.begin(), Splat);
  UpdateEfbScaleAndFog();
}

void PixelShaderManager::PrepareConstants()
{
  // The exchange reads and lowers the flag in one step, so the work is done once however many
  // register writes raised it.
  if (std::exchange(fog_range_changed, false))
    PrepareFogRange();
  if (std::exchange(viewport_changed, false))
    PrepareDepthRange();
  if (std::exchange(indirect_changed, false))
    PrepareIndirectStages();
  if (std::exchange(destination_alpha_changed, false))
    Set(constants.bpmem_dstalpha, bpmem.StoresConstantAlpha() ? bpmem.constant_alpha.hex : 0);
  PrepareOutput();
}

void PixelShaderManager::PrepareFogRange()
{
  const FogRange& range = bpmem.fog_range;
  dirty = true;
  if (g_active_video_settings.disable_fog || !range.base.enabled)
  {
    // Only these two components are reset. The factors in `cfogrange` keep their last values until
    // the range is enabled again.
    constants.cfogf[Z] = 0;
    constants.cfogf[W] = 1;
    return;
  }

  // Far wider than any screen, and narrow enough to be scaled without overflow.
  constexpr s32 widest = 1 << 24;
  const float width = 2 * xfmem.viewport.half_width;
  const s32 pixels = std::clamp(Common::SaturatingCast<s32>(width), -widest, widest);
  // Maps the centre to -1 at the viewport's one edge and 1 at the other, for a viewport that
  // starts at the margin. With a half width of 320 the width is 640, and a centre of 662 gives
  // (662 - 342) / 640 * 2 - 1 = 0.
  constants.cfogf[Z] = (float(range.base.center) - SCREEN_MARGIN) / width * 2 - 1;
  constants.cfogf[W] = float(g_framebuffer_manager->ScaleEFBCoordinate(pixels));
  // Each register holds two factors and each vector takes four, so factor 5 goes to component 1 of
  // vector 1.
  for (u32 i = 0; i < 2 * range.factors.size(); ++i)
    constants.cfogrange[i / 4][i % 4] = range.Factor(i);
}

// The viewport's floats may lie outside the range of s32, where a plain cast would be undefined,
// so they saturate. Component W of the same vector belongs to `UpdateDepthTextureBias`.
void PixelShaderManager::PrepareDepthRange()
{
  constants.czbias[1][X] = Common::SaturatingCast<s32>(xfmem.viewport.far_z);
  constants.czbias[1][Y] = Common::SaturatingCast<s32>(xfmem.viewport.z_range);
  dirty = true;
}

// `bpmem_pack1` is indexed in two ways here: Z by TEV stage, W by indirect lookup. The W
// components are cleared first, because a lookup that no stage uses any more would otherwise stay
// marked as used.
void PixelShaderManager::PrepareIndirectStages()
{
  constexpr u32 lookup_is_used = 1 << 16;
  for (u32 lookup = 0; lookup < MAX_INDIRECT_STAGES; ++lookup)
    constants.bpmem_pack1[lookup][W] = 0;

  for (u32 stage = 0; stage <= bpmem.genMode.last_tev_stage; ++stage)
  {
    const TevStageIndirect indirect = bpmem.tev_indirect[stage];
    constants.bpmem_pack1[stage][Z] = indirect.all_fields;

    const u32 lookup = indirect.indirect_stage;
    if (indirect.IsActive() && lookup < bpmem.genMode.indirect_stage_count)
    {
      // Coordinate 2 with map 3 gives 2 | 0x300 | 0x10000 = 0x10302. The extra bit tells a lookup
      // of coordinate 0 and map 0 from an unused one. Stages that share a lookup write the same
      // value.
      constants.bpmem_pack1[lookup][W] = bpmem.indirect_reference.TexCoord(lookup) |
                                         bpmem.indirect_reference.TexMap(lookup) << 8 |
                                         lookup_is_used;
    }
  }
  dirty = true;
}

// These follow the settings and the bounding box as well, which no register write announces.
void PixelShaderManager::PrepareOutput()
{
  const bool rgba6 = ShaderQuantizesToRGBA6();
  Set(constants.bpmem_rgba6_format, rgba6);
  Set(constants.bpmem_dither, rgba6 && bpmem.blend_mode.dither);
  Set(constants.bpmem_bounding_box, ShaderUpdatesBoundingBox());
}

// To be called again when the EFB scale or the fog setting changes, as no register write tells of
// either. The factors are reciprocals: at a scale of 2 they are 0.5.
void PixelShaderManager::UpdateEfbScaleAndFog()
{
  constants.cefbscale = {1 / g_framebuffer_manager->ScaleEFBXFloat(1),
                         1 / g_framebuffer_manager->ScaleEFBYFloat(1)};
  // The range holds the viewport's width in scaled pixels, so it depends on the scale too.
  fog_range_changed = true;
  UpdateFogParameters();
}

// Writes X and Y of a row by texture unit. Z and W of the same row belong to the texture
// coordinate of that number, and come from `UpdateTexCoordScale`.
void PixelShaderManager::SetTextureSize(u32 unit, u32 width, u32 height)
{
  Set(constants.texdim[unit][X], s32(width));
  Set(constants.texdim[unit][Y], s32(height));
}

void PixelShaderManager::SetTextureModes(u32 unit, u32 mode0, u32 mode1)
{
  Set(constants.bpmem_pack2[unit][Z], mode0);
  Set(constants.bpmem_pack2[unit][W], mode1);
}

void PixelShaderManager::SetCustomConstants(std::span<const u8> bytes)
{
  // Compares address and length, not contents. The span is kept without a copy, so its bytes must
  // live until they have been uploaded.
  const bool are_others =
      bytes.data() != custom_constants.data() || bytes.size() != custom_constants.size();
  // Giving the same span again keeps a pending upload pending, and an empty span cancels it.
  custom_constants_dirty = !bytes.empty() && (custom_constants_dirty || are_others);
  custom_constants = bytes;
}

void PixelShaderManager::SetDepthSlope(float dfdx, float dfdy, float f0)
{
  constants.czslope = {dfdx, dfdy, f0, 0};
  dirty = true;
}

void PixelShaderManager::UpdateGenMode()
{
  Set(constants.bpmem_genmode, bpmem.genMode.hex);
  // The counts of TEV and indirect stages bound the loops of `PrepareIndirectStages`.
  indirect_changed = true;
}

// A matrix of two rows and three columns takes two vectors, so matrix 1 fills 2 and 3. Both carry
// the shift in W.
void PixelShaderManager::UpdateIndirectMatrix(u32 matrix)
{
  const auto& [a, b, c] = bpmem.indirect_matrices[matrix].columns;
  const s32 shift = bpmem.indirect_matrices[matrix].Shift();
  Set(constants.cindmtx[2 * matrix], {a.upper, b.upper, c.upper, shift});
  Set(constants.cindmtx[2 * matrix + 1], {a.lower, b.lower, c.lower, shift});
}

void PixelShaderManager::UpdateIndirectScale(u32 pair)
{
  const IndirectScale scale = bpmem.indirect_scales[pair];
  Set(constants.cindscale[pair],
      {s32(scale.even_s), s32(scale.even_t), s32(scale.odd_s), s32(scale.odd_t)});
}

void PixelShaderManager::UpdateTevOrder(u32 pair)
{
  Set(constants.bpmem_pack2[pair][X], bpmem.tev_orders[pair]);
}

void PixelShaderManager::UpdateTexCoordScale(u32 coordinate)
{
  const auto [s, t] = bpmem.texcoord_scales[coordinate];
  Set(constants.texdim[coordinate][Z], s32(s.scale_minus_1 + 1));
  Set(constants.texdim[coordinate][W], s32(t.scale_minus_1 + 1));
}

void PixelShaderManager::UpdateCombiners(u32 stage)
{
  Set(constants.bpmem_pack1[stage][X], bpmem.combiners[stage].color.hex);
  Set(constants.bpmem_pack1[stage][Y], bpmem.combiners[stage].alpha.hex);
}

// Two registers make up a colour: the even half has red and alpha, the odd one blue and green.
// Half 5 is thus blue and green of colour 2. A bit in the value itself chooses between the konst
// colour and the other colour of that index.
void PixelShaderManager::UpdateTevColor(u32 half)
{
  const TevColorHalf value = bpmem.tev_colors[half];
  const u32 index = half / 2;
  int4& color = value.is_konst ? constants.k[index] : constants.color[index];
  auto& [red, green, blue, alpha] = color;
  (half % 2 == 0 ? red : blue) = value.red_or_blue;
  (half % 2 == 0 ? alpha : green) = value.alpha_or_green;
  dirty = true;
  if (!value.is_konst)
    return;

  // The lookup table holds copies of the konst colours, so they are renewed after either half. For
  // colour 1 these are entry 13 and, one per component, 17, 21, 25 and 29.
  constants.konstLookup[FIRST_KONST_COLOR + index] = {red, green, blue, 0};
  for (u32 component = 0; component < color.size(); ++component)
    constants.konstLookup[FIRST_KONST_COMPONENT + 4 * component + index] = Splat(color[component]);
}

void PixelShaderManager::UpdateKonstSelect(u32 pair)
{
  Set(constants.bpmem_pack2[pair][Y], bpmem.konst_select[pair].hex);
}

void PixelShaderManager::UpdateFogParameters()
{
  const FogParams& fog = bpmem.fog;
  const bool enabled = !g_active_video_settings.disable_fog;
  constants.cfogf[X] = enabled ? fog.DecodeA() : 0;
  constants.cfogf[Y] = enabled ? fog.DecodeC() : 0;
  constants.cfogi[Y] = enabled ? s32(fog.b_magnitude) : 1;
  constants.cfogi[W] = enabled ? s32(fog.b_shift) : 1;
  constants.bpmem_fogParam3 = enabled ? fog.c.hex : 0;
  dirty = true;
}

// Passes on the raw register only. The centre and factors derived from it wait for
// `fog_range_changed`.
void PixelShaderManager::UpdateFogRangeBase()
{
  Set(constants.bpmem_fogRangeBase, bpmem.fog_range.base.hex);
}

void PixelShaderManager::UpdateFogColor()
{
  const FogColor color = bpmem.fog_color;
  Set(constants.cfogcolor, {s32(color.r), s32(color.g), s32(color.b), 0});
}

void PixelShaderManager::UpdateAlphaTest()
{
  // To the uber shader 0 is no test, but a register of 0 is a test that never passes.
  constexpr u32 has_test = 1u << 31;
  const AlphaTest test = bpmem.alpha_test;
  Set(constants.bpmem_alphaTest, ShaderRunsAlphaTest() ? test.hex | has_test : 0);
  // W repeats the constant alpha, so a change of that register has to come here as well as raise
  // `destination_alpha_changed`.
  Set(constants.alphaRef, {s32(test.ref0), s32(test.ref1), 0, s32(bpmem.constant_alpha.alpha)});
}

void PixelShaderManager::UpdateDepthTexture()
{
  // What a texel's red, green, blue and alpha count as depth.
  constexpr std::array<int4, 4> weights = {{{0, 0, 0, 1}, {1, 0, 0, 256}, {65536, 256, 1, 0}, {}}};
  const DepthTexFormat format = bpmem.depth_texture.format;
  if (format > DepthTexFormat::U24)
    Common::ShowWarning(LogType::Video, "Invalid ztex format {}", format);
  // With the third row a texel of red 1, green 2 and blue 3 counts as 65536 + 512 + 3 = 66051. A
  // format past U24 takes the last row, whose weights are all 0.
  Set(constants.czbias[0], weights[u32(format)]);
  Set(constants.bpmem_ztex_op, u32(bpmem.depth_texture.op.Value()));
}

void PixelShaderManager::UpdateDepthTextureBias()
{
  Set(constants.czbias[1][W], s32(bpmem.depth_texture_bias));
}

void PixelShaderManager::UpdateDepthTestTiming()
{
  Set(constants.bpmem_late_ztest, !bpmem.pe_control.early_depth_test);
}

void PixelShaderManager::UpdateBlending()
{
  const BlendingState state = BlendingState::GenerateFromBP(bpmem);
  Set(constants.blend_enable, state.blend_enabled);
  Set(constants.blend_src_factor, u32(state.color_src_factor.Value()));
  Set(constants.blend_src_factor_alpha, u32(state.alpha_src_factor.Value()));
  Set(constants.blend_dst_factor, u32(state.color_dst_factor.Value()));
  Set(constants.blend_dst_factor_alpha, u32(state.alpha_dst_factor.Value()));
  Set(constants.blend_subtract, state.color_subtract);
  Set(constants.blend_subtract_alpha, state.alpha_subtract);
  Set(constants.logic_op_enable, state.logic_op_enabled);
  Set(constants.logic_op_mode, u32(state.logic_op.Value()));
  // Whether the constant alpha is stored is asked only in `PrepareConstants`, when the registers
  // for the draw are in place.
  destination_alpha_changed = true;
}
