/*
 * Makes single Direct3D calls fail and checks how the backend copes. Fail names a call and the
 * occurrence from which it fails, the action under test runs, and the alerts are compared with the
 * expected text. StopFailing has to follow before the next case, or the failures would pile up.
 * The tests cover a failure during start, which must leave no objects behind, failures while
 * running, which must not stop later work, and the loss of the whole device.
 */
#include "Core/Config/GraphicsSettings.h"
#include "Direct3D11Test.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractShader.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "VideoCommon/Gfx/BoundingBox.h"
#include "VideoCommon/Gfx/PerfQueryBase.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaders.h"
#include "video/Scene.h"

using namespace Direct3DLayer;
using testing::HasSubstr;
using testing::IsEmpty;

// Walks through the start by letting it fail at one step after another. Each case must report its
// own alert and release all that was made before it, and a normal start must still work at the
// end.
TEST_F(Direct3D11, LeavesNothingOfAStartThatFails)
{
  const struct
  {
    // Where two names are given, the second is the fallback for the first, so the start only fails
    // if both do.
    std::vector<const char*> calls;  // fail from the nth on
    // Counts the calls of that name within one start, so it depends on the order in which objects
    // are made. CreateBuffer, for instance, fails a shader constant buffer at 4, the texel buffer
    // at 6 and the bounding box at 7. A new buffer earlier in the start would shift these numbers.
    u32 nth;
    const char* alert;
  } cases[] = {
      {{"CreateDXGIFactory2", "CreateDXGIFactory"}, 1, "Failed to create DXGI factory"},
      {{"D3D11CreateDevice"}, 1, "Failed to initialize Direct3D.\nMake sure"},
      {{"CreateSwapChainForHwnd", "CreateSwapChain"}, 1, "Failed to create D3D swap chain"},
      {{"CreateRenderTargetView"}, 1, "Failed to create swap chain buffers"},
      {{"CreateBuffer"}, 2, "Failed to create buffer: "},
      {{"CreateBuffer"}, 4, "Failed to create shader constant buffer (size=64): "},
      {{"CreateBuffer"}, 6, "Creating texel buffer failed: "},
      {{"CreateShaderResourceView"}, 4, "Failed to create SRV for texel buffer: "},
      {{"CreateVertexShader"}, 1, "Failed to create vertex shader: "},
      {{"CreatePixelShader"}, 1, "Failed to create pixel shader: "},
      {{"CreateQuery"}, 512, "Failed to create occlusion query: "},
      {{"CreateInputLayout"}, 1, "Failed to create input layout: "},
      {{"CreateDepthStencilView"}, 1, "Failed to create depth stencil view for framebuffer: "},
      {{"CreateBuffer"}, 7, "Failed to create BoundingBox Buffer: "},
      {{"CreateBuffer"}, 8, "Failed to create BoundingBox Staging Buffer: "},
      {{"CreateUnorderedAccessView"}, 2, "Failed to create BoundingBox UAV: "},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.alert);
    for (const char* call : c.calls)
      Fail(call, c.nth, ALWAYS);
    EXPECT_FALSE(video.StartInWindow(DIRECT3D_11, 32, 32));
    EXPECT_THAT(video.TakeAlerts(), HasSubstr(c.alert));
    // Checked while the call still fails, so the objects were released by the failed start itself
    // and not by a later one.
    EXPECT_THAT(GetLiveObjects(), IsEmpty());
    StopFailing();
  }
  EXPECT_TRUE(video.StartInWindow(DIRECT3D_11, 32, 32));
}

