/*
 * Pins how shader UIDs are made from the registers, vertex components, settings and backend info,
 * and how they are stripped, enumerated and described. The fixture resets those globals before
 * each test; a test then changes some of them, asks for a UID and compares its raw words or bits.
 * A changed layout therefore shows up here even if every field still reads back correctly. The
 * fixture's destructor fails a test that leaves an alert behind, so a test that provokes one has
 * to take it.
 */
#include <bit>
#include <map>
#include <set>
#include <vector>

#include <gmock/gmock.h>

#include "AlertRecorder.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Pipelines/PipelineUid.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/VertexComponents.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/ShaderGen/EfbCopyToRamParams.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
/// The words that aren't 0, by their index.
using Words = std::map<u32, u32>;

template <typename Uid>
Words WordsOf(const Uid& uid)
{
  // Compiles only for a type whose size is a multiple of 4 bytes: otherwise the division rounds
  // down and the sizes that bit_cast compares differ.
  const auto all = std::bit_cast<std::array<u32, sizeof(Uid) / 4>>(uid);
  Words words;
  for (u32 i = 0; i < all.size(); ++i)
  {
    // Zero words are left out, so an index missing from an expected list also claims that the word
    // is 0.
    if (all[i] != 0)
      words[i] = all[i];
  }
  return words;
}

class ShaderUids : public testing::Test
{
protected:
  ShaderUids()
  {
    InitBPMemory();
    xfmem = {};
    g_vertex_components = 0;
    g_active_video_settings = {};
    g_backend_info = {};
  }
  ~ShaderUids() override
  {
    // One test forces this bug on and off; the forced value would otherwise outlast it and reach
    // the tests that follow.
    DriverBugTable::Force(DriverBugTable::Bug::BrokenDualSourceBlending, std::nullopt);
    EXPECT_EQ(alerts.Take(), "");
  }

  /// Another value in each field, and values in those that nothing reads.
  static void SetVariedState()
  {
    // 017654321 is octal: from the low end, its groups of three bits hold 1, 2, 3 and so on up to
    // 7, then 1 again. With different values side by side, two fields that were swapped would
    // change the UID.
    const Words bp = {
        {0x00, 0x040423}, {0x10, 0x900203}, {0x11, 0x000081}, {0x12, 0x000200}, {0x27, 017654321},
        {0x28, 0x38E0D5}, {0x40, 0x000001}, {0x41, 0x003016}, {0x42, 0x000155}, {0x43, 0x000001},
        {0xC0, 0x4A8AEF}, {0xC1, 0x89FFF6}, {0xC2, 0x08FFF0}, {0xC3, 0x08FF8F}, {0xC4, 0xFFFFFF},
        {0xE8, 0x000555}, {0xF1, 0xB12345}, {0xF3, 0xAB1234}, {0xF5, 0x000009}, {0xF6, 0xFFF550},
        {0xF8, 9},        {0xF9, 3},        {0xFA, 3},        {0xFB, 9},        {0xFC, 15}};
    const Words xf = {{0x1009, 2},       {0x100E, 0x4F57}, {0x100F, 0x7FFD},  {0x1010, 0x028A},
                      {0x1011, 0x4442},  {0x1012, 1},      {0x103F, 3},       {0x1040, 0x3F386},
                      {0x1041, 0x32290}, {0x1042, 0x132},  {0x1043, 0x3FFFF}, {0x1050, 0x1ED},
                      {0x1051, 0x13F},   {0x1053, 0x13F}};
    for (const auto& [reg, value] : bp)
      bpmem.SetWord(u8(reg), value);
    for (const auto& [address, value] : xf)
      xfmem.SetWord(address, value);
    g_vertex_components = VB_HAS_POSMTXIDX | VB_HAS_TANGENT | VB_HAS_COL0;
    // Makes the lighting channels part of the pixel UID too.
    g_active_video_settings.per_pixel_lighting = true;
  }

  // Being a member, it exists before the constructor's body runs and still exists in the
  // destructor's, so alerts from the setup count as well.
  AlertRecorder alerts;
};
}  // namespace

TEST_F(ShaderUids, PixelUidHasTheStoredLayout)
{
  SetVariedState();
  // Word 0 fits a size in bytes: 348 bytes are 87 words, which reach just to word 86, the last of
  // the lighting. Without lighting it is 60, or 15 words.
  Words expected = {{0, 348},         {1, 0xD5C13A10}, {2, 0x1E16D},     {3, 0x2300140},
                    {4, 0xF},         {5, 0x4A8AEF},   {6, 0x5589FFF0},  {7, 0x40080C01},
                    {8, 0x0D54E493},  {10, 0x08FFF0},  {11, 0x0808FF80}, {12, 0x20400},
                    {85, 0x093129D3}, {86, 0x80020095}};
  EXPECT_EQ(WordsOf(GetPixelShaderUid()), expected);

  g_active_video_settings.per_pixel_lighting = false;
  g_active_video_settings.force_true_color = true;
  expected[0] = 60;
  // The two settings between them clear bits 13 to 15 of this word and leave the others alone.
  expected[2] = 0x1016D;
  expected.erase(85);
  expected.erase(86);
  EXPECT_EQ(WordsOf(GetPixelShaderUid()), expected);
}

