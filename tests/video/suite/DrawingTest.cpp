// Fixed-function state, vertices and constants.

#include <cmath>
#include <cstring>

#include <fmt/core.h>

#include "Core/Config/GraphicsSettings.h"
#include "Core/System.h"
#include "VideoCommon/Draw/GeometryShaderManager.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Draw/VertexShaderManager.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaders.h"
#include "VideoCommon/VideoSettings.h"
#include "video/suite/Canvas.h"
#include "video/suite/RecordedDraws.h"

namespace
{
// The eight numbers all differ, so a factor taken from the wrong channel or the wrong colour
// changes the result.
constexpr Colour BEHIND{40, 200, 90, 160};
constexpr Colour PAINT{220, 70, 130, 60};

Rect Column(int x)
{
  return {x, 0, x + 1, 1};
}

template <typename Function>
Colour ForEachChannel(Function function)
{
  return {function(&Colour::r), function(&Colour::g), function(&Colour::b), function(&Colour::a)};
}

/// Of `PAINT` over `BEHIND`, by the equations of the APIs.
Colour Blend(BlendingState state, u8 source_alpha)
{
  return ForEachChannel(
      [&](u8 Colour::*channel)
      {
        const bool alpha = channel == &Colour::a;
        // Codes come in pairs: an even one takes a value, the odd one after it 255 minus that
        // value. Code 0 is zero, 1 is one, and 5 with a source alpha of 60 is 195 / 255.
        // `other_colour` is the background for the source's factor and the paint for the
        // background's.
        const auto factor = [&](u32 code, u8 other_colour)
        {
          const int values[] = {0, other_colour, source_alpha, BEHIND.a};
          return (code & 1 ? 255 - values[code / 2] : values[code / 2]) / 255.0;
        };
        const u32 src = u32(alpha ? state.alpha_src_factor.Value() : state.color_src_factor);
        const u32 dst = u32(alpha ? state.alpha_dst_factor.Value() : state.color_dst_factor);
        // Subtracting takes the source from the background. For state 4 below, green is 200 * 160
        // / 255 - 70 * 60 / 255 = 109, while red comes to -27 and is cut off at 0.
        const double sign = (alpha ? state.alpha_subtract.Value() : state.color_subtract) ? -1 : 1;
        const double sum = sign * PAINT.*channel * factor(src, BEHIND.*channel) +
                           BEHIND.*channel * factor(dst, PAINT.*channel);
        const bool written = alpha ? state.alpha_write.Value() : state.color_write;
        return written ? u8(std::lround(std::clamp(sum, 0.0, 255.0))) : BEHIND.*channel;
      });
}
}  // namespace

TEST_P(EveryRenderer, BlendsByEachFactor)
{
  ASSERT_TRUE(Start());
  // This has to exist before the first draw. Renderers that draw no pixels are judged by the state
  // of the recorded draws, from which `WorkOutColour` gets the colour that the others read back.
  RecordedDraws recorded;
  Canvas canvas(16, 1, BEHIND);
  std::vector<BlendingState> states;
  for (u32 i = 0; i < 16; i++)
  {
    BlendingState state;
    state.blend_enabled = true;
    state.color_write = i != 14;
    state.alpha_write = i != 13;
    state.color_subtract = i == 4;
    state.alpha_subtract = i == 9;
    state.dual_source = i >= 8 && g_backend_info.supports_dual_source_blend;
    // As 3 and 8 have no common divisor, `3 * i + 2` also goes through all eight codes. Each of
    // the four fields therefore meets each factor once in the first eight states and once in the
    // last eight, where the second source is used if there is one.
    state.color_src_factor = SrcBlendFactor(i % 8);
    state.color_dst_factor = DstBlendFactor((3 * i + 2) % 8);
    state.alpha_src_factor = SrcBlendFactor((i + 5) % 8);
    state.alpha_dst_factor = DstBlendFactor((i + 1) % 8);
    states.push_back(state);

    Canvas::Brush brush{.blending = state};
    // With two sources the factors take their alpha from the second output. Its 0.8 is 204 / 255,
    // the number that the expected colour uses below, while the alpha of `PAINT` is still what
    // gets blended.
    if (state.dual_source)
      brush.pixel_text = "void main() { ocol0 = v_col0; ocol1 = float4(0, 0, 0, 0.8); }";
    canvas.Use(brush);
    canvas.Fill(Column(i), PAINT);
  }

  const Picture picture = canvas.Read();
  const std::vector draws = recorded.Take();
  for (u32 i = 0; i < states.size(); i++)
  {
    SCOPED_TRACE(fmt::format("state {:#x}", states[i].hex));
    // Column i was filled by draw i, so one index serves the picture, the draws and the states.
    // The tolerance of 1 is for rounding.
    EXPECT_THAT(
        GetParam().draws_pixels ? picture.At(i, 0) : WorkOutColour(draws.at(i), PAINT, 204, BEHIND),
        IsWithin(1, Blend(states[i], states[i].dual_source ? 204 : PAINT.a)));
  }
}

