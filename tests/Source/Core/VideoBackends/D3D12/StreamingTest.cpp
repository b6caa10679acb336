/*
 * Drives the backend's ring buffers, descriptor heaps and sampler heaps past their ends and checks
 * that draws and copies still see the data meant for them. Most tests give every upload or draw a
 * number and compare it when the draw is carried out, through the on_draw hook or by reading back.
 * That hook runs later than the drawing code, so data overwritten too early shows up as a wrong
 * number. Log messages about waiting or resetting prove that the limit in question was really
 * reached.
 */
#include "Core/System.h"
#include "Direct3D12Test.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Draw/VertexShaderManager.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/BoundingBox.h"
#include "VideoCommon/Gfx/PerfQueryBase.h"

using namespace Direct3DLayer;

namespace
{
// Hides a number in the LOD bias, so that a sampler can be told apart from others once it reaches
// a draw.
SamplerState NumberedSampler(int number)
{
  SamplerState state;
  state.lod_bias = number;
  return state;
}

int GetNumber(const D3D_SAMPLER_DESC& sampler)
{
  // The backend turns the bias from steps of 1/256 into a float: 300 becomes 1.171875, and times
  // 256 it is 300 again. Dividing by a power of two loses nothing here, so the cast is exact.
  return int(sampler.MipLODBias * 256);
}
}  // namespace

TEST_F(Direct3D12, GivesEachDrawItsOwnBytesThroughTheLapsOfTheRings)
{
  ASSERT_TRUE(Start());
  Canvas canvas(4, 4);
  canvas.Use({.pixel_text = "UBO_BINDING(std140, 1) uniform PSBlock { int4 paint; };\n"
                            "void main() { ocol0 = float4(paint); }",
              .usage = AbstractPipelineUsage::GX});
  auto& pixel = video.system.GetPixelShaderManager();
  pixel.constants.color[0] = {200, 100, 30, 255};
  // Marked once only, so the block is uploaded near the start and later draws depend on its bytes
  // being kept or copied on.
  pixel.dirty = true;

  u16 drawn = 0;
  // Runs as the draws are carried out, so it keeps its own count; that the numbers match also
  // proves their order.
  GetSettings().on_draw = [&](const Draw& draw)
  {
    EXPECT_EQ(ReadAs<s32>(draw.pixel.constants.at(0)), 200) << drawn;
    EXPECT_EQ(ReadAs<Canvas::Vertex>(draw.vertices).colour.r, drawn);
    EXPECT_EQ(draw.indices.at(0), drawn++);
  };

  // For each draw 2 MiB of constants, 1.5 of vertices and 0.25 of indices: two laps of each ring.
  // The pixel block never changes.
  std::vector<Canvas::Vertex> vertices(50000);
  // 0x20000 indices of 2 bytes are 256 KiB. Over 70 draws that makes 17.5 MiB of indices, beside
  // some 140 MiB of constants and 105 MiB of vertices.
  std::vector<u16> indices(0x20000);
  for (u8 number = 0; number < 70; number++)
  {
    // Only the first vertex and the first index carry the number; the rest is there to fill the
    // rings.
    vertices[0].colour.r = indices[0] = number;
    u32 base_vertex, base_index;
    g_vertex_manager->UploadUtilityVertices(vertices.data(), sizeof(vertices[0]), vertices.size(),
                                            indices.data(), indices.size(), base_vertex,
                                            base_index);
    for (int i = 0; i < 500; i++)
    {
      // Without the flag the upload would have nothing new to write, and the ring would not move.
      video.system.GetVertexShaderManager().dirty = true;
      g_vertex_manager->UploadUniforms();
    }
    g_gfx->DrawIndexed(base_index, 3, base_vertex);
    // True for 44, 53 and 62. Up to then no flush is asked for here, so running out of space has
    // to submit the work by itself; afterwards the rings also meet lists that ended early.
    if (number > 35 && number % 9 == 8)
      g_gfx->Flush();
  }
  // Lets the remaining draws reach the hook before they are counted.
  g_gfx->WaitForGPUIdle();
  EXPECT_EQ(drawn, 70);
  EXPECT_THAT(video.TakeLog(), HasSubstr("waiting for space in vertex/index buffer"));
}

