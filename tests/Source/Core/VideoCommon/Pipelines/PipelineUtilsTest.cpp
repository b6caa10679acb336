/*
 * Checks how a pipeline key is rewritten for the abilities and bugs of a host, and how it is
 * hashed. The ApplyDriverBugs tests fill g_backend_info and the forced driver bugs, pass a key
 * through the function and compare raw words of the result, so a moved bit field fails here too.
 * The hash test puts the expected bytes together from the offsets of the key's parts.
 */
#include "VideoCommon/Pipelines/PipelineUtils.h"

#include <bit>
#include <vector>

#include <gmock/gmock.h>
#include <xxhash.h>

#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/VideoSettings.h"
#include "video/TestVideo.h"

namespace
{
using DriverBugTable::Bug;

template <typename Uid>
u32 Word(const Uid& uid, u32 index)
{
  return std::bit_cast<std::array<u32, sizeof(Uid) / 4>>(uid)[index];
}

// The enabled attributes fill the stride without a gap: 3 floats up to byte 12, 2 up to 20, 3 up
// to 32. Texture coordinate 2 has a component count but is switched off, so a disabled entry that
// gets counted is noticed.
VertexDeclaration TexturedVertex()
{
  VertexDeclaration layout{};
  layout.stride = 32;
  layout.position = {ComponentFormat::Float, 3, 0, true};
  layout.texcoords[1] = {ComponentFormat::Float, 2, 12, true};
  layout.texcoords[2] = {ComponentFormat::Float, 2, 0, false};
  layout.texcoords[7] = {ComponentFormat::Float, 3, 20, true};
  return layout;
}
}  // namespace

TEST(ApplyDriverBugs, MakesUpForWhatTheHostLacks)
{
  enum Host : u32
  {
    DUAL = 1,
    LOGIC = 2,
    EARLY_Z = 4,
    FETCH = 8,
    DUAL_BUG = 16,
    DISCARD_BUG = 32,
    ALL = DUAL | LOGIC | EARLY_Z,
  };
  // Blending words, all with the second output and both writes.
  constexpr u32 opaque = 0x98, by_source_alpha = 0x265B9, additive = 0x24999;
  // The logic op sits from bit 20, with bit 1 to enable it; bit 0 enables blending and bit 7 is
  // the second output. So 0x265B9 becomes 0x26539 without the second output, and 0x26538 when the
  // shader blends as well.
  constexpr u32 logic_xor = 0x60009A, logic_invert = 0xA0009A;
  constexpr u32 one_output = 0x20, forced = 3 << 7;

  const struct
  {
    const char* what;
    u32 host, blending, depth_mode;
    bool writes_depth;
    u32 new_blending;
    // Word 1 has the flag for a single output. Word 2 has the depth test mode from bit 7 and, from
    // bit 17, the blending done in the shader: the factors 5 and 4 at bits 8 and 11 of
    // by_source_alpha return at bits 24 and 18. Word 3 begins with 1 for a logic op that blending
    // renders exactly or 2 for one done in the shader, then has the op: 2 | 6 << 2 is xor.
    std::array<u32, 3> pixel_words;  // 1 to 3
    bool warns = false;
  } cases[] = {
      {"nothing is missing", ALL, logic_xor, 3, true, logic_xor, {0, forced, 0}},
      {"no depth write", DUAL, opaque, 3, false, opaque, {0, 1 << 7, 0}},
      {"no early test", DUAL, opaque, 3, true, opaque, {0, 5 << 7, 0}},
      {"inexact logic op", DUAL, logic_xor, 0, true, 0x66DB19, {}, true},
      {"exact logic op", DUAL, logic_invert, 0, true, 0xA61819, {0, 0, 1 | 10 << 2}},
      {"no second output", LOGIC, by_source_alpha, 0, true, 0x26539, {one_output}},
      {"faulty second output, unused", ALL | DUAL_BUG, additive, 0, true, 0x24919, {one_output}},
      {"faulty second output, used", ALL | DUAL_BUG, by_source_alpha, 0, true, by_source_alpha, {}},
      {"fetch, not needed", LOGIC | FETCH, additive, 0, true, 0x24919, {one_output}},
      {"fetch for blending",
       LOGIC | FETCH,
       by_source_alpha,
       0,
       true,
       0x26538,
       {one_output, 1 << 17 | 4 << 18 | 1 << 21 | 5 << 24 | 1 << 27 | 1 << 30}},
      {"fetch for a logic op",
       DUAL | FETCH,
       logic_xor,
       0,
       true,
       0x600098,
       {one_output, 0, 2 | 6 << 2}},
      {"fetch for the early test", DUAL | FETCH, opaque, 3, true, opaque, {one_output, 4 << 7}},
      {"fetch for a faulty discard",
       ALL | FETCH | DISCARD_BUG,
       additive,
       3,
       true,
       0x24998,
       {one_output, 4 << 7 | 1 << 17 | 1 << 18 | 1 << 21 | 1 << 24 | 1 << 27}},
      {"fetch for a faulty discard under a logic op",
       ALL | FETCH | DISCARD_BUG,
       logic_xor,
       3,
       true,
       0x600098,
       {one_output, 4 << 7, 2 | 6 << 2}},
  };

  TestVideo video;
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.what);
    g_backend_info = {};
    g_backend_info.supports_dual_source_blend = c.host & DUAL;
    g_backend_info.supports_logic_op = c.host & LOGIC;
    g_backend_info.supports_early_z = c.host & EARLY_Z;
    g_backend_info.supports_framebuffer_fetch = c.host & FETCH;
    DriverBugTable::Force(Bug::BrokenDualSourceBlending, (c.host & DUAL_BUG) != 0);
    DriverBugTable::Force(Bug::BrokenDiscardWithEarlyDepth, (c.host & DISCARD_BUG) != 0);

    PipelineUid key;
    key.blending_state.hex = c.blending;
    // On a host without early tests, mode 3 becomes 1 if no depth is written, 4 with framebuffer
    // fetch and otherwise 5. A faulty discard turns it into 4 as well, if there is fetch.
    key.ps_uid->depth_test_mode = DepthTestMode(c.depth_mode);
    key.depth_state.write_enabled = c.writes_depth;
    key = ApplyDriverBugs(key);

    EXPECT_EQ(key.blending_state.hex, c.new_blending);
    EXPECT_EQ((std::array{Word(key.ps_uid, 1), Word(key.ps_uid, 2), Word(key.ps_uid, 3)}),
              c.pixel_words);
    // Taking the log in each round keeps a warning from counting for a later case.
    EXPECT_EQ(video.TakeLog().find("Approximating logic op") != std::string::npos, c.warns);
  }
  DriverBugTable::Force(Bug::BrokenDualSourceBlending, std::nullopt);
  DriverBugTable::Force(Bug::BrokenDiscardWithEarlyDepth, std::nullopt);
}

