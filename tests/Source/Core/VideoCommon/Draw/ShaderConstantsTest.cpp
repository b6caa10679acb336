/*
 * Writes the registers of each stage and compares the constant blocks that the shaders read with
 * values worked out by hand. Some pixel constants follow at the register write itself, while
 * others, and the vertex and geometry constants tested here, are read after Prepare. Several tests
 * prepare more than once, to show that a later change arrives, or that an unchanged value leaves
 * the block alone.
 */
#include <numeric>

#include "Core/Config/FreeLookSettings.h"
#include "Core/Config/GraphicsSettings.h"
#include "Source/Core/VideoCommon/Draw/RegisterRig.h"
#include "VideoCommon/Draw/FreeLookRig.h"
#include "VideoCommon/Gfx/BoundingBox.h"

using testing::ElementsAre;
using testing::FloatEq;
using testing::HasSubstr;

using PixelConstants = RegisterRig;
using VertexConstants = RegisterRig;
using GeometryConstants = RegisterRig;

TEST_F(PixelConstants, ColoursAndKonstColoursShareTheirRegisters)
{
  Start();
  // Both kinds of colour use registers 0xE2 and 0xE3, and bit 23 tells them apart. A colour has 11
  // bits with a sign, so 0x7FF is -1 and 0x400 is -1024.
  WriteBP(0xE2, 0x7FF001);
  WriteBP(0xE3, 0x002400);
  // With bit 23 set the same fields are bytes: 0x10 is the red 16, and 0x28 the alpha 40.
  WriteBP(0xE2, 0x828010);
  WriteBP(0xE3, 0x81E014);
  EXPECT_THAT(ps.color[1], ElementsAre(1, 2, -1024, -1));
  EXPECT_THAT(ps.k[1], ElementsAre(16, 30, 20, 40));
  EXPECT_THAT(ps.konstLookup[13], ElementsAre(16, 30, 20, 0));
  // Selection 3 is the fixed fraction 5/8, and 255 * 5 / 8 rounds down to 159. Selection 9 stands
  // for nothing and gives 0. Those from 17 on repeat one channel of one konst colour: 17, 21, 25
  // and 29 are the channels of colour 1.
  for (const auto& [selection, value] :
       {std::pair{3, 159}, {9, 0}, {17, 16}, {21, 30}, {25, 20}, {29, 40}, {30, 0}})
  {
    EXPECT_THAT(ps.konstLookup[selection], testing::Each(value)) << selection;
  }
}

TEST_F(PixelConstants, DescribeStagesAndIndirectLookups)
{
  Start();
  // The first word sets three stages and two indirect lookups. Registers 0x09 to 0x0B are the
  // columns of indirect matrix 1, and 0x10 to 0x13 belong to stages 0 to 3.
  const std::pair<u8, u32> writes[] = {
      {0x00, 0x020800}, {0x09, 0x4027FF},  {0x0A, 0x804003}, {0x0B, 0xE00005},
      {0x10, 0xE00201}, {0x11, 0x000082},  {0x12, 0x000010}, {0x13, 0x000200},
      {0x26, 0x004321}, {0x27, 017654321}, {0x2A, 0x123456}, {0x36, 0x0C003F},
      {0x37, 0x00FFFF}, {0xC4, 0x111111},  {0xC5, 0x222222}, {0xF8, 0x654321}};
  for (const auto& [reg, value] : writes)
    WriteBP(reg, value);
  pixel.SetTextureSize(3, 100, 50);
  pixel.SetTextureModes(2, 7, 8);
  Prepare();

  EXPECT_EQ(ps.bpmem_genmode, 0x020800u);
  // Each matrix fills two rows that share a scale. Its bits come from the tops of the three
  // columns, the last of which gives only one: 1 + 2 * 4 + 1 * 16 = 25.
  EXPECT_THAT(ps.cindmtx[2], ElementsAre(-1, 3, 5, 17 - 25));
  EXPECT_THAT(ps.cindmtx[3], ElementsAre(4, 8, -1024, 17 - 25));
  EXPECT_THAT(ps.cindscale[1], ElementsAre(1, 2, 3, 4));
  // The registers hold sizes less one, so 0x3F is 64 and 0xFFFF is 65536.
  EXPECT_THAT(ps.texdim[3], ElementsAre(100, 50, 64, 65536));
  EXPECT_THAT(ps.bpmem_pack2[2], ElementsAre(0x123456, 0x654321, 7, 8));
  // Lookup 0 has no active stage, and lookup 2 is beyond the count.
  EXPECT_THAT(ps.bpmem_pack1[0], ElementsAre(0, 0, 0x201, 0));
  // The low two bits of a stage's word name its lookup. Stage 0 names lookup 1, whose octal digits
  // 3 and 4 are its texture and coordinate, under the flag 0x10000 for being in use. Stage 1 names
  // lookup 2. Stage 2 names lookup 0 without using the result, and stage 3 is past the count.
  EXPECT_THAT(ps.bpmem_pack1[1], ElementsAre(0, 0, 0x82, 0x10304));
  EXPECT_THAT(ps.bpmem_pack1[2], ElementsAre(0x111111, 0x222222, 0x10, 0));

  // Equal values must not mark the block as changed.
  pixel.dirty = false;
  pixel.SetTextureSize(3, 100, 50);
  pixel.SetTextureModes(2, 7, 8);
  Prepare();
  EXPECT_FALSE(pixel.dirty);
}

