/*
 * Records draws, copies, clears and dispatches without a window and checks what becomes of them.
 * The tests look from three sides: at the pixels read back, at the number of Vulkan calls that
 * Wrapped objects count, and at the complaints of the validation layers. A Wrapped object counts
 * from its construction on, so where it stands among the other statements decides which calls
 * belong to the result. Work is only recorded at first, and a flush, a wait or a readback sends it
 * to the GPU.
 */
#include <map>
#include <tuple>

#include "Core/Config/GraphicsSettings.h"
#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/Commands/StateTracker.h"
#include "VideoBackends/Vulkan/Resources/StagingBuffer.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Gfx/BoundingBox.h"
#include "VideoCommon/Gfx/ConfigChange.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Gfx/PerfQueryBase.h"
#include "Wrapped.h"
#include "video/Scene.h"
#include "video/suite/Canvas.h"

using namespace Vulkan;
using testing::Each;
using testing::HasSubstr;

namespace
{
constexpr Colour PAINT{200, 100, 30}, GROUND{10, 60, 220, 128};

class VulkanRecording : public testing::Test
{
protected:
  void SetUp() override { ASSERT_TRUE(video.Start(VULKAN)); }

  TestVideo video;
};
}  // namespace

TEST_F(VulkanRecording, TheJudgeSeesARaceBetweenTheTwoCommandBuffers)
{
  const auto buffer =
      StagingBuffer::Create(StagingBufferType::Readback, 16, VK_BUFFER_USAGE_TRANSFER_DST_BIT);
  const auto source =
      StagingBuffer::Create(StagingBufferType::Upload, 16, VK_BUFFER_USAGE_TRANSFER_SRC_BIT);
  const VkBufferCopy region{.size = 16};
  // Both copies write the same 16 bytes with no barrier between them. The second command buffer is
  // fetched through LeaveRenderPass() because Vulkan forbids copies inside a render pass. If the
  // complaint stayed away, the other tests couldn't rely on the validation to find such a race.
  for (const VkCommandBuffer cmd : {g_vk_cmd_manager->TakeUploadCommandBuffer(),
                                    StateTracker::GetInstance()->LeaveRenderPass()})
    vkCmdCopyBuffer(cmd, source->GetBuffer(), buffer->GetBuffer(), 1, &region);
  g_gfx->WaitForGPUIdle();
  EXPECT_THAT(video.TakeComplaints(), HasSubstr("WRITE_AFTER_WRITE"));
}

TEST_F(VulkanRecording, ARepeatedDrawSendsNothingButTheDraw)
{
  Canvas canvas(4, 4);
  const auto texture = MakeTexture({1, 1, PAINT});
  for (const auto usage : {AbstractPipelineUsage::GX, AbstractPipelineUsage::Utility})
  {
    const auto pipeline = canvas.MakePipeline({.pixel_text = TEXTURED, .usage = usage});
    const auto draw = [&]
    {
      canvas.Bind();
      g_gfx->SetPipeline(pipeline.get());
      g_gfx->SetTexture(0, texture.get());
      g_gfx->SetSamplerState(0, RenderState::GetLinearSamplerState());
      g_vertex_manager->UploadUniforms();
      canvas.Fill({0, 0, 4, 4});
    };
    // The first draw sets all the state and stays uncounted, as the counters below don't exist
    // yet.
    draw();

    const Wrapped<vkCmdDrawIndexed> draws;
    // Kept apart from the other counters because new uniforms are allowed to bind the sets again,
    // at another offset, but not to cause any of the other calls.
    const Wrapped<vkCmdBindDescriptorSets> set_binds;
    const std::tuple<Wrapped<vkCmdBindPipeline>, Wrapped<vkCmdBindVertexBuffers>,
                     Wrapped<vkCmdBindIndexBuffer>, Wrapped<vkCmdSetViewport>,
                     Wrapped<vkCmdSetScissor>, Wrapped<vkCmdBeginRenderPass>,
                     Wrapped<vkCmdPipelineBarrier>, Wrapped<vkAllocateDescriptorSets>,
                     Wrapped<vkUpdateDescriptorSets>>
        others;
    const auto other_calls = [&]
    { return std::apply([](const auto&... each) { return (each.calls + ...); }, others); };
    draw();
    EXPECT_EQ(draws.calls, 1);
    EXPECT_EQ(set_binds.calls + other_calls(), 0);

    // New uniforms cost one bind more.
    if (usage == AbstractPipelineUsage::GX)
    {
      VertexManagerBase::MarkAllConstantsDirty();
      draw();
      EXPECT_EQ(set_binds.calls, 1);
      EXPECT_EQ(other_calls(), 0);
    }
  }
}

