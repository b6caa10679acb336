/*
 * Feeds the software renderer randomly damaged states and leaves it to the sanitizers to report an
 * access out of bounds. A round of the drawing test restores a working scene, spoils its pixel and
 * transform registers, then draws an ordinary quad, wild vertices and a wild vertex format before
 * it flushes. The other test spoils the registers of EFB copies and now and then clears as well.
 * The noise comes from the fixture's one generator, so the same seed repeats a whole run.
 */
#include <bit>
#include <limits>

#include "Common/Log.h"
#include "Core/HW/Memmap.h"
#include "SoftwareTest.h"
#include "VideoCommon/Feed/CopyEFB.h"
#include "VideoCommon/Feed/DrawVertices.h"
#include "VideoCommon/Feed/RegisterWrites.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Registers/CPMemory.h"
#include "VideoCommon/Registers/TextureMemory.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
/// The sanitizers judge these. Pure noise would draw nothing, so each round spoils a working scene
/// in some places.
class HostileGuest : public SoftwareTest
{
protected:
  static constexpr Cell SMALL = {316, 260, 324, 268};

  HostileGuest()
  {
    // With --gtest_shuffle and --gtest_repeat, each run is another guest.
    if (GTEST_FLAG_GET(shuffle))
      random.seed(testing::UnitTest::GetInstance()->random_seed());
    Common::Log::LogDispatcher::SetVerbosity(Common::Log::LogLevel::Notice);
    // Bad register values can raise alerts, so the handler takes any arguments and answers true
    // instead of failing the test.
    Common::SetAlertHandler([](auto...) { return true; });
  }

  bool OneIn(int n) { return Random(1, n) == 1; }

  float Float()
  {
    using Limits = std::numeric_limits<float>;
    constexpr float EXTREMES[] = {0,
                                  Limits::quiet_NaN(),
                                  Limits::infinity(),
                                  Limits::max(),
                                  Limits::denorm_min(),
                                  1e-20f,
                                  1e9f,
                                  1};
    // The index spans all eight entries. With the sign, zero and infinity come in both signs.
    if (OneIn(8))
      return EXTREMES[Random(0, 7)] * (OneIn(2) ? 1 : -1);
    // Of the rest, one in 16 is an arbitrary bit pattern, which may be a NaN, and the others are
    // hundredths from -2 to 2.
    return OneIn(16) ? std::bit_cast<float>(u32(random())) : float(Random(-200, 200)) / 100;
  }

  std::vector<u8> Bytes(std::size_t count)
  {
    std::vector<u8> bytes(count);
    std::ranges::generate(bytes, [this] { return u8(random()); });
    return bytes;
  }

  /// Mostly in RAM, and often just before its end.
  u32 Address()
  {
    const u32 ram_size = u32(video.system.GetMemory().GetRAM().size);
    // Half of the addresses that are not pure noise lie 1 to 256 bytes before the end, so data
    // read from there soon runs past RAM.
    return OneIn(8) ? u32(random()) : OneIn(2) ? ram_size - Random(1, 256) : random() % ram_size;
  }

  void SpoilPixelRegisters()
  {
    for (int n = Random(0, 60); n > 0; --n)
      scene.BP(u8(random()), u32(random()));
    // The noise picks from all 256 registers and so can hit the mask itself, which would spoil the
    // writes below.
    scene.BP(BP_WRITE_MASK, BP_VALUE_MASK).BP(BP_WRITE_MASK, BP_VALUE_MASK);
    scene.BP(TextureUnitRegister(BP_TEX_IMAGE3, Random(0, 7)), Address() / 32);
    // 0x7FFF counts blocks of 32 bytes, so the texture starts at 0xFFFE0, where a megabyte has
    // just 32 bytes left.
    scene.BP(TextureUnitRegister(OneIn(2) ? BP_TEX_IMAGE1 : BP_TEX_IMAGE2, Random(0, 7)), 0x207FFF);
    // Of the offsets near the end, only TMEM_SIZE - 64 has room for all 64 bytes.
    WriteTextureMemory(OneIn(2) ? TMEM_SIZE - Random(0, 64) : u32(random()), Bytes(64));

    // Counts that differ between the two units drop the batch.
    const u32 texgens = OneIn(16) ? Random(9, 15) : Random(0, 8),
              channels = OneIn(16) ? 3 : Random(0, 2);
    // The lower seven bits are kept free for the two counts. The narrow mask leaves random only
    // the number of indirect lookups and two bits of the number of stages.
    scene.BP(BP_GEN_MODE, (random() & (OneIn(2) ? 0xFFFF80 : 0x070C00)) | channels << 4 | texgens);
    scene.XF(XF_NUM_TEXGENS, {texgens}).XF(XF_NUM_CHANNELS, {channels});
    // Set after the noise, which may have moved the scissor. Its 8 x 8 pixels keep a round cheap.
    scene.Scissor(SMALL);
  }