TEST_F(PixelConstants, FogFollowsItsRegistersUnlessItIsDisabled)
{
  TestVideo::Set(GraphicsSettings::InternalResolution, 2);
  for (const bool disabled : {false, true})
  {
    TestVideo::Set(GraphicsSettings::DisableFog, disabled);
    Start();
    WriteFloats(XF_VIEWPORT, {320, -264, 1000.7f, 662, 606, 2000.2f});
    // 0x400 turns the range adjustment on, with its centre at 342 + 480. Pixel 480 of 640 is at
    // 0.5 between -1 and 1. The factors are 64ths, the upper half of a word first: 0x040 is 1 and
    // 0x080 is 2.
    const std::pair<u8, u32> writes[] = {
        {0xE8, 0x400 + 342 + 480}, {0xE9, 0x040080}, {0xED, 0x100FFF}, {0xEE, 0x3F800},
        {0xEF, 0x123456},          {0xF0, 7},        {0xF1, 0x43F000}, {0xF2, 0x102030}};
    for (const auto& [reg, value] : writes)
      WriteBP(reg, value);
    Prepare();

    // 0x3F800 is the upper 20 bits of the float 1. The last value is the width at twice the
    // resolution, 1280. Disabled fog gets fixed values whatever the registers say, but its colour
    // below still follows them.
    EXPECT_EQ(ps.cfogf, (disabled ? float4{0, 0, 0, 1} : float4{1, 0.5f, 0.5f, 1280}));
    EXPECT_EQ(ps.cfogi, (disabled ? int4{0, 1, 0, 1} : int4{0, 0x123456, 0, 7}));
    EXPECT_EQ(ps.bpmem_fogParam3, disabled ? 0 : 0x43F000u);
    EXPECT_EQ(ps.cfogrange[0], (disabled ? float4{} : float4{1, 2, 0, 0}));
    EXPECT_EQ(ps.cfogrange[2], (disabled ? float4{} : float4{4, 4095 / 64.0f, 0, 0}));
    EXPECT_THAT(ps.cfogcolor, ElementsAre(0x10, 0x20, 0x30, 0));
    EXPECT_THAT(ps.czbias[1], ElementsAre(2000, 1000, 0, 0));
    EXPECT_THAT(ps.cefbscale, ElementsAre(0.5f, 0.5f));
  }
}

