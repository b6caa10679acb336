// Small draws with new uniforms each: the bare Vulkan calls, then the same through `AbstractGfx`.
// The time is that of recording; what the device takes to run the commands is the same for both.

#include <cstring>

#include "Core/Config/GraphicsSettings.h"
#include "Ratio.h"
#include "VideoBackends/Vulkan/CommandBufferManager.h"
#include "VideoBackends/Vulkan/DescriptorWriter.h"
#include "VideoBackends/Vulkan/ObjectCache.h"
#include "VideoBackends/Vulkan/StagingBuffer.h"
#include "VideoBackends/Vulkan/VulkanContext.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "video/suite/Canvas.h"

using namespace Vulkan;

namespace
{
constexpr u32 DRAWS_IN_A_FRAME = 1000;

/// Runs whole frames of `draw`, which takes the number of the draw and its uniforms. It finds the
/// render pass open and all state sent.
template <typename Draw>
void DrawFrames(benchmark::State& state, Draw draw)
{
  Canvas canvas(1, 1);
  const auto pipeline = canvas.MakePipeline(
      {.pixel_text = "UBO_BINDING(std140, 1) uniform PSBlock { float4 colour; };\n"
                     "void main() { ocol0 = colour; }",
       .vertex_text = "void main() { gl_Position = float4((gl_VertexID & 1) * 4 - 1,"
                      " (gl_VertexID & 2) * 2 - 1, 0, 1); }"});
  g_gfx->SetPipeline(pipeline.get());
  for (auto _ : state)
  {
    canvas.Fill({0, 0, 1, 1});
    for (u32 i = 0; i < DRAWS_IN_A_FRAME; i++)
      draw(i, ClearColor{i % 256 / 255.0f, 0, 0, 1}, pipeline.get());

    state.PauseTiming();
    g_gfx->PresentBackbuffer();
    g_gfx->WaitForGPUIdle();
    g_video_statistics.ResetFrame();
    state.ResumeTiming();
  }
  if (canvas.Read().At(0, 0).r != (DRAWS_IN_A_FRAME - 1) % 256)
    state.SkipWithError("the last draw is not to be seen");
}

void ThroughTheRenderer(benchmark::State& state)
{
  DrawFrames(state,
             [](u32, const ClearColor& uniforms, const AbstractPipeline* pipeline)
             {
               g_gfx->SetPipeline(pipeline);
               g_vertex_manager->UploadUtilityUniforms(&uniforms, sizeof(uniforms));
               g_gfx->Draw(0, 3);
             });
}

void BareCalls(benchmark::State& state)
{
  const u32 stride = std::max<u32>(g_vk_context->GPU().minUniformBufferOffsetAlignment, 16);
  const auto buffer = StagingBuffer::Create(StagingBufferType::Upload, DRAWS_IN_A_FRAME * stride,
                                            VK_BUFFER_USAGE_UNIFORM_BUFFER_BIT);
  const VkDescriptorBufferInfo range{buffer->GetBuffer(), 0, sizeof(ClearColor)};
  const DescriptorLayouts& layouts = g_vk_object_cache->GetLayouts();
  VkCommandBuffer cmd;
  VkDescriptorSet set;
  DrawFrames(
      state,
      [&](u32 i, const ClearColor& uniforms, const AbstractPipeline*)
      {
        if (i == 0)
        {
          cmd = g_vk_cmd_manager->GetDrawCommandBuffer();
          set = g_vk_cmd_manager->NewDescriptorSet(layouts.Get(SetLayout::UtilityUniforms));
          DescriptorWriter().Buffer(set, 0, VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER_DYNAMIC, range);
        }
        const u32 offset = i * stride;
        std::memcpy(buffer->GetHostPointer() + offset, &uniforms, sizeof(uniforms));
        vkCmdBindDescriptorSets(cmd, VK_PIPELINE_BIND_POINT_GRAPHICS,
                                layouts.Get(PipelineLayout::Utility), 0, 1, &set, 1, &offset);
        vkCmdDraw(cmd, 3, 1, 0, 0);
      });
}
}  // namespace

BENCHMARK(BareCalls)->Iterations(300);
BENCHMARK(ThroughTheRenderer)->Iterations(300);

int main(int argc, char** argv)
{
  TestVideo video;
  video.Set(GraphicsSettings::EnableValidationLayer, false);
  return video.Start(VULKAN) ? RunWithRatios(argc, argv) : 1;
}
