// Direct3D draws no pixels here, so it is judged by what its draws were given.
#include <cstring>

#include "Core/Config/GraphicsSettings.h"
#include "Source/Core/VideoCommon/Present/Frames.h"
#include "VideoCommon/Draw/GeometryShaderManager.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Draw/VertexShaderManager.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/BoundingBox.h"
#include "VideoCommon/ShaderGen/Pixel/PixelShaderGen.h"
#include "VideoCommon/ShaderGen/Vertex/VertexShaderGen.h"
#include "VideoCommon/VideoSettings.h"
#include "video/scenes/Scenes.h"
#include "video/suite/Canvas.h"
#include "video/suite/RecordedDraws.h"

using Direct3DLayer::Draw;
using Direct3DLayer::Resource;
using Direct3DLayer::Stage;
using testing::Contains;
using testing::Key;

namespace
{
using Bytes = std::vector<u8>;

// Copies the object as it lies in memory, padding included. That makes structures such as RECT
// comparable and printable, but floats are then compared by their bits.
template <typename T>
Bytes BytesOf(const T& value)
{
  const auto* const first = reinterpret_cast<const u8*>(&value);
  return {first, first + sizeof(T)};
}

/// Only they have the vertex block.
bool IsEmulated(const Draw& draw)
{
  return draw.vertex.constants.contains(1);
}

// Draws without the vertex block drop out, so an index into the result counts emulated draws
// alone.
std::vector<Draw> TakeEmulated(RecordedDraws& recorded)
{
  std::vector draws = recorded.Take();
  std::erase_if(draws, std::not_fn(IsEmulated));
  return draws;
}

/// What the front end holds.
struct Given
{
  // The members are filled when a Given is made, so that moment decides what it holds, also where
  // a call passes just empty braces. The system comes first because the members after it are
  // initialised from it.
  const Core::System& system = Core::System::GetInstance();
  Bytes pixel = BytesOf(system.GetPixelShaderManager().constants);
  Bytes vertex = BytesOf(system.GetVertexShaderManager().constants);
  Bytes geometry = BytesOf(system.GetGeometryShaderManager().constants);
  std::bitset<8> units = VertexManagerBase::GetUsedTextureUnits();
};

// A block that the stage doesn't have is passed over, so a test that needs one has to ask for it
// separately.
void ExpectConstants(const Draw& draw, const Given& given)
{
  const std::tuple<const char*, const Stage&, u32, const Bytes&> blocks[] = {
      {"pixel b0", draw.pixel, 0, given.pixel},
      {"pixel b1", draw.pixel, 1, given.vertex},
      {"vertex b1", draw.vertex, 1, given.vertex},
      {"vertex b3", draw.vertex, 3, given.geometry},
      {"geometry b0", draw.geometry, 0, given.geometry},
  };
  for (const auto& [name, stage, number, bytes] : blocks)
  {
    if (const auto read = stage.constants.find(number); read != stage.constants.end())
    {
      // Getting to the end of what was read means that each of its bytes agrees. A shader's block
      // may thus be shorter than the front end's, but neither longer nor empty.
      EXPECT_TRUE(!read->second.empty() &&
                  std::ranges::mismatch(read->second, bytes).in1 == read->second.end())
          << name;
    }
  }
}

// Compares what a shader would sample, and leaves out the ids because the two draws have separate
// resources. A unit counts only if the guest uses it and the first draw has a texture there; the
// second must then have one too, or at() throws.
void ExpectSameTextures(const Stage& a, const Stage& b, std::bitset<8> units)
{
  const auto shape = [](const Resource& r)
  { return std::tuple(r.format, r.width, r.height, r.levels, r.layers, r.texels_hash); };
  const auto sampling = [](const D3D_SAMPLER_DESC& s)
  { return std::tuple(s.Filter, s.AddressU, s.AddressV, s.MipLODBias, s.MinLOD, s.MaxLOD); };
  for (u32 unit = 0; unit < units.size(); unit++)
  {
    if (!units[unit] || !a.textures.contains(unit))
      continue;
    // Two empty slots could look alike, so an id of 0 is ruled out separately.
    EXPECT_NE(a.textures.at(unit).id, 0u) << "unit " << unit;
    EXPECT_EQ(shape(a.textures.at(unit)), shape(b.textures.at(unit))) << "unit " << unit;
    if (a.samplers.contains(unit))
    {
      EXPECT_EQ(sampling(a.samplers.at(unit)), sampling(b.samplers.at(unit))) << "unit " << unit;
    }
  }
}

// Blending and depth are judged by what they do to sample values and not field by field, so two
// descriptions with the same effect there count as equal.
void ExpectSameOutput(const Draw& a, const Draw& b)
{
  constexpr Colour SOURCE{220, 70, 130, 60}, BEHIND{40, 200, 90, 160};
  EXPECT_EQ(WorkOutColour(a, SOURCE, 204, BEHIND), WorkOutColour(b, SOURCE, 204, BEHIND));
  // One depth below 0.5, one equal to it and one above: the three answers tell the eight
  // comparison functions apart. Less gives yes, no, no, and less or equal gives yes, yes, no.
  for (const float depth : {0.25f, 0.5f, 0.75f})
    EXPECT_EQ(PassesDepthTest(a, depth, 0.5f), PassesDepthTest(b, depth, 0.5f));
  EXPECT_EQ(WritesDepth(a), WritesDepth(b));
  EXPECT_EQ(BytesOf(a.viewport), BytesOf(b.viewport));
  // Direct3D 11 makes one pixel of an empty one.
  if (b.scissor.left < b.scissor.right && b.scissor.top < b.scissor.bottom)
  {
    EXPECT_EQ(BytesOf(a.scissor), BytesOf(b.scissor));
  }
}

void ExpectSameGeometry(const Draw& a, const Draw& b)
{
  EXPECT_EQ(a.topology, b.topology);
  EXPECT_EQ(a.input, b.input);
  EXPECT_EQ(a.indices, b.indices);
  // Not EXPECT_EQ, which would print all the vertices on a failure.
  EXPECT_TRUE(a.vertices == b.vertices);
  // Both windings are needed to tell culling of the front, of the back and of nothing apart.
  for (const bool clockwise : {false, true})
    EXPECT_EQ(IsCulled(a, clockwise), IsCulled(b, clockwise));
}

struct Direct3DScene : testing::TestWithParam<NamedScene>
{
};
// Each scene becomes a test under its own name, so the names have to be unique and made of
// letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(, Direct3DScene, testing::ValuesIn(AllScenes()),
                         [](const auto& row) { return row.param.name; });

