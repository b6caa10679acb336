/*
 * Feeds runs of vertices and register writes to the vertex manager and checks what reaches a
 * recording backend. Runs gather in a pending batch that goes out on a flush, or earlier when a
 * following run or a poke cannot share it, so tests compare index counts, call order, logs and
 * alerts. Capabilities are set before Start and active settings after it. Tests of frame-wide
 * behaviour trigger the frame events by hand.
 */
#include "Core/HW/TimerUnit.h"
#include "RecordedDraws.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/EFB/EFBInterface.h"
#include "VideoCommon/Gfx/BoundingBox.h"
#include "VideoCommon/Present/PresentInfo.h"
#include "VideoCommon/VideoEvents.h"

using enum GXPrimitive;
using testing::ElementsAre;
using testing::FloatNear;
using testing::HasSubstr;
using testing::IsEmpty;

namespace
{
constexpr u32 CULL_ALL = 3 << 14, FREEZE_DEPTH = 1 << 19;

class VertexManagerTest : public RecordedDraws
{
protected:
  void StartWithExpansion()
  {
    backend.capabilities.supports_vs_line_point_expand = true;
    Start();
  }

  /// After which of the next `count` draws the work is submitted.
  std::vector<u32> DrawAndListSubmissions(u32 count)
  {
    std::vector<u32> submissions;
    for (u32 draw = 1; draw <= count; ++draw)
    {
      // Forgetting the earlier calls first ties a Flush to the very draw that caused it.
      backend.Forget();
      DrawTriangles();
      if (backend.Count("Flush") != 0)
        submissions.push_back(draw);
    }
    return submissions;
  }

  /// The host samples it a twelfth of a pixel further on, and it is lifted by a little more than 4.
  void ExpectFrozenPlane(float along_x, float along_y, float at_origin) const
  {
    EXPECT_THAT(std::span(ps.czslope).first(3),
                ElementsAre(FloatNear(along_x, 1e-5f), FloatNear(along_y, 1e-5f),
                            FloatNear(at_origin + (along_x + along_y) / 12 - 4, 0.05f)));
  }

  VideoEvents& events = video.system.GetVideoEvents();
};
}  // namespace

TEST_F(VertexManagerTest, ABatchEndsWithItsKindOfPrimitiveOrWithItsIndices)
{
  // Quads and fans both become triangles and share a batch of 6 + 3 indices. The lines need a new
  // one, with 2 indices for the pair and 4 for the strip's two segments.
  AddAtOrigin(Quads, 4);
  AddAtOrigin(TriangleFan, 3);
  AddAtOrigin(Lines, 2);
  AddAtOrigin(LineStrip, 3);
  EXPECT_THAT(backend.draws.at(0).indices, ElementsAre(0, 1, 2, 0, 2, 3, 4, 5, 6));
  EXPECT_THAT(TakeIndexCounts(), ElementsAre(9, 6));
  EXPECT_EQ(g_vertex_manager->GetPipelineKey().rasterization_state.primitive_type,
            PrimitiveKind::Lines);

  // The first two runs fill a batch to exactly 0xFFFF indices, so the next point opens another,
  // behind which the last run no longer fits.
  for (const u32 count : {0xFFFE, 1, 1, 0xFFFF})
    AddAtOrigin(Points, count);
  EXPECT_THAT(TakeIndexCounts(), ElementsAre(0xFFFF, 1, 0xFFFF));

  // Of a buffer that holds five of these vertices.
  for (int run = 0; run < 2; ++run)
  {
    g_vertex_manager->PrepareForAdditionalData(Points, 3, 3'000'000, false);
    g_vertex_manager->AddRun(Points, 3, 3'000'000);
  }
  EXPECT_THAT(TakeIndexCounts(), ElementsAre(3, 3));
}

TEST_F(VertexManagerTest, PokesAreDrawnBeforeTheNextGeometry)
{
  AddAtOrigin(Triangles, 3);
  g_efb_interface->PokeColor(1, 1, 0);
  AddAtOrigin(Triangles, 6);
  // Adding the six has pushed out the first batch and the poke, but they are still pending
  // themselves. The poke draws without indices, hence the 0 between 3 and 6.
  EXPECT_EQ(backend.draws.size(), 2u);
  EXPECT_THAT(TakeIndexCounts(), ElementsAre(3, 0, 6));
}

