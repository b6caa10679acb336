/*
 * Checks the decision to skip a run of vertices when none of its triangles can be seen. Random
 * runs go through the software renderer, whose counters tell whether any triangle was left, and
 * each variant of the cull must give the same answer for the same loaded vertices. Fixed cases
 * then settle the borders, where a wrong skip would lose something visible. The last test looks at
 * the recorded draw to see what a skipped run leaves behind. Registers and statistics are global,
 * so state is set before each draw.
 */
#include <cmath>
#include <random>

#include "Common/CPUInfo.h"
#include "RecordedDraws.h"
#include "VideoCommon/Draw/VertexFormatCache.h"
#include "VideoCommon/Draw/VertexLoader.h"
#include "VideoCommon/Overlay/Statistics.h"

using enum GXPrimitive;
using testing::ElementsAre;

namespace
{
class CPUCullTest : public RecordedDraws
{
protected:
  /// One for each set of kernels that this processor can run.
  static std::vector<CPUCull> MakeEveryVariant()
  {
    using Common::CPUInfo;
    CPUInfo cpu;
    std::vector<CPUCull> variants;
    variants.emplace_back().Init(cpu);
    // Features add up from one variant to the next, as far as this processor has them. If one is
    // lacking, the variant repeats the one before.
    for (const auto feature :
         {&CPUInfo::has_sse3, &CPUInfo::has_sse41, &CPUInfo::has_avx, &CPUInfo::has_fma})
    {
      cpu.*feature = cpu_info.*feature;
      variants.emplace_back().Init(cpu);
    }
    return variants;
  }
};
}  // namespace

TEST_F(CPUCullTest, EveryKernelAgreesWithTheSoftwareRenderer)
{
  ASSERT_TRUE(video.Start(SOFTWARE));
  SetUpRegisters();
  WriteFloats(XF_PROJECTION, {1.5, 0.1f, 2, -0.2f, -0.01f, -0.5});
  WriteWord(XF_PROJECTION_TYPE, 0);

  std::mt19937 random(7);
  const auto number = [&] { return std::uniform_real_distribution<float>(-1, 1)(random); };
  // Everything stays between the near and the far plane, which the cull doesn't look at.
  for (u32 matrix = 0; matrix < 4; ++matrix)
  {
    // The inputs lie within 1 of zero, so z ends up between -8 and -2.
    WriteFloats(matrix * 12, {number(), number(), number(), 3 * number(), number(), number(),
                              number(), 3 * number(), number(), number(), number(), -5});
  }

  std::vector<CPUCull> variants = MakeEveryVariant();
  u32 culled_runs = 0;
  constexpr u32 rounds = 3000;
  for (u32 round = 0; round < rounds; ++round)
  {
    const bool has_z = random() % 2, per_vertex = random() % 2;
    const auto primitive = GXPrimitive(random() % 5);
    const auto mode = CullMode(random() % 4);
    const u16 count = u16(2 + random() % 6);
    WriteCP(CP_DESCRIPTOR_LOW, 0x200 | per_vertex);
    WriteCP(CP_GROUP_A, 8 | has_z);
    WriteCP(CP_MATRIX_INDEX_A, random() % 4 * 3);
    WriteBP(BP_GEN_MODE, u32(mode) << 14);
    // The sign of the height turns the picture over and with it the winding, so both facings meet
    // each cull mode.
    WriteFloats(XF_VIEWPORT, {320, random() % 2 ? 240.f : -240.f});

    Bytes source;
    for (u32 i = 0; i < count; ++i)
    {
      // The matrix index comes before the position in the vertex data.
      if (per_vertex)
        source.push_back(u8(random() % 4 * 3));
      for (const u8 byte :
           BigEndian(has_z ? Floats{number(), number(), number()} : Floats{number(), number()}))
        source.push_back(byte);
    }

    Statistics& counted = g_video_statistics;
    counted.ResetFrame();
    DrawVertices(primitive, 0, count, source);
    Flush();
    // Two vertices make no triangle: 0 == 0 + 0 counts as culled.
    const bool culled =
        counted.triangles_in == counted.triangles_rejected + counted.triangles_culled;
    culled_runs += culled;

    const VertexLoader& loader = VertexFormatCache::GetLoader(0);
    Bytes vertices(count * loader.GetDeclaration().stride + 4, 0xFF);
    loader.Load(source.data(), count, vertices.data());
    for (CPUCull& cull : variants)
    {
      ASSERT_EQ(cull.AreAllCulled(primitive, mode, loader.GetDeclaration(), vertices.data(), count),
                culled)
          << "round " << round << ", variant " << &cull - variants.data();
    }
  }
  // Between 750 and 2250 of the 3000 runs, so a cull with one constant answer couldn't pass.
  EXPECT_GT(culled_runs, rounds / 4);
  EXPECT_LT(culled_runs, rounds * 3 / 4);
}

TEST_F(CPUCullTest, DecidesTheBorderCases)
{
  g_active_video_settings.cpu_cull = true;
  const struct
  {
    const char* what;
    GXPrimitive primitive;
    Floats positions;
    bool drawn;
  } cases[] = {
      {"on the right plane", Triangles, {1, 0, 0, 2, 0, 0, 2, 1, 0}, false},
      {"on the left plane", Triangles, {-1, 0, 0, -2, 0, 0, -2, 1, 0}, true},
      {"beyond the far plane", Triangles, {0, 0, 9, 1, 0, 9, 0, 1, 9}, true},
      {"no area", Triangles, {0, 0, 0, 0.25, 0.25, 0, 0.5, 0.5, 0}, false},
      {"not a number", Triangles, {NAN, 0, 0, 2, 0, 0, 2, 1, 0}, true},
      {"a line", Lines, {2, 0, 0, 3, 0, 0}, true},
  };
  for (const auto& c : cases)
  {
    Add(c.primitive, c.positions);
    // A culled run leaves no draw, hence no index counts.
    EXPECT_EQ(!TakeIndexCounts().empty(), c.drawn) << c.what;
  }
}

TEST_F(CPUCullTest, ACulledRunKeepsItsVerticesAndSeesTheNewestProjection)
{
  g_active_video_settings.cpu_cull = true;
  DrawTriangles();
  // Shifts x by 5: the first triangle moves to 5..6, out of view, and the second to 0..1.
  WriteFloats(XF_PROJECTION, {1, 5});
  Add(Triangles, {0, 0, 0, 1, 0, 0, 0, 1, 0});
  Add(Triangles, {-5, 0, 0, -4, 0, 0, -5, 1, 0});
  Flush();
  ASSERT_EQ(backend.draws.size(), 1u);
  EXPECT_THAT(backend.draws[0].indices, ElementsAre(3, 4, 5));
  // Six vertices of three floats: the culled ones stay in the buffer, and only the indices leave
  // them out.
  EXPECT_EQ(backend.draws[0].vertices.size(), 6u * 12);
}