// The scene goes through Direct3D 11 and then through 12. Draws of the first are caught together
// with the front end's data of that moment, and those of the second are compared with them by
// position. A draw that only one version makes would shift all the pairs after it, so the counts
// have to agree first.
TEST_P(Direct3DScene, ReachesBothVersionsAsItWasGiven)
{
  const NamedScene& scene = GetParam();
  TestVideo video;
  scene.ApplySettings();
  const auto feed = [&]
  {
    scene.Feed({.step = scene.specialised_step});
    // The first panel will do: an uber shader is the same for all, and slow to compile.
    g_active_video_settings.shader_compilation_mode = ShaderCompilationMode::SynchronousUber;
    scene.Feed({.step = ~0u});
    // Submitted work may still be queued, and its draws have to be recorded before they are
    // counted.
    g_gfx->WaitForGPUIdle();
  };

  // Direct3D 11 runs a draw at once, while the front end still holds what it gave.
  struct Witnessed
  {
    Draw draw;
    Given given;
    bool uber;
  };
  std::vector<Witnessed> eleven;
  ASSERT_TRUE(video.Start(DIRECT3D_11));
  Direct3DLayer::GetSettings().on_draw = [&](const Draw& draw)
  {
    // The empty braces make a Given inside the draw, which copies the constants before the front
    // end changes them.
    if (IsEmulated(draw))
      eleven.push_back({draw,
                        {},
                        g_active_video_settings.shader_compilation_mode ==
                            ShaderCompilationMode::SynchronousUber});
  };
  feed();

  ASSERT_TRUE(video.Start(DIRECT3D_12));
  RecordedDraws recorded;
  feed();
  std::vector twelve = TakeEmulated(recorded);

  ASSERT_FALSE(eleven.empty());
  ASSERT_EQ(twelve.size(), eleven.size());
  // Only Direct3D 12 has vertex shaders that fetch their vertices, or expand them.
  const bool expands = g_active_video_settings.ExpandsLinesAndPointsInVertexShader();
  // Ends at the first draw that fails, so that one fault isn't reported again for the draws after
  // it.
  for (std::size_t i = 0; i < twelve.size() && !HasFailure(); i++)
  {
    SCOPED_TRACE("draw " + std::to_string(i));
    const auto& [draw, given, uber] = eleven[i];
    ExpectConstants(draw, given);
    twelve[i].vertex.constants.erase(3);  // its order to expand was never given to the other
    // These are still the data from the run of Direct3D 11. The front end itself has moved on to
    // its last draw by now.
    ExpectConstants(twelve[i], given);
    ExpectSameTextures(draw.pixel, twelve[i].pixel, given.units);
    ExpectSameOutput(draw, twelve[i]);
    if (!uber && !expands)
      ExpectSameGeometry(draw, twelve[i]);
  }
}