TEST_F(VulkanRecording, FullDescriptorPoolsAreMergedAndNoneSkipsTheDraw)
{
  Canvas canvas(3, 1, GROUND);
  canvas.Use({.pixel_text = TEXTURED});
  const std::unique_ptr<AbstractTexture> textures[] = {MakeTexture({1, 1, PAINT}),
                                                       MakeTexture({1, 1, PAINT})};
  // The two textures alternate, so no draw can go on with the descriptor set of the draw before.
  auto draw = [&, count = 0](int x) mutable
  {
    g_gfx->SetTexture(0, textures[count++ % 2].get());
    canvas.Fill({x, 0, x + 1, 1});
  };

  std::map<VkDescriptorPool, int> taken;
  const Wrapped<vkAllocateDescriptorSets> two_in_a_pool(
      [&](VkDevice device, const VkDescriptorSetAllocateInfo* info, VkDescriptorSet* set)
      {
        // A pool grants two sets and refuses the third, which sends the backend to another pool.
        // The map has an entry for each pool that was asked, so its size is the number of pools.
        return ++taken[info->descriptorPool] > 2
                   ? VK_ERROR_OUT_OF_POOL_MEMORY
                   : Wrapped<vkAllocateDescriptorSets>::real(device, info, set);
      });
  for (int i = 0; i < 5; i++)
    draw(0);
  EXPECT_EQ(taken.size(), 3u);
  {
    // The five draws have used up three pools, so this one needs a fourth and can't have it. It
    // must be left out without harm to the next draw, which is why only the middle pixel keeps
    // GROUND.
    const Wrapped<vkCreateDescriptorPool> no_pool(VK_ERROR_OUT_OF_DEVICE_MEMORY);
    draw(1);
  }
  draw(2);
  EXPECT_EQ(canvas.Read().pixels, (std::vector{PAINT, GROUND, PAINT}));

  // Also without a window, the end of the frame after the next takes the pools back.
  g_gfx->PresentBackbuffer();
  const Wrapped<vkDestroyDescriptorPool> destroy;
  const Wrapped<vkCreateDescriptorPool> create(
      [](VkDevice device, const VkDescriptorPoolCreateInfo* info, auto... rest)
      {
        EXPECT_EQ(info->maxSets, 5 * 1024u);
        return Wrapped<vkCreateDescriptorPool>::real(device, info, rest...);
      });
  g_gfx->PresentBackbuffer();
  // The three pools from the five draws and the one from the last draw give way to a single larger
  // one, so a frame of the same kind needn't run out again.
  EXPECT_EQ(destroy.calls, 4);
  EXPECT_EQ(create.calls, 1);
}

TEST_F(VulkanRecording, WhatIsDestroyedGoesWithTheSubmissionThatIsWaitedFor)
{
  // Clears away what earlier work has left for destruction, which would otherwise be counted
  // below.
  g_gfx->WaitForGPUIdle();
  const Wrapped<vkDestroyImageView> destroy;
  // The texture is a temporary and dies at once, but commands that use it may not have run yet.
  // Its view therefore has to outlive this line and go with the next wait.
  MakeTexture({1, 1, PAINT});
  EXPECT_EQ(destroy.calls, 0);
  g_gfx->WaitForGPUIdle();
  EXPECT_EQ(destroy.calls, 1);
}