  void SpoilTransformRegisters()
  {
    for (int n = Random(0, 3); n > 0; --n)
    {
      scene.XFFloats(Random(0, XF_LIGHTS_END), {Float(), Float(), Float(), Float()});
      scene.XF(OneIn(16) ? u32(random()) : Random(XF_REGISTERS, XF_END),
               {u32(random()), u32(random())});
    }
    if (OneIn(4))
      scene.XFFloats(Random(XF_VIEWPORT, XF_PROJECTION_TYPE), {Float()});
    if (OneIn(3))
      scene.Perspective(0.1f, 10);
    scene.XF(XF_CLIP_DISABLE, {OneIn(3)});
  }

  void DrawWildVertices()
  {
    std::vector<Scene::Vertex> vertices(Random(0, 8));
    for (Scene::Vertex& v : vertices)
      v = {{Float(), Float(), Float()},
           RandomColour(),
           {Float(), Float()},
           {Float(), Float(), Float()}};
    scene.Draw(GXPrimitive(Random(0, 7)), vertices);
  }

  void DrawWildFormat()
  {
    const u32 group = Random(0, 7);
    // The draw below names the same group, so these random formats are the ones that decode its
    // bytes.
    for (const u32 reg : {u32(CP_DESCRIPTOR_LOW), u32(CP_DESCRIPTOR_HIGH), CP_GROUP_A + group,
                          CP_GROUP_B + group, CP_GROUP_C + group, u32(random() % 256)})
    {
      scene.CP(u8(reg), u32(random()));
    }
    scene.CP(u8(CP_ARRAY_BASE + Random(0, 15)), Address());
    scene.CP(u8(CP_ARRAY_STRIDE + Random(0, 15)), u32(random()));
    const u16 count = u16(Random(0, 6));
    // The size ignores what the format asks for, so there may be too few bytes or too many.
    std::vector<u8> bytes = Bytes(count * Random(60, 160));
    if (OneIn(8))
      std::ranges::fill(bytes, 0xFF);
    DrawVertices(GXPrimitive(Random(0, 7)), group, count, bytes);
  }
};

TEST_F(HostileGuest, DrawsWithinBounds)
{
  for (int round = 0; round < 2500; ++round)
  {
    g_active_video_settings.cpu_cull = OneIn(2);
    scene.BP(BP_WRITE_MASK, BP_VALUE_MASK).BP(BP_WRITE_MASK, BP_VALUE_MASK);
    scene = Scene();
    SpoilPixelRegisters();
    SpoilTransformRegisters();
    scene.Quad(Scene::WHOLE);
    DrawWildVertices();
    DrawWildFormat();
    scene.Flush();
  }
  // Guards against noise that draws nothing: 20,000 pixels are 8 for each of the 2500 rounds.
  EXPECT_GT(g_video_statistics.tev_pixels_out, 20'000);
  EXPECT_GT(g_video_statistics.triangles_clipped, 100);
}

TEST_F(HostileGuest, CopiesAndClearsWithinBounds)
{
  for (int round = 0; round < 600; ++round)
  {
    for (const u8 reg :
         std::initializer_list<u8>{BP_COPY_SOURCE, BP_COPY_SIZE, BP_COPY_TRIGGER, BP_COPY_FILTER,
                                   BP_COPY_FILTER + 1, BP_PE_CONTROL, BP_BLEND_MODE, BP_DEPTH_MODE})
    {
      scene.BP(reg, u32(random()));
    }
    scene.BP(BP_COPY_STRIDE, OneIn(4) ? u32(random()) : Random(1, 16));
    if (OneIn(20))
      g_gfx->ClearRegion({}, true, true, true, 0, 0);

    // Gamma and scale can be NaN, infinite or negative here. Nothing is compared afterwards: the
    // test passes if the copies get through.
    CopyEFB({.address = Address(),
             .format = OneIn(4) ? EFBCopyFormat::XFB : EFBCopyFormat(Random(0, 15)),
             .intensity = OneIn(2),
             .gamma = Float(),
             .y_scale = Float()});
  }
}
}  // namespace
