// Small draws with new uniforms each: through `AbstractGfx`, as a ratio to the bare Vulkan calls.
// The time is that of recording; what the device takes to run the commands is the same for both.

#include <algorithm>
#include <chrono>
#include <cstring>

#include <benchmark/benchmark.h>

#include "Core/Config/GraphicsSettings.h"
#include "Median.h"
#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/Commands/DescriptorWriter.h"
#include "VideoBackends/Vulkan/Device/VulkanContext.h"
#include "VideoBackends/Vulkan/ObjectCache.h"
#include "VideoBackends/Vulkan/Resources/StagingBuffer.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "video/suite/Canvas.h"

using namespace Vulkan;

namespace
{
constexpr u32 DRAWS_IN_A_FRAME = 1000;

ClearColor UniformsOf(u32 draw)
{
  return {draw % 256 / 255.0f, 0, 0, 1};
}

void DrawThroughTheRenderer(const AbstractPipeline* pipeline)
{
  for (u32 i = 0; i < DRAWS_IN_A_FRAME; i++)
  {
    const ClearColor uniforms = UniformsOf(i);
    g_gfx->SetPipeline(pipeline);
    g_vertex_manager->UploadUtilityUniforms(&uniforms, sizeof(uniforms));
    g_gfx->Draw(0, 3);
  }
}

void DrawByBareCalls(const StagingBuffer& buffer, u32 stride)
{
  const DescriptorLayouts& layouts = g_vk_object_cache->GetLayouts();
  const VkPipelineLayout layout = layouts.Get(PipelineLayout::Utility);
  const VkCommandBuffer cmd = g_vk_cmd_manager->GetDrawCommandBuffer();
  const VkDescriptorSet set =
      g_vk_cmd_manager->NewDescriptorSet(layouts.Get(SetLayout::UtilityUniforms));
  const VkDescriptorBufferInfo range{buffer.GetBuffer(), 0, sizeof(ClearColor)};
  DescriptorWriter().Buffer(set, 0, VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER_DYNAMIC, range);

  for (u32 i = 0; i < DRAWS_IN_A_FRAME; i++)
  {
    const ClearColor uniforms = UniformsOf(i);
    const u32 offset = i * stride;
    std::memcpy(buffer.GetHostPointer() + offset, &uniforms, sizeof(uniforms));
    vkCmdBindDescriptorSets(cmd, VK_PIPELINE_BIND_POINT_GRAPHICS, layout, 0, 1, &set, 1, &offset);
    vkCmdDraw(cmd, 3, 1, 0, 0);
  }
}

/// Nanoseconds for each draw of one frame. `draw` finds the render pass open and all state sent.
template <typename Draw>
double TimeFrame(benchmark::State& state, Canvas& canvas, Draw draw)
{
  canvas.Fill({0, 0, 1, 1});
  const auto start = std::chrono::steady_clock::now();
  draw();
  const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;

  if (canvas.Read().At(0, 0).r != (DRAWS_IN_A_FRAME - 1) % 256)
    state.SkipWithError("the last draw is not to be seen");
  g_gfx->PresentBackbuffer();
  g_video_statistics.ResetFrame();
  return time.count() / DRAWS_IN_A_FRAME;
}

/// Its pages come into being at the first touch, which a game pays for once.
void LapTheUniformRing()
{
  const std::vector<u8> block(16 << 10);
  for (u32 done = 0; done < 64 << 20; done += block.size())
    g_vertex_manager->UploadUtilityUniforms(block.data(), block.size());
}

/// The two take turns, because most of their time is the driver's, and depends on its heap's state.
void SmallDraws(benchmark::State& state)
{
  Canvas canvas(1, 1);
  const auto pipeline = canvas.MakePipeline(
      {.pixel_text = "UBO_BINDING(std140, 1) uniform PSBlock { float4 colour; };\n"
                     "void main() { ocol0 = colour; }",
       .vertex_text = "void main() { gl_Position = float4((gl_VertexID & 1) * 4 - 1,"
                      " (gl_VertexID & 2) * 2 - 1, 0, 1); }"});
  g_gfx->SetPipeline(pipeline.get());
  const u32 stride = std::max<u32>(g_vk_context->GPU().minUniformBufferOffsetAlignment, 16);
  const auto buffer = StagingBuffer::Create(StagingBufferType::Upload, DRAWS_IN_A_FRAME * stride,
                                            VK_BUFFER_USAGE_UNIFORM_BUFFER_BIT);
  LapTheUniformRing();

  std::vector<double> bare, renderer;
  for (auto _ : state)
  {
    bare.push_back(TimeFrame(state, canvas, [&] { DrawByBareCalls(*buffer, stride); }));
    renderer.push_back(TimeFrame(state, canvas, [&] { DrawThroughTheRenderer(pipeline.get()); }));
  }
  state.counters["bare_ns"] = GetMedian(bare);
  state.counters["renderer_ns"] = GetMedian(renderer);
  state.counters["ratio"] = GetMedian(renderer) / GetMedian(bare);
}
}  // namespace

BENCHMARK(SmallDraws)->Iterations(50);

int main(int argc, char** argv)
{
  benchmark::Initialize(&argc, argv);
  TestVideo video;
  video.Set(GraphicsSettings::EnableValidationLayer, false);
  if (!video.Start(VULKAN))
    return 1;
  benchmark::RunSpecifiedBenchmarks();
  return 0;
}