TEST(ApplyDriverBugs, MovesTheVertexLayoutIntoAShaderThatExpands)
{
  using enum PrimitiveKind;
  const struct
  {
    PrimitiveKind primitive;
    bool has_geometry_shaders, has_restart;
    PrimitiveKind drawn;
    // Points expand as 1 and lines as 2, if the host has no geometry shaders. They then are drawn
    // as triangles, in a strip where primitive restart is there to end one.
    u32 expansion;
  } cases[] = {
      {Lines, false, true, TriangleStrip, 2},
      {Points, false, false, Triangles, 1},
      {Lines, true, true, Lines, 0},
      {Triangles, false, true, Triangles, 0},
  };

  const NativeVertexFormat format(TexturedVertex());
  g_active_video_settings = {};
  g_backend_info.supports_vs_line_point_expand = true;
  for (const auto& c : cases)
  {
    SCOPED_TRACE(&c - cases);
    g_backend_info.supports_geometry_shaders = c.has_geometry_shaders;
    g_backend_info.supports_primitive_restart = c.has_restart;
    PipelineUid key;
    key.vertex_format = &format;
    key.rasterization_state.primitive_type = key.gs_uid->primitive_type = c.primitive;
    key = ApplyDriverBugs(key);

    EXPECT_EQ(key.vertex_format, c.expansion ? nullptr : &format);
    EXPECT_EQ(key.rasterization_state.hex, u32(c.drawn) << 3);
    EXPECT_EQ(Word(key.gs_uid, 0), u32(c.drawn) << 4);
    EXPECT_EQ(Word(key.vs_uid, 0), c.expansion << 30);
    EXPECT_EQ(Word(key.vs_uid, 1), c.expansion ? 1u : 0);
    // Two bits for each texture coordinate hold its component count: 2 << 2 for number 1 and 3 <<
    // 14 for number 7 make 0xC008. The disabled number 2 would add 2 << 4.
    EXPECT_EQ(Word(key.vs_uid, 2), c.expansion ? 0xC008u : 0);
  }
}

TEST(PipelineKeyHash, CoversTheDeclarationAndEveryPartInOrder)
{
  std::array<u8, sizeof(PipelineUid)> bytes;
  // i * 7 alone repeats after 256 bytes. With i / 256 added, byte 256 is 1 where byte 0 is 0, so a
  // part read 256 bytes off changes the hash.
  for (u32 i = 0; i < bytes.size(); ++i)
    bytes[i] = u8(i * 7 + i / 256);
  const NativeVertexFormat format(TexturedVertex());
  auto key = std::bit_cast<PipelineUid>(bytes);
  key.vertex_format = &format;

  const auto declaration = std::bit_cast<std::array<u8, 244>>(TexturedVertex());
  std::vector<u8> hashed(declaration.begin(), declaration.end());
  // In the order of hashing. The parts join up from byte 8 to 456, 448 bytes after the 244 of the
  // declaration. The pointer is not among them, so equal layouts at different addresses hash
  // alike.
  for (const auto& [at, size] :
       {std::pair{452, 4}, {448, 4}, {444, 4}, {92, 4}, {96, 348}, {8, 84}})
    hashed.insert(hashed.end(), bytes.begin() + at, bytes.begin() + at + size);
  EXPECT_EQ(PipelineKeyHash(key), XXH3_64bits_withSeed(hashed.data(), hashed.size(), 1));
}
