// Small draws with new uniforms each: the bare OpenGL calls, then the same through `AbstractGfx`.

#include <cstring>

#include "Common/GL/GLHelpers.h"
#include "Ratio.h"
#include "Source/Core/VideoBackends/OGL/Triangle.h"
#include "VideoBackends/OGL/GLObject.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Overlay/Statistics.h"

namespace
{
constexpr u32 DRAWS_IN_A_FRAME = 1000;

/// Runs whole frames of `draw`, which takes the number of the draw and its uniforms.
template <typename Draw>
void DrawFrames(benchmark::State& state, Draw draw)
{
  // The pixel colour is the uniform itself, so a texel read back tells which draw came last.
  const Triangle triangle(R"(
UBO_BINDING(std140, 1) uniform PSBlock { float4 colour; };
void main() { ocol0 = colour; })");
  const auto pipeline = triangle.MakePipeline();
  g_gfx->BeginUtilityDrawing();
  g_gfx->SetFramebuffer(triangle.framebuffer.get());
  g_gfx->SetViewportAndScissor(triangle.framebuffer->GetRect());
  g_gfx->SetPipeline(pipeline.get());
  // The driver compiles at the first draw.
  draw(0, ClearColor{}, pipeline.get());
  // Waits for the warm-up draw, so that its compilation stays out of the first timed frame.
  glFinish();
  for (auto _ : state)
  {
    for (u32 i = 0; i < DRAWS_IN_A_FRAME; i++)
      draw(i, ClearColor{i % 256 / 255.0f, 0, 0, 1}, pipeline.get());
    glFinish();
    g_video_statistics.ResetFrame();
  }
  g_gfx->EndUtilityDrawing();
  // The last draw is number 999, and 999 % 256 leaves a red of 231.
  if (ReadTexel(*triangle.target, 0, 0).r != (DRAWS_IN_A_FRAME - 1) % 256)
    state.SkipWithError("the last draw is not to be seen");
}

void ThroughTheRenderer(benchmark::State& state)
{
  DrawFrames(state,
             [](u32, const ClearColor& uniforms, const AbstractPipeline* pipeline)
             {
               // Set again for each draw, though DrawFrames has set it already, so the cost of
               // that call is part of the result.
               g_gfx->SetPipeline(pipeline);
               g_vertex_manager->UploadUtilityUniforms(&uniforms, sizeof(uniforms));
               g_gfx->Draw(0, 3);
             });
}

void BareCalls(benchmark::State& state)
{
  constexpr GLbitfield ACCESS = GL_MAP_WRITE_BIT | GL_MAP_PERSISTENT_BIT | GL_MAP_COHERENT_BIT;
  // An offset given to glBindBufferRange must be a multiple of the alignment, and the 16 keeps the
  // float4 blocks apart where the alignment is smaller. At 256, draw 3 finds its colour at byte
  // 768.
  const u32 stride = std::max(GLHelpers::GetInteger(GL_UNIFORM_BUFFER_OFFSET_ALIGNMENT), 16);
  // Binding the benchmark's own buffer replaces the backend's, which is put back at the end.
  const GLint backends_buffer = GLHelpers::GetInteger(GL_UNIFORM_BUFFER_BINDING);
  const auto buffer = OGL::GLBuffer::Generate();
  glBindBuffer(GL_UNIFORM_BUFFER, buffer);
  glBufferStorage(GL_UNIFORM_BUFFER, DRAWS_IN_A_FRAME * stride, nullptr, ACCESS);
  // The persistent mapping may stay in place while draws read the buffer, and the coherent one
  // needs no flush after each write.
  auto* const memory =
      static_cast<u8*>(glMapBufferRange(GL_UNIFORM_BUFFER, 0, DRAWS_IN_A_FRAME * stride, ACCESS));
  DrawFrames(state,
             [&](u32 i, const ClearColor& uniforms, const AbstractPipeline*)
             {
               // The next frame overwrites the same place. The glFinish that ends each frame in
               // DrawFrames makes sure that the draws have read it by then.
               std::memcpy(memory + i * stride, &uniforms, sizeof(uniforms));
               glBindBufferRange(GL_UNIFORM_BUFFER, 1, buffer, i * stride, sizeof(uniforms));
               glDrawArrays(GL_TRIANGLES, 0, 3);
             });
  glBindBuffer(GL_UNIFORM_BUFFER, backends_buffer);
}
}  // namespace

// Registered first, which makes the bare calls the unit of the ratio.
BENCHMARK(BareCalls);
BENCHMARK(ThroughTheRenderer);

int main(int argc, char** argv)
{
  TestVideo video;
  return video.Start(OPENGL) ? RunWithRatios(argc, argv) : 1;
}