TEST_F(VulkanRecording, ABoundTextureMayBeWrittenAndSamplersDropped)
{
  Canvas canvas(4, 1);
  canvas.Use({.pixel_text = TEXTURED});
  const auto texture = MakeTexture({1, 1, GROUND}), other = MakeTexture({1, 1, PAINT});
  const Rect texel{0, 0, 1, 1};
  g_gfx->SetTexture(0, texture.get());
  g_gfx->SetSamplerState(0, RenderState::GetLinearSamplerState());
  canvas.Fill(texel);

  // Neither is set again after the copy into it.
  texture->CopyRectangleFromTexture(other.get(), texel, 0, 0, texel, 0, 0);
  canvas.colour_texture->CopyRectangleFromTexture(other.get(), texel, 0, 0, {1, 0, 2, 1}, 0, 0);
  canvas.Fill({2, 0, 3, 1});

  // Beyond the edge, where a sampler with a border would give black.
  g_gfx->OnConfigChanged(ConfigChange::Anisotropy);
  g_gfx->SetSamplerState(0, RenderState::GetPointSamplerState());
  canvas.Fill({3, 0, 4, 1}, {}, 0, {2, 2, 3, 3});
  // The first pixel was drawn before the copy and keeps GROUND. The second was copied straight
  // into the canvas, the third shows the texture's new content, and the fourth shows that sampling
  // past the edge repeats the border texel.
  EXPECT_EQ(canvas.Read().pixels, (std::vector{GROUND, PAINT, PAINT, PAINT}));
}

TEST_F(VulkanRecording, NothingIsDrawnThroughAnEmptyScissorOrViewport)
{
  Canvas canvas(4, 4, GROUND);
  canvas.Use({});
  // Vulkan accepts neither a negative scissor offset nor a viewport of zero width, so both need
  // treatment before they reach the driver, and still nothing may be drawn.
  g_gfx->SetScissorRect({-20, 0, -10, 4});
  canvas.Fill({0, 0, 4, 4}, PAINT);
  canvas.Bind();
  g_gfx->SetViewport(0, 0, 0, 0, 0, 1);
  canvas.Fill({0, 0, 4, 4}, PAINT);
  EXPECT_THAT(canvas.Read().pixels, Each(GROUND));
}

TEST_F(VulkanRecording, ADispatchReadsAnImageAndLongerUniforms)
{
  const auto shader = g_gfx->CreateShaderFromSource(ShaderStage::Compute, R"(
layout(local_size_x = 1) in;
UBO_BINDING(std140, 1) uniform Block { float4 terms[2]; };
IMAGE_BINDING(rgba8, 0) uniform readonly image2DArray source;
IMAGE_BINDING(rgba8, 1) uniform writeonly image2DArray result;
void main() { imageStore(result, int3(0), imageLoad(source, int3(0)) + terms[1] / 255.0); })");
  // The dispatch uses the reloaded shader, so the binary has to carry all that the source did.
  const auto reloaded = g_gfx->CreateShaderFromBinary(ShaderStage::Compute, shader->GetBinary());
  const auto source = MakeTexture({1, 1, PAINT}, AbstractTextureFlag_ComputeImage);
  const auto result = MakeTexture({1, 1, GROUND}, AbstractTextureFlag_ComputeImage);
  g_gfx->SetComputeImageTexture(0, source.get(), true, false);
  g_gfx->SetComputeImageTexture(1, result.get(), false, true);

  const float terms[] = {0, 0, 0, 0, 1, 2, 3, 0};
  // The first block of 16 bytes ends before terms[1], and the second of 32 includes it. If the
  // bound range stayed at the first size, the sum would lack 1, 2 and 3. The result isn't added up
  // over both rounds, because each one starts from the source again: 200 + 1, 100 + 2, 30 + 3.
  for (const u32 size : {16, 32})
  {
    g_vertex_manager->UploadUtilityUniforms(terms, size);
    g_gfx->DispatchComputeShader(reloaded.get(), 1, 1, 1, 1, 1, 1);
  }
  EXPECT_EQ(ReadPicture(*result).At(0, 0), (Colour{201, 102, 33}));
}