class BothDirect3Ds : public testing::TestWithParam<Renderer>
{
protected:
  // Settings are changed before this call, and a test may start the same video several times.
  bool Start() { return video.Start(GetParam()); }
  bool IsTwelve() const { return GetParam().backend_name == std::string_view("D3D12"); }

  TestVideo video;
};
INSTANTIATE_TEST_SUITE_P(, BothDirect3Ds, testing::Values(DIRECT3D_11, DIRECT3D_12),
                         testing::PrintToStringParamName());

TEST_P(BothDirect3Ds, DrawWhatTheGuestHasSent)
{
  ASSERT_TRUE(Start());
  RecordedDraws recorded;
  // The second and third vertices leave out their colour, so the default has to arrive as well.
  const std::vector<Scene::Vertex> vertices{
      {{1, 2, 3}, {4, 5, 6, 7}}, {{8, 9, 10}}, {{11, 12, 13}}};
  Scene scene;
  scene.Quad({0, 0, 9, 9}).Scissor({3, 4, 50, 60}).Texture(Noise(8, 4, 1), WrapMode::Mirror, true);
  scene.Draw(GXPrimitive::Triangles, vertices).Flush();

  // The quad is draw 0 and the triangle draw 1.
  const Draw draw = TakeEmulated(recorded).at(1);
  EXPECT_EQ(draw.topology, D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP);
  // A triangle is sent as a strip of three indices, ended by the restart index 0xFFFF.
  EXPECT_EQ(draw.indices, (std::vector<u16>{0, 1, 2, 0xFFFF}));
  const auto attribute = [&](u32 vertex, u32 location, DXGI_FORMAT format, std::size_t size)
  {
    // The input layout leads to the bytes: the vertex times the stride, plus the offset of the
    // element. The format is checked too, since the same bytes mean something else under another
    // one.
    const auto element =
        std::ranges::find(draw.input, location, &Direct3DLayer::InputElement::index);
    EXPECT_EQ(element->format, format);
    const u8* const first = &draw.vertices.at(vertex * draw.stride + element->offset);
    return Bytes(first, first + size);
  };
  for (u32 i = 0; i < vertices.size(); i++)
  {
    EXPECT_EQ(attribute(i, 0, DXGI_FORMAT_R32G32B32_FLOAT, 12), BytesOf(vertices[i].position));
    EXPECT_EQ(attribute(i, 5, DXGI_FORMAT_R8G8B8A8_UNORM, 4), BytesOf(vertices[i].colour));
  }
  EXPECT_EQ(draw.pixel.textures.at(0).width, 8u);
  EXPECT_EQ(draw.pixel.samplers.at(0).AddressU, D3D_TEXTURE_ADDRESS_MIRROR);
  EXPECT_EQ(draw.pixel.samplers.at(0).Filter, D3D_FILTER_MIN_LINEAR | D3D_FILTER_MAG_LINEAR);
  EXPECT_EQ(BytesOf(draw.scissor), BytesOf(RECT{3, 4, 50, 60}));
  // The viewport covers the whole EFB, and only the scissor cuts the draw down.
  EXPECT_EQ(draw.viewport.Width, 640);
  EXPECT_EQ(draw.viewport.Height, 528);
}