TEST_P(EveryRenderer, CombinesByEachLogicOperation)
{
  ASSERT_TRUE(Start());
  if (!g_backend_info.supports_logic_op)
    return;
  RecordedDraws recorded;
  Canvas canvas(16, 1, BEHIND);
  for (u32 op = 0; op < 16; op++)
  {
    Canvas::Brush brush;
    brush.blending.logic_op_enabled = true;
    brush.blending.logic_op = LogicOp(op);
    canvas.Use(brush);
    canvas.Fill(Column(op), PAINT);
  }

  const Picture picture = canvas.Read();
  const std::vector draws = recorded.Take();
  for (u32 op = 0; op < 16; op++)
  {
    SCOPED_TRACE(op);
    // The number is the operation's truth table.
    const u32 s = PAINT.ToARGB(), d = BEHIND.ToARGB();
    // Bits 0 to 3 stand for the pairs of source and background bits 11, 10, 01 and 00. So 1 is
    // AND, 3 is the source itself, 6 is XOR and 15 sets all bits. The operation works bit by bit,
    // so the channels can be done at once as one number.
    const u32 result = (op & 1 ? s & d : 0) | (op & 2 ? s & ~d : 0) | (op & 4 ? ~s & d : 0) |
                       (op & 8 ? ~s & ~d : 0);
    EXPECT_EQ(
        GetParam().draws_pixels ? picture.At(op, 0) : WorkOutColour(draws.at(op), PAINT, 0, BEHIND),
        Colour::FromARGB(result));
  }
}

TEST_P(EveryRenderer, ComparesDepthsByEachFunction)
{
  ASSERT_TRUE(Start());
  RecordedDraws recorded;
  Canvas canvas(3, 8);
  canvas.Use({.depth = RenderState::GetAlwaysWriteDepthState()});
  // This lays down depth 0.5 everywhere. Each function then has a row, with 0.25, 0.5 and 0.75 in
  // its three columns: nearer, equal and farther. The fill is draw 0 of the recording, hence the 1
  // in the index below.
  canvas.Fill({0, 0, 3, 8}, BEHIND, 0.5f);
  for (int function = 0; function < 8; function++)
  {
    Canvas::Brush brush;
    brush.depth.test_enabled = true;
    // Odd functions write and even ones do not, so a depth that is written in spite of the switch
    // shows up when the buffer is read.
    brush.depth.write_enabled = function % 2 == 1;
    brush.depth.compare_function = CompareMode(function);
    canvas.Use(brush);
    for (int x = 0; x < 3; x++)
      canvas.Fill({x, function, x + 1, function + 1}, PAINT, 0.25f * (x + 1));
  }

  const Picture picture = canvas.Read();
  const std::vector draws = recorded.Take();
  float depths[8][3];
  if (g_backend_info.supports_depth_readback)
    std::memcpy(depths, ReadBytes(*canvas.depth_texture).data(), sizeof(depths));
  for (int function = 0; function < 8; function++)
  {
    for (int x = 0; x < 3; x++)
    {
      SCOPED_TRACE(fmt::format("function {}, column {}", function, x));
      // Its three bits stand for less, equal and greater.
      const bool passes = function >> x & 1;
      ExpectDrawn(picture.At(x, function), passes ? PAINT : BEHIND);
      if (!GetParam().draws_pixels)
      {
        const Direct3DLayer::Draw& draw = draws.at(1 + 3 * function + x);
        // 0x400000 is a quarter of the 24-bit range, so the columns are at 0.25, 0.5 and 0.75,
        // against 0x800000 for the 0.5 of the fill.
        EXPECT_EQ(PassesDepthTest(draw, AbstractGfx::ToHostDepth(0x400000 * (x + 1)),
                                  AbstractGfx::ToHostDepth(0x800000)),
                  passes);
        EXPECT_EQ(WritesDepth(draw), function % 2 == 1);
      }
      else if (g_backend_info.supports_depth_readback)
      {
        // The buffer changes if the test passes and writing is on; otherwise the 0.5 of the fill
        // must still be there.
        const u32 depth = passes && function % 2 == 1 ? 0x400000 * (x + 1) : 0x800000;
        EXPECT_FLOAT_EQ(depths[function][x], AbstractGfx::ToHostDepth(depth));
      }
    }
  }
}

