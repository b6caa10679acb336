/*
 * Checks what the backend reports about a device, how it starts when optional parts are missing,
 * and what it leaves behind when it stops. The settings of the test layer describe the device and
 * have to be made before the start that reads them. The answers are then found in the global
 * backend info, the log and the list of live objects.
 */
#include "Core/Config/GraphicsSettings.h"
#include "Direct3D11Test.h"
#include "VideoBackends/D3D/D3DBase.h"
#include "VideoBackends/D3D/D3DMain.h"
#include "VideoBackends/StartVideo.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "video/Direct3DRig.h"

using namespace Direct3DLayer;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

TEST_F(Direct3D11, AnnouncesWhatTheDeviceCanDo)
{
  const VideoBackendInfo& info = g_backend_info;
  GetSettings().feature_level = D3D_FEATURE_LEVEL_10_1;
  GetSettings().unsupported_formats = {DXGI_FORMAT_BC2_UNORM};
  GetSettings().sample_counts = {1, 4, 32};

  // Without a device it is hopeful.
  InstallDirect3D();
  // Nothing has been tried on a device yet, so features count as present even though the settings
  // rule some out. The sample counts are already the real ones.
  D3D::VideoBackend().InitBackendInfo({});
  EXPECT_TRUE(info.supports_bounding_box && info.supports_s3tc && info.supports_logic_op);
  EXPECT_THAT(info.aa_modes, ElementsAre(1, 4, 32));
  EXPECT_THAT(GetLiveObjects(), IsEmpty());

  ASSERT_TRUE(Start());
  // Level 10.1 rules out the bounding box and texture decoding on the GPU, and the missing BC2
  // format rules out S3TC.
  EXPECT_FALSE(info.supports_bounding_box || info.supports_gpu_texture_decoding ||
               info.supports_s3tc);
  EXPECT_TRUE(info.supports_bptc && info.supports_logic_op);
  EXPECT_THAT(info.adapters, ElementsAre("Stand-in"));

  ASSERT_TRUE(video.Start(DIRECT3D_11_LEVEL_10));
  EXPECT_THAT(video.TakeLog(), HasSubstr("Missing Direct3D 11.1 support."));
  EXPECT_FALSE(info.supports_logic_op);
  EXPECT_THAT(info.aa_modes, IsEmpty());
}

TEST_F(Direct3D11, WarnsOfASystemWithoutLogicOperations)
{
  InstallDirect3D();
  // Only the first pair has all that is needed, so only that one gives no warning.
  for (const auto& [device1, logic_ops] : {std::pair{true, true}, {true, false}, {false, true}})
  {
    GetSettings().has_device1 = device1;
    GetSettings().has_logic_ops = logic_ops;
    EXPECT_EQ(D3D::VideoBackend().GetWarningMessage().has_value(), !device1 || !logic_ops);
    // Asking for the warning must not leave the shader compiler loaded.
    EXPECT_FALSE(D3DCommon::d3d_compile);
  }
}

TEST_F(Direct3D11, StartsWithoutTheChosenAdapterAndTheDebugLayer)
{
  video.Set(GraphicsSettings::Adapter, 7);
  Fail("QueryInterface ID3D11Debug");
  Fail("CreateDXGIFactory2", 1, ALWAYS);
  ASSERT_TRUE(Start());
  video.Stop();
  EXPECT_THAT(video.TakeLog(),
              testing::AllOf(HasSubstr("Adapter 7 not found, using default: "),
                             HasSubstr("Debug layer requested but not available: "),
                             HasSubstr("Successfully released all device references!")));
  // Both libraries have to be closed again after the stop.
  EXPECT_FALSE(D3D::d3d11_library.IsOpen() || D3DCommon::d3d_compile);
}

TEST_F(Direct3D11, CountsWhatIsLeaked)
{
  for (const bool debug_layer : {false, true})
  {
    video.Set(GraphicsSettings::EnableValidationLayer, debug_layer);
    ASSERT_TRUE(Start());
    {
      // Lives until the end of the block and so outlasts StopVideo, which makes it the one
      // unreleased reference.
      const auto leaked = g_gfx->CreateStagingTexture(StagingTextureType::Upload, {1, 1});
      TakeCalls();
      StopVideo();
    }
    EXPECT_THAT(video.TakeLog(), HasSubstr("Unreleased references: 1."));
    // The report is expected once with the debug layer and not at all without it.
    EXPECT_EQ(std::ranges::count(TakeCalls(), "ReportLiveDeviceObjects"), debug_layer);
  }
}
