/*
 * Checks the software renderer against Mesa by issuing the same drawing to both and comparing the
 * pixels read back. The fixture's helpers keep the two in step: Clear, Logic, Texture and Draw
 * change the scene and the OpenGL context together, and LargestDifference reads both. State
 * without a helper, such as culling, blending and the depth function, is set by a test in pairs of
 * calls. Results must be equal where only coverage or bits matter, while interpolated, filtered or
 * blended colours get a small tolerance.
 */
#include <cmath>

#include "SoftwareTest.h"
#include "video/FixedFunctionGL.h"

namespace
{
/// In EFB pixels.
struct Corner
{
  float x, y;
  float depth = 0.5f;
  Colour colour{255, 255, 255, 255};
  std::array<float, 2> tex_coord{};
};

/// Draws everything twice: on the software renderer and on llvmpipe.
class MesaAgreement : public SoftwareTest
{
protected:
  static constexpr Cell AREA = {0, 0, 200, 150};

  void Clear()
  {
    scene.Clear(BLACK);
    gl.ClearColor(0, 0, 0, 1);
    gl.Clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
  }

  void Logic(LogicOp op)
  {
    scene.Logic(op);
    gl.Enable(GL_COLOR_LOGIC_OP);
    // Both sides number the sixteen operations alike, from GL_CLEAR on. Xor, for example, is 6 and
    // gives GL_XOR.
    gl.LogicOp(GL_CLEAR + u32(op));
  }

  void Texture(const Picture& picture, WrapMode wrap, bool linear)
  {
    scene.Texture(picture, wrap, linear);
    gl.Enable(GL_TEXTURE_2D);
    gl.TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, picture.width, picture.height, 0, GL_RGBA,
                  GL_UNSIGNED_BYTE, picture.Bytes());
    // OpenGL's default minifying filter needs mipmaps. With level 0 alone the texture would be
    // incomplete, so both filters are set.
    for (const GLenum filter : {GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER})
      gl.TexParameteri(GL_TEXTURE_2D, filter, linear ? GL_LINEAR : GL_NEAREST);
    for (const GLenum axis : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T})
    {
      // Indexed by WrapMode, so the order must stay Clamp, Repeat, Mirror.
      gl.TexParameteri(GL_TEXTURE_2D, axis,
                       std::array{GL_CLAMP_TO_EDGE, GL_REPEAT, GL_MIRRORED_REPEAT}[u32(wrap)]);
    }
  }

  void Draw(GXPrimitive primitive, const std::vector<Corner>& corners)
  {
    std::vector<Scene::Vertex> vertices;
    // Indexed by GXPrimitive, whose first two values both mean quads. Lines and points would index
    // past these five entries.
    gl.Begin(std::array{GL_QUADS, GL_QUADS, GL_TRIANGLES, GL_TRIANGLE_STRIP,
                        GL_TRIANGLE_FAN}[u32(primitive)]);
    for (const Corner& c : corners)
    {
      vertices.push_back({Scene::At(c.x, c.y, c.depth), c.colour, c.tex_coord});
      // Reads four bytes from r on, so the colour must lie in memory as r, g, b, a. Colour and
      // texture coordinate come before the vertex, which takes on the current ones.
      gl.Color4ubv(&c.colour.r);
      gl.TexCoord2f(c.tex_coord[0], c.tex_coord[1]);
      gl.PixelVertex(c.x, c.y, c.depth);
    }
    gl.End();
    scene.Draw(primitive, vertices);
  }

  /// On a grid of sixteenths of a pixel. A coarse one puts many samples on edges.
  std::vector<Corner> RandomCorners(int count, Colour colour, int grid = 1)
  {
    // With a grid of 1, x runs from 9/16 to 199 9/16. With 16, corners lie whole pixels apart, and
    // with 400 they lie 25 pixels apart, but the 9/16 stays.
    const auto place = [&](int size)
    { return float(Random(0, (size - 1) * 16 / grid) * grid + 9) / 16; };
    std::vector<Corner> corners;
    for (int i = 0; i < count; ++i)
      corners.push_back({place(AREA.right), place(AREA.bottom), 0.5f, colour});
    return corners;
  }

  /// One that covers more than 10,000 pixels.
  std::vector<Corner> LargeTriangle()
  {
    while (true)
    {
      // The cross product is twice the area, hence 20,000. It can reach 199 * 149 = 29,651 within
      // the area, so the loop finds one. Large triangles keep the colours and coordinates from
      // changing steeply between pixels.
      const std::vector<Corner> c = RandomCorners(3, WHITE);
      if (std::abs((c[1].x - c[0].x) * (c[2].y - c[0].y) - (c[2].x - c[0].x) * (c[1].y - c[0].y)) >
          20'000)
        return c;
    }
  }

  /// Opaque quads of random colours side by side.
  void DrawBackground()
  {
    // Eight quads 25 pixels wide fill the area. They hide what was there only while blending is
    // off and the logic operation, if on, is Copy, so callers draw them first.
    for (float x = 0; x < AREA.right; x += 25)
    {
      const Colour c = RandomColour();
      Draw(GXPrimitive::Quads, {{x, 0, 0.5f, c},
                                {x + 25, 0, 0.5f, c},
                                {x + 25, AREA.bottom, 0.5f, c},
                                {x, AREA.bottom, 0.5f, c}});
    }
  }

  Picture ReadMesa(const Cell& area)
  {
    Picture picture(area.right, area.bottom);
    const std::vector<u8> bytes = gl.ReadColours(area.right, area.bottom);
    // Only the size of the area counts, as reading starts at the origin. Alpha becomes 255 to
    // match the EFB, whose alpha reads as 1.
    for (std::size_t i = 0; i < picture.pixels.size(); ++i)
      picture.pixels[i] = {bytes[4 * i], bytes[4 * i + 1], bytes[4 * i + 2], 255};
    return picture;
  }

  int LargestDifference()
  {
    const Picture ours = scene.Read(AREA), theirs = ReadMesa(AREA);
    int largest = 0;
    for (std::size_t i = 0; i < ours.pixels.size(); ++i)
      largest = std::max(largest, ours.pixels[i].DistanceTo(theirs.pixels[i]));
    return largest;
  }

  FixedFunctionGL gl{"llvmpipe"};
};

