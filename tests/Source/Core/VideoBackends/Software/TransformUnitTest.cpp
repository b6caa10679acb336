/*
 * Calls the transform unit directly on a hand-made vertex and checks lit colours and texture
 * coordinates against values worked out by hand. The fixture's `in` carries over from case to case
 * while registers change around it, and Transform runs all the steps on a fresh output. The last
 * test goes the whole way instead: it decodes raw vertex bytes, draws a point and reads its pixel.
 */
#include "VideoBackends/Software/TransformUnit.h"

#include "SoftwareTest.h"
#include "VideoCommon/Feed/DrawVertices.h"
#include "VideoCommon/Registers/CPMemory.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
using testing::ElementsAre;
using testing::FloatNear;
using testing::HasSubstr;
using testing::Pointwise;

class TransformUnit : public SoftwareTest
{
protected:
  SW::TransformedVertex Transform()
  {
    SW::TransformedVertex out;
    // The order matters, as later steps read what earlier ones left in `out`: lighting needs the
    // position and normal, and a texture coordinate can be made from a lit colour.
    SW::TransformUnit::TransformPosition(in, out);
    SW::TransformUnit::TransformNormals(in, out);
    SW::TransformUnit::LightVertexColors(in, out);
    SW::TransformUnit::TransformTexCoord(in, out);
    return out;
  }

  std::array<float, 3> TexCoord(u32 index)
  {
    const auto [s, t, q] = Transform().tex_coords[index];
    return {s, t, q};
  }

  SW::LoadedVertex in;
};

TEST_F(TransformUnit, Lights)
{
  constexpr u32 LIGHT = XF_LIGHTS + 5 * 16;
  // Sets the colour, then three terms for the angle, three for the distance, the position and the
  // direction. At a distance of 5 the divisor is 0.5 + 0.1 * 5 + 0.04 * 25 = 2.
  scene.XF(LIGHT + 3, {0x65C93397})
      .XFFloats(LIGHT + 4, {0, 0, 1, 0.5f, 0.1f, 0.04f, 0, 3, 4, 0, 0, 1});
  scene.XF(XF_AMBIENT_COLORS + 1, {0x0A141E28}).XF(XF_MATERIAL_COLORS + 1, {0xFFFFFFFF});
  in.colors[1] = 0xF08010C8;

  constexpr u32 ON = 2, LIT = ON | 1 << 12, SIGN = 1 << 7, CLAMP = 2 << 7;
  constexpr u32 SPECULAR = 1 << 9, DIRECTIONAL = 2 << 9, SPOT = 3 << 9;
  // The light is {101, 201, 51, 151}, 5 away, and meets the normal at a cosine of 0.8.
  struct
  {
    // SPOT scales by 0.8 * 0.8 / 2 = 0.32, so red gets 10 of ambient and 32 of light. The product
    // with a material of 255 loses a little, which makes 41 of 42. A normal turned away leaves the
    // ambient part under CLAMP, and SIGN goes below zero and ends at 0.
    u32 control;
    float normal_z;
    SW::RGBA expected;
  } const cases[] = {
      {0, 2, {255, 255, 255, 255}},
      {1, 2, {240, 128, 16, 200}},
      {ON | 0x41, 2, {225, 64, 1, 157}},
      {LIT, 2, {110, 221, 80, 191}},
      {LIT | DIRECTIONAL | CLAMP, 2, {89, 180, 69, 160}},
      {LIT | DIRECTIONAL | CLAMP, -2, {9, 19, 29, 39}},
      {LIT | DIRECTIONAL | SIGN, -2, {0, 0, 0, 0}},
      {LIT | SPOT, 2, {41, 83, 45, 87}},
      {LIT | SPECULAR, 2, {167, 255, 108, 255}},
      {LIT | SPECULAR | CLAMP, 2, {73, 148, 61, 136}},
      {LIT | SPECULAR, -2, {9, 19, 29, 39}},
  };
  for (const auto& c : cases)
  {
    in.normals[0] = {0, 0, c.normal_z};
    scene.XF(XF_COLOR_CHANNELS + 1, {c.control}).XF(XF_ALPHA_CHANNELS + 1, {c.control});
    EXPECT_EQ(Transform().colors[1], c.expected) << std::hex << c.control;
  }

  in.normals[0] = {0, 0, 1};
  // Without distance terms the divisor is 0, and the colour is expected as if nothing weakened the
  // light.
  scene.XFFloats(LIGHT + 7, {0, 0, 0}).XF(XF_COLOR_CHANNELS + 1, {LIT | SPOT});
  const u32 invalid = LIT | 3 << 7;
  // An unknown diffuse function leaves alpha at the ambient part, 39, and raises an alert.
  scene.XF(XF_ALPHA_CHANNELS + 1, {invalid});
  EXPECT_THAT(Transform().colors[1], ElementsAre(110, 221, 80, 39));
  EXPECT_THAT(video.TakeAlerts(), HasSubstr(fmt::format("Invalid diffusefunc: {}\n", invalid)));
}