TEST_F(Direct3D12, LoadsTexturesThroughTheLapsOfTheRingAndPastIt)
{
  ASSERT_TRUE(Start());
  // Just short of 4 MiB, and the last just that.
  std::vector<std::unique_ptr<AbstractTexture>> textures;
  for (u8 number = 0; number <= 10; number++)
  {
    // 1024 * 1023 * 4 is 4190208 bytes, 4096 short of 4 MiB, and still goes through the ring. With
    // 1024 rows the load gets a buffer of its own.
    const u32 height = number < 10 ? 1023 : 1024;
    const std::vector<u8> bytes(1024 * height * 4, number);
    textures.push_back(g_gfx->CreateTexture({.width = 1024, .height = height}));
    // Creating the texture made a committed resource too, which must not be counted as the load's.
    TakeCalls();
    textures.back()->Load(0, 1024, height, 1024, bytes.data(), bytes.size());
    EXPECT_EQ(std::ranges::count(TakeCalls(), "CreateCommittedResource"), number == 10);
  }
  EXPECT_THAT(video.TakeLog(), HasSubstr("waiting for space in texture upload buffer"));
  // Read only after all loads, when the ring has come round over the bytes of the first ones.
  for (u8 number = 0; const auto& texture : textures)
  {
    const std::vector<u8> bytes = ReadBytes(*texture);
    EXPECT_EQ(bytes.front(), number);
    EXPECT_EQ(bytes.back(), number++);
  }
}

TEST_F(Direct3D12, LapsTheRingsOfTexelsAndOfTheBoundingBox)
{
  ASSERT_TRUE(Start());
  Canvas canvas(4, 4);
  canvas.Use({.pixel_text = "TEXEL_BUFFER_BINDING(1) uniform usamplerBuffer palette;\n"
                            "void main() { ocol0 = float4(texelFetch(palette, 0)); }"});
  std::vector<u32> palette_offsets;
  u16 drawn = 0;
  GetSettings().on_draw = [&](const Draw& draw)
  {
    // The offset counts entries of 16 bits, so twice that is the byte. The entries run from 1 to
    // 40 and fit into this low byte.
    EXPECT_EQ(draw.pixel.textures.at(1).buffer[palette_offsets.at(drawn) * 2], drawn + 1);
    drawn++;
  };
  // An odd number of bytes, as is the single texel uploaded before it, so the palette's offset
  // only comes out whole if the upload pads for 16-bit entries.
  const std::vector<u8> texels((1 << 20) + 1);
  for (u16 entry = 1; entry <= 40; entry++)
  {
    u32 offset, palette_offset;
    ASSERT_TRUE(
        g_vertex_manager->UploadTexelBuffer(texels.data(), 1, TexelBufferFormat::R8, offset));
    ASSERT_TRUE(g_vertex_manager->UploadTexelBufferWithPalette(
        texels.data(), texels.size(), TexelBufferFormat::R8, offset, &entry, 2,
        TexelBufferFormat::R16, palette_offset));
    palette_offsets.push_back(palette_offset);
    canvas.Fill({0, 0, 1, 1});
  }

  // The first write puts 1 in slot 2, and the others leave 1200 in slot 3 at the end. At 4 bytes
  // each they come to 4800, and the early write must survive them.
  for (s32 i = 0; i < 1200; i++)
    g_bounding_box->Write(i == 0 ? 2 : 3, std::array{i + 1});
  EXPECT_EQ(g_bounding_box->Read(2, 2), (std::vector{1, 1200}));
  EXPECT_EQ(drawn, 40);
}