TEST_F(VulkanRecording, ALargeLevelGoesRoundTheStream)
{
  // At four bytes a pixel this makes 1031 * 1025 * 4 = 4227100 bytes, a little over 4 MiB. Noise
  // gives away any part that lands in the wrong place.
  const Picture picture = Noise(1031, 1025, 1);
  const auto texture = MakeTexture(picture);
  // Compared inside EXPECT_TRUE, so that a failure doesn't print a million pixels.
  EXPECT_TRUE(ReadPicture(*texture).pixels == picture.pixels);
}

TEST_F(VulkanRecording, ClearsAndReadbacksGoRoundDriverBugs)
{
  using DriverBugTable::Bug;
  for (const bool has_bugs : {false, true})
  {
    for (const Bug bug :
         {Bug::BrokenClearRenderPass, Bug::SlowCachedReadbackMemory, Bug::SlowImageToBufferCopy})
      DriverBugTable::Force(bug, has_bugs ? std::optional(true) : std::nullopt);

    Canvas canvas(7, 5, GROUND);
    // Sends off the canvas's own setup, so that the counters below see only the two clears and the
    // readback.
    g_gfx->Flush();
    const Wrapped<vkCmdClearAttachments> clears;
    const Wrapped<vkCmdBlitImage> blits;
    // The second lies outside the first one's render pass, and partly outside the framebuffer.
    g_gfx->ClearRegion({1, 2, 3, 3}, true, true, true, PAINT.ToARGB(), 0);
    g_gfx->ClearRegion({5, -1, 9, 1}, true, true, true, PAINT.ToARGB(), 0);

    Picture expected(7, 5, GROUND);
    // The rectangles exclude their right and bottom edges, so the first covers (1, 2) and (2, 2).
    // The second is cut to the framebuffer and leaves (5, 0) and (6, 0).
    expected.At(1, 2) = expected.At(2, 2) = expected.At(5, 0) = expected.At(6, 0) = PAINT;
    EXPECT_EQ(canvas.Read().pixels, expected.pixels);
    // Normally the first clear comes with the start of its render pass and only the second needs a
    // command. With the bug forced both need one, which makes 2. The readback likewise takes a
    // blit only when its bugs are forced.
    EXPECT_EQ(clears.calls, 1 + has_bugs);
    EXPECT_EQ(blits.calls, has_bugs);
  }
  // The forced bugs are global and would reach into the tests that follow.
  for (const Bug bug :
       {Bug::BrokenClearRenderPass, Bug::SlowCachedReadbackMemory, Bug::SlowImageToBufferCopy})
    DriverBugTable::Force(bug, std::nullopt);
}

TEST(VulkanQueries, ABatchIsCountedWhileItGrowsTheBoundingBox)
{
  TestVideo video;
  // Both settings must be made before the start, which is why this test doesn't use the fixture.
  video.Set(GraphicsSettings::PerfQueriesEnable, true);
  video.Set(GraphicsSettings::BBoxEnable, true);
  ASSERT_TRUE(video.Start(VULKAN));
  Scene scene;
  g_bounding_box->Enable();

  // Each write of the box ends the render pass, and more than half a ring of queries submits.
  constexpr u32 BATCHES = 300;
  for (u32 i = 0; i < BATCHES; i++)
  {
    g_bounding_box->Set(1, 0);
    scene.Quad({10, 20, 14, 22}, PAINT).Flush();
  }
  g_perf_query->FlushResults();
  // A quad covers 4 x 2 = 8 pixels and the result is a quarter of the samples: 300 * 8 / 4 = 600.
  // A batch lost or counted twice when the render pass is split would change it.
  EXPECT_EQ(g_perf_query->GetQueryResult(PerfQueryType::BlendInput), BATCHES * 8 / 4);
  // The right edge at 14 is exclusive, so the last column drawn is 13.
  EXPECT_EQ(g_bounding_box->Get(1), 13);

  // The stop comes before anybody has submitted this one.
  scene.Quad({10, 20, 14, 22}, PAINT).Flush();
}