TEST_P(EveryRenderer, CullsAndKeepsToViewportAndScissor)
{
  ASSERT_TRUE(Start());
  RecordedDraws recorded;
  Canvas canvas(31, 17, BEHIND);
  for (const CullMode mode : {CullMode::None, CullMode::Back, CullMode::Front})
  {
    Canvas::Brush brush;
    brush.rasterization.cull_mode = mode;
    canvas.Use(brush);
    // As a person would see them, the first is clockwise, which makes it the front.
    const float x = 8.0f * int(mode), up = g_backend_info.uses_lower_left_origin ? 3 : -3;
    // The two triangles of a draw wind in opposite ways, so one draw shows both what a mode culls
    // and what it keeps. The modes count 0, 1 and 2, and each has eight columns of its own.
    canvas.Draw(std::array{canvas.At(x, 3 - up, PAINT), canvas.At(x, 3 + up, PAINT),
                           canvas.At(x + 4, 3, PAINT), canvas.At(x + 4, 3 + up, PAINT),
                           canvas.At(x + 4, 3 - up, PAINT), canvas.At(x + 8, 3, PAINT)});
  }
  canvas.Use({});
  // The viewport covers columns 3 to 22 and rows 8 to 14, the scissor columns 5 to 28 and rows 7
  // to 11. Each of them sets two edges of what is left: the scissor the left and the bottom, the
  // viewport the right and the top.
  g_gfx->SetViewport(3, 8, 20, 7, 0, 1);
  g_gfx->SetScissorRect({5, 7, 29, 12});
  canvas.Fill({0, 0, 31, 17}, PAINT);
  // These lie wholly to the left of the canvas and above it. If their negative edges were moved in
  // so that something remained, the colour 1, 2, 3 would show in the picture.
  for (const Rect nothing : {Rect{-20, 0, -10, 17}, Rect{0, -9, 31, -2}})
  {
    g_gfx->SetScissorRect(nothing);
    canvas.Fill({0, 0, 31, 17}, {1, 2, 3});
  }

  const Picture picture = canvas.Read();
  const std::vector draws = recorded.Take();
  for (int mode = 0; mode < 3; mode++)
  {
    SCOPED_TRACE(mode);
    if (!GetParam().draws_pixels)
    {
      EXPECT_EQ(IsCulled(draws.at(mode), true), CullMode(mode) == CullMode::Front);
      EXPECT_EQ(IsCulled(draws.at(mode), false), CullMode(mode) == CullMode::Back);
    }
    // Column 1 of a group lies in the first triangle, column 5 in the second, and row 3 runs
    // through the middle of both.
    ExpectDrawn(picture.At(8 * mode + 1, 3), CullMode(mode) == CullMode::Front ? BEHIND : PAINT);
    ExpectDrawn(picture.At(8 * mode + 5, 3), CullMode(mode) == CullMode::Back ? BEHIND : PAINT);
  }
  for (int y = 6; y < 17; y++)
  {
    for (int x = 0; x < 31; x++)
      ExpectDrawn(picture.At(x, y), x >= 5 && x < 23 && y >= 8 && y < 12 ? PAINT : BEHIND);
  }
}