TEST_F(ShaderUids, VertexUidHasTheStoredLayout)
{
  SetVariedState();
  // Words 19 and 20 equal words 85 and 86 of the pixel UID, as both records describe the same
  // lighting channels.
  Words expected = {{0, 0x31802802}, {2, 0x10000}, {3, 0xE1},        {4, 0xC8A4},
                    {5, 0x4C},       {11, 0x6D},   {19, 0x093129D3}, {20, 0x80020095}};
  EXPECT_EQ(WordsOf(GetVertexShaderUid()), expected);
  // The low four bits are the 3 texgens, and the 1 above them is the kind of primitive, Lines.
  EXPECT_EQ(WordsOf(GetGeometryShaderUid(PrimitiveKind::Lines)), (Words{{0, 0x13}}));

  // An embossed coordinate keeps its light: the tangent may be that of an earlier vertex.
  g_vertex_components = 0;
  xfmem.dual_texture.enabled = false;
  expected[0] = 0x11800000;
  expected.erase(11);
  EXPECT_EQ(WordsOf(GetVertexShaderUid()), expected);
}

// Keys are compared by their raw bytes here, so neither padding nor a member left unset may let
// earlier contents of the memory through. The assertions rule out padding; building the same key
// over zeros and over ones shows up unset members.
TEST_F(ShaderUids, KeysTakeNothingFromTheMemoryTheyAreBuiltIn)
{
  static_assert(std::has_unique_object_representations_v<PipelineUid>);
  static_assert(std::has_unique_object_representations_v<UberPipelineUid>);
  SetVariedState();
  const auto build_in = [](u8 fill)
  {
    // Has to be at least as large as a PipelineUid, which is built in place here.
    alignas(PipelineUid) std::array<u8, 456> memory;
    memory.fill(fill);
    // Without parentheses or braces after the type, nothing is zeroed on the constructor's behalf:
    // what it leaves unset keeps the fill.
    auto* const key = new (memory.data()) PipelineUid;
    // Constructed in place and not assigned, so that the UID's own constructor runs over the bytes
    // of the member.
    new (&key->vs_uid) VertexShaderUid(GetVertexShaderUid());
    new (&key->gs_uid) GeometryShaderUid(GetGeometryShaderUid(PrimitiveKind::Points));
    new (&key->ps_uid) PixelShaderUid(GetPixelShaderUid());
    return WordsOf(*key);
  };
  EXPECT_EQ(build_in(0x00), build_in(0xFF));
}

// The counts are larger than the eight texgens there are, and bpmem's colour channels disagree
// with the 0 in xfmem. Neither may set bits beyond the fields meant for them.
TEST_F(ShaderUids, CountsThatDisagreeOrAreTooLargeStayInsideTheRecord)
{
  bpmem.genMode.hex = 0xFFFFFF;
  xfmem.numTexGen.numTexGens = 15;
  xfmem.postMtxInfo.fill({0xFFFFFFFF});
  EXPECT_EQ(GetPixelShaderUid()->texgen_projective, 0u);
  // Just one word may differ from 0, although every postMtxInfo entry is full of ones.
  EXPECT_EQ(WordsOf(GetVertexShaderUid()).size(), 1u);
  EXPECT_THAT(alerts.Take(),
              testing::HasSubstr("bpmem.genMode.numcolchans == xfmem.numChan.numColorChans"));
}

