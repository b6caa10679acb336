// The texture cache's rule: a draw samples, and a frame shows, what guest memory would hold had
// every EFB copy been written at once. The software renderer has no cache and can't break it, so
// random histories must look the same there and on a renderer that caches.
#include <functional>
#include <random>

#include <gtest/gtest.h>

#include "Source/Core/VideoCommon/Textures/TextureRig.h"
#include "VideoCommon/Feed/OutputFrame.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/Textures/TextureGeometry.h"
#include "VideoCommon/VideoSettings.h"
#include "video/TestVideo.h"
#include "video/suite/Canvas.h"

namespace
{
using Bytes = std::vector<u8>;

// The parts of both RAMs and of texture memory that histories use.
constexpr u32 AREA = 0x10000, EXTRA_RAM = 0x10000000;
constexpr u32 PRELOADED = 0x40000, PALETTE = 0x60000;
constexpr u32 AREA_SIZE = 0x2000;  // of each

constexpr u32 MAX_WIDTH = 32, MAX_HEIGHT = 16, XFB_STRIDE = 2 * MAX_WIDTH;
// Each draw has a place of its own in the EFB, and copies are made of what is painted below them.
constexpr int DRAWS_PER_ROW = 10, MAX_DRAWS = 30;
constexpr int DRAWN_WIDTH = DRAWS_PER_ROW * MAX_WIDTH;
constexpr int DRAWN_HEIGHT = MAX_DRAWS / DRAWS_PER_ROW * MAX_HEIGHT;
constexpr Cell DRAWN = {0, 0, DRAWN_WIDTH, DRAWN_HEIGHT};
constexpr Cell PAINTED = {0, 400, 128, 464};

std::span<u8> MemoryAt(u32 address, u32 size)
{
  const auto& memory = Core::System::GetInstance().GetMemory();
  const auto& ram = address < EXTRA_RAM ? memory.GetRAM() : memory.GetExtraRAM();
  return std::span(ram.data, ram.size).subspan(address % EXTRA_RAM, size);
}

struct Image
{
  u32 GetStride() const { return GetBlocksPerRow(format, width) * GetBytesPerBlock(format); }

  u32 address;  // of a preloaded one, its offset in texture memory
  TextureFormat format;
  u32 width, height;
  TLUTFormat palette_format = TLUTFormat::IA8;
  bool preloaded = false;
};

/// Does what a history says, on the renderer that runs, and remembers what is to be seen.
class Guest
{
public:
  /// A patient one waits for each draw, so that no later step can change what it samples.
  explicit Guest(bool is_patient) : m_is_patient(is_patient)
  {
    // Greys that all formats keep.
    Picture picture = Noise(PAINTED.right - PAINTED.left, PAINTED.bottom - PAINTED.top, 1);
    for (Colour& pixel : picture.pixels)
      pixel.r = pixel.g = pixel.b = pixel.r / 64 * 85;
    m_scene.Texture(picture).Quad(PAINTED);

    // The average of units 0 and 1, one texel for each pixel.
    m_scene.BP(BP_GEN_MODE, 1 | 1 << 10, 0x3C0F).BP(BP_TEV_ORDERS, 0x041040);
    m_scene.BP(BP_TEV_COMBINERS + 2, 0x388FF0).BP(BP_TEV_COMBINERS + 3, 0x08FF80);
    m_scene.BP(BP_TEXCOORD_SCALES, MAX_WIDTH - 1).BP(BP_TEXCOORD_SCALES + 1, MAX_HEIGHT - 1);
  }

  void StartAnew(bool defer_copies, bool send_commands)
  {
    g_texture_cache->InvalidateAll();
    g_active_video_settings.defer_efb_copies = defer_copies;
    m_sends_commands = send_commands;
    m_scene.Clear({}, Scene::FARTHEST, DRAWN);
    m_draws = 0;
    for (const u32 ram : {0u, EXTRA_RAM})
      Fill(ram + AREA, AREA_SIZE, 0);
    for (const u32 offset : {PRELOADED, PALETTE})
      WriteTextureMemory(offset, RandomBytes(AREA_SIZE, offset));
  }

  void Fill(u32 address, u32 size, u32 noise)
  {
    if (m_sends_commands)
      m_scene.BP(BP_DRAW_DONE, 2);
    else
      m_scene.Flush();
    FillWithNoise(MemoryAt(address, size), noise);
    InvalidateTextures();
  }