/// Both share the tables that these come from, so one is no judge of the other.
TEST_P(BothDirect3Ds, TellTheGPUAllThatAPixelDependsOn)
{
  ASSERT_TRUE(Start());
  RecordedDraws recorded;
  Scene scene;
  scene.Scissor({3, 4, 50, 60}).Texture(Noise(8, 4, 1));
  // Three levels, from 8 x 4 down to 2 x 1, which the view has to offer in full.
  scene.LoadTexture(0, {Noise(8, 4, 1), Noise(4, 2, 2), Noise(2, 1, 3)});
  const u32 wrap = u32(WrapMode::Repeat) | u32(WrapMode::Mirror) << 2;
  // The wrap of s is in bits 0 and 1 and that of t in bits 2 and 3. The bias counts in steps of
  // 1/32, so 48 is 1.5.
  scene.BP(BP_TEX_MODE0, wrap | u32(MipMode::Linear) << 5 | 1 << 7 | 48 << 9);
  // Both limits count in sixteenths of a level: 8 is 0.5 and 28 is 1.75.
  scene.BP(BP_TEX_MODE1, 8 | 28 << 8);
  const Scene::Vertex a{Scene::At(1, 1)}, b{Scene::At(9, 1)}, c{Scene::At(1, 9)};
  scene.Draw(GXPrimitive::Triangles, {a, b, c});
  // The mask limits the change to bits 19 and 20, where 2 asks for an anisotropy of 4. The wraps
  // and the bias stay as they were.
  scene.BP(BP_TEX_MODE0, 2 << 19, 3 << 19).Draw(GXPrimitive::Lines, {a, b});
  scene.Draw(GXPrimitive::Points, {c}).Flush();
  const std::vector draws = TakeEmulated(recorded);
  ASSERT_EQ(draws.size(), 3u);

  const Draw& draw = draws[0];
  const D3D_SAMPLER_DESC& sampler = draw.pixel.samplers.at(0);
  const D3D_SAMPLER_DESC& anisotropic = draws[1].pixel.samplers.at(0);
  const Resource& view = draw.pixel.textures.at(0);
  // A double holds these enumerations, integers and floats exactly, so one loop can compare them
  // all and name the field. Direct3D 12 has no switch for the scissor, which is always in use
  // there, so that row counts as 1.
  const struct
  {
    const char* field;
    double given, expected;
  } fields[] = {
      {"address of s", double(sampler.AddressU), D3D_TEXTURE_ADDRESS_WRAP},
      {"address of t", double(sampler.AddressV), D3D_TEXTURE_ADDRESS_MIRROR},
      {"filter", double(sampler.Filter), D3D_FILTER_MIN_LINEAR | D3D_FILTER_MIP_LINEAR},
      {"anisotropic filter", double(anisotropic.Filter), D3D_FILTER_ANISOTROPIC},
      {"anisotropy", double(anisotropic.MaxAnisotropy), 4},
      {"bias", sampler.MipLODBias, 1.5},
      {"least level", sampler.MinLOD, 0.5},
      {"highest level", sampler.MaxLOD, 1.75},
      {"format of the texture's view", double(view.format), DXGI_FORMAT_R8G8B8A8_UNORM},
      {"levels", double(view.levels), 3},
      {"format of the target's view", double(draw.targets.at(0).format),
       DXGI_FORMAT_R8G8B8A8_UNORM},
      {"topology of triangles", double(draw.topology), D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP},
      {"topology of lines", double(draws[1].topology), D3D_PRIMITIVE_TOPOLOGY_LINELIST},
      {"topology of points", double(draws[2].topology), D3D_PRIMITIVE_TOPOLOGY_POINTLIST},
      {"use of the scissor", double(IsTwelve() || draw.rasterizer.ScissorEnable), 1},
      {"left of the scissor", double(draw.scissor.left), 3},
      {"top of the scissor", double(draw.scissor.top), 4},
      {"right of the scissor", double(draw.scissor.right), 50},
      {"bottom of the scissor", double(draw.scissor.bottom), 60},
      {"nearest depth", draw.viewport.MaxDepth, 1},
      {"depth clip", double(draw.rasterizer.DepthClipEnable), 0},
  };
  for (const auto& f : fields)
    EXPECT_EQ(f.given, f.expected) << f.field;
}