TEST_F(VertexManagerTest, ARunWithoutVerticesAddsNoRestartIndex)
{
  backend.capabilities.supports_primitive_restart = true;
  Start();
  // Positions are now one-byte indices, and a vertex with index 0xFF is skipped. The last run
  // keeps three of its four vertices and adds one restart index, which makes 4; the two runs
  // before it add nothing.
  WriteCP(CP_DESCRIPTOR_LOW, 0x400);
  DrawVertices(TriangleStrip, 0, 0, {});
  DrawVertices(TriangleStrip, 0, 3, Bytes{0xFF, 0xFF, 0xFF});
  DrawVertices(TriangleStrip, 0, 4, Bytes{0, 0xFF, 0, 0});
  EXPECT_THAT(TakeIndexCounts(), ElementsAre(4));
}

TEST_F(VertexManagerTest, LongRunsOfExpandedLinesAndPointsAreCutWithoutLoss)
{
  StartWithExpansion();
  constexpr u32 count = 40'001;
  Floats positions(3 * count);
  for (u32 i = 0; i < count; ++i)
    positions[3 * i] = float(i);

  for (const GXPrimitive primitive : {Lines, LineStrip, Points})
  {
    // More vertices than expanded lines may have are no reason for an alert.
    AddAtOrigin(Triangles, 30'000);
    Flush();
    backend.Forget();
    Add(primitive, positions);
    Flush();

    const u32 step = primitive == Lines ? 2 : 1, length = primitive == Points ? 0 : 1;
    u32 next = 0;
    for (const RecordingBackend::Draw& draw : backend.draws)
    {
      const Floats vertices = AsFloats(draw.vertices);
      // Six indices make one expanded line or point. They count four corners to each source
      // vertex, so a quarter of an index names the vertex, whose x is its own number. `next` runs
      // on across draws: a strip has to repeat the vertex at a cut, or the line there would be
      // lost.
      for (std::size_t i = 0; i < draw.indices.size(); i += 6, next += step)
      {
        ASSERT_EQ(vertices.at(draw.indices[i] / 4 * 3), next);
        ASSERT_EQ(vertices.at(draw.indices[i + 5] / 4 * 3), next + length);
      }
    }
    EXPECT_EQ(next, count - length);
  }
}

TEST_F(VertexManagerTest, AlertsWhenNoBatchCouldHoldARun)
{
  DrawTriangles();
  g_vertex_manager->PrepareForAdditionalData(Points, 0x40001, 64, false);
  const std::string alerts = video.TakeAlerts();
  EXPECT_THAT(alerts, HasSubstr("Too few remaining index values (262145 > 65535)"));
  EXPECT_THAT(alerts, HasSubstr("for all indices! (262145 > 262144)"));
  EXPECT_THAT(alerts, HasSubstr("for all vertices! (16777284 > 16777216)"));
}

TEST_F(VertexManagerTest, CulledAndVisibleRunsDoNotShareABatch)
{
  AddAtOrigin(Triangles, 3);
  // The culled run draws nothing but still ends the batch, so 3 and 9 stay apart instead of making
  // 12.
  g_vertex_manager->PrepareForAdditionalData(Triangles, 6, 12, true);
  g_vertex_manager->AddRun(Triangles, 6, 12);
  AddAtOrigin(Triangles, 9);
  EXPECT_THAT(TakeIndexCounts(), ElementsAre(3, 9));

  WriteBP(BP_GEN_MODE, CULL_ALL);
  AddAtOrigin(Triangles, 3);
  AddAtOrigin(Lines, 2);
  EXPECT_THAT(TakeIndexCounts(), ElementsAre(2));
}

TEST_F(VertexManagerTest, DropsABatchWhoseStageCountsDisagreeOrAreTooLarge)
{
  const struct
  {
    // The low four bits of `gen_mode` count the texgens and the bits above them the colours, so
    // 0x20 means 2 colours. The last two cases agree with XF but exceed the limits.
    u32 xf_texgens, xf_colors, gen_mode;
    const char* complaint;
  } cases[] = {
      {2, 0, 0x01, "2/1 texgens, 0/0 colors"},
      {0, 1, 0x20, "0/0 texgens, 1/2 colors"},
      {9, 0, 0x09, "9 texgens"},
      {0, 3, 0x30, "3 colors"},
  };
  for (const auto& c : cases)
  {
    WriteWord(XF_NUM_TEXGENS, c.xf_texgens);
    WriteWord(XF_NUM_CHANNELS, c.xf_colors);
    WriteBP(BP_GEN_MODE, c.gen_mode);
    DrawTriangles();
    EXPECT_THAT(TakeIndexCounts(), IsEmpty());
    EXPECT_THAT(video.TakeLog(), HasSubstr(c.complaint));
  }
}

TEST_F(VertexManagerTest, TellsOfTheFirstDrawUntilSomethingIsDrawn)
{
  u32 calls = 0;
  const auto hook = events.first_draw.AddHook([&] { ++calls; });
  // Two vertices make no triangle, so this flush tells of a first draw without drawing. The first
  // of the three real draws therefore tells of it again, and the other two do not.
  AddAtOrigin(Triangles, 2);
  Flush();
  DrawTriangles(3);
  EXPECT_EQ(calls, 2u);
  events.frame_end.Trigger();
  DrawTriangles(2);
  EXPECT_EQ(calls, 3u);
}

TEST_F(VertexManagerTest, FreezesTheDepthOfTheLastTriangleEvenOfACulledOne)
{
  // On the screen: (320, 240, 500), (480, 240, 750), (320, 120, 250).
  WriteBP(BP_GEN_MODE, CULL_ALL);
  // The strip's last three vertices form the triangle that counts. Its z grows by 250 over 160
  // pixels along x and over 120 along y, so at the origin it is 500 - 500 - 500 = -500.
  Add(TriangleStrip, {9, 9, 9, 0, 0, -0.5, 0.5, 0, -0.25, 0, 0.5, -0.75});
  WriteBP(BP_GEN_MODE, 0);
  Add(Lines, {1, 2, 3, 4, 5, 6, 7, 8, 0, 1, 1, 1});
  DrawTriangles();  // has no area
  // A triangle that comes while the depth is frozen must not replace the plane, although this one
  // has an area.
  WriteBP(BP_GEN_MODE, FREEZE_DEPTH | CULL_ALL);
  Add(Triangles, {0, 0, 0, 1, 0, 0, 0, 1, 0});
  WriteBP(BP_GEN_MODE, FREEZE_DEPTH);
  EXPECT_EQ(ps.czslope, float4{});

  DrawTriangles();
  ExpectFrozenPlane(250 / 160.f, 250 / 120.f, -500);
}

TEST_F(VertexManagerTest, FrozenDepthFollowsEachVertexsOwnMatrix)
{
  WriteFloats(XF_POSITION_MATRICES + 12, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, -0.5});
  Add(Points, {1, 2, 3});  // leaves a z in the cache
  WriteCP(CP_DESCRIPTOR_LOW, 0x201);
  WriteCP(CP_GROUP_A, 0);
  // Each vertex is a matrix index, x and y. Only the second uses the matrix above, so it has depth
  // 500 at x = 640 while the others have 1000 at x = 320; carried on to x = 0 that gives 1500. The
  // missing z counts as 0, not as the 3 from before.
  DrawVertices(Triangles, 0, 3, Bytes{0, 0, 0, 3, 1, 0, 0, 0, 1});
  WriteBP(BP_GEN_MODE, FREEZE_DEPTH);
  DrawVertices(Points, 0, 1, Bytes(3));
  Flush();
  ExpectFrozenPlane(-500 / 320.f, 0, 1500);
}