  void CopyTo(const Image& image, EFBCopyFormat format, u32 stride, Pixel from)
  {
    const int left = PAINTED.left + from.x, top = PAINTED.top + from.y;
    Copy({left, top, left + int(image.width), top + int(image.height)}, {image.address, format},
         stride);
    InvalidateTextures();
  }

  void Draw(const std::array<Image, 2>& textures)
  {
    for (u32 unit = 0; unit < textures.size(); ++unit)
      SetUnit(unit, textures[unit]);
    const int left = m_draws % DRAWS_PER_ROW * MAX_WIDTH;
    const int top = m_draws / DRAWS_PER_ROW * MAX_HEIGHT;
    m_scene.Quad({left, top, left + int(MAX_WIDTH), top + int(MAX_HEIGHT)});
    ++m_draws;
    if (m_is_patient)
      m_scene.Flush();
  }

  void Show(const Image& xfb)
  {
    OutputFrame(xfb.address, xfb.width, XFB_STRIDE, xfb.height);
    See(ReadBytes(*g_presenter->GetXFBTexture()));
  }

  /// The frames since the last call, all draws and the memory.
  Bytes TakeSeen()
  {
    // Copied into memory, since that is the fastest way to read a picture.
    constexpr u32 SCREEN = 0x100000, STRIDE = DRAWN.right * 16;
    Copy(DRAWN, {SCREEN, EFBCopyFormat::RGBA8}, STRIDE);
    g_texture_cache->FlushPendingEFBCopies();
    See(MemoryAt(SCREEN, DRAWN.bottom / 4 * STRIDE));
    for (const u32 ram : {0u, EXTRA_RAM})
      See(MemoryAt(ram + AREA, AREA_SIZE));
    return std::exchange(m_seen, {});
  }

  /// Draws nothing for a while, and changes its memory.
  void Pause()
  {
    for (const u32 ram : {0u, EXTRA_RAM})
      Fill(ram + AREA, AREA_SIZE, 3);
    for (int frame = 0; frame < 70; ++frame)
      OutputFrame(AREA, MAX_WIDTH, XFB_STRIDE, MAX_HEIGHT);
  }

private:
  void InvalidateTextures()
  {
    if (m_sends_commands)
      m_scene.BP(BP_INVALIDATE_TEXTURES, 0x1000);
  }

  void SetUnit(u32 unit, const Image& image) const
  {
    const auto write = [&](BPRegister kind, u32 value)
    { WriteBP(TextureUnitRegister(kind, unit), value); };
    // Without commands all banks share one region of texture memory, so that no unit keeps what
    // memory has lost.
    const auto get_bank = [&](u32 index)
    {
      const u32 region = m_sends_commands ? (2 * unit + index) * 0x400 : 0;
      return image.preloaded ? image.address / 32 : 3 << 15 | 3 << 18 | region;
    };
    write(BP_TEX_MODE0, 0);
    write(BP_TEX_IMAGE0, (image.width - 1) | (image.height - 1) << 10 | u32(image.format) << 20);
    write(BP_TEX_IMAGE1, get_bank(0) | image.preloaded << 21);
    write(BP_TEX_IMAGE2, get_bank(1));
    write(BP_TEX_IMAGE3, (image.preloaded ? AREA : image.address) / 32);
    write(BP_TEX_PALETTE, PALETTE / 512 | u32(image.palette_format) << 10);
  }

  void See(std::span<const u8> bytes) { m_seen.insert(m_seen.end(), bytes.begin(), bytes.end()); }

  const bool m_is_patient;
  bool m_sends_commands = false;
  Scene m_scene;
  int m_draws = 0;
  Bytes m_seen;
};

struct Step
{
  std::string text;
  std::function<void(Guest&)> play;
};

struct History
{
  friend std::ostream& operator<<(std::ostream& out, const History& history)
  {
    out << (history.defers_copies ? "With" : "Without") << " deferred copies, "
        << (history.sends_commands ? "with" : "without") << " commands:\n";
    for (const Step& step : history.steps)
      out << "  " << step.text << '\n';
    return out;
  }

