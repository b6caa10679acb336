/*
 * Checks the bindings of the Direct3D 12 backend, where a draw is first recorded and runs later.
 * Whatever a recorded draw uses must therefore survive until then, even if its owner has already
 * destroyed it, while draws that follow must no longer see it. RecordedDraws::Take hands over the
 * draws with what each had bound. Other tests look for complaints of the layer, which tell of
 * resources used in the wrong state.
 */
#include "Core/System.h"
#include "Direct3D12Test.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Gfx/ConfigChange.h"
#include "VideoCommon/VideoSettings.h"
#include "video/Scene.h"

using namespace Direct3DLayer;
using testing::ElementsAre;

TEST_F(Direct3D12, SendsNothingButTheDrawForOneThatIsRepeated)
{
  ASSERT_TRUE(Start());
  Scene scene;
  scene.Texture(Noise(4, 4, 1)).Quad({0, 0, 8, 8}).Flush();
  TakeCalls();
  scene.Quad({0, 0, 8, 8}).Flush();
  // The new vertices need no call of their own here, and all other state is as the first draw left
  // it.
  EXPECT_THAT(TakeCalls(), ElementsAre("DrawIndexedInstanced"));
}

TEST_F(Direct3D12, KeepsAndThenForgetsWhatIsDestroyed)
{
  ASSERT_TRUE(Start());
  RecordedDraws recorded;
  Canvas canvas(4, 4);
  const auto target =
      g_gfx->CreateTexture({.width = 2, .height = 2, .flags = AbstractTextureFlag_RenderTarget});

  // The layer runs the first draw only now that its texture and its pipeline are gone.
  canvas.Use({.pixel_text = TEXTURED});
  // This texture dies at the end of the statement, while it is set but not yet used by any draw.
  g_gfx->SetTexture(0, g_gfx->CreateTexture({.width = 3, .height = 3}).get());
  auto texture = g_gfx->CreateTexture({.width = 5, .height = 5});
  g_gfx->SetTexture(0, texture.get());
  canvas.Fill({0, 0, 1, 1});
  texture.reset();
  canvas.Use({.pixel_text = TEXTURED});
  // Slot 0 lost its texture, but the draw still takes place and reads an empty one, with id 0.
  canvas.Fill({0, 0, 1, 1});

  // Without a pipeline or a framebuffer nothing is drawn.
  g_gfx->SetPipeline(canvas.MakePipeline({}).get());
  canvas.Fill({0, 0, 1, 1});
  canvas.Use({});
  g_gfx->SetFramebuffer(g_gfx->CreateFramebuffer(target.get(), nullptr).get());
  canvas.Fill({0, 0, 1, 1});

  const std::vector draws = recorded.Take();
  ASSERT_EQ(draws.size(), 2u);
  // The width of 5 tells this texture from the one of width 3 that was set before it.
  EXPECT_EQ(draws[0].pixel.textures.at(0).width, 5u);
  EXPECT_EQ(draws[1].pixel.textures.at(0).id, 0u);
}

TEST_F(Direct3D12, BringsWhatStaysBoundBackIntoItsState)
{
  ASSERT_TRUE(Start());
  Canvas canvas(4, 4);
  const auto texture = g_gfx->CreateTexture({.width = 4, .height = 4});
  const Rect whole = texture->GetRect();
  canvas.Use({.pixel_text = TEXTURED});
  for (int i = 0; i < 2; i++)
  {
    g_gfx->SetTexture(0, texture.get());
    canvas.Fill(whole);
    canvas.colour_texture->FinishRendering();
    // The copy moves both textures into copy states. In the second round the same texture is read
    // and the same canvas drawn into, so both have to be moved back although no binding is new.
    texture->CopyRectangleFromTexture(canvas.colour_texture.get(), whole, 0, 0, whole, 0, 0);
  }
  // Makes the layer run the recorded work, so that its complaints are there to be taken.
  g_gfx->WaitForGPUIdle();
  EXPECT_EQ(video.TakeComplaints(), "");
}

TEST_F(Direct3D12, DrawsAgainAfterADepthPeek)
{
  ASSERT_TRUE(Start());
  Scene scene;
  for (int i = 0; i < 2; i++)
  {
    scene.Quad({0, 0, 8, 8}).Flush();
    // Reading the depth takes the depth buffer out of the state for drawing, and the second quad
    // needs it back.
    scene.DepthAt({1, 1});
  }
  EXPECT_EQ(video.TakeComplaints(), "");
}

