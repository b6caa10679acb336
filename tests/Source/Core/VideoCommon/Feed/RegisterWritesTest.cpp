/*
 * Checks that what the video code derives from the BP, XF and CP registers follows a write to
 * them. The main check draws a triangle after one write and captures the constant blocks, pipeline
 * keys, scissor and viewport, then resets the trackers, writes the same register values again and
 * draws once more; both captures must be equal. The remaining tests deal with the flush that a
 * write causes, the write mask, writes that run out of range, and texture units that become
 * invalid. The registers are global, so each test calls Start() before it writes.
 */
#include <functional>
#include <map>
#include <numeric>
#include <random>

#include "Core/Config/GraphicsSettings.h"
#include "Source/Core/VideoCommon/Draw/RegisterRig.h"
#include "VideoCommon/Draw/VertexFormatCache.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Draw/XFStateTracker.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Feed/ApplyChangedSettings.h"
#include "VideoCommon/Feed/DrawVertices.h"
#include "VideoCommon/Registers/TextureMemory.h"
#include "VideoCommon/Textures/TextureMemoryState.h"

namespace
{
template <typename T>
auto WordsOf(const T& value)
{
  // The cast compiles only if T is trivially copyable and its size a multiple of 4. Comparing
  // words instead of floats lets a NaN from random register bits equal itself.
  const auto words = std::bit_cast<std::array<u32, sizeof(T) / 4>>(value);
  return std::vector(words.begin(), words.end());
}

class RegisterWrites : public RegisterRig
{
protected:
  // Only queues the batch. It stays pending until Flush() or until a register write forces it out,
  // which the tests of pending batches rely on.
  static void QueueTriangle()
  {
    WriteCP(CP_DESCRIPTOR_LOW, 0x200);
    DrawVertices(GXPrimitive::Triangles, 0, 3, std::array<u8, 6>{0, 0, 1, 0, 0, 1});
  }

  /// Draws, and gives all that was derived from the registers for it, less what keeps a history.
  std::map<std::string, std::vector<u32>> DrawAndCapture()
  {
    backend.draws.clear();
    QueueTriangle();
    g_vertex_manager->Flush();
    EXPECT_EQ(backend.draws.size(), 1u);

    // A copy, so that blanking fields for the comparison leaves the live constants alone.
    PSBlock pixel_block = ps;
    pixel_block.color = pixel_block.k = {};
    pixel_block.konstLookup = {};
    pixel_block.czslope = {};
    // A unit's size and modes are those of the last texture that was loaded into it.
    for (u32 unit = 0; unit < 8; ++unit)
    {
      pixel_block.texdim[unit][0] = pixel_block.texdim[unit][1] = 0;
      pixel_block.bpmem_pack2[unit][2] = pixel_block.bpmem_pack2[unit][3] = 0;
    }
    if (!bpmem.fog_range.base.enabled)
      pixel_block.cfogrange = {};
    // Stages after the last active one are left out: with last_tev_stage at 3, those from 4 on are
    // blanked.
    for (u32 stage = bpmem.genMode.last_tev_stage + 1; stage < MAX_TEV_STAGES; ++stage)
      pixel_block.bpmem_pack1[stage][2] = 0;

    g_vertex_manager->RefreshPipelineKeys();
    PipelineUid key = g_vertex_manager->GetPipelineKey();
    UberPipelineUid uber_key = g_vertex_manager->GetUberPipelineKey();
    // These are pointers into a cache that ResetRegisters() initialises anew, so equal formats
    // could differ in address.
    key.vertex_format = uber_key.vertex_format = nullptr;

    const auto up_to = [](std::size_t end, std::vector<u32> words)
    {
      // Keeps the words up to and including the one at offset end: for end = 16 that is 5 words,
      // the last of them at offset 16.
      words.resize(end / 4 + 1);  // padding follows
      return words;
    };
    return {{"pixel block", up_to(offsetof(PSBlock, time_ms), WordsOf(pixel_block))},
            {"vertex block", WordsOf(vs)},
            {"geometry block", up_to(offsetof(GSBlock, vs_expand), WordsOf(gs))},
            {"key", WordsOf(key)},
            {"uber key", WordsOf(uber_key)},
            {"scissor", WordsOf(backend.current.scissor)},
            {"viewport", WordsOf(backend.current.viewport)}};
  }

