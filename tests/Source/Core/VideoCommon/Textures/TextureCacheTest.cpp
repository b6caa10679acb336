// What the texture cache asks of a renderer, and when.
#include <functional>

#include <gtest/gtest.h>

#include "Core/FifoPlayer/FifoFlags.h"
#include "Core/FifoPlayer/FifoRecorder.h"
#include "Source/Core/VideoCommon/Textures/TextureRig.h"
#include "VideoCommon/Textures/ArbitraryMipmaps.h"
#include "VideoCommon/Textures/TextureMemoryState.h"
#include "VideoCommon/VideoEvents.h"
#include "VideoCommon/VideoSettings.h"
#include "video/RecordingBackend.h"
#include "video/TestVideo.h"

namespace
{
using enum TextureFormat;
using testing::HasSubstr;

// The two are 0x10000 bytes apart, and the noise that SetUp puts at HERE is long enough to cover
// both.
constexpr u32 HERE = 0x10000, THERE = 0x20000;
constexpr Cell SOURCE = {0, 0, 32, 32};
// Four blocks of 32 bytes, which is how a 32 texel wide I8 texture lies in memory without gaps.
constexpr u32 I8_STRIDE = 128;

// Runs the cache on a backend that records the calls made to it. A test brings the cache into some
// state, has the backend forget, does one thing more and counts the calls that this took.
struct TextureCache : testing::Test
{
  void SetUp() override
  {
    // The capability is set before the start, so that the cache finds it when it is set up.
    backend.capabilities.supports_texel_buffers = true;
    ASSERT_TRUE(video.Start(backend));
    // The start uploads textures of its own.
    backend.Forget();
    FillWithNoise(RAM().subspan(HERE, 0x20000), 1);
  }

  static void CopyI8(u32 address, u32 stride = I8_STRIDE)
  {
    // The source is 32x32, so at the default stride this writes 0x400 bytes that an I8 texture of
    // the same size reads back unchanged.
    Copy(SOURCE, {.address = address, .format = EFBCopyFormat::R8}, stride);
  }
  /// Gives unit 0 a region of texture memory that holds all of a small texture.
  static void LetUnitCache() { WriteBP(BP_TEX_IMAGE1, 3 << 15 | 3 << 18); }
  /// This backend's copies are zeros.
  static bool IsWritten(u32 address) { return RAM()[address] == 0 && RAM()[address + 1] == 0; }
  // Only the largest level is counted, so a texture with several levels is still one upload.
  std::size_t Uploads() { return backend.Count("Load level 0"); }