// The rows show the order of the decision. Without a depth test the mode is Disabled, and without
// early_depth_test it is Late. With both it is ForcedEarly, unless zfreeze is on or the alpha test
// passes in any case, which give Early.
TEST_F(ShaderUids, DepthAndAlphaTestDecideWhereTheDepthIsMade)
{
  using enum DepthTestMode;
  constexpr u32 passes = 0x3F0000, fails = 0x080000, open = 0x390000;
  const struct
  {
    // per_pixel_depth is 0 in the Disabled and ForcedEarly rows, whatever else is set. In the Late
    // rows it takes a depth texture, zfreeze or fast depth turned off: the third and fourth rows
    // have none of these and expect 0.
    bool test, early, zfreeze, ztex, fast;
    u32 alpha_test;
    DepthTestMode mode;
    bool per_pixel_depth, keeps_alpha_test;
  } cases[] = {
      {0, 1, 1, 1, 0, open, Disabled, 0, 1},    {0, 0, 0, 0, 1, fails, Disabled, 0, 0},
      {1, 0, 0, 0, 1, passes, Late, 0, 0},      {1, 0, 0, 0, 1, fails, Late, 0, 1},
      {1, 0, 0, 1, 1, open, Late, 1, 1},        {1, 0, 0, 0, 0, open, Late, 1, 1},
      {1, 0, 1, 0, 1, open, Late, 1, 1},        {1, 1, 0, 1, 1, fails, ForcedEarly, 0, 0},
      {1, 1, 0, 0, 0, open, ForcedEarly, 0, 1}, {1, 1, 0, 0, 0, passes, Early, 1, 0},
      {1, 1, 1, 0, 1, open, Early, 1, 1},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(&c - cases);
    bpmem.depth_mode.test_enable = c.test;
    bpmem.pe_control.early_depth_test = c.early;
    bpmem.genMode.zfreeze = c.zfreeze;
    bpmem.depth_texture.op = c.ztex ? DepthTexOp::Add : DepthTexOp::Disabled;
    bpmem.alpha_test.hex = c.alpha_test;
    g_active_video_settings.fast_depth_calc = c.fast;

    const PixelShaderUid uid = GetPixelShaderUid();
    EXPECT_EQ(uid->depth_test_mode, c.mode);
    EXPECT_EQ(uid->per_pixel_depth, c.per_pixel_depth);
    // Where the UID drops the alpha test, the comparison stays at Never. A test that fails for all
    // pixels is dropped when Disabled or ForcedEarly, but kept when Late, where the depth write
    // still depends on it.
    EXPECT_EQ(uid->alpha_compare1 != CompareMode::Never, c.keeps_alpha_test);
    // Bit 4 is early depth and bit 5 is per-pixel depth. The whole value is compared, so the other
    // bits must be 0.
    EXPECT_EQ(std::bit_cast<u32>(UberShader::GetPixelShaderUid()),
              u32((c.mode == ForcedEarly) << 4 | c.per_pixel_depth << 5));
  }
}

// In the ubershader's bits, 0x40 is integer output and 0x80 is no dual-source blending. Integer
// output survives only in the D3D row with logic ops. 0x80 is added where the host lacks
// dual-source blending or has framebuffer fetch; otherwise a 0x80 already there stays only with
// the driver bug, as 0xC0 becoming 0x80 in the third row shows. Bounding box needs both of its
// flags.
TEST_F(ShaderUids, StrippingKeepsWhatTheHostCanUse)
{
  const struct
  {
    APIType api;
    HostShaderFlags host;
    bool bug;
    u32 uber_before, uber_after;
    bool integer_output, bounding_box;
  } cases[] = {
      {APIType::D3D, {.bounding_box = 1, .has_logic_op = 1}, 0, 0x40, 0xC0, 1, 0},
      {APIType::D3D, {.has_dual_source_blend = 1, .has_bounding_box = 1}, 0, 0xC0, 0x00, 0, 0},
      {APIType::Vulkan, {.has_dual_source_blend = 1, .has_logic_op = 1}, 1, 0xC0, 0x80, 0, 0},
      {APIType::Vulkan, {.has_dual_source_blend = 1}, 1, 0x00, 0x00, 0, 0},
      {APIType::OpenGL, {.has_dual_source_blend = 1, .has_framebuffer_fetch = 1}, 0, 0, 0x80, 0, 0},
      {APIType::OpenGL, {.bounding_box = 1, .has_bounding_box = 1}, 0, 0x13, 0x93, 0, 1},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(&c - cases);
    DriverBugTable::Force(DriverBugTable::Bug::BrokenDualSourceBlending, c.bug);
    auto uber = std::bit_cast<UberShader::PixelShaderUid>(c.uber_before);
    UberShader::StripHostIrrelevantPixelUidBits(c.api, c.host, uber);
    EXPECT_EQ(std::bit_cast<u32>(uber), c.uber_after);

    PixelShaderUid uid;
    uid->integer_output = uid->bounding_box = true;
    StripHostIrrelevantPixelUidBits(c.api, c.host, uid);
    EXPECT_EQ(bool(uid->integer_output), c.integer_output);
    EXPECT_EQ(bool(uid->bounding_box), c.bounding_box);
  }
}

