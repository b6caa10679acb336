/*
 * Checks the index lists that are written for runs of each primitive, as plain lists or with
 * restart indices, and with lines and points either plain or expanded into rectangles. Generate
 * makes the indices of one run; Assemble turns them back into triangles as a GPU would, and Expect
 * works out the same triangles from the primitive's definition alone. The remaining tests compare
 * literal lists and probe the limits on room and on index values.
 */
#include "VideoCommon/Draw/IndexGenerator.h"

#include <algorithm>
#include <array>
#include <vector>

#include <gtest/gtest.h>

#include "AlertRecorder.h"

using enum GXPrimitive;
using Indices = std::vector<u16>;
using Triangle = std::array<u32, 3>;

namespace
{
constexpr u16 R = IndexGenerator::RESTART_INDEX;
// Any start but 0 shows up a writer that ignores the vertices before the run.
constexpr u32 FIRST = 10;

Indices Generate(GXPrimitive primitive, u32 count, bool restart, bool expand = false)
{
  // Six indices for a vertex is the most, for a point as two triangles. The extra one keeps the
  // buffer from being empty when the count is 0.
  Indices indices(6 * count + 1);
  IndexGenerator generator;
  generator.SelectWriters(restart, expand);
  generator.Start(indices.data());
  generator.SkipVertices(FIRST);
  generator.AddRun(primitive, count);
  // Vertices that complete no primitive, like the fifth of a run of lines, are counted too.
  EXPECT_EQ(generator.GetVertexCount(), FIRST + count);
  indices.resize(generator.GetIndexCount());
  return indices;
}

/// Starts at the lowest index, and keeps the winding.
Triangle MakeTriangle(u32 a, u32 b, u32 c)
{
  Triangle triangle{a, b, c};
  // A rotation keeps the cyclic order, so 12, 11, 13 becomes 11, 13, 12. Sorting would lose the
  // winding.
  std::ranges::rotate(triangle, std::ranges::min_element(triangle));
  return triangle;
}

/// As a GPU reads them.
std::vector<Triangle> Assemble(const Indices& in, bool as_strips)
{
  std::vector<Triangle> triangles;
  u32 length = 0;
  for (std::size_t i = 0; i < in.size(); ++i)
  {
    // The length counts from the last restart. In a strip each index from the third on completes a
    // triangle, and every second triangle has its first two indices swapped: 10, 11, 12, 13 gives
    // (10, 11, 12) and then (12, 11, 13).
    length = in[i] == R ? 0 : length + 1;
    if (as_strips && length >= 3 && length % 2 == 0)
      triangles.push_back(MakeTriangle(in[i - 1], in[i - 2], in[i]));
    else if (as_strips ? length >= 3 : length % 3 == 0)
      triangles.push_back(MakeTriangle(in[i - 2], in[i - 1], in[i]));
  }
  return triangles;
}

/// The triangle, if any, that each vertex completes.
std::vector<Triangle> Expect(GXPrimitive primitive, u32 count)
{
  std::vector<Triangle> triangles;
  // Vertex i of the run has the index v. A quad gives a triangle at its third vertex and another
  // at its fourth, 10, 11, 12 and 10, 12, 13, so a last quad of only three vertices still gives
  // one.
  for (u32 i = 2, v = FIRST + 2; i < count; ++i, ++v)
  {
    if (primitive == TriangleFan)
      triangles.push_back({FIRST, v - 1, v});
    else if (primitive == TriangleStrip)
      triangles.push_back(i % 2 ? Triangle{v - 2, v, v - 1} : Triangle{v - 2, v - 1, v});
    else if (i % (primitive == Triangles ? 3 : 4) == 2)
      triangles.push_back({v - 2, v - 1, v});
    else if (primitive != Triangles && i % 4 == 3)
      triangles.push_back({v - 3, v - 1, v});
  }
  return triangles;
}
}  // namespace

TEST(IndexGenerator, BothFormsGiveThePrimitivesTrianglesInOrderAndWinding)
{
  for (const GXPrimitive primitive : {Quads, Quads2, Triangles, TriangleStrip, TriangleFan})
  {
    for (u32 count = 0; count < 20; ++count)
    {
      for (const bool restart : {false, true})
      {
        // A second run must not join the first.
        Indices indices = Generate(primitive, count, restart);
        EXPECT_TRUE(!restart || indices.empty() || indices.back() == R);
        EXPECT_EQ(Assemble(indices, restart), Expect(primitive, count))
            << "primitive " << u32(primitive) << ", " << count << " vertices, restart " << restart;
      }
    }
  }
}

TEST(IndexGenerator, WritesLinesAndPointsPlainOrAsRectangles)
{
  // An expanded vertex owns four indices from four times its number, so vertex 10 has 40 to 43. A
  // line takes the first two of its start and the last two of its end, which lets a vertex inside
  // a line strip serve two lines. A point takes all four.
  const struct
  {
    GXPrimitive primitive;
    u32 count;
    bool restart, expand;
    Indices indices;
  } cases[] = {
      {Lines, 5, true, false, {10, 11, 12, 13}},
      {LineStrip, 3, true, false, {10, 11, 11, 12}},
      {Points, 2, true, false, {10, 11}},
      {Lines, 5, true, true, {40, 41, 46, 47, R, 48, 49, 54, 55, R}},
      {LineStrip, 3, false, true, {40, 41, 46, 41, 46, 47, 44, 45, 50, 45, 50, 51}},
      {LineStrip, 1, true, true, {}},
      {Points, 2, true, true, {40, 41, 42, 43, R, 44, 45, 46, 47, R}},
      {Points, 1, false, true, {40, 41, 42, 41, 42, 43}},
  };
  for (const auto& c : cases)
    EXPECT_EQ(Generate(c.primitive, c.count, c.restart, c.expand), c.indices) << &c - cases;
}

TEST(IndexGenerator, TheLongestRunFitsTheRoom)
{
  for (u32 variant = 0; variant < 4 * 8; ++variant)
  {
    // The two low bits choose the form, and the rest is the primitive, 0 to 7.
    const bool restart = variant & 1, expand = variant & 2;
    const GXPrimitive primitive = GXPrimitive(variant / 4);
    IndexGenerator generator;
    generator.SelectWriters(restart, expand);
    for (u32 room = 1; room < 40; ++room)
    {
      const u32 longest = generator.GetLongestRun(primitive, room);
      EXPECT_LE(Generate(primitive, longest, restart, expand).size(), room) << variant;
      // Five more vertices complete at least one more primitive of any kind, so a limit that is
      // far too low fails here.
      EXPECT_GT(Generate(primitive, longest + 5, restart, expand).size(), room) << variant;
    }
  }
}

TEST(IndexGenerator, NoExpandedIndexReachesTheRestartIndex)
{
  AlertRecorder alerts;
  IndexGenerator generator;
  generator.SelectWriters(true, true);
  // Expanded, vertex 0x3FFE ends at index 0xFFFB, while 0x3FFF would end at 0xFFFF, the restart
  // index, so one point is left. Quads are not expanded and have 0xFFFF - 0x3FFE = 0xC001 indices
  // left.
  generator.SkipVertices(0x3FFE);
  EXPECT_EQ(generator.GetRemainingIndices(Points), 1u);
  EXPECT_EQ(generator.GetRemainingIndices(Quads), 0xC001u);
  generator.SkipVertices(2);
  EXPECT_EQ(generator.GetRemainingIndices(Lines), 0u);
  EXPECT_EQ(alerts.Take(),
            "GetRemainingIndices would overflow; we've already written too many "
            "indices? base index 16384 > max index 16383\n");
}