TEST_P(BothDirect3Ds, GiveTheShadersOfEachSettingAllThatTheyRead)
{
  const struct
  {
    bool bounding_box, lighting, stereo, expansion;
  } cases[] = {{true, true, false, false},
               {false, false, true, false},
               {false, true, true, true},
               {true, false, true, true}};
  for (const auto& c : cases)
  {
    // The distance from the start of the array is the number of the case.
    SCOPED_TRACE(&c - cases);
    video.Set(GraphicsSettings::BBoxEnable, c.bounding_box);
    video.Set(GraphicsSettings::EnablePixelLighting, c.lighting);
    video.Set(GraphicsSettings::StereoMode, c.stereo ? 1 : 0);
    video.Set(GraphicsSettings::PreferVSForLinePointExpansion, c.expansion);
    g_video_settings.stereo_depth = 0.05f;
    ASSERT_TRUE(Start());
    RecordedDraws recorded;
    Scene scene;
    g_bounding_box->Enable();
    // A lit channel.
    scene.XF(XF_COLOR_CHANNELS, {0x403});
    scene.Draw(GXPrimitive::Lines, {{Scene::At(1, 1)}, {Scene::At(9, 9)}}).Flush();

    const Draw draw = TakeEmulated(recorded).at(0);
    // Nothing was drawn since the flush, so a Given made now still matches the draw.
    ExpectConstants(draw, {});
    // On Direct3D 11 the setting must change nothing. On Direct3D 12 the vertex shader then
    // fetches the vertices itself, and needs both the block and the buffer at slot 3.
    const bool expands = c.expansion && IsTwelve();
    EXPECT_EQ(draw.pixel.unordered.contains(2), c.bounding_box);
    EXPECT_EQ(draw.pixel.constants.contains(1), c.lighting);
    EXPECT_EQ(draw.targets.at(0).layers, c.stereo ? 2u : 1u);
    // Each case needs a geometry shader: the first to widen its line, the others to draw two
    // layers.
    EXPECT_THAT(draw.geometry.constants, Contains(Key(0)));
    EXPECT_EQ(draw.vertex.constants.contains(3), expands);
    EXPECT_EQ(draw.vertex.textures.contains(3), expands);
  }
}

TEST_P(BothDirect3Ds, GiveALogicOperationTheIntegerViewAlone)
{
  using enum AbstractTextureFormat;
  ASSERT_TRUE(Start());
  RecordedDraws recorded;
  // A logic operation needs an integer view and a single target, so the second target is dropped.
  // DXGI has no integer format for BGRA8, whose two views therefore stay as they are.
  const struct
  {
    AbstractTextureFormat format;
    bool logic_op;
    std::vector<DXGI_FORMAT> views;
  } cases[] = {
      {RGBA8, false, {DXGI_FORMAT_R8G8B8A8_UNORM, DXGI_FORMAT_R8G8B8A8_UNORM}},
      {RGBA8, true, {DXGI_FORMAT_R8G8B8A8_UINT}},
      {BGRA8, true, {DXGI_FORMAT_B8G8R8A8_UNORM, DXGI_FORMAT_B8G8R8A8_UNORM}},
  };
  for (const auto& c : cases)
  {
    const TextureConfig config{
        .width = 2, .height = 2, .format = c.format, .flags = AbstractTextureFlag_RenderTarget};
    const auto first = g_gfx->CreateTexture(config), second = g_gfx->CreateTexture(config);
    const auto framebuffer = g_gfx->CreateFramebuffer(first.get(), nullptr, {second.get()});
    Canvas canvas(framebuffer.get());
    Canvas::Brush brush;
    brush.blending.logic_op_enabled = c.logic_op;
    canvas.Use(brush);
    canvas.Fill({0, 0, 2, 2});

    // Not TakeEmulated, which keeps only draws with the guest's vertex block.
    const Draw draw = recorded.Take().at(0);
    std::vector<DXGI_FORMAT> views;
    for (const Resource& target : draw.targets)
      views.push_back(target.format);
    EXPECT_EQ(views, c.views);
  }
}

