/*
 * Makes chosen Direct3D 12 calls fail, or removes the device, and checks that the backend reports
 * it, lets go of what it holds and can be used again. Fail() arms a failure by the name of a call,
 * the code under test runs into it, and the alerts, the log and the list of live objects show how
 * it was taken. Calls, alerts and log gather until a test takes them, so the order of arming,
 * acting and taking matters.
 */
#include "Direct3D12Test.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoBackends/D3DCommon/D3DCommon.h"
#include "VideoCommon/Gfx/BoundingBox.h"
#include "VideoCommon/Gfx/PerfQueryBase.h"
#include "video/Scene.h"

using namespace Direct3DLayer;
using testing::Contains;

TEST_F(Direct3D12, LeavesNothingOfAStartThatFails)
{
  // The last resources of a start are the bounding box's three.
  ASSERT_TRUE(video.StartInWindow(DIRECT3D_12, 32, 32));
  video.Stop();
  // The calls of a good start tell at which resource to fail. If it made 20 of them, the count
  // below would be 16, and the three bounding box rows would fail from the 14th, 15th and 16th on.
  const std::vector<std::string> calls = TakeCalls();
  // But for the last four, the fallback textures of mods: a start goes on without them.
  const u32 resources = std::ranges::count(calls, "CreateCommittedResource") - 4;

  constexpr const char* CONTEXT = "Failed to create D3D12 context";
  constexpr const char* GLOBALS = "Failed to create D3D12 global resources";
  const struct
  {
    std::vector<const char*> calls;  // fail from the nth on
    u32 nth;
    const char* alert;
    // Shared by the rows that give no verdict of their own, whose failures come once the context,
    // the global resources and the swap chain are there.
    const char* verdict = "Failed to initialize renderer classes";
  } cases[] = {
      {{"CreateDXGIFactory2", "CreateDXGIFactory"}, 1, "CreateDXGIFactory() failed: ", CONTEXT},
      {{"D3D12CreateDevice"}, 1, "Failed to create D3D12 device: ", CONTEXT},
      {{"CreateCommandQueue"}, 1, "Failed to create command queue: ", CONTEXT},
      {{"CreateFence"}, 1, "Failed to create fence: ", CONTEXT},
      {{"CreateDescriptorHeap"}, 3, "Failed to create descriptor heap: ", GLOBALS},
      {{"CreateDescriptorHeap"}, 4, "Failed to create sampler descriptor heap: ", GLOBALS},
      {{"D3D12SerializeRootSignature"}, 2, "Failed to serialize root signature: ", GLOBALS},
      {{"CreateRootSignature"}, 3, "Failed to create root signature: ", GLOBALS},
      {{"CreateCommittedResource"}, 1, "Failed to allocate buffer of size 33554432: ", GLOBALS},
      {{"Map"}, 1, "Failed to map buffer of size 33554432: ", GLOBALS},
      {{"CreateCommandAllocator"}, 2, "Failed to create command allocator: ", GLOBALS},
      {{"CreateCommandList"}, 3, "Failed to create command list: ", GLOBALS},
      {{"Close"}, 1, "Closing new command list failed: ", GLOBALS},
      {{"CreateDescriptorHeap"},
       6,
       "Creating descriptor heap for linear allocator failed: ",
       GLOBALS},
      {{"GetBuffer"}, 2, "Failed to get swap chain buffer 1: ", "Failed to create D3D swap chain"},
      {{"CreateCommittedResource"}, 4, "Failed to allocate streaming buffers"},
      {{"CreateGraphicsPipelineState"}, 1, ""},
      {{"CreateQueryHeap"}, 1, "Failed to create query heap: "},
      {{"CreateCommittedResource"}, 6, "Failed to create query buffer: "},
      {{"CreateCommittedResource"}, resources - 2, "Creating bounding box GPU buffer failed: "},
      {{"CreateCommittedResource"}, resources - 1, "Creating bounding box CPU buffer failed: "},
      {{"CreateCommittedResource"}, resources, "Failed to allocate buffer of size 2048: "},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(std::string(c.calls[0]) + ": " + c.alert);
    // The first row names two calls, as a factory can be made by either, and one that still worked
    // could let the start go on.
    for (const char* call : c.calls)
      Fail(call, c.nth, ALWAYS);
    EXPECT_FALSE(video.StartInWindow(DIRECT3D_12, 32, 32));
    EXPECT_THAT(video.TakeAlerts(), testing::AllOf(HasSubstr(c.alert), HasSubstr(c.verdict)));
    EXPECT_THAT(GetLiveObjects(), IsEmpty());
    // A failed start must also leave its globals null: the context, the entry points of Direct3D
    // 12 and the pointer to the shader compiler.
    EXPECT_FALSE(D3D12::g_dx_context || D3D12::DX12Context::GetEntryPoints() ||
                 D3DCommon::d3d_compile);
    // The failures were armed with ALWAYS and would otherwise last into the next row, which would
    // then stop at the wrong call.
    StopFailing();
  }
  // With nothing armed any more, the same start has to work, which shows that no failed one left
  // something in its way.
  EXPECT_TRUE(video.StartInWindow(DIRECT3D_12, 32, 32));
}