  /// The part of a video start that concerns the registers; a whole one takes far longer.
  void ResetRegisters()
  {
    g_cp_state = {};
    InitBPMemory();
    VertexFormatCache::Init();
    vertex.Init();
    geometry.Init();
    pixel.Init();
    video.system.GetXFStateTracker().Init();
    // Comes last, so that the next draw derives everything again from the registers.
    MarkAllRegistersChanged();
  }

  // Leaves the registers with the values they had, but with all derived state computed afresh. The
  // copies must be taken before reset() clears the originals.
  void WriteAgainAfter(const std::function<void()>& reset)
  {
    const BPMemory bp = bpmem;
    const std::vector<u32> xf = WordsOf(xfmem);
    const CPState cp = g_cp_state;
    reset();
    // The loop stops short of BP_WRITE_MASK, because writing a mask would restrict whichever BP
    // write comes next.
    for (u32 reg = 0; reg < BP_WRITE_MASK; ++reg)
      WriteBP(u8(reg), bp.Word(u8(reg)));
    WriteXF(0, xf);
    WriteCP(CP_MATRIX_INDEX_A, cp.matrix_index_a);
    WriteCP(CP_MATRIX_INDEX_B, cp.matrix_index_b);
  }

  // Any value with which a triangle is still drawn.
  void RandomizeBP(u8 reg)
  {
    u32 value = random();
    // BP_GEN_MODE keeps its low seven bits, which must agree with the XF counts, and loses bit 14
    // or 15, so the two are never set together. The alpha test has, half of the time, one of its
    // two comparisons set to 0. The scissor's top left is at most 0x3FF in both directions and its
    // bottom right at least 0x400, so the rectangle is never empty.
    if (reg == BP_GEN_MODE)
      value = (value & ~0x7F & ~(0x4000 << random() % 2)) | (bpmem.genMode.hex & 0x7F);
    else if (reg == BP_DEPTH_TEXTURE_MODE)
      value &= ~(1 << random() % 2);
    else if (reg == BP_ALPHA_TEST && random() % 2)
      value &= ~0x3F0000 | 0x070000 << random() % 2 * 3;
    else if (reg == BP_SCISSOR_TOP_LEFT)
      value &= 0x3FF3FF;
    else if (reg == BP_SCISSOR_BOTTOM_RIGHT)
      value |= 0x400400;
    WriteBP(reg, value);
  }

  // Matrices, viewport and projection get floats from 1 to 1000, which rules out zero and NaN. The
  // projection type flips between 0 and 1, and other registers take raw random bits.
  void RandomizeXF(u32 address)
  {
    if (address == XF_NUM_CHANNELS || address == XF_NUM_TEXGENS)
    {
      WriteWord(address, random() % (address == XF_NUM_CHANNELS ? 3 : 9));
      // The mask lets the next write change just the low seven bits of BP_GEN_MODE, to match the
      // new counts: 8 texgens and 2 channels give 0x28.
      WriteBP(BP_WRITE_MASK, 0x7F);
      WriteBP(BP_GEN_MODE, xfmem.numTexGen.hex | xfmem.numChan.hex << 4);
    }
    else if (address == XF_PROJECTION_TYPE)
      WriteWord(address, !xfmem.Word(address));
    else if (address < XF_REGISTERS || (address >= XF_VIEWPORT && address < XF_PROJECTION_TYPE))
      WriteFloats(address, {std::uniform_real_distribution<float>(1, 1000)(random)});
    else
      WriteWord(address, random());
  }

  // The fixed seed makes each test see the same sequence on every run, so a failure can be
  // repeated.
  std::mt19937 random{1};
};
}  // namespace