  bool defers_copies;
  /// The guest waits for "draw done" before it changes memory, and then invalidates its textures.
  bool sends_commands;
  std::vector<Step> steps;
};

/// Invents a history. What a step reads is mostly what earlier ones have written.
class Author
{
public:
  explicit Author(u32 seed)
      : m_random(seed),
        m_defers_copies(seed % 2),
        m_area(AREA + seed / 2 % 2 * EXTRA_RAM),
        m_sends_commands(seed / 4 % 2)
  {
  }

  History Write()
  {
    History history{m_defers_copies, m_sends_commands, {}};
    while (history.steps.size() < MAX_DRAWS)
      history.steps.push_back(MakeStep());
    return history;
  }

private:
  u32 Below(u32 end) { return u32(m_random() % end); }
  template <typename T>
  T Any(const std::vector<T>& choices)
  {
    return choices[Below(u32(choices.size()))];
  }

  Step MakeStep()
  {
    switch (Below(12))
    {
      case 0:
        return MakeFill();
      case 1:
        return MakeFrame();
      case 2:
        return MakeTextureMemoryFill();
      case 3:
        return MakeXFBCopy();
      case 4:
      case 5:
      case 6:
        return MakeTextureCopy();
      case 7:
      case 8:
        if (m_last_draw)
          return *m_last_draw;
        [[fallthrough]];
      default:
        m_last_draw = MakeDraw();
        return *m_last_draw;
    }
  }

  Step MakeFill()
  {
    const u32 address = m_area + Below(8) * 0x100, size = Any<u32>({0x20, 0x200, 0x800});
    // Where a copy is still to come, nobody could notice a write of the same bytes.
    const u32 noise = m_has_pending_copies ? u32(m_random()) : Below(3);
    return {fmt::format("fill {:#x} bytes at {:#x} with noise {}", size, address, noise),
            [=](Guest& guest) { guest.Fill(address, size, noise); }};
  }

  Step MakeTextureMemoryFill()
  {
    const u32 offset = Any<u32>({PALETTE, PRELOADED}), noise = Below(3);
    return {fmt::format("fill texture memory at {:#x} with noise {}", offset, noise),
            [=](Guest&) { WriteTextureMemory(offset, RandomBytes(0x200, offset + noise)); }};
  }

  Image MakeImage(TextureFormat format)
  {
    return {.address = m_area + Any<u32>({0, 0, 0x40, 0x80, 0x100, 0x200, 0x400}),
            .format = format,
            .width = Any<u32>({8, 16, 32}),
            .height = Any<u32>({8, 16}),
            .palette_format = TLUTFormat(Below(3))};
  }

  Step MakeTextureCopy()
  {
    using enum EFBCopyFormat;
    const EFBCopyFormat format =
        Any<EFBCopyFormat>({R4, RA4, RA8, RGB565, RGB5A3, RGBA8, R8, R8, G8, RG8});
    const Image image = MakeImage(*GetTextureFormatOfCopy(format));
    Image row = image;
    if (Below(3) == 0)
      row.width = MAX_WIDTH;  // it is a part of a wider texture
    return MakeCopy(image, format, row.GetStride());
  }

  /// All of the history's one XFB, or some rows of it.
  Step MakeXFBCopy()
  {
    Image image = GetXFB();
    const u32 first_row = Below(4) * 4;
    image.address += first_row * XFB_STRIDE;
    image.height -= first_row;
    if (Below(2))
      image.height = 4;
    return MakeCopy(image, EFBCopyFormat::XFB, XFB_STRIDE);
  }

  Step MakeCopy(const Image& image, EFBCopyFormat format, u32 stride)
  {
    m_copies.push_back(image);
    m_has_pending_copies = m_defers_copies;
    const Pixel from{int(Below(8)) * 8, int(Below(8)) * 4};
    return {
        fmt::format("copy {}x{} from {},{} to {:#x} in format {}, rows {} bytes apart", image.width,
                    image.height, from.x, from.y, image.address, u32(format), stride),
        [=](Guest& guest) { guest.CopyTo(image, format, stride, from); }};
  }

  Image MakeTexture()
  {
    using enum TextureFormat;
    const TextureFormat format =
        Any<TextureFormat>({I4, I8, IA4, IA8, RGB565, RGB5A3, RGBA8, C4, C8, C14X2, CMPR});
    Image image = MakeImage(format);
    if (m_copies.empty() || Below(3) == 0)
      return image;
    const TLUTFormat palette_format = image.palette_format;
    image = Below(2) ? m_copies.back() : Any(m_copies);
    image.palette_format = palette_format;
    if (image.format == XFB || Below(2))
      image.format = format;
    return image;
  }