/// With exclusive or, no triangle hides a wrong pixel of another.
TEST_F(MesaAgreement, OnTheCoveredPixelsOfEachPrimitiveAndCullMode)
{
  Logic(LogicOp::Xor);
  for (const CullMode mode : {CullMode::None, CullMode::Back, CullMode::Front, CullMode::All})
  {
    Clear();
    scene.Cull(mode);
    (mode == CullMode::None ? gl.Disable : gl.Enable)(GL_CULL_FACE);
    // The first entry has no effect, since culling is disabled for CullMode::None.
    gl.CullFace(std::array{GL_BACK, GL_BACK, GL_FRONT, GL_FRONT_AND_BACK}[u32(mode)]);
    for (int i = 0; i < 24; ++i)
    {
      // Takes turns between corners at any sixteenth, at whole pixels and at multiples of 25
      // pixels, the last two to make edges run through samples.
      const int grid = std::array{1, 16, 400}[i % 3];
      Draw(GXPrimitive::Triangles, RandomCorners(9, RandomColour(), grid));
      Draw(GXPrimitive::TriangleStrip, RandomCorners(6, RandomColour(), grid));
      Draw(GXPrimitive::TriangleFan, RandomCorners(6, RandomColour(), grid));

      // A parallelogram, since OpenGL may split a quad along either diagonal.
      std::vector<Corner> quad = RandomCorners(4, RandomColour(), grid);
      // The fourth corner is a + c - b. It can land left of or above the screen, and such quads
      // are left out.
      quad[3].x = quad[0].x + quad[2].x - quad[1].x;
      quad[3].y = quad[0].y + quad[2].y - quad[1].y;
      if (quad[3].x >= 1 && quad[3].y >= 1)
        Draw(GXPrimitive::Quads, quad);
    }
    EXPECT_EQ(LargestDifference(), 0) << "cull mode " << u32(mode);
    // Equal pictures could both be empty. The centre must be black if all is culled, and must not
    // be in the other modes.
    EXPECT_EQ(scene.ColourAt(AREA.Centre()) == BLACK, mode == CullMode::All);
  }
}