TEST_F(Direct3D11, AnswersACallThatFailsAndGoesOn)
{
  ASSERT_TRUE(Start());
  Canvas canvas(4, 4);
  const TextureConfig config{
      .width = 4,
      .height = 4,
      .flags = AbstractTextureFlag_RenderTarget | AbstractTextureFlag_ComputeImage};
  const auto extra = g_gfx->CreateTexture(config);
  const auto staging = g_gfx->CreateStagingTexture(StagingTextureType::Readback, config);
  // Enough for a constant buffer of 8000 bytes, which the draw has to create, so that CreateBuffer
  // can fail in the middle of a draw.
  const std::array<u8, 8000> bytes{};
  u32 offset;

  const auto texture = [&] { return !!g_gfx->CreateTexture(config); };
  const auto framebuffer = [&]
  { return !!g_gfx->CreateFramebuffer(canvas.colour_texture.get(), nullptr, {extra.get()}); };
  // The inner function copies its arguments, because it runs long after this call has returned.
  const auto shader = [](ShaderStage stage, std::string text)
  { return [=] { return !!g_gfx->CreateShaderFromSource(stage, text); }; };
  const auto pipeline = [&](Canvas::Brush brush)
  { return [&canvas, brush] { return !!canvas.MakePipeline(brush); }; };
  // Does a step between choosing the brush and drawing. The result is true whenever the draw
  // returns at all, so these cases are judged by their alerts.
  const auto draw_after = [&](std::function<void()> step)
  {
    return [&canvas, step]
    {
      canvas.Use({});
      step();
      canvas.Fill({0, 0, 4, 4});
      return true;
    };
  };
  const auto big_uniforms = [&]
  { g_vertex_manager->UploadUtilityUniforms(bytes.data(), bytes.size()); };

  // The state words are ones that nothing has asked for yet.
  const struct
  {
    // The action must really make this call, or the failure never happens. That is why the states
    // below are unusual: one that had been made before could be reused without a Create call.
    const char* call;
    u32 nth;
    std::function<bool()> action;
    // True does not mean that nothing failed. Without the integer view, which is the second of
    // three, the framebuffer is still usable, so that case expects both an alert and a result.
    bool result;
    // An empty text means that there must be no alert at all, as when the failed CreateBlendState1
    // still yields a pipeline.
    const char* alert;
  } cases[] = {
      {"CreateTexture2D", 1, texture, false, "Failed to create 4x4x1 D3D backing texture: "},
      {"CreateShaderResourceView", 1, texture, false, "Failed to create 4x4x1 D3D SRV: "},
      {"CreateUnorderedAccessView", 1, texture, false, "Failed to create 4x4x1 D3D UAV: "},
      {"CreateTexture2D", 1,
       [&] { return !!g_gfx->CreateStagingTexture(StagingTextureType::Upload, config); }, false,
       "Failed to create staging texture: "},
      {"CreateRenderTargetView", 1, framebuffer, false, "Failed to create render target view for"},
      {"CreateRenderTargetView", 2, framebuffer, true, "Failed to create integer render target"},
      {"CreateRenderTargetView", 3, framebuffer, false, "Create render target view for"},
      {"CreateGeometryShader", 1,
       shader(ShaderStage::Geometry, GeneratePassthroughGeometryShader(1, 1)), false,
       "Failed to create geometry shader: "},
      {"CreateComputeShader", 1,
       shader(ShaderStage::Compute, "layout(local_size_x = 1) in; void main() {}"), false,
       "Failed to create compute shader: "},
      {"CreateInputLayout", 1, pipeline({}), false, "Failed to create input layout: "},
      {"CreateRasterizerState", 1, pipeline({.rasterization = {0x13}}), false,
       "Creating D3D rasterizer state failed: "},
      {"CreateDepthStencilState", 1, pipeline({.depth = {0x09}}), false,
       "Creating D3D depth stencil state failed: "},
      {"CreateBlendState", 1, pipeline({.blending = {0x1119}}), false,
       "Creating D3D blend state failed: "},
      {"CreateBlendState1", 1, pipeline({.blending = {0x60001A}}), true, ""},
      {"CreateSamplerState", 1, draw_after([] { g_gfx->SetSamplerState(0, {{0x12345}}); }), true,
       "Creating D3D sampler state failed: "},
      {"CreateBuffer", 1, draw_after(big_uniforms), true, "constant buffer (size=8000): "},
      {"Map", 1, draw_after(big_uniforms), true, ""},
      {"Map", 1, draw_after([] {}), true, ""},
      {"Map", 1, [&] { return staging->Map(); }, false, "Failed to map readback texture: "},
      {"Map", 1,
       [&] {
         return g_vertex_manager->UploadTexelBuffer(bytes.data(), 4, TexelBufferFormat::R8, offset);
       },
       false, "Failed to map texel buffer: "},
      {"Map", 1,
       [] {
         // If the values cannot be read, the answer is zeros.
         return g_bounding_box->Read(2, 2) == std::vector{0, 0};
       },
       true, ""},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(fmt::format("{} {}", c.call, c.alert));
    Fail(c.call, c.nth);
    EXPECT_EQ(c.action(), c.result);
    const std::string alerts = video.TakeAlerts();
    EXPECT_TRUE(*c.alert ? alerts.find(c.alert) != alerts.npos : alerts.empty()) << alerts;
    // After the failure the backend must not go on to misuse the layer, for example with an object
    // that was never made.
    EXPECT_EQ(video.TakeComplaints(), "");
    StopFailing();
  }
}

TEST_F(Direct3D11, OutlivesItsDevice)
{
  video.Set(GraphicsSettings::PerfQueriesEnable, true);
  // The first ends in the flush, and the second in the draw that finds the ring half full.
  for (const int later_draws : {0, 300})
  {
    ASSERT_TRUE(video.StartInWindow(DIRECT3D_11, 32, 32));
    Scene scene;
    scene.Quad({0, 0, 8, 8}).Flush();
    // A result has to be pending when the device goes, or the flush below would have nothing to
    // wait for.
    ASSERT_FALSE(g_perf_query->IsFlushed());

    RemoveDevice();
    for (int i = 0; i < later_draws; i++)
      scene.Quad({0, 0, 8, 8}).Flush();
    // The removed device will never deliver the result, so the flush has to give up on it instead
    // of waiting.
    g_perf_query->FlushResults();
    EXPECT_TRUE(g_perf_query->IsFlushed());
    g_presenter->Present();
    scene.ColourAt({1, 1});
    video.Stop();
    EXPECT_THAT(video.TakeAlerts(), HasSubstr("(0x887a0005)\nDevice removal reason: "));
  }

  // After two lost devices, a new start has to count pixels again.
  ASSERT_TRUE(Start());
  Scene().Quad({0, 0, 8, 8}).Flush();
  g_perf_query->FlushResults();
  EXPECT_GT(g_perf_query->GetQueryResult(PerfQueryType::BlendInput), 0u);
}