TEST_F(PixelConstants, DescribeTheTestsAndTheOutput)
{
  TestVideo::Set(GraphicsSettings::BBoxEnable, true);
  backend.capabilities.supports_bounding_box = true;
  Start();
  WriteBP(BP_DEPTH_MODE, 1);
  EXPECT_EQ(ps.bpmem_alphaTest, 0x80000000u) << "a register of 0 never passes";
  // Both comparisons are 7, which always passes, so no test is left for the shader, though the
  // references 0x10 and 0x20 are still handed over.
  WriteBP(BP_ALPHA_TEST, 0x3F2010);
  EXPECT_EQ(ps.bpmem_alphaTest, 0u);

  WriteBP(BP_BLEND_MODE, 0x25D);
  WriteBP(BP_CONSTANT_ALPHA, 0x177);
  Prepare();
  EXPECT_THAT(ps.alphaRef, ElementsAre(0x10, 0x20, 0, 0x77));
  const auto output = [&]
  {
    return std::array{ps.bpmem_dstalpha, ps.bpmem_late_ztest, ps.bpmem_rgba6_format,
                      ps.bpmem_dither, ps.bpmem_bounding_box};
  };
  EXPECT_THAT(output(), ElementsAre(0, 1, 0, 0, 0));

  // The low bits choose the pixel format with alpha, and bit 6 tests depth early. Only now do the
  // constant alpha and the dithering count, though their own registers were written before the
  // first check.
  WriteBP(BP_PE_CONTROL, 0x41);
  g_bounding_box->Enable();
  Prepare();
  EXPECT_THAT(output(), ElementsAre(0x177, 0, 1, 1, 1));
  EXPECT_THAT((std::array{ps.blend_enable, ps.blend_src_factor, ps.blend_dst_factor,
                          ps.blend_src_factor_alpha, ps.blend_dst_factor_alpha}),
              ElementsAre(1, 2, 2, 1, 0));

  WriteBP(BP_DEPTH_TEXTURE_BIAS, 0xFEDCBA);
  // The low two bits are the format and the next two the operation, so 9 is format 1 with
  // operation 2. Format 3 does not exist: its weights become 0 and an alert is raised.
  WriteBP(BP_DEPTH_TEXTURE_MODE, 0x9);
  EXPECT_THAT(ps.czbias, ElementsAre(int4{1, 0, 0, 256}, int4{0, 0, 0, 0xFEDCBA}));
  EXPECT_EQ(ps.bpmem_ztex_op, 2u);
  WriteBP(BP_DEPTH_TEXTURE_MODE, 0x3);
  EXPECT_EQ(ps.czbias[0], int4{});
  EXPECT_THAT(video.TakeAlerts(), HasSubstr("Invalid ztex format"));
}

TEST_F(VertexConstants, MatricesComeFromTheRowsThatTheIndicesName)
{
  Start();
  Prepare();
  // Word 8 begins row 2, at four words to a row. The Prepare before it makes this a change to
  // constants that are already filled.
  WriteFloats(8, {0.5f});
  Prepare();
  EXPECT_THAT(vs.ctrmtx[2], ElementsAre(0.5f, 0, 0, 0));

  // Each word holds its own address, so an expected value tells where it was read from.
  std::vector<float> own_address(XF_LIGHTS);
  std::iota(own_address.begin(), own_address.end(), 0.0f);
  WriteFloats(0, own_address);
  // The position matrix starts at row 63, coordinate 3 uses row 9, and coordinate 5 uses row 12.
  WriteCP(CP_MATRIX_INDEX_A, 63 | 9 << 24);
  WriteCP(CP_MATRIX_INDEX_B, 12 << 6);
  Prepare();
  EXPECT_THAT(vs.ctrmtx[63], ElementsAre(252, 253, 254, 255));
  EXPECT_THAT(vs.cnmtx[31], ElementsAre(0x45D, 0x45E, 0x45F, 0));
  EXPECT_THAT(vs.cpostmtx[63], ElementsAre(0x5FC, 0x5FD, 0x5FE, 0x5FF));
  // The selected matrix takes rows 63 to 65, and 65 * 4 = 260. Normals use the low five bits, 31,
  // with three words to a row: 0x400 + 3 * 33 = 0x463.
  EXPECT_THAT(vs.cpnmtx[2], ElementsAre(260, 261, 262, 263));
  EXPECT_THAT(vs.cpnmtx[5], ElementsAre(0x463, 0x464, 0x465, 0));
  EXPECT_THAT(vs.ctexmtx[3 * 3 + 1], ElementsAre(40, 41, 42, 43));
  EXPECT_THAT(vs.ctexmtx[3 * 5 + 2], ElementsAre(56, 57, 58, 59));

  // The rows past the end of an area belong to the selected matrices too.
  WriteFloats(263, {-1});
  Prepare();
  WriteFloats(0x465, {-2});
  Prepare();
  EXPECT_EQ(vs.cpnmtx[2][3], -1);
  EXPECT_EQ(vs.cpnmtx[5][2], -2);
}

