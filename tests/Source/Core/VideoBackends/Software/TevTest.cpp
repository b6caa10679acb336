/*
 * Tests the software renderer's texture environment unit from outside: a test writes registers,
 * draws a small quad or point and compares one pixel or depth with values worked out by hand. Most
 * cases need just the first stage. Since the EFB does not give back the full alpha, DrawWithAlpha
 * draws a second time with a stage that turns alpha into grey. The fixture's indirect helpers set
 * up textures whose colours tell which texel was sampled. Registers keep their values from one
 * case to the next, so the order of writes within a test matters.
 */
#include <bit>

#include "SoftwareTest.h"
#include "VideoCommon/Feed/RegisterWrites.h"

namespace
{
using testing::HasSubstr;

// Bits of both combiners.
constexpr u32 ADD_HALF = 1 << 16, SUBTRACT_HALF = 2 << 16, COMPARE = 3 << 16;
// With COMPARE as the bias, bit 18 chooses equality instead of subtraction, and the two scale bits
// choose how many components are compared together.
constexpr u32 SUBTRACT = 1 << 18, EQUAL = 1 << 18, CLAMP = 1 << 19;
constexpr u32 TIMES_2 = 1 << 20, TIMES_4 = 2 << 20, HALVED = 3 << 20;
constexpr u32 GR16 = 1 << 20, BGR24 = 2 << 20, EACH = 3 << 20;

class Tev : public SoftwareTest
{
protected:
  Colour Draw(Colour colour = WHITE, float depth = 0.5f)
  {
    return scene.Quad(CELL, colour, depth).ColourAt(CELL.Centre());
  }

  /// Of the first stage, with all eight bits of alpha: a second stage shows them as a grey.
  Colour DrawWithAlpha(Colour colour = WHITE)
  {
    Colour result = Draw(colour);
    // The second stage outputs the previous alpha as its colour. Its combiner stays set afterwards
    // and only the stage count goes back to one, so a test with two stages of its own must write
    // the combiner anew.
    scene.BP(BP_TEV_COMBINERS + 2, 0x1FFF).BP(BP_GEN_MODE, 1 << 10, 0xF << 10);
    result.a = Draw(colour).r;
    scene.BP(BP_GEN_MODE, 0, 0xF << 10);
    return result;
  }

  /// In a texture of 256 x 256.
  Colour DrawAtTexel(float s, float t)
  {
    // A point has a single vertex, so its coordinates are those given and no interpolation blurs
    // them.
    const Scene::Vertex point = {Scene::At(1, 1), WHITE, {s / 256, t / 256}};
    return scene.BP(BP_LINE_POINT_SIZE, 12 << 8)
        .Draw(GXPrimitive::Points, {point})
        .ColourAt({1, 1});
  }

  /// Unit 0 tells where it is sampled, and unit 1 is the first indirect lookup.
  void SetUpIndirect()
  {
    Picture places(256, 256);
    // Red holds the column and green the row, so a drawn colour reads directly as the texel's
    // place.
    for (int i = 0; i < 256 * 256; ++i)
      places.pixels[i] = {u8(i), u8(i >> 8), 0};
    // The single texel gives the same offsets wherever it is looked up: S is its alpha, 144, T its
    // blue, 75, and U its green, 37.
    scene.Texture(places, WrapMode::Repeat).LoadTexture(1, {Picture(1, 1, {0, 37, 75, 144})});
    scene.BP(BP_GEN_MODE, 1 << 16, 7 << 16).BP(BP_INDIRECT_REFERENCE, 1);
  }