TEST_F(MesaAgreement, OnVaryingColours)
{
  for (int i = 0; i < 20; ++i)
  {
    std::vector<Corner> corners = LargeTriangle();
    for (Corner& corner : corners)
      corner.colour = RandomColour();
    Draw(GXPrimitive::Triangles, corners);
    // Nothing is cleared between the rounds, so the pixels around a triangle still show the
    // earlier ones and are compared again.
    EXPECT_LE(LargestDifference(), 1);
  }
}

TEST_F(MesaAgreement, OnBlendFactors)
{
  // Of the source; the destination's third and fourth name the source's colour. This EFB's alpha
  // reads as 1.
  const GLenum factors[] = {
      GL_ZERO, GL_ONE, GL_DST_COLOR, GL_ONE_MINUS_DST_COLOR, GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA,
      GL_ONE,  GL_ZERO};
  Clear();
  DrawBackground();
  gl.Enable(GL_BLEND);
  // The first 64 strips pair all eight source factors with all eight destination factors, and the
  // last one subtracts. Strip 19, for instance, has source 2 and destination 3 and covers the rows
  // 38 and 39.
  for (u32 i = 0; i <= 64; ++i)
  {
    const u32 source = i / 8 % 8, destination = i % 8;
    scene.Blend(SrcBlendFactor(source), DstBlendFactor(destination));
    gl.BlendFunc(factors[source], destination == 2   ? GL_SRC_COLOR
                                  : destination == 3 ? GL_ONE_MINUS_SRC_COLOR
                                                     : factors[destination]);
    if (i == 64)
    {
      // Subtracting takes source from destination and ignores the factors: the scene's are both
      // zero at this point, while OpenGL needs GL_ONE for the same result.
      scene.BP(BP_BLEND_MODE, 0x800, 0x800);
      gl.BlendFunc(GL_ONE, GL_ONE);
      gl.BlendEquation(GL_FUNC_REVERSE_SUBTRACT);
    }
    const Colour c = RandomColour();
    const float y = float(2 * i);
    Draw(GXPrimitive::Quads,
         {{0, y, 0.5f, c}, {200, y, 0.5f, c}, {200, y + 2, 0.5f, c}, {0, y + 2, 0.5f, c}});
  }
  EXPECT_LE(LargestDifference(), 2);
}

TEST_F(MesaAgreement, OnLogicOperations)
{
  for (u32 op = 0; op < 16; ++op)
  {
    // Restores plain drawing, so that the operation under test meets a fresh background of many
    // colours.
    Logic(LogicOp::Copy);
    DrawBackground();
    Logic(LogicOp(op));
    Draw(GXPrimitive::Triangles, RandomCorners(9, RandomColour()));
    EXPECT_EQ(LargestDifference(), 0) << "operation " << op;
  }
}

TEST_F(MesaAgreement, OnDepthFunctions)
{
  gl.Enable(GL_DEPTH_TEST);
  for (u32 i = 0; i < 16; ++i)
  {
    Clear();
    scene.BP(BP_PE_CONTROL, i < 8 ? 0 : 0x40);  // late, then early
    for (int n = 0; n < 12; ++n)
    {
      // The first four triangles fill the depth buffer whatever the function, and the other eight
      // are tested against it.
      const CompareMode function = n < 4 ? CompareMode::Always : CompareMode(i % 8);
      scene.DepthTest(function);
      gl.DepthFunc(GL_NEVER + u32(function));
      std::vector<Corner> corners = RandomCorners(3, RandomColour());
      for (Corner& corner : corners)
        corner.depth = 0.25f * float(1 + n % 3);
      Draw(GXPrimitive::Triangles, corners);
    }
    EXPECT_EQ(LargestDifference(), 0) << "function " << i;
  }
}