TEST_F(Direct3D12, StartsWithWhatTheSystemHas)
{
  video.Set(GraphicsSettings::EnableValidationLayer, true);
  // Of these counts 32 must be dropped, so the modes offered are 1 and 4.
  GetSettings().sample_counts = {1, 4, 32};
  // One missing BC2 format is enough to turn off S3TC as a whole, while BPTC is judged apart from
  // it.
  GetSettings().unsupported_formats = {DXGI_FORMAT_BC2_UNORM};
  ASSERT_TRUE(Start());
  EXPECT_THAT(TakeCalls(), Contains("PushStorageFilter"));
  EXPECT_EQ(g_backend_info.aa_modes, (std::vector{1u, 4u}));
  EXPECT_FALSE(g_backend_info.supports_s3tc);
  EXPECT_TRUE(g_backend_info.supports_bptc);

  // The second start asks for an adapter that isn't there and a debug layer that can't be had.
  // Both only cost a line in the log.
  video.Set(GraphicsSettings::Adapter, 3);
  Fail("D3D12GetDebugInterface");
  ASSERT_TRUE(Start());
  // The storage filter belongs to the debug layer, so without the layer it must not be pushed.
  EXPECT_THAT(TakeCalls(), testing::Not(Contains("PushStorageFilter")));
  const std::string log = video.TakeLog();
  EXPECT_THAT(log, HasSubstr("Adapter 3 not found, using default: "));
  EXPECT_THAT(log, HasSubstr("Debug layer requested but not available: "));
}

