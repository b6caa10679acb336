// What the bases of a backend's objects do by themselves.

#include "Core/Config/GraphicsSettings.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "VideoCommon/Gfx/BoundingBox.h"
#include "video/RecordingBackend.h"
#include "video/TestVideo.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace
{
class GfxBases : public testing::Test
{
protected:
  GfxBases()
  {
    // The capabilities and the setting are in place before Start(), so the video comes up with
    // them.
    backend.capabilities.supports_bounding_box = true;
    backend.capabilities.uses_lower_left_origin = true;
    video.Set(GraphicsSettings::BBoxEnable, true);
    EXPECT_TRUE(video.Start(backend));
    // Drops the calls recorded during the start, so that the tests count only their own.
    backend.Forget();
  }

  // Declared before video and therefore destroyed after it, so the backend outlives the video that
  // uses it.
  RecordingBackend backend;
  TestVideo video;
};
}  // namespace

TEST_F(GfxBases, BringTheEmulatedStateBackAfterAUtilityDraw)
{
  const AbstractGfx::HostViewport viewport{1, 2, 30, 40, 0.25f, 0.5f};
  g_gfx->RememberViewportAndScissor({5, 6, 7, 8}, viewport);
  const auto texture =
      g_gfx->CreateTexture({.width = 8, .height = 16, .flags = AbstractTextureFlag_RenderTarget});
  const auto framebuffer = g_gfx->CreateFramebuffer(texture.get(), nullptr);
  g_gfx->ScaleTexture(framebuffer.get(), {1, 2, 5, 7}, texture.get(), {2, 4, 8, 8});

  ASSERT_EQ(backend.draws.size(), 1u);
  // With a lower left origin the rows are counted from the bottom: in a target 16 high, 2 to 7
  // becomes 9 to 14.
  EXPECT_EQ(backend.draws[0].scissor, (Common::Rectangle{1, 9, 5, 14}));
  // Offset and size of the source as fractions of 8 by 16 texels. Rows 4 to 8 become 8 to 12 when
  // flipped, hence the 0.5.
  const auto source = std::bit_cast<std::array<u8, 16>>(std::array{0.25f, 0.5f, 0.75f, 0.25f});
  EXPECT_THAT(backend.draws[0].utility_uniforms, testing::ElementsAreArray(source));
  // The draw covers only part of the target, so the rest of its contents must not be discarded.
  EXPECT_EQ(backend.Count("SetAndDiscardFramebuffer"), 0u);

  EXPECT_EQ(backend.current.framebuffer, g_framebuffer_manager->GetEFBFramebuffer());
  EXPECT_EQ(backend.current.viewport, viewport);
  EXPECT_EQ(backend.current.scissor, (Common::Rectangle{5, 6, 7, 8}));
}

TEST_F(GfxBases, RefuseAttachmentsThatDoNotFit)
{
  constexpr TextureConfig TARGET{.width = 4, .height = 4, .flags = 1};
  // Each texture is tried beside a TARGET colour attachment, once as depth and once as an extra
  // colour attachment. A differing number of layers is refused only for depth.
  struct
  {
    const char* name;
    TextureConfig other;
    bool as_depth, as_extra;
  } const cases[] = {
      {"the same", TARGET, true, true},
      {"more layers", {.width = 4, .height = 4, .layers = 2, .flags = 1}, false, true},
      {"more samples", {.width = 4, .height = 4, .samples = 4, .flags = 1}, false, false},
      {"higher", {.width = 4, .height = 5, .flags = 1}, false, false},
      {"two levels", {.width = 4, .height = 4, .levels = 2, .flags = 1}, false, false},
      {"no target", {.width = 4, .height = 4}, false, false},
  };
  const auto color = g_gfx->CreateTexture(TARGET);
  for (const auto& c : cases)
  {
    const auto other = g_gfx->CreateTexture(c.other);
    EXPECT_EQ(bool(g_gfx->CreateFramebuffer(color.get(), other.get())), c.as_depth) << c.name;
    EXPECT_EQ(bool(g_gfx->CreateFramebuffer(color.get(), nullptr, {other.get()})), c.as_extra)
        << c.name;
  }
  EXPECT_TRUE(g_gfx->CreateFramebuffer(nullptr, color.get()));
  EXPECT_FALSE(g_gfx->CreateFramebuffer(nullptr, nullptr));
}

TEST_F(GfxBases, CountTheBytesOfARow)
{
  using enum AbstractTextureFormat;
  // Compressed formats count whole blocks of 4 texels, rounded down but at least one: 7 texels of
  // DXT1 are one block of 8 bytes, and 2 texels of BPTC still take 16.
  struct
  {
    AbstractTextureFormat format;
    u32 texels, bytes;
  } const cases[] = {
      {RGBA8, 5, 20}, {R16, 5, 10},  {D32F_S8, 5, 40},  {DXT1, 7, 8},
      {DXT1, 8, 16},  {BPTC, 2, 16}, {Undefined, 5, 0},
  };
  for (const auto& c : cases)
    EXPECT_EQ(AbstractTexture::GetStrideForFormat(c.format, c.texels), c.bytes) << u32(c.format);
  EXPECT_EQ(video.TakeAlerts(), "Unhandled texture format.\n");
}

TEST_F(GfxBases, ReachNoTexelOutsideAStagingTexture)
{
  const auto staging =
      g_gfx->CreateStagingTexture(StagingTextureType::ReadWrite, {.width = 3, .height = 2});
  // The stride of 12 bytes is 3 texels while the rectangle is 2 wide, so the 0 in the middle is
  // skipped.
  const u32 written[] = {1, 2, 0, 3, 4};
  staging->WriteTexels({1, 0, 3, 2}, written, 12);
  std::array<u32, 6> read{};
  staging->ReadTexels({0, 0, 3, 2}, read.data(), 12);
  EXPECT_THAT(read, ElementsAre(0, 1, 2, 0, 3, 4));

  staging->WriteTexel(0, 2, written);
  EXPECT_THAT(video.TakeAlerts(), HasSubstr("x < m_config.width && y < m_config.height"));
  staging->ReadTexels({0, 0, 3, 3}, read.data(), 12);
  EXPECT_THAT(video.TakeAlerts(), HasSubstr("Function: ReadTexels"));
}

TEST_F(GfxBases, HandTheBoundingBoxOverInRuns)
{
  // Index 2 stays untouched, which splits the flush into a run of two values and a run of one.
  for (const u32 index : {0, 1, 3})
    g_bounding_box->Set(index, 10 + index);
  g_bounding_box->Flush();
  EXPECT_THAT(backend.Calls(),
              ElementsAre("WriteBoundingBox from 0: 10 11", "WriteBoundingBox from 3: 13"));

  backend.bounding_box = {5, 6, 7, 8};
  // A value that is set but not yet flushed must survive the read that Get(0) causes: index 1
  // stays 99 and does not become 6.
  g_bounding_box->Set(1, 99);
  EXPECT_EQ(g_bounding_box->Get(0), 5);
  EXPECT_EQ(g_bounding_box->Get(1), 99);
  EXPECT_EQ(backend.Count("ReadBoundingBox"), 1u);
}