TEST_P(BothDirect3Ds, GiveCustomCodeItsBlocks)
{
  ASSERT_TRUE(Start());
  // An ordinary draw comes first, so that the vertex manager has a pipeline key with a vertex
  // format and shader identifiers for the custom pipeline to build on.
  Scene().Quad({0, 0, 9, 9}).Flush();
  // Both codes run the emulated stage and then use tint, so each stage needs the custom block. The
  // pixel code also reads cproj from the vertex constants, which calls for pixel block 1.
  const CustomShaderTexts vertex_code{R"(
void process_vertex(in PelorinVertexInput vertex_input, out PelorinVertexOutput vertex_output) {
  pelorin_process_emulated_vertex(vertex_input, vertex_output);
  vertex_output.position += custom_uniforms.tint;
})",
                                      "float4 tint;"};
  const CustomShaderTexts pixel_code{R"(
void process_fragment(in PelorinFragmentInput frag_input, out PelorinFragmentOutput frag_output) {
  pelorin_process_emulated_fragment(frag_input, frag_output);
  frag_output.main += ivec4(custom_uniforms.tint * cproj[0]);
})",
                                     "float4 tint;"};

  const PipelineUid& key = g_vertex_manager->GetPipelineKey();
  const HostShaderFlags host = HostShaderFlags::FromActiveConfig();
  const auto vertex_shader = g_gfx->CreateShaderFromSource(
      ShaderStage::Vertex,
      GenerateVertexShaderCode(APIType::D3D, host, *key.vs_uid, vertex_code).GetBuffer());
  const auto pixel_shader = g_gfx->CreateShaderFromSource(
      ShaderStage::Pixel,
      GeneratePixelShaderCode(APIType::D3D, host, *key.ps_uid, pixel_code).GetBuffer());
  ASSERT_TRUE(vertex_shader && pixel_shader);
  const auto pipeline = g_gfx->CreatePipeline({
      .vertex_format = key.vertex_format,
      .vertex_shader = vertex_shader.get(),
      .pixel_shader = pixel_shader.get(),
      .framebuffer_state = g_framebuffer_manager->GetEFBFramebufferState(),
  });
  ASSERT_TRUE(pipeline);

  RecordedDraws recorded;
  // Sixteen bytes are one float4, the size of tint.
  const Bytes tint(16, 7);
  auto& pixel = video.system.GetPixelShaderManager();
  pixel.custom_constants = tint;
  pixel.custom_constants_dirty = true;
  // The order counts. The constants are set and marked as dirty before the upload and emptied
  // after it, and the draw must still get the uploaded bytes.
  g_vertex_manager->UploadUniforms();
  pixel.custom_constants = {};
  g_gfx->SetPipeline(pipeline.get());
  g_gfx->Draw(0, 1);

  const Draw draw = recorded.Take().back();
  ExpectConstants(draw, {});
  EXPECT_THAT(draw.pixel.constants, Contains(Key(1)));
  EXPECT_EQ(draw.pixel.constants.at(2), tint);
  EXPECT_EQ(draw.vertex.constants.at(2), tint);
}