TEST_P(EveryRenderer, ReadsEachVertexFormat)
{
  ASSERT_TRUE(Start());
  struct Vertex
  {
    float position[2];
    u8 colour[4];
    u8 texcoord[12];
  };
  // The 9s lie beyond the declared count and must not be read. For the unsigned bytes 51 / 255 =
  // 0.2 becomes 120 and 204 / 255 = 0.8 becomes 180, while the absent third component is 0 and
  // becomes 100.
  struct
  {
    ComponentFormat type;
    int count;
    std::array<u8, 12> bytes;
    Colour expected;  // fractions from -1 to 1 become 0 to 200; absent components are 0
  } const cases[] = {
      {ComponentFormat::UnsignedByte, 2, {51, 204, 9}, {120, 180, 100}},
      {ComponentFormat::Byte, 2, {0x81, 64, 9}, {0, 150, 100}},
      {ComponentFormat::UnsignedShort, 1, {0x33, 0x33, 9, 9}, {120, 100, 100}},
      {ComponentFormat::Short, 2, {0x00, 0xC0, 0xFF, 0x7F}, {50, 200, 100}},
      {ComponentFormat::Float,
       3,
       std::bit_cast<std::array<u8, 12>>(std::array{0.5f, -0.75f, 0.1f}),
       {150, 25, 110}},
  };

  Canvas canvas(1, 1);
  for (const auto& c : cases)
  {
    SCOPED_TRACE(int(c.type));
    VertexDeclaration declaration;
    declaration.stride = sizeof(Vertex);
    declaration.position = {ComponentFormat::Float, 2, 0, true};
    declaration.colors[0] = {ComponentFormat::UnsignedByte, 4, offsetof(Vertex, colour), true};
    declaration.texcoords[0] = {c.type, c.count, offsetof(Vertex, texcoord), true};
    const auto format = g_gfx->CreateNativeVertexFormat(declaration);
    // Output is scaled by 255, so (v + 1) / 2.55 shows v as (v + 1) * 100, which keeps negative
    // fractions visible. The blue of the vertex colour goes to alpha and is the one byte set
    // below, so swapped channels would show as well.
    canvas.Use({.pixel_text = "void main() { ocol0 = float4((v_tex0 + 1.0) / 2.55, v_col0.b); }",
                .vertex_format = format.get()});

    // One triangle that reaches past the edges covers the whole target. It is uploaded by hand,
    // since `Canvas::Draw` takes vertices of its own type.
    Vertex vertices[] = {{{-1, -1}, {}, {}}, {{3, -1}, {}, {}}, {{-1, 3}, {}, {}}};
    for (Vertex& vertex : vertices)
    {
      vertex.colour[2] = 255;
      std::ranges::copy(c.bytes, vertex.texcoord);
    }
    u32 base_vertex, base_index;
    g_vertex_manager->UploadUtilityVertices(vertices, sizeof(Vertex), 3, nullptr, 0, base_vertex,
                                            base_index);
    g_gfx->Draw(base_vertex, 3);
    ExpectDrawn(canvas.Read().At(0, 0), c.expected, 1);
    canvas.Use({});  // the format goes first
  }
}

TEST_P(EveryRenderer, RestartsStrips)
{
  ASSERT_TRUE(Start());
  if (!g_backend_info.supports_primitive_restart)
    return;
  Canvas canvas(3, 1, BEHIND);
  canvas.Use(
      {.rasterization = RenderState::GetNoCullRasterizationState(PrimitiveKind::TriangleStrip)});
  std::vector<Canvas::Vertex> vertices;
  // The vertices zigzag from row 0 to row 1 at x = 0, 1, 2 and 3; both divisions are meant to be
  // whole. The index 0xFFFF ends a strip, so one covers column 0 and the next column 2. Without
  // the cut, triangles would fill column 1 too.
  for (int i = 0; i < 8; i++)
    vertices.push_back(canvas.At(i / 2, i % 2, PAINT));
  canvas.Draw(vertices, std::array<u16, 9>{0, 1, 2, 3, 0xFFFF, 4, 5, 6, 7});

  const Picture picture = canvas.Read();
  for (int x = 0; x < 3; x++)
    ExpectDrawn(picture.At(x, 0), x == 1 ? BEHIND : PAINT);
}

TEST_P(EveryRenderer, DrawsIntoTwoLayersThroughAGeometryShader)
{
  ASSERT_TRUE(Start());
  if (!g_backend_info.supports_geometry_shaders)
    return;
  const auto both_layers =
      g_gfx->CreateShaderFromSource(ShaderStage::Geometry, GeneratePassthroughGeometryShader(1, 1));
  Canvas canvas(2, 1, BEHIND, 2);
  canvas.Use({.pixel_text = "void main() { ocol0 = float4(v_col0.rgb, v_tex0.z); }",
              .geometry_shader = both_layers.get()});
  // One fill has to reach both layers. Its own layer coordinate is 0, so the alpha of 255 that is
  // expected in layer 1 can come from nothing but the geometry shader.
  canvas.Fill(Column(1), PAINT);

  for (const u32 layer : {0, 1})
  {
    const Picture picture = canvas.Read(layer);
    EXPECT_EQ(picture.At(0, 0), BEHIND);
    ExpectDrawn(picture.At(1, 0), {PAINT.r, PAINT.g, PAINT.b, u8(255 * layer)});
  }
}

