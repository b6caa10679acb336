/*
 * Packs the parts of the present registers and active settings that shape a pixel shader into a
 * compact key, so that states needing the same shader compare equal. `GetPixelShaderUid` runs one
 * fill function for each group of fields, and these leave at 0 what the shader wouldn't read. The
 * questions about depth, alpha test, colour format and bounding box are functions of their own,
 * which the fill functions use and others can call. `StripHostIrrelevantPixelUidBits` then clears
 * what depends on the host.
 */
#include "VideoCommon/ShaderGen/PixelShaderUid.h"

#include <algorithm>
#include <cstddef>

#include "VideoCommon/Gfx/BoundingBox.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
using Record = pixel_shader_uid_data;

// Two bits for each output channel, red lowest. The plain order 0, 1, 2, 3 packs to 0 + 4 + 32 +
// 192 = 0xE4.
u32 PackSwapTable(u32 table)
{
  const auto [r, g, b, a] = bpmem.SwapTable(table);
  return r | g << 2 | b << 4 | a << 6;
}

void FillStage(Record::Stage& stage, u32 index)
{
  // The combiners have to be stored first, since `ReadsRasterizedColor` and `ReadsKonst` decode
  // them from the stage. The shift drops the low 4 bits of the alpha word, which hold the swap
  // table numbers. The tables' contents are stored instead, so two tables with the same contents
  // give the same key.
  const auto [color, alpha] = bpmem.combiners[index];
  const TevStageOrder order = bpmem.StageOrder(index);
  stage.color_combiner = color.hex;
  stage.alpha_combiner = alpha.hex >> 4;
  stage.indirect_op = bpmem.tev_indirect[index].all_fields;
  // The next stage may add to this coordinate, so it counts even without a texture.
  stage.texcoord = order.texcoord;

  if (stage.ReadsRasterizedColor())
  {
    stage.ras_channel = order.ras_channel;
    stage.ras_swizzle = PackSwapTable(alpha.ras_swap);
  }
  if (order.texture_enabled)
  {
    stage.texture_enabled = true;
    stage.texmap = order.texmap;
    stage.tex_swizzle = PackSwapTable(alpha.tex_swap);
  }
  if (stage.ReadsKonst())
  {
    stage.konst_color_sel = bpmem.KonstColorSelect(index);
    stage.konst_alpha_sel = bpmem.KonstAlphaSelect(index);
  }
}

void FillTevStages(Record& uid)
{
  uid.last_tev_stage = bpmem.genMode.last_tev_stage;
  for (u32 i = 0; i <= uid.last_tev_stage; ++i)
    FillStage(uid.stages[i], i);
  // The last stage is a number, not a count, so a value of 2 covers three stages.
  uid.data_size = u32(offsetof(Record, stages) + sizeof(Record::Stage) * (uid.last_tev_stage + 1));
}

void FillIndirectStages(Record& uid)
{
  uid.indirect_stage_count = bpmem.genMode.indirect_stage_count;
  // The bound is read from the register because the UID's own `last_tev_stage` is filled in later.
  // Several stages may share a lookup, and they just set the same bit again.
  for (u32 i = 0; i <= bpmem.genMode.last_tev_stage; ++i)
  {
    if (bpmem.tev_indirect[i].IsActive())
      uid.indirect_stages_used |= 1 << bpmem.tev_indirect[i].indirect_stage;
  }

  // Each lookup takes 6 bits of the reference, so lookup 2 is kept by the mask 0x3F << 12. The map
  // and coordinate of a lookup that no active stage uses stay 0 and don't split the key.
  IndirectReference used;
  for (u32 i = 0; i < uid.indirect_stage_count; ++i)
  {
    if (uid.indirect_stages_used >> i & 1)
      used.hex |= bpmem.indirect_reference.hex & 0x3F << 6 * i;
  }
  uid.ind0_texmap = used.TexMap(0);
  uid.ind0_texcoord = used.TexCoord(0);
  uid.ind1_texmap = used.TexMap(1);
  uid.ind1_texcoord = used.TexCoord(1);
  uid.ind2_texmap = used.TexMap(2);
  uid.ind2_texcoord = used.TexCoord(2);
  uid.ind3_texmap = used.TexMap(3);
  uid.ind3_texcoord = used.TexCoord(3);
}

void FillTexGens(Record& uid)
{
  uid.texgen_count = bpmem.genMode.numtexgens;
  // The count is stored as the register has it, but the loop stops at `MAX_TEXGENS`, as larger
  // counts have no matrix information to read.
  for (u32 i = 0; i < std::min<u32>(uid.texgen_count, MAX_TEXGENS); ++i)
    uid.texgen_projective |= (xfmem.texMtxInfo[i].projection == TexGenProjection::STQ) << i;
}

void FillLighting(Record& uid)
{
  uid.lit_channel_count = xfmem.numChan.numColorChans;
  FillLightingChannelsUid(uid.lighting_channels);
  // The lighting fields are the last member, so the whole record is now in use. This replaces the
  // size set by `FillTevStages` and has to run after it.
  uid.data_size = sizeof(Record);
}

void FillAlphaTest(Record& uid)
{
  // The outcome is stored in any case, but the comparisons only where the shader carries them out.
  // All tests known to pass therefore share one key, whatever their comparisons are.
  uid.alpha_precheck = bpmem.alpha_test.Precheck();
  if (!ShaderRunsAlphaTest())
    return;
  uid.alpha_compare0 = bpmem.alpha_test.compare0;
  uid.alpha_compare1 = bpmem.alpha_test.compare1;
  uid.alpha_logic = bpmem.alpha_test.logic;
}