TEST_P(BothDirect3Ds, DecodeTexturesOnTheGPU)
{
  video.Set(GraphicsSettings::EnableGPUTextureDecoding, true);
  video.Set(GraphicsSettings::ArbitraryMipmapDetection, false);
  ASSERT_TRUE(Start());
  RecordedDraws recorded;
  Scene scene;
  // Two seeds make two unlike textures, so the second has to be decoded as well.
  for (const u32 seed : {1, 2})
    scene.Texture(Noise(16, 8, seed)).Quad({0, 0, 9, 9}).Flush();

  const std::vector draws = recorded.Take();
  // Each texture takes a dispatch that decodes it and a draw that samples it: 0 and 2 are the
  // dispatches, 1 and 3 the draws.
  ASSERT_EQ(draws.size(), 4u);
  for (const int i : {0, 2})
  {
    EXPECT_THAT(draws[i].compute.textures, Contains(Key(0)));
    EXPECT_THAT(draws[i].compute.unordered, Contains(Key(0)));
    EXPECT_EQ(draws[i + 1].pixel.textures.at(0).width, 16u);
  }
}

TEST_P(BothDirect3Ds, PresentAFrameWithPostProcessingAndOverlay)
{
  // The shader is written and selected before the start.
  video.user_directory.Write("Shaders/negative.glsl",
                             "void main() { SetOutput(float4(1.0 - Sample().rgb, 1.0)); }");
  g_video_settings.post_processing_shader = "negative";
  video.Set(GraphicsSettings::OverlayStats, true);
  ASSERT_TRUE(video.StartInWindow(GetParam(), 320, 240));
  RecordedDraws recorded;
  Scene scene;
  std::vector<Draw> draws;
  for (int frame = 0; frame < 5; frame++)
  {
    Card{}.Output(scene);
    // Each frame replaces the draws of the one before, so the checks below see the last of the
    // five.
    draws = recorded.Take();
  }

  // Keeps the draws that go to the window's buffers, known by their format. The picture has to be
  // the first of them and the overlay the last.
  std::erase_if(draws, [](const Draw& draw)
                { return draw.targets.at(0).format != DXGI_FORMAT_R10G10B10A2_UNORM; });
  ASSERT_GE(draws.size(), 2u);
  EXPECT_NE(draws.front().pixel.textures.begin()->second.id, 0u);
  EXPECT_TRUE(draws.front().indices.empty()) << "the picture";
  EXPECT_TRUE(!draws.back().indices.empty() && draws.back().blend.BlendEnable) << "the overlay";
  EXPECT_EQ(
      Direct3DLayer::GetPresented(static_cast<HWND>(video.window->GetInfo().render_surface)).width,
      320u);
  EXPECT_THAT(video.TakeLog(), testing::Not(testing::HasSubstr("failed")));
}

TEST_P(BothDirect3Ds, TakeShadersAndPipelinesFromDiskAtTheSecondStart)
{
  // One video starts twice, so the second start finds what the first has left on disk.
  std::vector<std::ptrdiff_t> compiled, blobs;
  std::vector<u64> shaders;
  for (int start = 0; start < 2; start++)
  {
    // Throws away the calls noted so far, so that the counts below belong to this start alone.
    Direct3DLayer::TakeCalls();
    ASSERT_TRUE(Start());
    RecordedDraws recorded;
    Scene().Texture(Noise(4, 4, 1)).Quad({0, 0, 9, 9}).Flush();
    shaders.push_back(TakeEmulated(recorded).at(0).pixel.shader_hash);
    const std::vector calls = Direct3DLayer::TakeCalls();
    compiled.push_back(std::ranges::count(calls, "D3DCompile"));
    blobs.push_back(std::ranges::count(calls, "GetCachedBlob"));
  }
  EXPECT_EQ(shaders[1], shaders[0]);
  // The vertex and the pixel shader of the draw come from disk the second time, hence two calls
  // fewer.
  EXPECT_EQ(compiled[1], compiled[0] - 2) << "all but the draw's two are made anew";
  // Direct3D 12 asks the draw's pipeline for its blob once, to keep it on disk, and at the second
  // start there is nothing new to keep. Direct3D 11 has no pipeline objects to ask.
  EXPECT_EQ(blobs[0], IsTwelve() ? 1 : 0);
  EXPECT_EQ(blobs[1], 0);
  EXPECT_THAT(video.TakeLog(), testing::Not(testing::HasSubstr("with cache data failed")));
}
}  // namespace