TEST_F(Direct3D12, AnswersACallThatFailsAndGoesOn)
{
  ASSERT_TRUE(Start());
  Canvas canvas(4, 4);
  const auto pipeline = canvas.MakePipeline({});
  const TextureConfig config{.width = 1024, .height = 1024};
  const auto texture = g_gfx->CreateTexture(config);
  const auto staging = g_gfx->CreateStagingTexture(StagingTextureType::Readback, config);
  // The row that reads the bounding box expects this 7 once its Map works again.
  g_bounding_box->Write(0, std::array{7});

  // Tells by the recorded copy whether a load went through, as its result isn't looked at. The
  // data is 1024 * 1024 * 4 bytes, exactly 4 MiB, a size that gets a temporary buffer of its own;
  // a smaller load through the ring would not meet these failures.
  const auto load = [&]
  {
    const std::vector<u8> bytes(4 << 20);
    // Drops the calls recorded so far, so that the count below is of this load's copies alone.
    TakeCalls();
    texture->Load(0, 1024, 1024, 1024, bytes.data(), bytes.size());
    return std::ranges::count(TakeCalls(), "CopyTextureRegion") == 1;
  };
  const struct
  {
    const char* call;
    std::function<bool()> succeeds;
    const char* message;
  } cases[] = {
      {"CreateCommittedResource", [&] { return !!g_gfx->CreateTexture(config); },
       "Failed to create D3D12 texture resource: "},
      {"CreateCommittedResource",
       [&] { return !!g_gfx->CreateStagingTexture(StagingTextureType::Upload, config); },
       "Failed to create staging texture resource: "},
      {"CreateCommittedResource", load, "Failed to allocate temporary texture upload buffer"},
      {"Map", load, "Failed to map temporary texture upload buffer: "},
      {"Map", [&] { return staging->Map(); }, "Map resource failed: "},
      {"Map", [] { return g_bounding_box->Read(0, 1) == std::vector{7}; },
       "Map bounding box CPU buffer failed: "},
      {"CreateComputePipelineState",
       [] { return !!g_gfx->CreateShaderFromSource(ShaderStage::Compute, "void main() {}"); },
       "Creating compute pipeline failed: "},
      {"CreateGraphicsPipelineState", [&] { return !!canvas.MakePipeline({}); },
       "CreateGraphicsPipelineState() failed: "},
      {"GetCachedBlob", [&] { return !pipeline->GetCacheData().empty(); },
       "ID3D12Pipeline::GetCachedBlob() failed: "},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.message);
    // Armed without a count, the failure hits one call. The same action must therefore fail now
    // and succeed when repeated below, with nothing reset in between.
    Fail(c.call);
    EXPECT_FALSE(c.succeeds());
    // Some messages are alerts and others only logged, so both texts are searched together.
    EXPECT_THAT(video.TakeAlerts() + video.TakeLog(), HasSubstr(c.message));
    EXPECT_TRUE(c.succeeds());
  }

  std::vector<std::unique_ptr<AbstractFramebuffer>> framebuffers;
  // Each framebuffer is kept, so its descriptors stay in use until none is left and a null comes
  // back. The bound of 128 ends the loop if that never happens, and the missing alert then fails
  // the test.
  do
    framebuffers.push_back(
        g_gfx->CreateFramebuffer(canvas.colour_texture.get(), canvas.depth_texture.get()));
  while (framebuffers.back() && framebuffers.size() <= 128);
  EXPECT_EQ(video.TakeAlerts(), "Out of fixed descriptors\n");
}

TEST_F(Direct3D12, ComesToAnEndWhenTheDeviceIsRemovedWithQueriesPending)
{
  video.Set(GraphicsSettings::PerfQueriesEnable, true);
  // A null call stands for removing the device outright; the other rows let one call fail.
  const std::pair<const char*, const char*> cases[] = {
      {nullptr, "Device removal reason: "},
      {"Close", "Failed to close command list: "},
      {"Signal", "Failed to signal fence: "},
      {"SetEventOnCompletion", "Failed to set fence event on completion: "},
  };
  for (const auto& [call, alert] : cases)
  {
    SCOPED_TRACE(alert);
    ASSERT_TRUE(video.StartInWindow(DIRECT3D_12, 32, 32));
    Scene scene;
    scene.Quad({0, 0, 8, 8}).Flush();
    // The flush parts the two quads, so that the device is lost with queries on both sides of a
    // submission.
    g_gfx->Flush();
    scene.Quad({0, 0, 8, 8}).Flush();
    ASSERT_FALSE(g_perf_query->IsFlushed());

    if (call)
      Fail(call);
    else
      RemoveDevice();
    // The results can no longer arrive, so this must give up on them instead of waiting forever,
    // and still count the queries as flushed.
    g_perf_query->FlushResults();
    EXPECT_TRUE(g_perf_query->IsFlushed());
    // Drawing goes on for long after the loss, which must neither hang nor crash while nothing can
    // be executed.
    for (int i = 0; i < 600; i++)
      scene.Quad({0, 0, 8, 8}).Flush();
    // The backbuffer may be refused by now, and presenting is only valid after it has been bound.
    if (g_gfx->BindBackbuffer())
      g_gfx->PresentBackbuffer();
    // Stopping comes before the checks, since objects are let go of in the shutdown, which must
    // not wait for the lost device.
    video.Stop();
    EXPECT_THAT(video.TakeAlerts(), HasSubstr(alert));
    EXPECT_THAT(GetLiveObjects(), IsEmpty());
  }

  // A fresh start has to get a working device, proved by a clear whose colour is read back.
  ASSERT_TRUE(Start());
  EXPECT_EQ(Scene().Clear({1, 2, 3}).ColourAt({0, 0}), (Colour{1, 2, 3}));
}