TEST_F(VertexConstants, LightsAndChannelsAreUnpacked)
{
  TestVideo::Set(GraphicsSettings::MissingColorValue, 0xFF330000);
  Start();
  WriteWord(XF_LIGHTS + 16 * 7 + 3, 0x10203040);
  // The squares of 3e30 and 4e30 do not fit a float, yet the direction must come out with a length
  // of 1, as 0.6, 0, -0.8.
  WriteFloats(XF_LIGHTS + 16 * 7 + 4, {1, 2, 3, 0, 0, 0.5f, 7, 8, 9, 3e30f, 0, -4e30f});
  // In order, the count, two ambient and two material colours, the controls of both colours and
  // both alphas, and the switch for the second texture transform.
  WriteXF(XF_NUM_CHANNELS, std::array<u32, 10>{2, 0, 0x01020304, 0x05060708, 0, 10, 11, 12, 13, 1});
  WriteWord(XF_TEX_MATRIX_INFO + 1, 14);
  WriteWord(XF_POST_MATRIX_INFO + 1, 15);
  Prepare();

  const VSBlock::Light& light = vs.clights[7];
  EXPECT_THAT(light.color, ElementsAre(0x10, 0x20, 0x30, 0x40));
  EXPECT_THAT((std::array{light.cosatt, light.distatt, light.pos}),
              ElementsAre(float4{1, 2, 3}, float4{0, 0, 0.5f}, float4{7, 8, 9}));
  EXPECT_THAT(light.dir, ElementsAre(FloatEq(0.6f), 0, FloatEq(-0.8f), 0));
  // A light of zeros must not make the shaders divide by 0.
  EXPECT_THAT(vs.clights[0].distatt, ElementsAre(0.00001f, 0, 0, 0));
  EXPECT_EQ(vs.clights[0].dir, float4{});

  EXPECT_THAT(vs.cmtrl, ElementsAre(int4{}, int4{1, 2, 3, 4}, int4{5, 6, 7, 8}, int4{}));
  EXPECT_THAT(vs.xfmem_pack1[1], ElementsAre(14, 15, 11, 13));
  EXPECT_EQ(vs.xfmem_numColorChans, 2u);
  EXPECT_EQ(vs.xfmem_dualTexInfo, 1u);
  EXPECT_THAT(vs.missing_color_value, ElementsAre(1, 0.2f, 0, 0));
}

