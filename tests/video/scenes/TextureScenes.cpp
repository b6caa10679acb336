// From a texture's bytes, or from the EFB, to the texel that a stage gets.
#include <fmt/core.h>

#include "Core/HW/Memmap.h"
#include "Core/System.h"
#include "VideoCommon/Feed/CopyEFB.h"
#include "VideoCommon/Feed/RegisterWrites.h"
#include "VideoCommon/VideoSettings.h"
#include "video/scenes/Scenes.h"

namespace
{
constexpr int SIZE = 32;

/// Each panel has its own part of guest memory.
u32 AddressOfPanel(Sheet& sheet)
{
  // The 0x4000 bytes to a panel exceed the 0x2000 that a format panel uploads and the 0x1000 of
  // the largest copy. Usable only inside a panel's draw function, as it asks for the current one.
  return 0x100000 + sheet.CurrentPanel().number * 0x4000;
}

std::vector<u8> AnyBytes(Sheet& sheet, std::size_t count)
{
  std::vector<u8> bytes(count);
  for (u8& byte : bytes)
    byte = u8(sheet.Below(256));
  return bytes;
}

// Changes the unit's size, format and address and leaves its sampler alone. Addresses count in
// units of 32 bytes, so this one has to be a multiple of 32.
void PointUnitAt(Sheet& sheet, u32 address, TextureFormat format, u32 width, u32 height)
{
  sheet.BP(BP_TEX_IMAGE0, (width - 1) | (height - 1) << 10 | u32(format) << 20);
  sheet.BP(BP_TEX_IMAGE3, address / 32);
}

/// The stage mixes the texel's colour and its alpha, by the vertex colour.
void ShowColourAndAlpha(Sheet& sheet)
{
  // The blank picture sets the stage up for a texture of this size. The combiner is written after
  // it, so that this mix is the one that holds.
  sheet.Texture(Picture(SIZE, SIZE)).BP(BP_TEV_COMBINERS, 0x0889AF);
}

/// At random places in and round the texture, each in the middle of a step of 1/128 texel.
void DrawSamples(Sheet& sheet, const Cell& cell)
{
  // Below gives 0 to 12287, which maps to a range from just above -1 to just below 2: the texture
  // and one width on each side, so that wrapping shows. Ending between two steps keeps rounding
  // from deciding which texel is taken.
  const auto coordinate = [&]
  { return (float(sheet.Below(128 * SIZE * 3)) + 0.5f) / (128 * SIZE) - 1; };
  sheet.Mosaic(cell, 2, {.tex_coords = 1},
               [&]
               {
                 // Red of 255 shows the texel's alpha in about a quarter of the squares, 0 shows
                 // its colour in the others.
                 const u8 alpha_share = sheet.OneIn(4) ? 255 : 0;
                 return FullVertex{.position = {0, 0, 0.5f},
                                   .colours = {{{alpha_share, 0, 0}}},
                                   .tex_coords = {{{coordinate(), coordinate()}}}};
               });
}

void AddFormats(Sheet& sheet)
{
  const auto add = [&](TextureFormat format, TLUTFormat palette, bool preloaded = false)
  {
    sheet.AddPanel(fmt::format("format {}, palette {}{}", u32(format), u32(palette),
                               preloaded ? ", preloaded" : ""),
                   {},
                   [&](const Cell& cell)
                   {
                     // Random bytes reach bit patterns that an encoder would not write. For 32 by
                     // 16 texels, 2048 bytes are the first level even in RGBA8, which leaves room
                     // for the smaller ones.
                     const std::vector<u8> bytes = AnyBytes(sheet, 0x2000);
                     Core::System::GetInstance().GetMemory().CopyToEmu(AddressOfPanel(sheet),
                                                                       bytes.data(), bytes.size());
                     PointUnitAt(sheet, AddressOfPanel(sheet), format, SIZE, SIZE / 2);
                     // The palette's place counts in units of 512 bytes: 0x200 * 512 = 0x40000,
                     // where the next line writes it. Its 0x8000 bytes are the 16384 entries of
                     // two bytes that fourteen-bit indices can reach.
                     sheet.BP(BP_TEX_PALETTE, 0x200 | u32(palette) << 10);
                     WriteTextureMemory(0x40000, AnyBytes(sheet, 0x8000));
                     if (preloaded)
                     {
                       // A preloaded texture is read from texture memory, so other bytes go there
                       // than into guest memory. A renderer that read the wrong place would show a
                       // different picture. The second bank begins at 0x1000, halfway through
                       // them.
                       WriteTextureMemory(0, AnyBytes(sheet, 0x2000));
                       sheet.BP(BP_TEX_IMAGE1, 1 << 21).BP(BP_TEX_IMAGE2, 0x1000 / 32);
                     }
                     // Between the second and the third level.
                     sheet.BP(BP_TEX_MODE0, 0xD5);
                     // Both limits at 0x15 pin the level to 21 / 16 = 1.31, whatever the slope of
                     // the coordinates; 0 pins it to the first. The coin is tossed before
                     // `preloaded` is looked at, so both kinds of panels use up the same amount of
                     // chance.
                     sheet.BP(BP_TEX_MODE1, sheet.OneIn(2) || preloaded ? 0x1515 : 0);
                     DrawSamples(sheet, cell);
                   });
  };
  using enum TextureFormat;
  for (const TextureFormat format : {I4, I8, IA4, IA8, RGB565, RGB5A3, RGBA8, CMPR})
    add(format, {});
  // Only these formats look colours up, so only they are tried with each palette format.
  for (const TextureFormat format : {C4, C8, C14X2})
  {
    for (const TLUTFormat palette : {TLUTFormat::IA8, TLUTFormat::RGB565, TLUTFormat::RGB5A3})
      add(format, palette);
  }
  for (const TextureFormat format : {I8, RGBA8, CMPR})
    add(format, {}, true);
}

void AddWrapsAndFilters(Sheet& sheet)
{
  // The pair of wrap modes repeats after 9 steps, and as 9 is odd, the filter has changed by then:
  // panels 1 and 10 share their wraps, but 1 is linear and 10 is not. The way of mixing levels
  // changes every 12.
  for (u32 i = 0; i < 36; ++i)
  {
    TexMode0 mode;
    mode.wrap_s = WrapMode(i % 3);
    mode.wrap_t = WrapMode(i / 3 % 3);
    mode.mag_linear = mode.min_linear = i % 2 == 1;
    mode.mip_mode = MipMode(i / 12);
    sheet.AddPanel(fmt::format("sampler {:#x}", mode.hex), {},
                   [&](const Cell& cell)
                   {
                     // Only clamping serves a size that is no power of two.
                     const int width = mode.wrap_s == WrapMode::Clamp && i < 12 ? 27 : SIZE;
                     // Each level has its own random picture, so that a texel from the wrong level
                     // shows. Where the width is 27, the mode uses no mipmaps and the smaller
                     // levels go unread.
                     sheet.LoadTexture(0, {sheet.AnyPicture(width, 16), sheet.AnyPicture(16, 8),
                                           sheet.AnyPicture(8, 4), sheet.AnyPicture(4, 2)});
                     // One value from 0 to 48 in both limits, in sixteenths of a level, pins the
                     // level anywhere from 0 to 3. A value of 40 mixes the third and the fourth
                     // level half and half, where the mode mixes levels.
                     sheet.BP(BP_TEX_MODE0, mode.hex).BP(BP_TEX_MODE1, sheet.Below(49) * 0x101);
                     DrawSamples(sheet, cell);
                   });
  }
}

/// Each level has a flat colour, which tells the level of detail that was found.
void AddLevelsOfDetail(Sheet& sheet)
{
  // clang-format off
  const struct
  {
    const char* label;
    // The level is the logarithm to base two of the larger step, or of the sum in the case that
    // says so: 2 + 2 = 4 gives level 2.
    float along_x, along_y;  // texels to a pixel
    // The bias in mode0 starts at bit 9 and counts 1/32 of a level, so 0x2000 is 16 / 32 = 0.5. In
    // mode1 the upper limit is the high byte and the lower limit the low one, in sixteenths: 0x14
    // is 1.25 and 0x28 is 2.5.
    u32 mode0, mode1;
    // 64 times the level: level 1 biased by a half gives 1.5 * 64 = 96, and the limit of 1.25
    // gives 80.
    u8 red;
  } cases[] = {
    {"enlarged",                0.5f, 0.5f, 0x00040, 0x3000, 0},
    {"second level, by x",      2,    1,    0x00040, 0x3000, 64},
    {"third level, by y",       1,    4,    0x00020, 0x3000, 128},
    {"the sum of both ways",    2,    2,    0x00140, 0x3000, 128},
    {"biased by half a level",  2,    2,    0x02040, 0x3000, 96},
    {"biased back a level",     4,    4,    0x1C040, 0x3000, 64},
    {"nearest level",           2,    2,    0x02820, 0x3000, 128},
    {"at the upper limit",      8,    8,    0x00040, 0x1400, 80},
    {"at the lower limit",      1,    1,    0x00040, 0x3028, 160},
    {"without mipmaps",         4,    4,    0x00000, 0x3000, 0},
  };
  // clang-format on
  for (const auto& c : cases)
  {
    sheet.AddPanel(c.label, {},
                   [&](const Cell& cell)
                   {
                     std::vector<Picture> levels;
                     for (int level = 0; level < 4; ++level)
                       levels.emplace_back(SIZE >> level, SIZE >> level, Colour{u8(64 * level)});
                     sheet.LoadTexture(0, levels);
                     sheet.BP(BP_TEX_MODE0, c.mode0).BP(BP_TEX_MODE1, c.mode1);

                     // Just above a power of two, where all ways to take a logarithm agree.
                     const auto corner = [&](int x, int y)
                     {
                       // One coordinate takes both slopes while the other stays 0, so the steps in
                       // x and y are set independently of each other.
                       const float s = float(x) * c.along_x + float(y) * c.along_y;
                       return FullVertex{
                           .position = Scene::At(float(cell.left + x), float(cell.top + y)),
                           .colours = {},
                           .tex_coords = {{{s * 1.02f / SIZE, 0}}}};
                     };
                     sheet.DrawFull(GXPrimitive::Quads, {.tex_coords = 1},
                                    {corner(0, 0), corner(16, 0), corner(16, 16), corner(0, 16)});
                     sheet.Know(cell.Centre(), {c.red, 0, 0});
                   });
  }
}

void AddSamplings(Sheet& sheet)
{
  // Outside a panel, so the stage keeps this combiner through all three groups.
  ShowColourAndAlpha(sheet);
  AddFormats(sheet);
  AddWrapsAndFilters(sheet);
  AddLevelsOfDetail(sheet);
}

/// Each copy is drawn as a texture: on a host from its entry, in software from its bytes.
void AddCopies(Sheet& sheet)
{
  // Far below the row of panels, so that drawing one does not overwrite the pixels that later ones
  // copy.
  constexpr Cell SOURCE = {202, 300, 202 + SIZE, 300 + SIZE};
  for (int y = SOURCE.top; y < SOURCE.bottom; y += 4)
  {
    for (int x = SOURCE.left; x < SOURCE.right; x += 8)
    {
      // Keeps the upper six bits of each channel and repeats their top two below, as six bits are
      // widened to eight: 0x84 becomes 0x86. The EFB stores six bits here, so such a colour comes
      // back unchanged.
      const u32 high_bits = sheet.AnyColour().ToARGB() & 0xFCFCFCFC;
      sheet.Fill({x, y, x + 8, y + 4}, Colour::FromARGB(high_bits | (high_bits >> 6 & 0x03030303)));
    }
  }
  // The known corner. Its green, 130, also survives six bits, and its last pixel, at column 2 and
  // row 1, is the one checked. A shift of a copy by one pixel to the left or upwards would miss
  // it.
  sheet.Fill({SOURCE.left, SOURCE.top, SOURCE.left + 3, SOURCE.top + 2}, {255, 130, 0, 255});
  sheet.Texture(Picture(SIZE, SIZE));
  // The factor 0x401 puts the size, stored as one less, into the fields for width and height at
  // once.
  sheet.BP(BP_COPY_SOURCE, SOURCE.left | SOURCE.top << 10).BP(BP_COPY_SIZE, (SIZE - 1) * 0x401);
  sheet.BP(BP_COPY_TRIGGER, 3).BP(BP_COPY_FILTER, 32 << 12 | 32 << 18);

  using Copy = EFBCopyFormat;
  using enum TextureFormat;
  // clang-format off
  const struct
  {
    Copy format;
    TextureFormat read_as;
    // The bytes of one row of blocks. RGBA8 has eight blocks of 64 bytes across 32 pixels, so 512
    // / 32 = 16.
    u32 stride;  // in units of 32 bytes
    // What the corner (255, 130, 0, 255) becomes. In the formats with two channels, the first is
    // read as intensity and the second as alpha, so RG8 gives 255 with an alpha of 130.
    Colour corner;
    // In RGB5A3 green comes to 132 from five bits and to 136 from four. The 134 lies midway, and
    // 17 is one step of four bits.
    int tolerance = 0;
  } cases[] = {
    {Copy::RGBA8,  RGBA8,  16, {255, 130, 0, 255}},
    {Copy::R4,     I4,     4,  {255, 255, 255, 255}},
    {Copy::R8_0x1, I8,     4,  {255, 255, 255, 255}},
    {Copy::RA4,    IA4,    4,  {255, 255, 255, 255}},
    {Copy::RA8,    IA8,    8,  {255, 255, 255, 255}},
    {Copy::RGB565, RGB565, 8,  {255, 130, 0, 255}},
    // An entry has five bits of colour also where the bytes are translucent and have four.
    {Copy::RGB5A3, RGB5A3, 8,  {255, 134, 0, 255}, 17},
    {Copy::A8,     I8,     4,  {255, 255, 255, 255}},
    {Copy::R8,     I8,     4,  {255, 255, 255, 255}},
    {Copy::G8,     I8,     4,  {130, 130, 130, 130}},
    {Copy::B8,     I8,     4,  {0, 0, 0, 0}},
    {Copy::RG8,    IA8,    8,  {255, 255, 255, 130}},
    {Copy::GB8,    IA8,    8,  {130, 130, 130, 0}},
  };
  // clang-format on
  for (const auto& c : cases)
  {
    sheet.AddPanel(fmt::format("copy format {}", u32(c.format)), {.colour = c.tolerance},
                   [&](const Cell& cell)
                   {
                     sheet.BP(BP_COPY_STRIDE, c.stride);
                     // The copy has to come before the unit is pointed at it: the same address is
                     // its target and then the texture's source.
                     CopyEFB({.address = AddressOfPanel(sheet), .format = c.format});
                     PointUnitAt(sheet, AddressOfPanel(sheet), c.read_as, SIZE, SIZE);
                     // The panel is as large as the copy, so one texel falls on one pixel and the
                     // corner keeps its offset of (2, 1).
                     sheet.Quad(cell);
                     sheet.Know({cell.left + 2, cell.top + 1}, c.corner);
                   });
  }
}

// Switches off fast sampling for this scene, so that the shaders work out wrapping and filtering
// in place of the host's sampler.
void SampleInShaders()
{
  g_video_settings.fast_texture_sampling = false;
}
}  // namespace

std::vector<NamedScene> TextureScenes()
{
  // The copies need an EFB with alpha, since several of the formats take it from there, and panels
  // of exactly SIZE, so that the quads neither stretch nor shrink what was copied.
  return {
      {.name = "Sampling",
       .add_panels = AddSamplings,
       .change_settings = SampleInShaders,
       .uber_step = 16},
      {.name = "CopiesAsTextures",
       .add_panels = AddCopies,
       .format = PixelFormat::RGBA6_Z24,
       .panel_size = SIZE},
  };
}