TEST_F(TransformUnit, GeneratesTextureCoordinates)
{
  scene.XFFloats(4 * 3, {1, 0, 0, 10, 0, 2, 1, 0, 0, 0, 1, -3}).XF(XF_NUM_TEXGENS, {2});
  scene.XFFloats(XF_LIGHTS + 2 * 16 + 10, {1, 5, 7});
  // Scales are stored less one, so 3 and 1 mean 4 and 2. The first coordinate's 100 must not show
  // in the emboss case, which adds to its unscaled value.
  scene.BP(BP_TEXCOORD_SCALES, 99).BP(BP_TEXCOORD_SCALES + 2, 3).BP(BP_TEXCOORD_SCALES + 3, 1);
  in.texture_matrices = {3, 3};
  in.position = {1, 2, 3};
  in.normals = {{{0, 0, 1}, {0, 5, 0}, {0, 0, 4}}};
  in.colors[0] = 0xFF330000;
  // The NaN is expected to count as 1: s = (1 + 10) * 4 = 44.
  in.tex_coords[2] = {NAN, 0.5f};

  constexpr u32 STQ = 2, ABC1 = 4;
  // The second coordinate, whose s counts 4 times and whose t twice. The first is (11, 5, 1).
  const std::pair<u32, std::array<float, 3>> cases[] = {
      {ABC1, {44, 14, 1}},
      {STQ, {44, 10, -2}},
      {STQ | ABC1, {4, 2, 0}},  // q is 0
      {STQ | ABC1 | u32(SourceRow::BinormalB) << 7, {40, 8, 1}},
      {u32(SourceRow::Tex2) << 7, {44, 4, 1}},
      {u32(TexGenType::EmbossMap) << 4 | 2 << 15, {4 * (11 + 3), 2 * (5 + 3.2f), 1}},
      {u32(TexGenType::Color0) << 4, {4, 0.4f, 1}},
      {5 << 4, {0, 0, 0}},
  };
  for (const auto& [info, expected] : cases)
  {
    scene.XF(XF_TEX_MATRIX_INFO + 1, {info});
    EXPECT_THAT(TexCoord(1), Pointwise(FloatNear(1e-4f), expected)) << std::hex << info;
  }

  // (11, 2, -2) has the length sqrt(129).
  scene.XF(XF_TEX_MATRIX_INFO + 1, {STQ | u32(SourceRow::Tex2) << 7}).XF(XF_DUAL_TEXTURE, {1});
  // Swaps s and t and sets q to 5. So (11, 2) becomes (2, 11), and the scales make it (8, 22).
  scene.XFFloats(XF_POST_MATRICES + 4 * 7, {0, 1, 0, 0, 1, 0, 0, 0, 0, 0, 0, 5});
  scene.XF(XF_POST_MATRIX_INFO + 1, {7});
  EXPECT_THAT(TexCoord(1), ElementsAre(8, 22, 5));
  // Bit 8 normalises before the matrix: 4 * 2 / sqrt(129) = 0.70436.
  scene.XF(XF_POST_MATRIX_INFO + 1, {0x107});
  EXPECT_THAT(TexCoord(1), Pointwise(FloatNear(1e-4f), std::array{0.70436f, 1.93699f, 5.0f}));

  scene.XF(XF_TEX_MATRIX_INFO + 1, {u32(SourceRow::Colors) << 7});
  Transform();
  EXPECT_THAT(video.TakeAlerts(), HasSubstr("texinfo.sourcerow >= SourceRow::Tex0"));
}

TEST_F(TransformUnit, GetsAVertexsOwnMatricesAndItsOnlyColourAsTheFirst)
{
  g_active_video_settings.missing_color_value = 0x11223344;
  Picture picture(2, 1, BLACK);
  picture.At(1, 0) = WHITE;
  scene.Texture(picture).XF(XF_NUM_CHANNELS, {2}).XF(XF_COLOR_CHANNELS + 1, {1});
  scene.BP(BP_GEN_MODE, 0x21).BP(BP_LINE_POINT_SIZE, 12 << 8);
  // The first moves a point 160 pixels to the right, and the second s into the white texel.
  scene.XFFloats(4 * 3, {0, 0, 0, 0.5f, 0, 0, 0, 0, 0, 0, 0, -0.5f})
      .XFFloats(4 * 6, {0, 0, 0, 0.75f});
  // Describes a vertex with two matrix indices, a position of two bytes, the second colour but no
  // first, and a single texture coordinate, nine bytes in all.
  scene.CP(CP_DESCRIPTOR_LOW, 0x8203).CP(CP_DESCRIPTOR_HIGH, 1).CP(CP_GROUP_A, 5 << 18);
  const u8 vertex[] = {3, 6, 0, 0, 240, 128, 16, 255, 0};

  DrawVertices(GXPrimitive::Points, 0, 1, vertex);
  EXPECT_EQ(scene.ColourAt({480, 264}), ORANGE);
  // Selects the second channel. The vertex's colour has moved to the first, so this one shows the
  // value set for missing colours.
  scene.BP(BP_TEV_ORDERS, 0xC0);
  DrawVertices(GXPrimitive::Points, 0, 1, vertex);
  EXPECT_EQ(scene.ColourAt({480, 264}), (Colour{0x11, 0x22, 0x33}));
}
}  // namespace