TEST_P(EveryRenderer, GivesEachDrawItsOwnConstants)
{
  // So that the vertex shader may read the geometry block.
  video.Set(GraphicsSettings::PreferVSForLinePointExpansion, true);
  ASSERT_TRUE(Start());
  const bool with_geometry = g_active_video_settings.ExpandsLinesAndPointsInVertexShader();
  const bool with_custom = g_backend_info.supports_binding_layout;
  // The vertex constants travel as plain numbers in the colour, and the pixel shader divides by
  // 255. Each block thus has one channel of the result: vertex red, geometry green, pixel blue and
  // custom alpha. A block that the renderer lacks is defined as 0, and the loop below keeps its
  // number at 0 to match.
  const std::string vertex_text =
      fmt::format(R"(
UBO_BINDING(std140, 2) uniform VSBlock {{ uint4 vertex_constant; }};
{}
void main()
{{
  gl_Position = rawpos;
  v_tex0 = rawtex0;
  v_col0 = float4(vertex_constant.x, geometry_constant.x, 0, 0);
}})",
                  with_geometry ? "UBO_BINDING(std140, 4) uniform "
                                  "GSBlock { float4 geometry_constant; };"
                                : "#define geometry_constant float4(0)");
  const std::string pixel_text = fmt::format(R"(
UBO_BINDING(std140, 1) uniform PSBlock {{ int4 pixel_constant; }};
{}
void main() {{ ocol0 = float4(v_col0.xy, pixel_constant.x, custom_constant.x) / 255.0; }})",
                                             with_custom ? "UBO_BINDING(std140, 3) uniform "
                                                           "Custom { float4 custom_constant; };"
                                                         : "#define custom_constant float4(0)");

  Canvas canvas(12, 1);
  // Its block has binding 1, the same as the emulated pixel constants, so a utility draw displaces
  // them and the next emulated draw has to get them back.
  const auto utility = canvas.MakePipeline(
      {.pixel_text = "UBO_BINDING(std140, 1) uniform PSBlock { float4 paint; };\n"
                     "void main() { ocol0 = paint; }"});
  const std::unique_ptr<AbstractPipeline> emulated[] = {
      canvas.MakePipeline({.pixel_text = pixel_text,
                           .vertex_text = vertex_text,
                           .usage = AbstractPipelineUsage::GX}),
      canvas.MakePipeline({.pixel_text = pixel_text,
                           .vertex_text = vertex_text,
                           .usage = AbstractPipelineUsage::GXUber})};
  auto& vertex = video.system.GetVertexShaderManager();
  auto& geometry = video.system.GetGeometryShaderManager();
  auto& pixel = video.system.GetPixelShaderManager();
  std::array<float, 4> custom{};
  // The manager gets a view of this local array, so the array must stay alive until the view is
  // cleared after the loop.
  pixel.custom_constants = {reinterpret_cast<const u8*>(custom.data()), sizeof(custom)};
  pixel.custom_constants_dirty = true;
  VertexManagerBase::MarkAllConstantsDirty();

  // One block changes at a time, and utility draws come in between.
  std::vector<Colour> expected;
  for (int x = 0; x < 12; x++)
  {
    // Columns 0 to 3 set one block each, and 4 is a utility draw; then it starts again. Column 5
    // changes the vertex number alone and expects 15, 21, 32 and 43: the other three were sent
    // before the utility draw and must still hold, although nothing marks them as dirty.
    if (x % 5 == 4)
    {
      // Adding x changes the lowest byte of the ARGB number, which is blue: 134 in column 4 and
      // 139 in column 9.
      const ClearColor paint = AbstractGfx::ToClearColor(PAINT.ToARGB() + x);
      g_vertex_manager->UploadUtilityUniforms(&paint, sizeof(paint));
      g_gfx->SetPipeline(utility.get());
      expected.push_back(Colour::FromARGB(PAINT.ToARGB() + x));
    }
    else
    {
      if (x % 5 == 0)
        vertex.constants.components = 10 + x, vertex.dirty = true;
      if (x % 5 == 1)
        geometry.constants.cstereo[0] = with_geometry ? 20 + x : 0, geometry.dirty = true;
      if (x % 5 == 2)
        pixel.constants.color[0][0] = 30 + x, pixel.dirty = true;
      if (x % 5 == 3)
        custom[0] = with_custom ? 40 + x : 0, pixel.custom_constants_dirty = true;
      g_vertex_manager->UploadUniforms();
      // The pipeline changes every three columns and the block every column, so changes of
      // constants fall both together with a change of pipeline and without one.
      g_gfx->SetPipeline(emulated[x / 3 % 2].get());
      expected.push_back({u8(vertex.constants.components), u8(geometry.constants.cstereo[0]),
                          u8(pixel.constants.color[0][0]), u8(custom[0])});
    }
    canvas.Fill(Column(x));
  }
  pixel.custom_constants = {};

  const Picture picture = canvas.Read();
  for (int x = 0; x < 12; x++)
  {
    SCOPED_TRACE(x);
    ExpectDrawn(picture.At(x, 0), expected[x]);
  }
}