TEST_F(Direct3D12, ClearsARectangle)
{
  constexpr Colour BEHIND{40, 200, 90, 160}, PAINT{220, 70, 130, 60};
  ASSERT_TRUE(Start());
  Canvas canvas(4, 3, BEHIND);
  // The depth is a quarter of the 24-bit range and is stored reversed, as 1 - 0.25 = 0.75.
  g_gfx->ClearRegion({1, 1, 3, 2}, true, true, true, PAINT.ToARGB(), 0x400000);
  const Picture picture = canvas.Read();
  const std::vector<u8> depths = ReadBytes(*canvas.depth_texture);
  for (int i = 0; i < 12; i++)
  {
    // The rectangle covers columns 1 and 2 of row 1, in a picture 4 wide: 4 + 1 = 5 and 4 + 2 = 6.
    const bool inside = i == 5 || i == 6;
    EXPECT_EQ(picture.pixels[i], inside ? PAINT : BEHIND) << i;
    EXPECT_NEAR(ReadAs<float>(depths, 4 * i), inside ? 0.75f : 0, 1e-6f) << i;
  }
}

TEST_F(Direct3D12, KeepsTheVerticesBoundForAPipelineThatFetchesThem)
{
  ASSERT_TRUE(Start());
  RecordedDraws recorded;
  Canvas canvas(4, 4);
  const auto utility = canvas.MakePipeline({});
  const auto specialised = canvas.MakePipeline({.usage = AbstractPipelineUsage::GX});
  const auto uber = canvas.MakePipeline({.vertex_text = R"(
SSBO_BINDING(1) readonly buffer Vertices { uint words[]; };
UBO_BINDING(std140, 5) uniform Base { uint base_vertex; };
void main() { gl_Position = float4(words[base_vertex + gl_VertexID]); })",
                                         .usage = AbstractPipelineUsage::GXUber});
  // The first and last pipelines fetch vertices from a buffer by themselves. The two in between do
  // not, and the last draw must still find the buffer and its base vertex bound.
  for (const auto* pipeline : {&uber, &utility, &specialised, &uber})
  {
    g_gfx->SetPipeline(pipeline->get());
    canvas.Fill({0, 0, 1, 1});
  }
  const Draw last = recorded.Take().at(3);
  EXPECT_EQ(last.vertex.textures.at(3).format, DXGI_FORMAT_R32_UINT);
  EXPECT_EQ(ReadAs<s32>(last.vertex.constants.at(4)), last.base_vertex);
}

TEST_F(Direct3D12, DrawsWithAPipelineByTheSignatureThatItWasMadeFor)
{
  ASSERT_TRUE(Start());
  RecordedDraws recorded;
  Canvas canvas(4, 4);
  const Canvas::Brush brush{.pixel_text =
                                "UBO_BINDING(std140, 2) uniform VSBlock { float4 first; };\n"
                                "void main() { ocol0 = first; }",
                            .usage = AbstractPipelineUsage::GX};
  std::vector<std::unique_ptr<AbstractPipeline>> pipelines;
  // The changed settings call for another root signature, so the first two pipelines are made for
  // different ones.
  for (const bool changed : {false, true})
  {
    g_active_video_settings.bounding_box_enabled = changed;
    g_active_video_settings.prefer_vs_line_point_expand = changed;
    g_gfx->OnConfigChanged(ConfigChange::HostFlags);
    pipelines.push_back(canvas.MakePipeline(brush));
  }
  Fail("CreateRootSignature");
  g_gfx->OnConfigChanged(ConfigChange::HostFlags);
  EXPECT_THAT(video.TakeAlerts(), HasSubstr("Failed to re-create GX root signature."));
  // The new signature could not be made, so this pipeline has to work with the one that is still
  // there.
  pipelines.push_back(canvas.MakePipeline(brush));

  for (auto& pipeline : pipelines)
  {
    g_gfx->SetPipeline(pipeline.get());
    canvas.Fill({0, 0, 1, 1});
    // Destroyed while its draw may still be waiting to run, so the draw must keep what it needs.
    pipeline.reset();
  }
  EXPECT_EQ(recorded.Take().size(), 3u);
}

TEST_F(Direct3D12, BringsTheCustomBlockBackAfterAUtilityDraw)
{
  ASSERT_TRUE(Start());
  RecordedDraws recorded;
  Canvas canvas(4, 4);
  canvas.Use({.pixel_text = "UBO_BINDING(std140, 3) uniform Custom { float4 tint; };\n"
                            "void main() { ocol0 = tint; }",
              .usage = AbstractPipelineUsage::GX});
  const std::vector<u8> custom(16, 7), utility(16, 9);
  auto& pixel = video.system.GetPixelShaderManager();
  pixel.custom_constants = custom;
  // Set only once, before the first upload. The last UploadUniforms has no new custom data, but
  // must still bind the block again after the utility upload.
  pixel.custom_constants_dirty = true;
  g_vertex_manager->UploadUniforms();
  g_vertex_manager->UploadUtilityUniforms(utility.data(), 16);
  g_vertex_manager->UploadUniforms();
  canvas.Fill({0, 0, 1, 1});
  // The span points to a local vector, which the manager would outlive.
  pixel.custom_constants = {};
  EXPECT_EQ(recorded.Take().at(0).pixel.constants.at(2), custom);
}