  // Declared before the video that uses it, and so destroyed after it.
  RecordingBackend backend;
  TestVideo video;
};

TEST_F(TextureCache, DoesOnlyWhatTheGuestsChangesCallFor)
{
  const auto load = [] { Load({HERE, I8}); };
  const auto copy = [] { CopyI8(HERE); };
  const auto copy_part = [](int width) {
    // At 128 bytes a row of blocks, offset 0x120 is two rows and one block into the 32x32 copy. A
    // width of 8 fills that block, and 7 leaves one column of it to what was there before.
    Copy({0, 0, width, 4}, {HERE + 0x120, EFBCopyFormat::R8}, I8_STRIDE);
  };
  const auto twin = [] { std::copy_n(&RAM()[HERE], 0x400, &RAM()[THERE]); };
  // The byte goes up with each call, so the palette's first colour is a new one each time.
  const auto new_palette = [] { WriteTextureMemory(0, std::array<u8, 2>{++RAM()[0], 1}); };
  // The texture has 1024 bytes, so 128 samples of 8 bytes take in all of it and 127 do not. That
  // is where the two cases with samples part: only a texture that is seen whole may stand in for
  // its twin at another address.
  const auto sample = [](int count)
  { g_active_video_settings.safe_texture_cache_color_samples = count; };

  // clang-format off
  const struct
  {
    const char* name;
    // Brings about the state that the load meets. Its own calls are not counted.
    std::function<void()> before;
    GuestTexture texture;
    // A new texture from memory is a creation and an upload. A copy that has to be converted to
    // another format costs a creation and a draw but no upload, and one that lies inside a larger
    // texture is pasted into it after the upload.
    std::array<std::size_t, 4> creations_uploads_draws_pastes;
  } cases[] = {
    {"first sight",                  [] {},                                            {HERE, I8},  {1, 1, 0, 0}},
    {"unchanged unit",               load,                                             {HERE, I8},  {0, 0, 0, 0}},
    {"back from another texture",    [&] { load(); Load({THERE, I8}); },               {HERE, I8},  {0, 0, 0, 0}},
    {"changed RAM",                  [&] { load(); ++RAM()[HERE + 0x3FF]; },           {HERE, I8},  {1, 1, 0, 0}},
    {"RAM changed just beyond",      [&] { load(); ++RAM()[HERE + 0x400]; },           {HERE, I8},  {0, 0, 0, 0}},
    {"another format",               load,                                             {HERE, IA4}, {1, 1, 0, 0}},
    {"more levels",                  load,                                             {HERE, I8, 32, 32, 2}, {1, 1, 0, 0}},
    {"changed palette",              [&] { Load({HERE, C8}); new_palette(); },         {HERE, C8},  {1, 1, 0, 0}},
    {"one content at two addresses", [&] { twin(); load(); },                          {THERE, I8}, {0, 0, 0, 0}},
    {"and then the second changes",  [&] { twin(); load(); Load({THERE, I8}); ++RAM()[THERE]; }, {THERE, I8}, {1, 1, 0, 0}},
    {"samples that cover it",        [&] { sample(128); twin(); load(); },              {THERE, I8}, {0, 0, 0, 0}},
    {"too few samples",              [&] { sample(127); twin(); load(); },              {THERE, I8}, {1, 1, 0, 0}},
    {"I8 copy as I8",                copy,                                             {HERE, I8},  {0, 0, 0, 0}},
    {"I8 copy as C8",                copy,                                             {HERE, C8},  {1, 0, 1, 0}},
    {"I8 copy as IA4",               copy,                                             {HERE, IA4}, {1, 0, 1, 0}},
    {"I8 copy as I4",                copy,                                             {HERE, I4},  {1, 1, 0, 0}},
    {"I8 copy and a level behind it", copy,                                            {HERE, I8, 32, 32, 2}, {1, 1, 0, 1}},
    {"I8 copy as C8 again",          [&] { copy(); Load({HERE, C8}); Load({HERE, I8}); }, {HERE, C8}, {0, 0, 0, 0}},
    {"and under another palette",    [&] { copy(); Load({HERE, C8}); new_palette(); }, {HERE, C8},  {1, 0, 1, 0}},
    {"overwritten copy",             [&] { copy(); ++RAM()[HERE]; },                   {HERE, I8},  {1, 1, 0, 0}},
    {"copy with a newer one inside", [&] { copy(); copy_part(8); },                    {HERE, I8},  {0, 0, 0, 0}},
    {"copy with a part of a block inside", [&] { copy(); copy_part(7); },              {HERE, I8},  {1, 1, 0, 1}},
    {"as it was before its copy went", [&] { copy(); Load({HERE, C8}); ++RAM()[HERE]; Load({HERE, I8}); --RAM()[HERE]; }, {HERE, I8}, {1, 1, 0, 0}},
    {"copy inside a larger texture", [] { CopyI8(HERE + 0x440, 256); },                {HERE, I8, 64, 64}, {1, 1, 0, 1}},
    {"copy with another stride",     [] { CopyI8(HERE + 0x440); },                     {HERE, I8, 64, 64}, {1, 1, 0, 0}},
    {"changed RAM under a texture that the GPU holds",
                                     [&] { LetUnitCache(); load(); ++RAM()[HERE]; },   {HERE, I8},  {0, 0, 0, 0}},
  };
  // clang-format on
  for (const auto& c : cases)
  {
    // Each case starts from an empty cache and the same bytes. The sampling is reset before the
    // case runs, since two of the cases choose their own. The last case leaves unit 0 set to
    // cache, and nothing in this loop would put that back.
    g_texture_cache->InvalidateAll();
    sample(0);
    FillWithNoise(RAM().subspan(HERE, 0x20000), 1);
    c.before();
    backend.Forget();
    EXPECT_NE(Load(c.texture), nullptr) << c.name;
    // The space in "Draw " keeps "DrawIndexed" out of the count.
    const std::array counts{backend.Count("CreateTexture"), Uploads(), backend.Count("Draw "),
                            backend.Count("CopyRectangleFromTexture")};
    EXPECT_EQ(counts, c.creations_uploads_draws_pastes) << c.name;
  }
}

TEST_F(TextureCache, ObeysACommandEachTimeThatItComes)
{
  g_active_video_settings.defer_efb_copies = true;
  const struct
  {
    // Any of these commands first draws the batch that is waiting. The flags tell which of them
    // also write the pending copies to RAM and which make the cache look at its textures again.
    u8 reg;
    u32 value;
    bool writes_copies, reloads_textures;
  } commands[] = {
      {BP_DRAW_DONE, 2, true, false},
      {BP_TOKEN, 0xBEEF, true, false},
      {BP_TOKEN_INTERRUPT, 0xBEEF, true, false},
      {BP_INVALIDATE_TEXTURES, 0x1000, false, true},
  };
  Scene scene;
  LetUnitCache();
  for (const auto& command : commands)
  {
    // The same command with the same value comes twice. It must work the second time too, although
    // the register already holds that value.
    for (const u32 noise : {2, 3})
    {
      FillWithNoise(RAM().subspan(HERE, 0x20000), noise);
      // Leaves three things waiting for the command: a texture that the GPU holds, a copy that
      // isn't written yet and a quad that isn't drawn yet.
      Load({HERE, I8});
      CopyI8(THERE);
      scene.Quad(SOURCE);
      backend.Forget();

      scene.BP(command.reg, command.value);
      // The quad has to be drawn before the command takes effect, and just once.
      EXPECT_EQ(backend.Count("DrawIndexed"), 1u) << std::hex << +command.reg;
      EXPECT_EQ(IsWritten(THERE), command.writes_copies) << std::hex << +command.reg;
      // The unit caches its texture, so this change goes unseen unless the command has invalidated
      // it. The upload count is then 1 or 0, which is what the flag converts to.
      ++RAM()[HERE];
      Load({HERE, I8});
      EXPECT_EQ(Uploads(), command.reloads_textures) << std::hex << +command.reg;
    }
  }
}

// A preloaded RGBA8 texture is split between two places in texture memory. The second is given in
// units of 32 bytes, so 0x4000 is address 0x80000, and changing one byte there has to bring a
// second upload.
TEST_F(TextureCache, SeesBothBanksOfAPreloadedTexture)
{
  WriteBP(BP_TEX_IMAGE1, 1 << 21);
  WriteBP(BP_TEX_IMAGE2, 0x4000);
  Load({HERE, RGBA8});
  WriteTextureMemory(0x80000, std::array<u8, 1>{1});
  Load({HERE, RGBA8});
  EXPECT_EQ(Uploads(), 2u);
}

TEST_F(TextureCache, PastesNothingIntoAPreloadedTexture)
{
  // The same copy is pasted when a 64x64 texture is read from RAM. A preloaded one takes its
  // texels from texture memory, so what happens to RAM at its address doesn't concern it.
  CopyI8(HERE + 0x440, 256);
  WriteBP(BP_TEX_IMAGE1, 1 << 21);
  backend.Forget();
  Load({HERE, I8, 64, 64});
  EXPECT_EQ(Uploads(), 1u);
  EXPECT_EQ(backend.Count("CopyRectangleFromTexture"), 0u);
}

TEST_F(TextureCache, NeedsNoMoreMemoryTheLongerAGameRuns)
{
  g_active_video_settings.defer_efb_copies = true;
  // The cases read this through their captures, so the loops below have to count in this variable
  // and not in one of their own.
  s32 frame = 0;
  u16 palette = 0;
  const auto read_as_c8 = [&](int count, bool under_new_palettes)
  {
    for (int i = 0; i < count; ++i)
    {
      // Adds one or nothing. The counter is then written as the palette's first colour, so one way
      // each load sees a new palette and the other way the same one.
      palette += under_new_palettes;
      WriteTextureMemory(0, std::array{u8(palette >> 8), u8(palette)});
      Load({HERE, C8});
    }
  };
  const struct
  {
    const char* name;
    std::function<void()> draw_frame;
    // These bounds hold for all 200 frames together. A copy read under 20 palettes a frame makes
    // 4000 conversions and may still create no more than 20 textures.
    std::size_t most_textures, most_staging_textures;
  } cases[] = {
      {"an XFB that moves", [&] { Copy(SOURCE, {.address = HERE + frame * 64}, 64); }, 2, 1},
      {"an XFB with a line more than its copy",
       [&]
       {
         Copy(SOURCE, {.address = HERE}, 64);
         g_texture_cache->GetXFBTexture(HERE, 32, 33, 64);
       },
       4, 1},
      {"a copy under one palette", [&] { CopyI8(HERE), read_as_c8(20, false); }, 4, 1},
      {"a copy under many", [&] { CopyI8(HERE), read_as_c8(20, true); }, 20, 1},
      {"an old copy under many", [&] { frame > 1 ? void() : CopyI8(HERE), read_as_c8(20, true); },
       20, 1},
      {"many copies",
       [&]
       {
         // The copies are 0x400 bytes long and lie end to end, so none replaces another within a
         // frame. Up to eight staging textures have to do for all hundred.
         for (int i = 0; i < 100; ++i)
           CopyI8(HERE + i * 0x400);
       },
       101, 8},
  };
  for (const auto& c : cases)
  {
    g_texture_cache->InvalidateAll();
    backend.Forget();
    for (frame = 1; frame <= 200; ++frame)
    {
      c.draw_frame();
      // Copies are written before the cleanup of the frame they belong to, so the cleanup finds
      // none still pending.
      g_texture_cache->FlushPendingEFBCopies();
      g_texture_cache->Cleanup(frame);
    }
    EXPECT_LE(backend.Count("CreateTexture"), c.most_textures) << c.name;
    EXPECT_LE(backend.Count("CreateStagingTexture"), c.most_staging_textures) << c.name;
  }

  // What a busy frame has needed goes again.
  for (s32 idle = 0; idle < 65; ++idle)
    g_texture_cache->Cleanup(frame++);
  // After 65 frames without a copy the staging textures have been let go, so a single copy has to
  // create one again.
  backend.Forget();
  CopyI8(HERE);
  EXPECT_EQ(backend.Count("CreateStagingTexture"), 1u);
}

TEST_F(TextureCache, AgesEntriesAndThePool)
{
  // Uses a texture, goes on to another and lets frames pass. Then it tells from the next load what
  // was left: nothing to do if the entry is there, an upload alone if only its texture waits in
  // the pool, and a creation too if that is gone.
  const auto idle = [&](std::function<void()> use, s32 frames)
  {
    g_texture_cache->InvalidateAll();
    use();
    // Takes unit 0 off the texture, which then counts as unused.
    Load({THERE, I4});
    // The first cleanup belongs to the frame of the use, and the others are the idle frames.
    for (s32 frame = 1; frame <= 1 + frames; ++frame)
      g_texture_cache->Cleanup(frame);
    backend.Forget();
    Load({HERE, I8});
    return std::array{backend.Count("CreateTexture"), Uploads()};
  };
  using Counts = std::array<std::size_t, 2>;
  const auto load = [] { Load({HERE, I8}); };
  // An entry outlasts 64 idle frames and goes in the 65th. Its texture can be had from the pool
  // until the 68th and is gone in the 69th. A copy that nobody has overwritten stays, even after
  // 300.
  EXPECT_EQ(idle(load, 64), (Counts{0, 0}));
  EXPECT_EQ(idle(load, 65), (Counts{0, 1}));
  EXPECT_EQ(idle(load, 68), (Counts{0, 1}));
  EXPECT_EQ(idle(load, 69), (Counts{1, 1}));
  EXPECT_EQ(idle([] { CopyI8(HERE); }, 300), (Counts{0, 0}));

  // An unused copy goes when a check finds it overwritten: then its target is free for the next.
  ++RAM()[HERE];
  Load({THERE, I4});
  for (const auto& [frame, creations] : {std::pair{1000, 1u}, {1064, 1u}, {1065, 0u}})
  {
    g_texture_cache->Cleanup(frame);
    backend.Forget();
    // The address moves with the frame, by 0, 0x10000 and 0x10400 bytes, so the three copies don't
    // replace one another and each needs a target of its own.
    CopyI8(THERE + (frame - 1000) * 0x400);
    EXPECT_EQ(backend.Count("CreateTexture"), creations) << frame;
  }
}

TEST_F(TextureCache, PlaysAFilmOnTwoTextures)
{
  backend.Forget();
  for (s32 frame = 1; frame < 10; ++frame)
  {
    // New contents in every frame call for a new upload each time. With nine frames and two
    // creations, the texture of an earlier frame must be taken up again while the newest is in
    // use.
    ++RAM()[HERE];
    Load({HERE, I8});
    g_texture_cache->Cleanup(frame);
  }
  EXPECT_EQ(backend.Count("CreateTexture"), 2u);
}

TEST_F(TextureCache, ForgetsAllWhenASettingOfItsOwnChanges)
{
  // The first setting is none of the cache's business and the second changes what it decodes. The
  // order matters for the counts below.
  for (bool* setting :
       {&g_active_video_settings.crop, &g_active_video_settings.tex_fmt_overlay_enable})
  {
    Load({HERE, I8});
    *setting = true;
    Core::System::GetInstance().GetVideoEvents().config_changed.Trigger(0);
  }
  // The load in the second round found the texture of the first, so changing the crop has thrown
  // nothing away.
  EXPECT_EQ(Uploads(), 1u);
  Load({HERE, I8});
  // The overlay is drawn into the texels, so after that change they have to be made afresh.
  EXPECT_EQ(Uploads(), 2u);
}

TEST_F(TextureCache, DefersCopiesUntilTheFrameEndsAndDropsThoseThatAreRewritten)
{
  g_active_video_settings.defer_efb_copies = true;
  backend.Forget();
  // The third replaces the first; the second lies in its gaps.
  for (const u32 address : {HERE, HERE + I8_STRIDE, HERE})
    CopyI8(address, 2 * I8_STRIDE);
  // So far the copies exist on the GPU only.
  EXPECT_FALSE(IsWritten(HERE));

  Core::System::GetInstance().GetVideoEvents().frame_end.Trigger();
  // Three copies were asked for, but the first was dropped when the third took its place, so there
  // are two to wait for.
  EXPECT_EQ(backend.Count("WaitForCopies"), 2u);
  EXPECT_TRUE(IsWritten(HERE) && IsWritten(HERE + I8_STRIDE));

  CopyI8(THERE);
  // Stopping throws a pending copy away and does not write it.
  video.Stop();
  EXPECT_FALSE(IsWritten(THERE));
}

TEST_F(TextureCache, ShowsAPendingCopyToEveryReaderOfItsMemoryAndToNoOther)
{
  g_active_video_settings.defer_efb_copies = true;
  // A 64x64 I8 texture has 0x1000 bytes, so both addresses now hold the same one, and the cache
  // may serve them with a single entry.
  std::copy_n(&RAM()[HERE], 0x1000, &RAM()[THERE]);
  const u64 twin = Load({THERE, I8, 64, 64})->id;
  Load({HERE, I8, 64, 64});
  // Still pending, so RAM at HERE has the same bytes as its twin. The cache can't tell the two
  // apart by hashing and has to know that a copy lies there.
  CopyI8(HERE + 0x440, 256);

  for (const TextureFormat format : {I8, C8, IA4})
  {
    backend.Forget();
    // Sharing the twin's entry would hide the copy here, and pasting into that entry would show it
    // at THERE, where nothing was copied.
    EXPECT_NE(Load({HERE, format, 64, 64})->id, twin);
    EXPECT_EQ(backend.Count("CopyRectangleFromTexture"), 1u) << u32(format);
  }
  // Its conversions have not taken its place; and a texture that stays bound gets a new copy too.
  for (int i = 0; i < 2; ++i)
  {
    backend.Forget();
    // The copy covers texel rows 16 to 47, so it reaches out of this texture of 32 rows, and its
    // upper half has to be pasted all the same.
    Load({HERE, I8, 64, 32});
    EXPECT_EQ(backend.Count("CopyRectangleFromTexture"), 1u);
    CopyI8(HERE + 0x440, 256);
  }
  EXPECT_EQ(Load({THERE, I8, 64, 64})->id, twin);
}

TEST_F(TextureCache, DoesNotBindACopyThatHasLostItsTexture)
{
  g_active_video_settings.defer_efb_copies = true;
  CopyI8(HERE);
  LetUnitCache();
  Load({HERE, I8});
  // The rest of the test depends on this: while unit 0 counts as cached, its next load may be
  // answered without a look at memory.
  ASSERT_TRUE(TextureMemoryState::IsCached(0));

  // Another unit finds it overwritten.
  ++RAM()[HERE];
  // Gives unit 1 the size, format and address of unit 0. The register with the cache's region is
  // left out, so unit 1 does look at memory.
  for (const BPRegister kind : {BP_TEX_IMAGE0, BP_TEX_IMAGE3})
    WriteBP(TextureUnitRegister(kind, 1), bpmem.Word(kind));
  g_texture_cache->Load(1);
  g_texture_cache->BindTextures(1, {});
  // Unit 0 still counts as cached, but the entry it was bound to has lost its texture, so it has
  // to come back with one that has a texture.
  EXPECT_NE(g_texture_cache->Load(0)->texture, nullptr);
}

TEST_F(TextureCache, GoesOnWithoutWhatTheRendererCannotMake)
{
  backend.failing_call = "CreateTexture";
  // When no texture can be made, a load gives a null pointer and a message, and so does the XFB
  // below give null. Callers have to expect that.
  EXPECT_EQ(Load({HERE, I8}), nullptr);
  EXPECT_THAT(video.TakeLog(), HasSubstr("Failed to allocate a 32x32x1 texture"));
  EXPECT_EQ(g_texture_cache->GetXFBTexture(HERE, 32, 16, 64), nullptr);

  g_active_video_settings.defer_efb_copies = true;
  backend.failing_call = "CreateFramebuffer";
  CopyI8(HERE);
  // Without a framebuffer the copy can't be kept on the GPU to be written later, so it is written
  // at once although copies are deferred.
  EXPECT_TRUE(IsWritten(HERE));

  backend.failing_call = "CreatePipeline";
  // The copy above used R8. Another format needs a pipeline that hasn't been made yet, so the
  // failure strikes here.
  Copy(SOURCE, {.address = THERE, .format = EFBCopyFormat::G8}, I8_STRIDE);
  g_texture_cache->FlushPendingEFBCopies();
  EXPECT_FALSE(IsWritten(THERE));
}

TEST_F(TextureCache, TakesAnXFBFromItsCopyOrElseFromMemory)
{
  g_active_video_settings.defer_efb_copies = true;
  // The address has the high bit that the guest's pointers carry, and still has to match the plain
  // one below. Scaled by 0.75, the 32 rows become 24.
  Copy(SOURCE, {.address = 0x80000000 | HERE, .y_scale = 0.75f}, 64);
  EXPECT_TRUE(g_texture_cache->GetXFBTexture(HERE, 32, 24, 64)->xfb_copy);
  // The copy was shown straight from the GPU, so there was no need to write it.
  EXPECT_FALSE(IsWritten(HERE));

  // Other rows and another stride don't fit the copy, so the picture is put together from memory.
  // For that the pending copy has to be written first.
  EXPECT_TRUE(g_texture_cache->GetXFBTexture(HERE, 32, 12, 128)->xfb_container);
  EXPECT_TRUE(IsWritten(HERE));
  // A later copy over its last row spoils it.
  Copy(SOURCE, {.address = HERE + 23 * 64}, 64);
  EXPECT_TRUE(g_texture_cache->GetXFBTexture(HERE, 32, 24, 64)->xfb_container);

  // A second field between its rows doesn't; the guest's own write does.
  Copy(SOURCE, {.address = HERE}, 128);
  // Rows take 64 bytes and are 128 apart, so this field lies wholly in the gaps of the first.
  Copy(SOURCE, {.address = HERE + 64}, 128);
  EXPECT_TRUE(g_texture_cache->GetXFBTexture(HERE, 32, 32, 128)->xfb_copy);
  RAM()[HERE] = 1;
  EXPECT_TRUE(g_texture_cache->GetXFBTexture(HERE, 32, 32, 128)->xfb_container);
  // The guest's byte hit only the first field. The second has kept its own bytes and is still
  // shown from its copy.
  EXPECT_TRUE(g_texture_cache->GetXFBTexture(HERE + 64, 32, 32, 128)->xfb_copy);
}

TEST_F(TextureCache, RefusesAnXFBThatCannotBe)
{
  const u32 end = u32(RAM().size());
  // The last row starts 15 strides on and is 64 bytes long, so it ends exactly with RAM. With a
  // stride of 0, as below, all 16 rows are the same last 64 bytes.
  EXPECT_NE(g_texture_cache->GetXFBTexture(end - 15 * 128 - 64, 32, 16, 128), nullptr);
  EXPECT_NE(g_texture_cache->GetXFBTexture(end - 64, 32, 16, 0), nullptr);
  // Besides empty sizes and an odd width, some of these look right only once 32 bits overflow. A
  // stride of 0xFFFFFFE0 puts the second row 32 bytes before the first, and a width of 0x80000002
  // takes 4 bytes a row when doubled. At end - 62 a row runs over by two bytes.
  const std::array<u32, 4> cases[] = {
      {HERE, 0, 16, 64},     {HERE, 32, 0, 64},        {HERE, 31, 16, 64},
      {end - 62, 32, 16, 0}, {0x0F000000, 32, 16, 64}, {HERE, 32, 2, 0xFFFFFFE0},
      {HERE, 32, ~0u, 0},    {HERE, 0x80000002, 1, 0},
  };
  for (const auto& [address, width, height, stride] : cases)
  {
    EXPECT_EQ(g_texture_cache->GetXFBTexture(address, width, height, stride), nullptr);
    EXPECT_THAT(video.TakeLog(), HasSubstr("Can't show an XFB"));
  }
}

TEST_F(TextureCache, LoadsWhatLiesInsideRAM)
{
  const u32 end = u32(RAM().size());
  // The texture needs 0x400 bytes and has 0x3E0, so even the largest level doesn't fit and there
  // is nothing to show.
  EXPECT_EQ(Load({end - 0x3E0, I8}), nullptr);
  EXPECT_THAT(video.TakeLog(), HasSubstr("invalid texture address"));

  backend.Forget();
  // The first two levels take 0x400 and 0x100 bytes and end just where RAM does. The third lies
  // outside and is left off, and the texture is still usable.
  EXPECT_NE(Load({end - 0x500, I8, 32, 32, 3}), nullptr);
  EXPECT_THAT(backend.Calls("Load"),
              testing::ElementsAre("Load level 0 32x32", "Load level 1 16x16"));
  EXPECT_THAT(video.TakeLog(), HasSubstr("invalid mipmap address"));

  // A preloaded texture's address need not be one, and is hashed all the same at its second use.
  WriteBP(BP_TEX_IMAGE1, 1 << 21);
  WriteTextureMemory(0, RAM().subspan(HERE, 0x400));
  const TCacheEntry* const preloaded = Load({0x0F000000, I8});
  // There is no RAM at that address to hash, and the result is 0 instead of a read out of bounds.
  EXPECT_EQ(preloaded->ComputeHash(), 0u);
  EXPECT_EQ(g_texture_cache->Load(0), preloaded);
}

TEST_F(TextureCache, ServesRecordingsAndTheirPlayback)
{
  FifoRecorder& recorder = Core::System::GetInstance().GetFifoRecorder();
  recorder.StartRecording();
  FifoCaptureFlag = true;
  // The bytes change after the recording has started, so they have to be stored with the frame.
  ++RAM()[THERE];
  Load({THERE, I8, 32, 32, 2});
  FifoCaptureFlag = false;
  const FifoFrame frame = recorder.StopRecording();
  ASSERT_EQ(frame.memory_updates.size(), 1u);
  // Both levels are in the one update: 0x400 bytes for 32x32 and 0x100 for 16x16.
  EXPECT_EQ(frame.memory_updates[0].data.size(), 0x500u);

  CopyI8(HERE);
  ++RAM()[HERE];
  FifoBrokenEFBCopiesFlag = true;
  // The copy's bytes in RAM have changed, which would otherwise have it thrown out. While this
  // flag is set it must be kept.
  EXPECT_TRUE(Load({HERE, I8})->efb_copy);
  // The flag is global, so it has to be cleared or later tests would keep overwritten copies too.
  FifoBrokenEFBCopiesFlag = false;
}

TEST_F(TextureCache, AdjustsSamplersToTheSettings)
{
  using enum TextureFilteringMode;
  constexpr u32 LINEAR = 0x90, MIPMAPPED = 0x20;
  // clang-format off
  const struct
  {
    u32 mode0;
    TextureFilteringMode forced;
    int max_anisotropy;
    float scale;
    bool arbitrary;
    // The filters are the three low bits: 3 is linear within a level, and 4 more is linear between
    // levels. Anisotropy needs linear filtering, so a game that asks for nearest keeps it. The
    // bias counts 256ths of a level: at four times the size, arbitrary mipmaps are chosen two
    // levels sooner, which is -512. Without mipmaps there is no bias.
    std::array<int, 3> filters_anisotropy_bias;
  } cases[] = {
    {LINEAR | MIPMAPPED, Default, -1, 1, false, {3, 0, 0}},
    {LINEAR | MIPMAPPED, Nearest, -1, 1, false, {0, 0, 0}},
    {0,                  Linear,  -1, 1, false, {3, 0, 0}},
    {MIPMAPPED,          Linear,  -1, 1, false, {7, 0, 0}},
    {MIPMAPPED,          Default,  4, 1, false, {0, 0, 0}},
    {0x10 | MIPMAPPED,   Default,  4, 1, false, {7, 4, 0}},
    {LINEAR | MIPMAPPED, Default,  4, 4, true,  {7, 0, -512}},
    {LINEAR,             Default,  4, 4, true,  {3, 4, 0}},
  };
  // clang-format on
  for (const auto& c : cases)
  {
    WriteBP(BP_TEX_MODE0, c.mode0);
    g_active_video_settings.force_texture_filtering = c.forced;
    g_active_video_settings.max_anisotropy = c.max_anisotropy;
    // Arbitrary mipmaps go without anisotropy but only where mipmaps are used, which is why the
    // last case still gets its 4.
    const SamplerState state = TextureCacheBase::DeriveSamplerState(0, c.scale, false, c.arbitrary);
    EXPECT_EQ((std::array<int, 3>{int(state.word0 & 7), int(state.anisotropy), state.lod_bias}),
              c.filters_anisotropy_bias)
        << &c - cases;
  }
  // The third argument lifts the limit on levels to 255, although the mode last written uses no
  // mipmaps.
  EXPECT_EQ(TextureCacheBase::DeriveSamplerState(0, 1, true, false).max_lod.Value(), 255u);
}

TEST(ArbitraryMipmaps, AreThoseFarFromTheAverages)
{
  g_active_video_settings.arbitrary_mipmap_detection = true;
  // One column, with other bytes beside it. 14 per cent lie between 35 and 36.
  const auto row = [](u8 value) { return std::array<u8, 8>{value, value, value, value, 255, 255}; };
  // Averaging these rows in pairs gives 20 and 100, and averaging again gives 60. The smaller
  // levels below are set off from those values.
  const std::array base{row(0), row(40), row(80), row(120)};
  const struct
  {
    u8 off_by;
    bool arbitrary;
  } cases[] = {{0, false}, {35, false}, {36, true}};
  for (const auto& [off_by, arbitrary] : cases)
  {
    const std::array second{row(20 + off_by), row(100 + off_by)};
    // Off the other way than the second level. Held against the average of that level it would be
    // 70 away when each is off by 35, and would count as arbitrary. It must be held against the
    // base averaged twice, which is 60.
    const std::array third = row(60 - off_by);
    // Levels are one texel wide but have rows of two, so the second texel of each row, with its
    // bytes of 255, must stay out of the comparison.
    const MipLevel levels[] = {
        {1, 4, 2, base[0].data()}, {1, 2, 2, second[0].data()}, {1, 1, 2, third.data()}};
    // Filled with 255 so that reading scratch memory before writing it would spoil the result.
    std::vector<u8> scratch(2 * levels[1].GetSize(), 255);
    EXPECT_EQ(HasArbitraryMipmaps(levels, scratch.data()), arbitrary) << +off_by;
  }
  // This test has no fixture to restore the global settings, so it does so itself.
  g_active_video_settings = {};
}
}  // namespace
