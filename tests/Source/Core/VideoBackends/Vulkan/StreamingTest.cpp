/*
 * Puts data through the ring buffers that feed the GPU and checks that nothing is overwritten
 * before it has been read. The first test drives a ring of its own with random sizes and
 * alignments, and the others go through the vertex manager's uniform and texel streams. All depend
 * on submissions happening at the right moment, because space in a ring is free again only when
 * the GPU is done with it.
 */
#include <random>

#include "Core/Config/GraphicsSettings.h"
#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/Commands/StateTracker.h"
#include "VideoBackends/Vulkan/Resources/StagingBuffer.h"
#include "VideoBackends/Vulkan/Resources/VKStreamBuffer.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Draw/VertexShaderManager.h"
#include "video/suite/Canvas.h"

using namespace Vulkan;

TEST(VulkanStreaming, TheGPUReadsFromARingWhatWasWritten)
{
  TestVideo video;
  video.Set(GraphicsSettings::BackendMultithreading, true);
  ASSERT_TRUE(video.Start(VULKAN));
  constexpr u32 TOTAL = 3 << 20;
  // The ring has 64 KiB for 3 MiB of data, so it goes round at least 48 times.
  const auto ring = VKStreamBuffer::Create(VK_BUFFER_USAGE_TRANSFER_SRC_BIT, 64 << 10);
  const auto gathered =
      StagingBuffer::Create(StagingBufferType::Readback, TOTAL, VK_BUFFER_USAGE_TRANSFER_DST_BIT);

  // The fixed seed makes every run use the same bytes, sizes and flushes.
  std::mt19937 random(1);
  std::vector<u8> written(TOTAL);
  for (u8& byte : written)
    byte = u8(random());
  for (u32 done = 0, size; done < TOTAL; done += size)
  {
    size = std::min<u32>(1 + random() % (random() % 16 ? 3000 : 40000), TOTAL - done);
    const u32 alignment = std::array{0, 1, 2, 12, 28, 256}[random() % 6];
    // Up to 99 bytes more are reserved than Append() uses, as callers may not know their final
    // size. The reservation can submit the command buffer, so the one for the copy is fetched only
    // afterwards.
    ASSERT_TRUE(ring->ReserveOrSubmit(size + random() % 100, alignment, "The ring is full"));
    const VkBufferCopy region{ring->Append(&written[done], size, size), done, size};
    ASSERT_EQ(region.srcOffset % std::max(alignment, 1u), 0u);
    vkCmdCopyBuffer(StateTracker::GetInstance()->LeaveRenderPass(), ring->GetBuffer(),
                    gathered->GetBuffer(), 1, &region);
    if (random() % 20 == 0)
      g_gfx->Flush();
  }
  // This barrier must be recorded before the wait submits the commands, or the CPU might not see
  // the copied bytes.
  gathered->FlushGPUCache(g_vk_cmd_manager->GetDrawCommandBuffer());
  g_gfx->WaitForGPUIdle();

  std::vector<u8> read(TOTAL);
  gathered->Read(0, read.data(), TOTAL);
  EXPECT_TRUE(read == written);
  EXPECT_THAT(video.TakeLog(), testing::HasSubstr("The ring is full"));
}

TEST(VulkanStreaming, AnUnchangedBlockSurvivesTheLapsOfItsRing)
{
  TestVideo video;
  ASSERT_TRUE(video.Start(VULKAN));
  constexpr int COLUMNS = 70;
  Canvas canvas(COLUMNS, 1);
  canvas.Use({.pixel_text = "UBO_BINDING(std140, 1) uniform PSBlock { int4 paint; };\n"
                            "void main() { ocol0 = float4(paint) / 255.0; }",
              .usage = AbstractPipelineUsage::GX});
  auto& pixel = video.system.GetPixelShaderManager();
  // The block that counts doesn't lie at the ring's start, where a new copy would replace it.
  g_vertex_manager->UploadUniforms();
  pixel.constants.color[0] = {200, 100, 30, 255};
  // The colour is marked once and never again, so the backend itself has to notice when the ring
  // is about to run over the block.
  pixel.dirty = true;

  // Two megabytes of other constants between two draws: two laps in all, and at the end of each
  // some draws are still waiting to be submitted.
  for (int x = 0; x < COLUMNS; x++)
  {
    for (int i = 0; i < 500; i++)
    {
      video.system.GetVertexShaderManager().dirty = true;
      g_vertex_manager->UploadUniforms();
    }
    canvas.Fill({x, 0, x + 1, 1});
    // Waits after columns 8, 17 and so on up to 62, which leaves the last seven draws to the
    // readback.
    if (x % 9 == 8)
      g_gfx->WaitForGPUIdle();
  }
  EXPECT_THAT(canvas.Read().pixels, testing::Each(Colour{200, 100, 30}));
}

TEST(VulkanStreaming, APaletteLiesOnAWholeEntry)
{
  TestVideo video;
  ASSERT_TRUE(video.Start(VULKAN));
  const u8 indices[5]{};
  const u16 palette[3]{};
  u32 offset, palette_offset;
  ASSERT_TRUE(g_vertex_manager->UploadTexelBuffer(indices, 1, TexelBufferFormat::R8, offset));
  ASSERT_TRUE(g_vertex_manager->UploadTexelBufferWithPalette(
      indices, sizeof(indices), TexelBufferFormat::R8, offset, palette, sizeof(palette),
      TexelBufferFormat::R16, palette_offset));
  // Five bytes of indices end at an odd address, and the palette's entries take two bytes. It
  // moves up to byte 6, and its offset counts entries, hence the factor of 2.
  EXPECT_EQ(palette_offset * 2, offset + 6);

  // What doesn't fit is the caller's to decode, and no reason for an alert.
  EXPECT_FALSE(
      g_vertex_manager->UploadTexelBuffer(indices, 16 << 20, TexelBufferFormat::R8, offset));
}