TEST_F(MesaAgreement, OnTexturesWithEachWrapMode)
{
  for (const WrapMode wrap : {WrapMode::Clamp, WrapMode::Repeat, WrapMode::Mirror})
  {
    // Four pixels to a texel, so that no sample is near a texel's border.
    Texture(Noise(16, 8), wrap, false);
    // Three repeats of 16 texels over 192 pixels, and four of 8 over 128. The negative coordinates
    // and those above 1 bring in the wrap mode.
    Draw(GXPrimitive::Quads, {{0, 0, 0.5f, WHITE, {-1, -2}},
                              {192, 0, 0.5f, WHITE, {2, -2}},
                              {192, 128, 0.5f, WHITE, {2, 2}},
                              {0, 128, 0.5f, WHITE, {-1, 2}}});
    EXPECT_EQ(LargestDifference(), 0) << "nearest, wrap mode " << u32(wrap);

    // Large texels, because values are interpolated 1/16 of a pixel beside the coverage's sample.
    Texture(Noise(4, 2), wrap, true);
    for (int i = 0; i < 4; ++i)
    {
      std::vector<Corner> corners = LargeTriangle();
      for (Corner& corner : corners)
        corner.tex_coord = {float(Random(-50, 150)) / 100, float(Random(-50, 150)) / 100};
      Draw(GXPrimitive::Triangles, corners);
      EXPECT_LE(LargestDifference(), 4) << "linear, wrap mode " << u32(wrap);
    }
    // The quad leaves a margin of the area free. Differences that the linear triangles left there
    // would fail the exact comparison of the next wrap mode.
    Clear();
  }
}

TEST_F(MesaAgreement, OnClippedTrianglesInPerspectiveButForTheirEdges)
{
  Picture ramps(16, 16);
  // Red grows with s and green with t in steps of 17, from 0 to 255. Blue is constant and so marks
  // the covered pixels.
  for (int i = 0; i < 256; ++i)
    ramps.pixels[i] = {u8(i % 16 * 17), u8(i / 16 * 17), 255};
  Texture(ramps, WrapMode::Clamp, true);
  scene.Perspective(1, 100);

  for (int i = 0; i < 6; ++i)
  {
    Clear();
    std::vector<Scene::Vertex> vertices;
    gl.Begin(GL_TRIANGLES);
    for (const std::array<float, 2> tex_coord : {std::array{0.f, 0.f}, {1, 0}, {0, 1}})
    {
      // Round the screen's centre. In every second triangle one corner lies behind the eye.
      const float w = i % 2 == 1 && vertices.empty() ? -2 : float(Random(3, 9));
      const float angle = float(i + 2 * vertices.size());
      // Dividing by a negative w mirrors the corner through the centre, so its projected place is
      // given on the opposite side, far off the screen.
      const float radius = w < 0 ? -2000 : float(Random(330, 600));
      const float x = 320 + radius * std::cos(angle), y = 264 + radius * std::sin(angle);
      // x and y are multiplied by w because the perspective division takes it out again.
      vertices.push_back({{Scene::At(x, y)[0] * w, Scene::At(x, y)[1] * w, -w}, WHITE, tex_coord});
      gl.TexCoord2f(tex_coord[0], tex_coord[1]);
      // The depth for planes at 1 and 100: w = 1 gives 0 and w = 100 gives 0.99 * 100 / 99 = 1.
      gl.PixelVertex(x, y, (1 - 1 / w) * 100 / 99, w);
    }
    gl.End();
    const Picture ours = scene.Draw(GXPrimitive::Triangles, vertices).Read();
    // One column and one row more than the EFB's 640 x 528, because is_near_edge looks at the
    // pixel to the right and the one below.
    const Picture theirs = ReadMesa({0, 0, 641, 529});

    const auto is_near_edge = [&](int x, int y)
    {
      for (int n = 0; n < 9; ++n)
      {
        // The blue of the nine pixels around differs only where the triangle's edge passes, and
        // there the two renderers may disagree.
        if (theirs.At(std::max(x - 1 + n % 3, 0), std::max(y - 1 + n / 3, 0)).b !=
            theirs.At(x, y).b)
          return true;
      }
      return false;
    };
    int wrong = 0;
    for (int y = 0; y < ours.height; ++y)
    {
      for (int x = 0; x < ours.width; ++x)
        wrong += ours.At(x, y).DistanceTo(theirs.At(x, y)) > 2 && !is_near_edge(x, y);
    }
    EXPECT_EQ(wrong, 0) << "triangle " << i;
    // Keeps the test from passing on a triangle that was clipped away.
    EXPECT_GT(std::ranges::count(ours.pixels, 255, &Colour::b), 1000) << "triangle " << i;
  }
}
}  // namespace