  /// At scale 17, s moves by S / 2 texels and t by (U - T) / 2.
  void SetIndirectMatrix(u32 scale)
  {
    // The scale is split into three pairs of bits, lowest first: 17 becomes 1, 0 and 1. Entries
    // count 1/1024, so 512 is a half, and 0x600 is -512 in eleven signed bits.
    scene.BP(BP_INDIRECT_MATRICES + 3, 512 | (scale & 3) << 22);
    scene.BP(BP_INDIRECT_MATRICES + 4, 0x600 << 11 | (scale >> 2 & 3) << 22);
    scene.BP(BP_INDIRECT_MATRICES + 5, 512 << 11 | scale >> 4 << 22);
  }
};

TEST_F(Tev, Combines)
{
  // Register 0 is prev, and 1 to 3 are c0 to c2. Prev's blue of 260 shows that d is wider than
  // eight bits: 260 - 250 gives 10.
  scene.TevColour(0, {255, 100, 260, 100}).TevColour(1, {10, 60, 250, 40});
  scene.TevColour(2, {200, 20, 100, 220}).TevColour(3, {255, 128, 0, 64});
  // a, b and c are c0, c1 and c2.
  struct
  {
    // The plain mode blends from a to b by c. Alpha gives (40 * 192 + 220 * 64) / 256 = 85.
    // Without CLAMP a result stops at 1023 instead of 255, and the EFB keeps its lower eight bits,
    // hence the remainders.
    u32 mode;
    bool d_is_prev;
    Colour expected;
  } const cases[] = {
      {CLAMP, false, {200, 40, 250, 85}},
      {CLAMP | SUBTRACT, true, {55, 60, 10, 14}},  // alpha is one too low
      {CLAMP | SUBTRACT, false, {0, 0, 0, 0}},
      {CLAMP | TIMES_2, false, {255, 80, 255, 170}},
      {CLAMP | HALVED, true, {227, 69, 255, 92}},
      {CLAMP | TIMES_4 | SUBTRACT_HALF, true, {255, 47, 255, 228}},
      {ADD_HALF, false, {328 % 256, 168, 378 % 256, 213}},
      {TIMES_4, true, {1023 % 256, 559 % 256, 1023 % 256, 740 % 256}},
      {CLAMP | 2 << 22, false, {200, 40, 250, 100}},  // into c1; prev keeps its alpha
      {CLAMP | COMPARE, true, {255, 100, 255, 100}},
      {CLAMP | COMPARE | GR16, true, {255, 228, 255, 164}},
      {CLAMP | COMPARE | BGR24, false, {255, 128, 0, 64}},
      {CLAMP | COMPARE | BGR24 | EQUAL, false, {0, 0, 0, 0}},
      {CLAMP | COMPARE | EACH, false, {0, 128, 0, 0}},
  };
  for (const auto& c : cases)
  {
    // d is either prev or zero, and the constants select c0, c1 and c2 for the other inputs of
    // both combiners.
    scene.BP(BP_TEV_COMBINERS, c.mode | 0x2460 | (c.d_is_prev ? 0 : 0xF));
    scene.BP(BP_TEV_COMBINERS + 1, c.mode | 0x2980 | (c.d_is_prev ? 0 : 0x70));
    EXPECT_EQ(DrawWithAlpha(), c.expected) << std::hex << c.mode;
  }
}

TEST_F(Tev, SelectsKonstColours)
{
  scene.TevColour(1, {11, 22, 33, 44}, true);
  scene.BP(BP_TEV_COMBINERS, CLAMP | 0xFFFE).BP(BP_TEV_COMBINERS + 1, CLAMP | 0xFFE0);
  // 3 is a constant, 5/8 of 255. 13 takes the colour of the second konst register but gives no
  // alpha, 21 repeats its green and 29 its alpha. 9 names nothing and reads as zero.
  const std::pair<u32, Colour> cases[] = {{3, {159, 159, 159, 159}},
                                          {9, {0, 0, 0, 0}},
                                          {13, {11, 22, 33, 0}},
                                          {21, {22, 22, 22, 22}},
                                          {29, {44, 44, 44, 44}}};
  for (const auto& [select, expected] : cases)
  {
    scene.BP(BP_KONST_SELECT, select << 4 | select << 9, 0x3FF0);
    EXPECT_EQ(DrawWithAlpha(), expected) << select;
  }
}

TEST_F(Tev, SwapsComponentsAndKeepsTheLastTexel)
{
  // Fills the second swap table with alpha, red, green and blue, in this order.
  scene.BP(BP_KONST_SELECT + 2, 3 | 0 << 2).BP(BP_KONST_SELECT + 3, 1 | 2 << 2);
  scene.BP(BP_TEV_COMBINERS + 1, 1, 3);
  EXPECT_EQ(DrawWithAlpha({1, 2, 3, 4}), (Colour{4, 1, 2, 3}));

  // The mask also clears the swap of the vertex colour, so that only the texel is swapped.
  scene.Texture(Picture(1, 1, {10, 20, 30, 40})).BP(BP_TEV_COMBINERS + 1, 1 << 2, 0xF);
  EXPECT_EQ(DrawWithAlpha(), (Colour{40, 10, 20, 30}));

  // The second stage has no lookup of its own and doubles the texel left by the first, already
  // swapped: {40, 10, 20} becomes {80, 20, 40}.
  scene.BP(BP_GEN_MODE, 1 << 10, 0xF << 10).BP(BP_TEV_COMBINERS + 2, TIMES_2 | 0xFFF8);
  EXPECT_EQ(Draw(), (Colour{80, 20, 40}));
}

TEST_F(Tev, TestsAlpha)
{
  // Above 100, below 200: which of the alphas 100, 150 and 200 pass.
  const std::pair<AlphaTestOp, std::string> cases[] = {{AlphaTestOp::And, "-+-"},
                                                       {AlphaTestOp::Or, "+++"},
                                                       {AlphaTestOp::Xor, "+-+"},
                                                       {AlphaTestOp::Xnor, "-+-"}};
  for (const auto& [op, expected] : cases)
  {
    // Greater than 100 is the first comparison and less than 200 the second. An alpha of 100
    // passes only the second and 200 only the first, while 150 passes both.
    scene.BP(BP_ALPHA_TEST, 100 | 200 << 8 | 4 << 16 | 1 << 19 | u32(op) << 22);
    std::string passed;
    for (const u8 alpha : {100, 150, 200})
    {
      // Red and green differ from draw to draw, so a dropped quad cannot be taken for a drawn one
      // by the colour left before.
      const Colour colour = {alpha, u8(op), 1, alpha};
      passed += Draw(colour) == Colour{alpha, u8(op), 1} ? '+' : '-';
    }
    EXPECT_EQ(passed, expected) << u32(op);
  }
}

TEST_F(Tev, OnlyAnEarlyDepthTestStoresWhatTheAlphaTestDrops)
{
  // With the register at 0 both comparisons are Never, so the alpha test drops every pixel.
  scene.Clear(BLACK).DepthTest(CompareMode::Always).BP(BP_ALPHA_TEST, 0);
  EXPECT_EQ(scene.Quad(CELL, WHITE, 0).DepthAt(CELL.Centre()), Scene::FARTHEST);
  EXPECT_EQ(scene.BP(BP_PE_CONTROL, 0x40).Quad(CELL, WHITE, 0).DepthAt(CELL.Centre()), 0u);
}

TEST_F(Tev, OffsetsCoordinatesByAnIndirectTexel)
{
  SetUpIndirect();
  // The first matrix case moves s by 144 / 2 = 72 and t by (37 - 75) / 2 = -19, from (40.5, 20.5)
  // to (112.5, 1.5). With eight bits a bias subtracts 128, and with fewer it adds 1. Four bits
  // leave S = 144 >> 4 = 9, and scale 20 multiplies by 8, so s moves by 36.
  constexpr u32 MATRIX = 2 << 9, BIAS_S = 1 << 4, BIAS_T = 1 << 5;
  // From (40.5, 20.5), with S = 144, T = 75 and U = 37.
  struct
  {
    u32 stage, scale;
    u8 s, t;
  } const cases[] = {
      {0, 17, 40, 20},
      {MATRIX, 17, 112, 1},
      {MATRIX | BIAS_S | BIAS_T, 17, 48, 65},
      {MATRIX | 1 << 2 | BIAS_S, 17, 50, 18},  // five bits
      {MATRIX | 2 << 2, 20, 76, 12},           // four
      {MATRIX | 3 << 2, 15, 41, 20},           // three
      {MATRIX | 1 << 11, 17, 63, 32},          // the coordinate times S
      {MATRIX | 2 << 11, 17, 52, 26},          // times T
      {4 << 13 | 5 << 16, 17, 8, 4},           // wrapped at 32 and 16
      {MATRIX | 6 << 13, 17, 72, 1},           // at 0
  };
  for (const auto& c : cases)
  {
    SetIndirectMatrix(c.scale);
    scene.BP(BP_TEV_INDIRECT, c.stage);
    EXPECT_EQ(DrawAtTexel(40.5f, 20.5f), (Colour{c.s, c.t, 0})) << std::hex << c.stage;
  }

  // The lookup now reads unit 0 at half of t, which gives S = 255, T = 0 and U = 10.
  scene.BP(BP_INDIRECT_REFERENCE, 0).BP(BP_INDIRECT_SCALES, 1 << 4).BP(BP_TEV_INDIRECT, MATRIX);
  EXPECT_EQ(DrawAtTexel(40.5f, 20.5f), (Colour{168, 25, 0}));

  scene.BP(BP_GEN_MODE, 1 << 10, 0xF << 10).BP(BP_TEV_ORDERS, 0x40040);
  // The second stage adds its own coordinate to the first one's result: 168 + 40.5 and 25.5 +
  // 20.5.
  scene.BP(BP_TEV_COMBINERS + 2, 0xFFF8).BP(BP_TEV_INDIRECT + 1, 1 << 20);
  EXPECT_EQ(DrawAtTexel(40.5f, 20.5f), (Colour{208, 46, 0})) << "added to the stage before";
}

TEST_F(Tev, TakesBumpAlphaFromAnIndirectTexel)
{
  SetUpIndirect();
  scene.BP(BP_TEV_COMBINERS, 0xFFFA);
  struct
  {
    // Sources 1 to 3 are S, T and U, or 0x90, 0x4B and 0x25. Format 0 keeps the upper five bits,
    // so T gives 0x48. The others shift up the bits that the offset does not use: format 1 gives
    // (0x4B & 7) << 5 = 0x60. Channel 6 repeats the top bits below, which makes 0x94 of 0x90.
    u32 source, format, channel;
    u8 expected;
  } const cases[] = {{0, 0, 5, 0},    {2, 0, 5, 0x48}, {1, 0, 6, 0x94}, {2, 1, 5, 0x60},
                     {3, 2, 5, 0x50}, {3, 3, 5, 0x28}, {1, 0, 7, 0}};
  for (const auto& c : cases)
  {
    scene.BP(BP_TEV_INDIRECT, c.source << 7 | c.format << 2).BP(BP_TEV_ORDERS, c.channel << 7);
    EXPECT_EQ(Draw().g, c.expected) << c.source << c.format << c.channel;
  }
}

TEST_F(Tev, TakesDepthFromATexture)
{
  scene.Texture(Picture(1, 1, {0x12, 0x34, 0x56, 0x78})).DepthTest(CompareMode::Always);
  scene.BP(BP_DEPTH_TEXTURE_BIAS, 0x100);
  // Modes 8 to 10 replace the depth by 8, 16 or 24 bits of the texel plus the bias: alpha alone
  // gives 0x78 + 0x100. Mode 6 adds to the quad's own depth of 0xFFFFFF and wraps at 24 bits,
  // hence one less than mode 10.
  const std::pair<u32, u32> cases[] = {{8, 0x178}, {9, 0x7912}, {10, 0x123556}, {6, 0x123555}};
  for (const auto& [mode, expected] : cases)
  {
    scene.BP(BP_DEPTH_TEXTURE_MODE, mode).Quad(CELL, WHITE, 1);
    EXPECT_EQ(scene.DepthAt(CELL.Centre()), expected) << mode;
  }
}

TEST_F(Tev, Fogs)
{
  scene.BP(BP_FOG_COLOR, 0x0040FF).BP(BP_FOG_B_MAGNITUDE, 0xC00000).BP(BP_FOG_B_SHIFT, 1);
  scene.BP(BP_FOG_RANGE + 3, 32 << 12 | 64);
  struct
  {
    FogType function;
    float a, c, depth;
    bool orthographic;
    int weight;  // of 256
    u32 range = 0;
  } const cases[] = {
      {FogType::Off, 0, -1, 0.5f, true, 0},
      {FogType::Linear, 0, -2, 0.5f, true, 256},
      {FogType::Linear, 2, 0.25f, 0.3f, true, 89},
      {FogType::Linear, 0.125f, 0, 0.6f, false, 71},
      {FogType::Exp, 0, -0.25f, 0.5f, true, 192},
      {FogType::ExpSq, 0, -0.25f, 0.5f, true, 74},
      {FogType::BackwardsExp, 0, -0.25f, 0.5f, true, 4},
      {FogType::BackwardsExpSq, 0, -0.25f, 0.5f, true, 11},
      // Half-way to the side, between the factors 0.5 and 1.
      {FogType::Linear, 1, 0, 0.5f, true, 153, 1 << 10 | 192},
  };
  for (const auto& c : cases)
  {
    // The registers hold the upper 20 bits of a float, so a and c need values that survive the
    // loss of twelve bits.
    scene.BP(BP_FOG_A, std::bit_cast<u32>(c.a) >> 12).BP(BP_FOG_RANGE, c.range);
    scene.BP(BP_FOG_C,
             std::bit_cast<u32>(c.c) >> 12 | c.orthographic << 20 | u32(c.function) << 21);
    // A weight of 89 turns a red of 240 into 240 * 167 / 256 = 156, as the fog has no red.
    const auto mix = [&](int own, int fog)
    { return u8((own * (256 - c.weight) + fog * c.weight) / 256); };
    EXPECT_EQ(Draw(ORANGE, c.depth), (Colour{mix(240, 0), mix(128, 64), mix(16, 255)})) << c.weight;
  }
}

TEST_F(Tev, ChoosesMipLevels)
{
  std::vector<Picture> levels;
  // Red is 64 times the level, so it reads as the level, fractions included.
  for (int level = 0; level < 4; ++level)
    levels.emplace_back(32 >> level, 8 >> level, Colour{u8(64 * level), 0, 0});
  scene.Texture(levels[0]).LoadTexture(0, levels);
  // 3.2 texels to a pixel count as level 25/16.
  struct
  {
    // Unbiased, linear filtering gives 25 / 16 * 64 = 100. The bias is signed and counts 1/32, so
    // 256 - 32 takes off a whole level and leaves 36. The limits count 1/16: 16 stops at level 1,
    // and 40 starts at 2.5.
    MipMode mode;
    u32 bias, min_lod, max_lod;
    int red;
  } const cases[] = {
      {MipMode::None, 0, 0, 48, 0},     {MipMode::Point, 0, 0, 48, 128},
      {MipMode::Linear, 0, 0, 48, 100}, {MipMode::Linear, 256 - 32, 0, 48, 36},
      {MipMode::Linear, 0, 0, 16, 64},  {MipMode::Linear, 0, 40, 48, 160},
  };
  for (const auto& c : cases)
  {
    scene.BP(BP_TEX_MODE0, u32(c.mode) << 5 | c.bias << 9)
        .BP(BP_TEX_MODE1, c.max_lod << 8 | c.min_lod);
    EXPECT_EQ(scene.Quad({0, 0, 10, 10}).ColourAt({5, 5}).r, c.red);
  }
}

TEST_F(Tev, SamplesTheTextureMemory)
{
  constexpr u32 PRELOADED = 1 << 21;
  // Texels of 32 bits lie in two halves, alpha and red in one, green and blue in the other.
  // Offsets count 32 bytes: 2 is 0x40, and 0x4000 is 0x80000.
  WriteTextureMemory(0x40, std::array<u8, 2>{1, 0x22});
  WriteTextureMemory(0x80000, std::array<u8, 2>{0x33, 0x44});
  scene.Texture(Picture(1, 1)).BP(BP_TEX_IMAGE1, PRELOADED | 2).BP(BP_TEX_IMAGE2, 0x4000);
  EXPECT_EQ(DrawWithAlpha(), (Colour{0x22, 0x33, 0x44, 1}));

  scene.BP(BP_TEX_IMAGE0, u32(TextureFormat::C8) << 20);
  scene.BP(BP_TEX_PALETTE, u32(TLUTFormat::RGB565) << 10 | 0x3FF);
  // The texel is the byte 1 from above, so it picks the second entry of two bytes. 0xFC01 is 31,
  // 32 and 1 in the 5, 6 and 5 bits, which widen to 255, 130 and 8.
  WriteTextureMemory(0x3FF * 512 + 2, std::array<u8, 2>{0xFC, 0x01});
  EXPECT_EQ(Draw(), (Colour{255, 130, 8}));
}

TEST_F(Tev, AlertsOfValuesThatMeanNothing)
{
  scene.Texture(Picture(1, 1));
  const std::tuple<u8, u32, const char*> cases[] = {
      {BP_TEV_ORDERS, 3 << 7, "Invalid ras color channel: Invalid (3)"},
      {BP_TEV_INDIRECT, 7 << 13, "Invalid indirect wrap mode Invalid (7)"},
      {BP_TEV_INDIRECT, 0xF << 9, "Invalid indirect matrix ID Invalid (3)"},
      {BP_TEV_INDIRECT, 1 << 11, "indirect.matrix_id == IndMtxId::Indirect"},
      {BP_DEPTH_TEXTURE_MODE, 7, "Invalid ztex format Invalid (3)"},
      {BP_TEX_MODE0, 3, "Invalid wrap mode: Invalid (3)"},
  };
  for (const auto& [reg, value, alert] : cases)
  {
    // Restored after the draw, so that a case has just one bad value and its alert stands out.
    const u32 before = bpmem.Word(reg);
    scene.BP(reg, value).Quad({0, 0, 1, 1}).BP(reg, before);
    EXPECT_THAT(video.TakeAlerts(), HasSubstr(alert));
  }

  // The texture cache and the sampler each look the address up once for the batch.
  scene.BP(BP_TEX_IMAGE3, 0x700000).Quad(CELL).Flush();
  EXPECT_EQ(std::ranges::count(video.TakeAlerts(), '\n'), 2);
}
}  // namespace