TEST_F(Direct3D12, GoesOnInANewListWhenDescriptorsRunOut)
{
  ASSERT_TRUE(Start());
  Canvas canvas(g_framebuffer_manager->GetEFBFramebuffer());
  canvas.Use({.pixel_text = TEXTURED});
  g_gfx->SetViewportAndScissor({0, 0, 2, 2});
  const std::array textures{g_gfx->CreateTexture({.width = 1, .height = 1}),
                            g_gfx->CreateTexture({.width = 2, .height = 1})};

  // Each draw needs new views, and the last 500 new samplers. Before those, every list's heap of
  // samplers is left full.
  constexpr int DRAWS = 4700, FIRST_SAMPLER = 4200;
  const auto sampler_of = [](int draw) { return draw < FIRST_SAMPLER ? 1 : draw; };
  for (int list = 0; list < 3; list++)
  {
    // The waits end each list with its samplers used up, and run these draws before the hook below
    // is set, so they aren't counted.
    for (int i = 0; i < 127; i++)
    {
      g_gfx->SetSamplerState(0, NumberedSampler(i));
      canvas.Fill({0, 0, 1, 1});
    }
    g_gfx->WaitForGPUIdle();
  }

  int drawn = 0;
  GetSettings().on_draw = [&](const Draw& draw)
  {
    // Textures take turns, 1 and 2 wide, which calls for new views at each draw. Draw 4201, for
    // example, must see width 2 and sampler 4201, while draw 4199 sees width 2 and sampler 1.
    ASSERT_EQ(draw.pixel.textures.at(0).width, 1u + drawn % 2);
    ASSERT_EQ(GetNumber(draw.pixel.samplers.at(0)), sampler_of(drawn++));
  };
  // One query outlasts all these lists.
  g_perf_query->EnableQuery(PerfQueryGroup::LateDepth);
  for (int i = 0; i < DRAWS; i++)
  {
    g_gfx->SetTexture(0, textures[i % 2].get());
    g_gfx->SetSamplerState(0, NumberedSampler(sampler_of(i)));
    canvas.Fill({0, 0, 1, 1});
  }
  g_perf_query->DisableQuery(PerfQueryGroup::LateDepth);
  g_perf_query->FlushResults();

  EXPECT_EQ(drawn, DRAWS);
  // One pixel passes per draw, so a query dropped, or counted twice, where one list ends and the
  // next begins would change the sum.
  EXPECT_EQ(g_perf_query->GetQueryResult(PerfQueryType::LateDepthOutput), u32(DRAWS));
  const std::string log = video.TakeLog();
  EXPECT_THAT(log, HasSubstr("waiting for temporary descriptors"));
  EXPECT_THAT(log, HasSubstr("waiting for temporary samplers"));
}

TEST_F(Direct3D12, BuildsASamplerGroupAcrossAResetOfTheirHeap)
{
  ASSERT_TRUE(Start());
  RecordedDraws recorded;
  Canvas canvas(4, 4);
  canvas.Use({.pixel_text = TEXTURED});

  // The first of the group is in the heap's first slot, and the second finds the heap full.
  D3D12::SamplerHeapManager& heap = D3D12::g_dx_context->GetSamplerHeapManager();
  heap.Clear();
  for (int i = 1; i <= 16384; i++)
    heap.Lookup(NumberedSampler(i));
  g_gfx->SetSamplerState(0, NumberedSampler(1));
  canvas.Fill({0, 0, 1, 1});

  // The reset takes away the slot already found for sampler 1, so the whole group has to be looked
  // up again. Otherwise that slot could hold the second sampler by the time of the draw.
  EXPECT_THAT(video.TakeLog(), HasSubstr("Out of samplers, resetting CPU heap"));
  EXPECT_EQ(GetNumber(recorded.Take().at(0).pixel.samplers.at(0)), 1);
}

TEST_F(Direct3D12, DealsOutTheLowestFixedDescriptor)
{
  ASSERT_TRUE(Start());
  D3D12::DescriptorHeapManager heap;
  ASSERT_TRUE(heap.Create(D3D12::g_dx_context->GetDevice(), D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 70));
  D3D12::DescriptorHandle handle;
  for (u32 i = 0; i < 70; i++)
    EXPECT_TRUE(heap.Allocate(&handle) && handle.index == i);
  EXPECT_FALSE(heap.Allocate(&handle));
  EXPECT_EQ(video.TakeAlerts(), "Out of fixed descriptors\n");

  heap.Free(handle);
  // Valid indices are 0 to 69, so 70 is the first that must be refused.
  heap.Free(70);
  EXPECT_THAT(video.TakeAlerts(), HasSubstr("index < m_num_descriptors"));
  // Given back as 66 and then 5, they must come out as 5 and then 66: the lowest free index wins,
  // not the latest freed.
  heap.Free(66);
  heap.Free(5);
  EXPECT_TRUE(heap.Allocate(&handle) && handle.index == 5);
  EXPECT_TRUE(heap.Allocate(&handle) && handle.index == 66);
}

TEST_F(Direct3D12, KeepsNoMoreObjectsAfterHundredsOfFrames)
{
  ASSERT_TRUE(video.StartInWindow(DIRECT3D_12, 16, 16));
  std::size_t early = 0;
  for (int frame = 0; frame < 300; frame++)
  {
    // More depth views in all than their heap has, and never a wait for the GPU.
    Canvas(4, 4).Fill({0, 0, 1, 1});
    ASSERT_TRUE(g_gfx->BindBackbuffer());
    g_gfx->PresentBackbuffer();
    // Objects may outlive their frame while the GPU can still use them. By frame 10 their number
    // must have levelled off, since the count after 300 frames has to equal it.
    if (frame == 10)
      early = GetLiveObjects().size();
  }
  EXPECT_EQ(GetLiveObjects().size(), early);
}