TEST_F(VertexConstants, ProjectionTakesTheWidescreenHackAndTheCamera)
{
  TestVideo::Set(FreeLookSettings::Enabled, true);
  g_video_settings.widescreen_hack_x_factor = 0.5f;
  Start();
  FreeLookCameraController& camera = FreeLookRig::GetInstance().GetController();
  // The rig is shared, so an earlier test may have moved its camera.
  camera.Reset();
  camera.MoveAlongRight(10);
  WriteFloats(0, {1, 0, 0, 1, 0, 1, 0, 0, 0, 0, 1, 0});
  WriteFloats(XF_PROJECTION, {2, 3, 4, 5, 6, 7});
  Prepare();
  // The hack halves the first row, from 2 and 3 to 1 and 1.5. The camera's 10 to the right then
  // appear in the fourth column, multiplied by the halved 1.
  EXPECT_THAT(vs.cproj, ElementsAre(float4{1, 0, 1.5f, 10}, float4{0, 4, 5, 0}, float4{0, 0, 6, 7},
                                    float4{0, 0, -1, 0}));

  float4 clip;
  // The matrix at row 0, which is 64 with its upper bits left out, moves x to 2. Then x is (2 * 2
  // - 3 * 4) / 2 = -4, y is 4 * 2 - 5 * 4 = -12, and w is 4.
  vertex.ProjectToClipSpace(std::array{1.0f, 2.0f, -4.0f}.data(), clip.data(), 64);
  EXPECT_THAT(clip, ElementsAre(-4, -12, -17, 4)) << "without the camera";

  camera.Reset();
  Prepare();
  EXPECT_EQ(vs.cproj[0][3], 0);
  // Prepare has taken the change over and cleared the flag.
  EXPECT_FALSE(camera.HasChanged());

  camera.MoveAlongRight(10);
  WriteFloats(XF_PROJECTION, {2, 3, 4, 5, 6, 7});
  Prepare();
  EXPECT_EQ(vs.cproj[0][3], 10) << "though the game's projection is the same";
  // Type 1 is the flat projection, which takes neither the hack nor the camera.
  for (const u32 type : {1, 2})  // an unknown type keeps the last matrix
  {
    WriteWord(XF_PROJECTION_TYPE, type);
    Prepare();
    EXPECT_THAT(vs.cproj, ElementsAre(float4{2, 0, 0, 3}, float4{0, 4, 0, 5}, float4{0, 0, 6, 7},
                                      float4{0, 0, 0, 1}));
  }
  EXPECT_THAT(video.TakeLog(), HasSubstr("Unknown projection type: Invalid (2)"));
}

TEST_F(GeometryConstants, DescribeLinesPointsAndEyes)
{
  backend.capabilities.supports_vs_line_point_expand = true;
  Start();
  g_active_video_settings.stereo_mode = StereoMode::SideBySide;
  g_active_video_settings.stereo_depth = 2;
  g_active_video_settings.stereo_convergence = 30;
  WriteFloats(XF_VIEWPORT, {320, -264});
  // Sizes count in sixths of a pixel, so 9 is 1.5 and 24 is 4. The offset codes 1 and 6 become the
  // divisors 16 and 1.
  WriteBP(BP_LINE_POINT_SIZE, 9 | 24 << 8 | 1 << 16 | 6 << 19);
  // Bit 18 turns the offset on for lines and bit 19 for points. Coordinate 1 has the first and
  // coordinate 7 both, which makes the masks 0x82 and 0x80.
  WriteBP(0x32, 1 << 18);
  WriteBP(0x3E, 3 << 18);
  WriteBP(0x35, 3 << 18);  // a t scale has no such bits
  Prepare(PrimitiveKind::Lines);
  EXPECT_THAT(gs.clinept, ElementsAre(640, 528, 1.5f, 4));
  EXPECT_THAT(gs.ctexoffset, ElementsAre(0x82, 0x80, 16, 1));
  EXPECT_THAT(gs.cstereo, ElementsAre(-2, 2, 30, 0));
  EXPECT_EQ(gs.vs_expand, 2u);

  g_active_video_settings.stereo_swap_eyes = true;
  WriteFloats(XF_PROJECTION, {1});
  Prepare(PrimitiveKind::Points);
  EXPECT_THAT(gs.cstereo, ElementsAre(2, -2, 30, 0));
  EXPECT_EQ(gs.vs_expand, 1u);

  // A flat projection puts no distance between the eyes, while the convergence stays as it was.
  WriteWord(XF_PROJECTION_TYPE, 1);
  Prepare();
  EXPECT_THAT(gs.cstereo, ElementsAre(0, 0, 30, 0));
  EXPECT_EQ(gs.vs_expand, 0u);
}