// 108 is 9 texgen counts times 3 depth variants times 4 combinations of the two top bits. Early
// and per-pixel depth never occur together, so the last UID is 0xD8 and not 0xF8.
TEST_F(ShaderUids, EnumerationsGiveEachUidOnce)
{
  std::vector<u32> seen;
  const auto note = [&](const auto& uid) { seen.push_back(std::bit_cast<u32>(uid)); };

  UberShader::ForEachPixelShaderUid(note);
  // Has to stop the test on failure, since elements are read by position below.
  ASSERT_EQ(seen.size(), 108u);
  EXPECT_EQ(std::set(seen.begin(), seen.end()).size(), 108u);
  EXPECT_THAT(std::vector(seen.begin(), seen.begin() + 5),
              testing::ElementsAre(0x00, 0x80, 0x40, 0xC0, 0x20));
  EXPECT_EQ(seen.back(), 0xD8u);

  seen.clear();
  UberShader::ForEachVertexShaderUid(note);
  EXPECT_THAT(seen, testing::ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8));

  for (const bool restart : {false, true})
  {
    seen.clear();
    // Decides which kind stands for triangles: 0x30 with primitive restart, 0x20 without. The 27
    // UIDs are 3 kinds times 9 texgen counts, so index 9 is the first of the second kind.
    g_backend_info.supports_primitive_restart = restart;
    ForEachGeometryShaderUid(note);
    ASSERT_EQ(seen.size(), 27u);
    EXPECT_THAT((std::array{seen[0], seen[9], seen[26]}),
                testing::ElementsAre(restart ? 0x30 : 0x20, 0x10, 0x08));
  }
}

TEST_F(ShaderUids, OnlyPlainTrianglesNeedNoGeometryShader)
{
  const auto passes = [](PrimitiveKind kind)
  { return GetGeometryShaderUid(kind)->IsPassthrough(); };
  EXPECT_TRUE(passes(PrimitiveKind::Triangles) && passes(PrimitiveKind::TriangleStrip));
  EXPECT_FALSE(passes(PrimitiveKind::Lines) || passes(PrimitiveKind::Points));
  g_active_video_settings.wireframe = true;
  EXPECT_FALSE(passes(PrimitiveKind::Triangles));
  // Turned off again so that stereo alone has to rule out the passthrough.
  g_active_video_settings.wireframe = false;
  g_active_video_settings.stereo_mode = StereoMode::Anaglyph;
  EXPECT_FALSE(passes(PrimitiveKind::Triangles));
}

// Several flags need more than one input. Bit 0x2 takes multisamples, ssaa and sample shading
// together, as the first three rows show. Line and point expansion in the vertex shader,
// 0x10000000, gives way once the backend has geometry shaders too.
TEST_F(ShaderUids, HostFlagsCombineSettingsAndCapabilities)
{
  using Settings = VideoSettings&;
  using Backend = VideoBackendInfo&;
  // clang-format off
  const struct { void (*change)(Settings, Backend); u32 bits; } cases[] = {
      {[](Settings s, Backend b) { s.ssaa = b.supports_sample_shading = true; }, 0x4000},
      {[](Settings s, Backend) { s.multisamples = 4, s.ssaa = true; }, 0x1},
      {[](Settings s, Backend b) { s.multisamples = 4, s.ssaa = b.supports_sample_shading = true; }, 0x4003},
      {[](Settings s, Backend) { s.vertex_rounding = s.hires_textures = true; }, 0},
      {[](Settings s, Backend) { s.vertex_rounding = true, s.internal_resolution = 0; }, 0x20},
      {[](Settings s, Backend) { s.fast_texture_sampling = false; }, 0x1000000},
      {[](Settings s, Backend) { s.fast_texture_sampling = false, s.internal_resolution = 2; }, 0x3000000},
      {[](Settings, Backend b) { b.supports_vs_line_point_expand = true; }, 0x10000000},
      {[](Settings, Backend b) { b.supports_vs_line_point_expand = b.supports_geometry_shaders = true; }, 0x200},
  };
  // clang-format on
  constexpr u32 by_default = 0x20000040;
  for (const auto& c : cases)
  {
    // Each assignment resets its global and yields a reference to it, so a row starts from
    // defaults and changes the globals themselves.
    c.change(g_active_video_settings = {}, g_backend_info = {});
    EXPECT_EQ(HostShaderFlags::FromActiveConfig().Bits(), c.bits | by_default) << &c - cases;
  }
}

TEST_F(ShaderUids, KeysDescribeThemselves)
{
  // 0x52 is 2 texgens in the low four bits, 0x10 for early depth and 0x40 for integer output.
  EXPECT_EQ(fmt::format("{}", *std::bit_cast<UberShader::PixelShaderUid>(0x52)),
            "Pixel UberShader for 2 texgens, early-depth, uint output");
  EXPECT_EQ(fmt::format("{}", *std::bit_cast<UberShader::VertexShaderUid>(8)),
            "Vertex UberShader for 8 texgens");
  EXPECT_EQ(fmt::format("{}", EfbCopyToRamParams{.efb_format = PixelFormat::Z24,
                                                 .copy_format = EFBCopyFormat::XFB,
                                                 .depth = true,
                                                 .apply_gamma = true}),
            "format: Z24 (3), copy format: XFB, depth: true, yuv: false, apply_gamma: true, "
            "all_copy_filter_coefs_needed: false, copy_filter_can_overflow: false");
}