TEST_F(RegisterWrites, LeaveNothingStale)
{
  backend.capabilities.supports_depth_clamp = true;
  backend.capabilities.supports_reversed_depth_range = true;
  backend.capabilities.supports_geometry_shaders = true;
  TestVideo::Set(GraphicsSettings::StereoMode, 1);
  g_video_settings.stereo_depth = 1;
  Start();
  for (u32 reg = 0; reg < BP_WRITE_MASK; ++reg)
    RandomizeBP(u8(reg));
  for (u32 address = 0; address < XF_END; ++address)
    RandomizeXF(address);
  // Uses up the change flags of the bulk writes above, so that the first check sees the effect of
  // a single write.
  DrawAndCapture();

  // One write between two draws, so that no other covers up a flag that it forgets.
  const auto check = [&](const char* unit, u32 address)
  {
    // The first capture comes from updating what changed, the second from deriving everything
    // anew. The second draw also leaves nothing pending for the next check.
    const auto followed = DrawAndCapture();
    WriteAgainAfter([this] { ResetRegisters(); });
    for (const auto& [name, fresh] : DrawAndCapture())
      EXPECT_TRUE(followed.at(name) == fresh) << name << " after " << unit << std::hex << address;
  };
  for (u32 reg = 0; reg < BP_WRITE_MASK; ++reg)
  {
    if (reg > BP_SCISSOR_OFFSET && reg < BP_TEV_COMBINERS)
      continue;
    RandomizeBP(u8(reg));
    check("BP ", reg);
  }

  // What these mean depends on each other.
  const u8 entangled[] = {BP_GEN_MODE,           BP_DEPTH_MODE,   BP_BLEND_MODE,
                          BP_CONSTANT_ALPHA,     BP_PE_CONTROL,   BP_ALPHA_TEST,
                          BP_DEPTH_TEXTURE_MODE, BP_TEV_INDIRECT, BP_INDIRECT_REFERENCE};
  // 150 rounds over 9 registers compare 1350 states, so that many combinations of their values
  // come up.
  for (int round = 0; round < 150; ++round)
  {
    for (const u8 reg : entangled)
    {
      RandomizeBP(reg);
      check("BP ", reg);
    }
  }

  WriteBP(BP_FOG_RANGE, 0x500);
  WriteCP(CP_MATRIX_INDEX_A, 63 << 6 | 63);
  DrawAndCapture();
  std::vector<u32> addresses(XF_END - XF_REGISTERS);
  std::iota(addresses.begin(), addresses.end(), u32(XF_REGISTERS));
  // Below the registers only ten addresses are tried, as every check costs two draws and a reset.
  addresses.insert(addresses.end(),
                   {0, 0xFF, 0x100, 0x400, 0x45F, 0x460, 0x500, 0x5FF, 0x604, 0x67F});
  for (const u32 address : addresses)
  {
    RandomizeXF(address);
    check("XF ", address);
  }

  for (const u8 reg : {CP_MATRIX_INDEX_A, CP_MATRIX_INDEX_B})
  {
    WriteCP(reg, random());
    check("CP ", reg);
  }

  const auto followed = DrawAndCapture();
  // Repeats the comparison with a full Start(), which would show a difference if ResetRegisters()
  // left out something that matters.
  WriteAgainAfter([this] { Start(); });
  EXPECT_TRUE(DrawAndCapture() == followed);
  // Random registers name textures outside memory, and make shaders that assert.
  video.TakeAlerts();
}

TEST_F(RegisterWrites, CountAnewWithOtherSettings)
{
  void (*const changes[])() = {
      [] { TestVideo::Set(GraphicsSettings::DisableFog, true); },
      [] { TestVideo::Set(GraphicsSettings::InternalResolution, 2); },
  };
  Start();
  WriteFloats(XF_VIEWPORT, {320, -264, 0, 662, 606, 0});
  WriteBP(BP_SCISSOR_BOTTOM_RIGHT, 981 << 12 | 869);
  WriteBP(0xF1, 0x43F000);  // fog
  for (const auto& change : changes)
  {
    const auto before = DrawAndCapture();
    change();
    ApplyChangedSettings();
    g_framebuffer_manager->FollowScale();
    const auto followed = DrawAndCapture();
    // Without a visible effect of the setting, the comparison below would prove nothing. The
    // pointer difference is the index of the change.
    EXPECT_FALSE(followed == before) << &change - changes;
    WriteAgainAfter([this] { ResetRegisters(); });
    for (const auto& [name, fresh] : DrawAndCapture())
      EXPECT_TRUE(followed.at(name) == fresh) << name << " after change " << &change - changes;
  }
}