TEST_F(VertexManagerTest, FindsTheTextureUnitsThatTheStagesSample)
{
  WriteBP(BP_GEN_MODE, 2 << 16 | 2 << 10);  // three stages, two indirect ones
  WriteBP(BP_TEV_ORDERS, 0x41 | 0x02 << 12);
  WriteBP(BP_TEV_ORDERS + 1, 0x43 | 0x44 << 12);
  WriteBP(BP_INDIRECT_REFERENCE, 5 | 6 << 6 | 7 << 12);
  WriteBP(BP_TEV_INDIRECT + 1, 1 | 1 << 7);
  WriteBP(BP_TEV_INDIRECT + 2, 2 | 1 << 9);
  WriteBP(BP_TEV_INDIRECT + 3, 0 | 1 << 9);
  // Units 1 and 3 come from the orders of stages 0 and 2, and 6 from the indirect stage that stage
  // 1 uses. Unit 2 is not enabled, 4 and 7 belong to stages beyond the counts, and 5 is wanted
  // only by the unused fourth stage.
  EXPECT_EQ(VertexManagerBase::GetUsedTextureUnits(), 0b0100'1010);
}

TEST_F(VertexManagerTest, TheBoundingBoxIsWrittenBeforeTheQueryBegins)
{
  backend.capabilities.supports_bounding_box = true;
  Start();
  g_active_video_settings.bounding_box_enabled = true;
  g_active_video_settings.perf_queries_enabled = true;
  g_bounding_box->Enable();
  g_bounding_box->Set(1, 7);
  WriteBP(BP_PE_CONTROL, 1 << 6);
  DrawTriangles();
  const std::vector<std::string> calls = backend.Calls();
  EXPECT_THAT(std::span(calls).last(4), ElementsAre("WriteBoundingBox from 1: 7", "EnableQuery 0",
                                                    "DrawIndexed 3 indices", "DisableQuery 0"));
}

TEST_F(VertexManagerTest, ModsGetTheTimeOfTheLastPresentedFrame)
{
  g_active_video_settings.graphics_mods_enabled = true;
  DrawTriangles();
  backend.Forget();
  events.after_present.Trigger(
      {.emulated_ticks = u64(video.system.GetTimerUnit().GetTicksPerSecond()) * 5 / 2});
  // Both draws see the same 2.5 seconds, so the pixel constants are uploaded for the first one
  // alone.
  DrawTriangles(2);
  EXPECT_EQ(ps.time_ms, 2500u);
  EXPECT_THAT(backend.Calls("UploadUniforms"), ElementsAre("UploadUniforms pixel"));
}

TEST_F(VertexManagerTest, SubmitsAheadOfWhereTheLastFrameWaitedForTheGPU)
{
  g_active_video_settings.defer_efb_copies = false;
  DrawTriangles(5);
  g_vertex_manager->RecordCPUAccess();
  DrawTriangles(35);
  g_vertex_manager->OnEFBCopyToMemory();
  DrawTriangles(260);
  g_vertex_manager->RecordCPUAccess();
  events.frame_end.Trigger();
  // The waits came after draws 5, 40 and 300, as a copy that is not deferred counts as one. Five
  // draws are too few for a submission, 20 is halfway to 40, and the 260 draws from there are
  // split every 100.
  EXPECT_THAT(DrawAndListSubmissions(350), ElementsAre(20, 140, 240));
  events.frame_end.Trigger();
  EXPECT_THAT(DrawAndListSubmissions(30), IsEmpty());
}

TEST_F(VertexManagerTest, SubmitsDeferredCopiesButNotForAFewDraws)
{
  g_active_video_settings.defer_efb_copies = true;
  DrawTriangles(9);
  g_vertex_manager->OnEFBCopyToMemory();
  EXPECT_EQ(backend.Count("Flush"), 0u);
  EXPECT_THAT(DrawAndListSubmissions(21), ElementsAre(11));
  // More than a few draws have passed since the last copy, so this one is submitted at once. The
  // helper forgot all calls before its last draw, which leaves this Flush as the only one counted.
  g_vertex_manager->OnEFBCopyToMemory();
  EXPECT_EQ(backend.Count("Flush"), 1u);
  EXPECT_THAT(DrawAndListSubmissions(21), IsEmpty());
}

TEST_F(VertexManagerTest, UtilityVerticesGoToTheBackendUnchanged)
{
  const Bytes vertices{1, 2, 3, 4, 5, 6};
  const std::vector<u16> indices{2, 0, 1, 1};
  u32 base_vertex, base_index;
  g_vertex_manager->UploadUtilityVertices(vertices.data(), 2, 3, indices.data(), 4, base_vertex,
                                          base_index);
  EXPECT_EQ(backend.current.vertices, vertices);
  EXPECT_EQ(backend.current.indices, indices);

  g_vertex_manager->UploadUtilityVertices(vertices.data(), 0x1000, 0x1001, nullptr, 0, base_vertex,
                                          base_index);
  EXPECT_THAT(video.TakeAlerts(), HasSubstr("copy_size) <= m_end_buffer_pointer"));
}
