/*
 * Checks which bindings the Direct3D 11 backend hands to the context, and when. Setting a
 * pipeline, texture or framebuffer only notes it, and the next draw sends what differs from the
 * state already applied. The tests see this from two sides: TakeCalls returns the calls made since
 * it was last asked, and RecordDraws keeps what the latest draw had bound. Several tests destroy
 * an object between setting it and drawing, when the noted state could still refer to it.
 */
#include "Core/System.h"
#include "Direct3D11Test.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Draw/VertexShaderManager.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "video/Scene.h"

namespace
{
using namespace Direct3DLayer;
using testing::ElementsAre;

std::unique_ptr<AbstractTexture> MakeTarget(
    std::string_view name, AbstractTextureFormat format = AbstractTextureFormat::RGBA8)
{
  return g_gfx->CreateTexture(
      {.width = 4, .height = 4, .format = format, .flags = AbstractTextureFlag_RenderTarget}, name);
}

TEST_F(Direct3D11, SendsOnlyWhatHasChanged)
{
  ASSERT_TRUE(Start());
  Canvas canvas(4, 4);
  const auto first = MakeTarget("first"), second = MakeTarget("second");
  const auto pipeline = canvas.MakePipeline({.pixel_text = TEXTURED});
  // Sets the pipeline to null and back, then the given textures in turn, and returns the calls of
  // this one draw. The first TakeCalls drops whatever came before.
  const auto calls_of_draw = [&](std::initializer_list<const AbstractTexture*> textures)
  {
    TakeCalls();
    g_gfx->SetPipeline(nullptr);
    g_gfx->SetPipeline(pipeline.get());
    g_gfx->SetSamplerState(0, RenderState::GetPointSamplerState());
    for (const AbstractTexture* texture : textures)
      g_gfx->SetTexture(0, texture);
    canvas.Fill({0, 0, 4, 4});
    return TakeCalls();
  };

  // Applies `first`, so that the next two results have a known state to differ from.
  calls_of_draw({first.get()});
  // The last texture set is the one already applied, so the detour over `second` must not show.
  EXPECT_THAT(calls_of_draw({second.get(), first.get()}),
              ElementsAre("Map", "Unmap", "DrawIndexed"));
  // Setting the same new texture twice must bind it once.
  EXPECT_THAT(calls_of_draw({second.get(), second.get()}),
              ElementsAre("Map", "Unmap", "PSSetShaderResources", "DrawIndexed"));
}

TEST_F(Direct3D11, RepeatsAnEmulatedDrawWithItsVerticesAlone)
{
  ASSERT_TRUE(Start());
  Scene scene;
  scene.Texture(Noise(8, 8, 1)).Quad({0, 0, 8, 8}).Flush();
  // Drops the calls of the first draw, which has to bind everything.
  TakeCalls();
  scene.Quad({0, 0, 8, 8}).Flush();
  EXPECT_THAT(TakeCalls(), ElementsAre("Map", "Unmap", "DrawIndexed"));
}

TEST_F(Direct3D11, KeepsNoDeadTextureAndLosesNoLiveOne)
{
  ASSERT_TRUE(Start());
  RecordDraws();
  Canvas canvas(4, 4);
  canvas.Use({.pixel_text = TEXTURED});
  g_gfx->SetSamplerState(0, RenderState::GetPointSamplerState());
  // Counted before the three textures are made, so the count must be the same again once they are
  // gone.
  const auto live_objects = GetLiveObjects().count("resource");

  // The applied one dies while its successor is pending.
  auto applied = MakeTarget("applied");
  auto pending = MakeTarget("pending");
  g_gfx->SetTexture(0, applied.get());
  canvas.Fill({0, 0, 4, 4});
  g_gfx->SetTexture(0, pending.get());
  applied.reset();
  // The context still holds the destroyed texture here, and this draw has to replace it with
  // `pending`.
  canvas.Fill({0, 0, 4, 4});
  EXPECT_EQ(last.pixel.textures.at(0).name, "pending");

  // This one never reaches the context.
  auto skipped = MakeTarget("skipped");
  g_gfx->SetTexture(0, skipped.get());
  skipped.reset();
  // This brush reads no texture, so the draw works with nothing valid in slot 0.
  canvas.Use({});
  canvas.Fill({0, 0, 4, 4});
  pending.reset();
  EXPECT_EQ(GetLiveObjects().count("resource"), live_objects);
}

TEST_F(Direct3D11, SkipsDrawsAfterItsPipelineOrFramebufferHasDied)
{
  ASSERT_TRUE(Start());
  RecordDraws();
  Canvas canvas(4, 4);
  auto pipeline = canvas.MakePipeline({});
  g_gfx->SetPipeline(pipeline.get());
  pipeline.reset();
  // The pipeline was set but is gone, so the draw must be dropped and the count stays at 0.
  canvas.Fill({0, 0, 4, 4});
  EXPECT_EQ(draws, 0u);

  canvas.Use({});
  const auto live_objects = GetLiveObjects();
  {
    const auto texture = MakeTarget("dying");
    const auto framebuffer = g_gfx->CreateFramebuffer(texture.get(), nullptr);
    g_gfx->SetFramebuffer(framebuffer.get());
    canvas.Fill({0, 0, 4, 4});
  }
  // The framebuffer was the last one set and has been drawn into, yet nothing may keep it or its
  // texture alive.
  EXPECT_EQ(GetLiveObjects(), live_objects);
  // No framebuffer is set now, so the count stays at the one draw from the block above.
  canvas.Fill({0, 0, 4, 4});
  EXPECT_EQ(draws, 1u);

  canvas.Bind();
  canvas.Fill({0, 0, 4, 4});
  EXPECT_EQ(last.targets.at(0).name, "Canvas");
}

TEST_F(Direct3D11, ReadsNoTextureThatItDrawsInto)
{
  ASSERT_TRUE(Start());
  Canvas first(4, 4), second(4, 4);
  g_gfx->SetSamplerState(0, RenderState::GetPointSamplerState());
  // Each canvas reads the other's colour and depth. In the second round, the target of the first
  // becomes the source, so it has to be unbound as one before it is bound as the other.
  for (auto [target, source] : {std::pair{&first, &second}, {&second, &first}})
  {
    target->Bind();
    target->Use({.pixel_text = TEXTURED});
    g_gfx->SetTexture(0, source->colour_texture.get());
    g_gfx->SetTexture(5, source->depth_texture.get());
    target->Fill({0, 0, 4, 4});
  }
  // Still bound from the last draw.
  first.Bind();
  // No texture is set here: slots 0 and 5 still hold the colour and depth of `first`, which is now
  // the target as well.
  first.Use({.pixel_text = TEXTURED});
  first.Fill({0, 0, 4, 4});
}

TEST_F(Direct3D11, GivesEachBlockOfConstantsItsRegisterAndItsRoom)
{
  ASSERT_TRUE(Start());
  RecordDraws();
  Canvas canvas(1, 1);
  // A bound buffer may be larger than the data, so only its beginning is compared.
  const auto starts_with = [](const std::vector<u8>& buffer, std::span<const u8> bytes)
  {
    return buffer.size() >= bytes.size() &&
           std::ranges::equal(bytes, std::span(buffer).first(bytes.size()));
  };
  // 3000 pixels of 4 bytes make the 12000 bytes of 750 float4 values, and the shader reads the
  // last of them.
  const Picture noise = Noise(3000, 1, 2);

  // More than the vertex block, whose buffer they share.
  const std::span options(noise.Bytes(), 12000);
  g_vertex_manager->UploadUtilityUniforms(options.data(), options.size());
  canvas.Use({.pixel_text = "UBO_BINDING(std140, 1) uniform PSBlock { float4 options[750]; };\n"
                            "void main() { ocol0 = options[749]; }"});
  canvas.Fill({0, 0, 1, 1});
  EXPECT_TRUE(starts_with(last.pixel.constants.at(0), options));

  // Custom code reads the vertex block also without per-pixel lighting.
  canvas.Use({.pixel_text = "UBO_BINDING(std140, 2) uniform VSBlock { float4 vertex[257]; };\n"
                            "UBO_BINDING(std140, 3) uniform Custom { float4 custom[7]; };\n"
                            "void main() { ocol0 = vertex[0] + custom[0]; }",
              .usage = AbstractPipelineUsage::GX});
  PixelShaderManager& pixel = video.system.GetPixelShaderManager();
  VSBlock& vertex = video.system.GetVertexShaderManager().constants;
  vertex.components = 77;
  // The sizes grow and then shrink, and 100 is no multiple of 16. Each round takes other bytes of
  // the noise, so constants left from the round before would be noticed.
  for (const std::size_t size : {16, 100, 32})
  {
    pixel.custom_constants = options.subspan(size, size);
    pixel.custom_constants_dirty = true;
    g_vertex_manager->UploadUniforms();
    canvas.Fill({0, 0, 1, 1});
    EXPECT_TRUE(starts_with(last.pixel.constants.at(1),
                            {reinterpret_cast<const u8*>(&vertex), sizeof(vertex)}));
    EXPECT_TRUE(starts_with(last.pixel.constants.at(2), pixel.custom_constants));
  }
  // The span points into `noise`, which dies with this test, while the manager lives on in the
  // fixture.
  pixel.custom_constants = {};
}

TEST_F(Direct3D11, CopiesAWholeStagingTextureToAndFromThePlaceThatIsNamed)
{
  ASSERT_TRUE(Start());
  const Picture atlas = Noise(8, 8, 3), glyph = Noise(2, 3, 4);
  const auto texture = g_gfx->CreateTexture({8, 8});
  const Rect whole{0, 0, 2, 3}, place{5, 4, 7, 7};
  for (const auto type : {StagingTextureType::Upload, StagingTextureType::ReadWrite})
  {
    // Loaded anew for each type, so that the glyph of the first round cannot pass for that of the
    // second.
    texture->Load(0, 8, 8, 8, atlas.Bytes(), 256);
    const auto staging = g_gfx->CreateStagingTexture(type, {2, 3});
    staging->WriteTexels(whole, glyph.Bytes(), 8);
    staging->CopyToTexture(whole, texture.get(), place, 0, 0);
    // This texel lies outside `place`, so it shows that the copy did not spill over or land at the
    // origin.
    EXPECT_EQ(ReadPicture(*texture).At(0, 0), atlas.At(0, 0));

    const auto readback = g_gfx->CreateStagingTexture(StagingTextureType::Readback, {2, 3});
    readback->CopyFromTexture(texture.get(), place, 0, 0, whole);
    Picture read(2, 3);
    readback->ReadTexels(whole, &read.pixels.front(), 8);
    EXPECT_EQ(read.pixels, glyph.pixels);
  }
}
}  // namespace