  Step MakeDraw()
  {
    std::array<Image, 2> textures{MakeTexture(), MakeTexture()};
    const bool preloaded = Below(5) == 0;
    std::string text = "draw";
    for (Image& texture : textures)
    {
      texture.preloaded = preloaded;
      if (preloaded)
        texture.address = PRELOADED;
      text +=
          fmt::format(" {} {}x{} at {}{:#x} ({})", texture.format, texture.width, texture.height,
                      preloaded ? "texture memory " : "", texture.address, texture.palette_format);
    }
    return {text, [=](Guest& guest) { guest.Draw(textures); }};
  }

  Image GetXFB() const { return {m_area + 0x100, TextureFormat::XFB, MAX_WIDTH, MAX_HEIGHT}; }

  Step MakeFrame()
  {
    m_has_pending_copies = false;
    const Image xfb = GetXFB();
    return {fmt::format("show {:#x}", xfb.address), [=](Guest& guest) { guest.Show(xfb); }};
  }

  std::mt19937 m_random;
  const bool m_defers_copies;
  const u32 m_area;
  const bool m_sends_commands;
  std::vector<Image> m_copies;
  std::optional<Step> m_last_draw;
  bool m_has_pending_copies = false;
};

std::vector<Bytes> Play(const Renderer& renderer, const std::vector<History>& histories)
{
  TestVideo video({.wii = true});
  EXPECT_TRUE(video.Start(renderer));
  Guest guest(&renderer == &SOFTWARE);
  std::vector<Bytes> results;
  for (const History& history : histories)
  {
    guest.StartAnew(history.defers_copies, history.sends_commands);
    for (const Step& step : history.steps)
      step.play(guest);
    results.push_back(guest.TakeSeen());
  }

  // What nobody reads any more goes. The copy of all draws is still true.
  guest.Pause();
  const Image texture{AREA, TextureFormat::I8, MAX_WIDTH, MAX_HEIGHT};
  guest.Draw({texture, texture});
  guest.TakeSeen();
  EXPECT_LE(g_video_statistics.textures_alive, 2);
  return results;
}

/// A copy of an XFB keeps greys that its bytes round.
bool AreAlike(const Bytes& a, const Bytes& b)
{
  return std::ranges::equal(a, b, [](int x, int y) { return std::abs(x - y) <= 8; });
}

std::vector<bool> FindFailures(const std::vector<History>& histories)
{
  const std::vector<Bytes> expected = Play(SOFTWARE, histories);
  const std::vector<Bytes> actual = Play(OPENGL, histories);
  std::vector<bool> failed;
  for (std::size_t i = 0; i < histories.size(); ++i)
    failed.push_back(!AreAlike(expected[i], actual[i]));
  return failed;
}

/// Without the steps that its failure doesn't need.
History Shrink(const History& history)
{
  std::vector<History> shorter;
  const std::size_t steps = history.steps.size();
  for (std::size_t count = steps / 2; count > 0; count /= 2)
  {
    for (std::size_t first = 0; first < steps; first += count)
    {
      std::vector<Step>& kept = shorter.emplace_back(history).steps;
      kept.erase(kept.begin() + first, kept.begin() + std::min(first + count, steps));
    }
  }
  const std::vector<bool> failed = FindFailures(shorter);
  const auto found = std::ranges::find(failed, true);
  return found == failed.end() ? history : Shrink(shorter[found - failed.begin()]);
}

TEST(TextureHistories, ShowWhatMemoryHolds)
{
  constexpr u32 COUNT = 200;
  std::vector<History> histories;
  for (u32 seed = 0; seed < COUNT; ++seed)
    histories.push_back(Author(seed).Write());

  const std::vector<bool> failed = FindFailures(histories);
  const auto first = std::ranges::find(failed, true);
  if (first != failed.end())
  {
    ADD_FAILURE() << std::ranges::count(failed, true) << " of " << COUNT
                  << " histories look different. The first needs only this:\n"
                  << Shrink(histories[first - failed.begin()]);
  }
}
}  // namespace