void FillDepth(Record& uid)
{
  uid.depth_test_mode = GetDepthTestMode();
  uid.per_pixel_depth = ShaderWritesDepth();
  uid.zfreeze = bpmem.genMode.zfreeze;
  uid.ztex_mode = bpmem.depth_texture.op;
}

void FillFog(Record& uid)
{
  uid.fog_function = bpmem.fog.c.function;
  uid.fog_orthographic = bpmem.fog.c.orthographic;
  uid.fog_range_enabled = bpmem.fog_range.base.enabled;
}

void FillOutput(Record& uid)
{
  uid.constant_dst_alpha = bpmem.StoresConstantAlpha();
  uid.rgba6_format = ShaderQuantizesToRGBA6();
  // Dithering counts only along with the reduction to RGBA6; otherwise the register's bit would
  // make a second key for the same shader.
  uid.dither = uid.rgba6_format && bpmem.blend_mode.dither;
  uid.integer_output = bpmem.blend_mode.UsesLogicOp();
  uid.bounding_box = ShaderUpdatesBoundingBox();
}
}  // namespace

bool pixel_shader_uid_data::Stage::ReadsRasterizedColor() const
{
  return Color().Reads(TevColorArg::RasColor) || Color().Reads(TevColorArg::RasAlpha) ||
         Alpha().Reads(TevAlphaArg::RasAlpha);
}

bool pixel_shader_uid_data::Stage::ReadsKonst() const
{
  return Color().Reads(TevColorArg::Konst) || Alpha().Reads(TevAlphaArg::Konst);
}

DepthTestMode GetDepthTestMode()
{
  if (!bpmem.depth_mode.test_enable)
    return DepthTestMode::Disabled;

  // Only a forced test keeps what it hides out of a bounding box. It serves for a late one too,
  // where the shader neither makes the depth nor keeps it from being written.
  const bool has_box = ShaderUpdatesBoundingBox();
  const AlphaTestResult alpha_test = bpmem.alpha_test.Precheck();
  if (!bpmem.pe_control.early_depth_test)
  {
    // Testing early must not change the result. The shader must not alter the depth, and no pixel
    // may write its depth and then be dropped. An undetermined alpha test is therefore accepted
    // only while depth writes are off.
    const bool can_be_early =
        !bpmem.genMode.zfreeze && bpmem.depth_texture.op == DepthTexOp::Disabled &&
        (alpha_test == AlphaTestResult::Pass ||
         (alpha_test == AlphaTestResult::Undetermined && !bpmem.depth_mode.update_enable));
    return has_box && can_be_early ? DepthTestMode::ForcedEarly : DepthTestMode::Late;
  }

  // A forced test can't use a depth that the shader computes. That exact depth is given up only
  // where an alpha test or a bounding box makes the order of the tests visible, and a frozen one
  // never.
  const bool force =
      !bpmem.genMode.zfreeze && (g_active_video_settings.fast_depth_calc || has_box ||
                                 alpha_test == AlphaTestResult::Undetermined);
  return force ? DepthTestMode::ForcedEarly : DepthTestMode::Early;
}

bool ShaderWritesDepth()
{
  const DepthTestMode mode = GetDepthTestMode();
  if (mode == DepthTestMode::Disabled || mode == DepthTestMode::ForcedEarly)
    return false;
  // With fast depth, the shader writes depth only if it is frozen or if a late test uses a depth
  // texture. `Early` always ends in true here, because `GetDepthTestMode` returns it only without
  // fast depth or with a frozen depth.
  return !g_active_video_settings.fast_depth_calc || bpmem.genMode.zfreeze ||
         (mode == DepthTestMode::Late && bpmem.depth_texture.op != DepthTexOp::Disabled);
}

bool ShaderRunsAlphaTest()
{
  // A test known to pass drops nothing and needs no code. One known to fail needs it only when the
  // depth is tested late.
  const AlphaTestResult result = bpmem.alpha_test.Precheck();
  return result == AlphaTestResult::Undetermined ||
         (result == AlphaTestResult::Fail && bpmem.TestsDepthLate());
}

bool ShaderQuantizesToRGBA6()
{
  return bpmem.pe_control.pixel_format == PixelFormat::RGBA6_Z24 &&
         !g_active_video_settings.force_true_color;
}

bool ShaderUpdatesBoundingBox()
{
  // The pointer is tested before the call, so without a bounding box object the answer is simply
  // false.
  return g_active_video_settings.bounding_box_enabled && g_bounding_box &&
         g_bounding_box->IsEnabled();
}

PixelShaderUid GetPixelShaderUid()
{
  PixelShaderUid uid;
  FillTexGens(*uid);
  FillIndirectStages(*uid);
  // Has to come before `FillLighting`, which enlarges the `data_size` set here.
  FillTevStages(*uid);
  if (g_active_video_settings.per_pixel_lighting)
    FillLighting(*uid);
  FillAlphaTest(*uid);
  FillDepth(*uid);
  FillFog(*uid);
  FillOutput(*uid);
  return uid;
}

// Bits are only cleared here, never set, so a second call with the same host changes nothing.
void StripHostIrrelevantPixelUidBits(APIType api, HostShaderFlags host, PixelShaderUid& uid)
{
  // Only Direct3D wants an integer target for its logic operations.
  uid->integer_output &= api == APIType::D3D && host.has_logic_op;
  uid->bounding_box &= host.bounding_box && host.has_bounding_box;
}