TEST_F(RegisterWrites, DrawThePendingBatchFirstAndOnlyForAChange)
{
  const std::function<void()> writes[] = {
      [] { WriteBP(BP_SCISSOR_BOTTOM_RIGHT, 0x100100); },
      [] {
        WriteFloats(XF_VIEWPORT, {0, -264});
      },
      [] { WriteCP(CP_MATRIX_INDEX_B, 3); },
  };
  Start();
  for (const auto& write : writes)
  {
    Prepare();
    // The state that the queued triangle must still be drawn with, although the write comes before
    // its flush.
    const RecordingBackend::Draw before = backend.current;
    backend.draws.clear();
    QueueTriangle();
    write();
    ASSERT_EQ(backend.draws.size(), 1u);
    EXPECT_EQ(backend.draws[0].scissor, before.scissor);
    EXPECT_EQ(backend.draws[0].viewport, before.viewport);

    // The same value a second time changes nothing, so the batch stays pending and the count
    // remains 1.
    QueueTriangle();
    write();
    EXPECT_EQ(backend.draws.size(), 1u);
    // Empties the batch, or the next case would begin with this triangle.
    g_vertex_manager->Flush();
  }
}

TEST_F(RegisterWrites, MaskHoldsForOneWrite)
{
  Start();
  WriteBP(BP_FOG_COLOR, 0xFF123456);
  WriteBP(BP_WRITE_MASK, 0x00FF00);
  // Only the byte under the mask is replaced: 0x123456 takes CD from 0xABCDEF and becomes
  // 0x12CD56.
  WriteBP(BP_FOG_COLOR, 0xABCDEF);
  EXPECT_EQ(bpmem.fog_color.hex, 0x12CD56u);

  WriteBP(BP_WRITE_MASK, 0);
  WriteBP(BP_FOG_COLOR, 1);  // changes nothing, and still uses the mask up
  WriteBP(BP_FOG_COLOR, 2);
  EXPECT_EQ(bpmem.fog_color.hex, 2u);
}

TEST_F(RegisterWrites, DropWhatHasNoPlace)
{
  Start();
  video.TakeLog();
  // The first word lands in the last place and the second is dropped.
  WriteXF(XF_END - 1, std::array<u32, 2>{5, 6});
  // The address after 0xFFFFFFFF wraps to 0, so Word(0) would show an 8 that was let through.
  WriteXF(0xFFFFFFFF, std::array<u32, 2>{7, 8});
  EXPECT_EQ(xfmem.postMtxInfo[7].hex, 5u);
  EXPECT_EQ(xfmem.Word(0), 0u);
  for (const u8 reg : {0x00, 0x31, 0x78, 0x9F, 0xC0})
    WriteCP(reg, 1);
  EXPECT_THAT(WordsOf(g_cp_state), testing::Each(0));
  // One line for each of the two XF writes and the five CP writes.
  EXPECT_EQ(std::ranges::count(video.TakeLog(), '\n'), 7);

  WriteTextureMemory(TMEM_SIZE - 1, std::array<u8, 2>{1, 2});
  WriteTextureMemory(0xFFFFFFFF, std::array<u8, 2>{3, 4});
  EXPECT_EQ(g_texture_memory.back(), 1);
  EXPECT_EQ(g_texture_memory.front(), 0);
}

TEST_F(RegisterWrites, InvalidateTheirTextureUnitOnly)
{
  Start();
  // Binds all units, makes the write and returns a mask in which bit n is set if unit n is still
  // valid. 0xFD thus means that only unit 1 was invalidated, and 0x7F only unit 7.
  const auto valid_units_after = [](auto write)
  {
    for (u32 unit = 0; unit < NUM_TEXTURE_UNITS; ++unit)
      TextureMemoryState::Bind(unit, 1, 1, false, false);
    write();
    u32 valid = 0;
    for (u32 unit = 0; unit < NUM_TEXTURE_UNITS; ++unit)
      valid |= TextureMemoryState::IsValid(unit) << unit;
    return valid;
  };
  EXPECT_EQ(valid_units_after([] { WriteBP(0x81, 1); }), 0xFDu);
  EXPECT_EQ(valid_units_after([] { WriteBP(0xBB, 1); }), 0x7Fu);
  EXPECT_EQ(valid_units_after([] { WriteBP(0x9C, 1); }), 0xFFu);
  EXPECT_EQ(valid_units_after([] { WriteTextureMemory(0, std::array<u8, 1>{1}); }), 0u);
}
