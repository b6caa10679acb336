/*
 * Drives the emulated GPU by writing its registers and reads the EFB back. The constructor sets up
 * an untextured scene in which At turns EFB pixels into vertex positions, the chained setters
 * change registers on top of it, and Draw and Quad encode vertices and queue them. The readers,
 * LoadTexture and Clear flush first, so that queued vertices are drawn with the state and memory
 * they were meant for. The registers are global, so the settings outlive the Scene object.
 */
#include "video/Scene.h"

#include <bit>
#include <utility>

#include "Core/HW/Memmap.h"
#include "Core/System.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/EFB/EFBInterface.h"
#include "VideoCommon/Feed/ClearEFB.h"
#include "VideoCommon/Feed/DrawVertices.h"
#include "VideoCommon/Feed/RegisterWrites.h"
#include "VideoCommon/Fifo/PixelEngine.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Registers/CPMemory.h"

namespace
{
/// Where the EFB's first pixel lies on the screen, in both directions.
constexpr int SCREEN_ORIGIN = 342;
constexpr u32 TEXTURE_MATRIX_ROW = 60;
// Bits 0, 1 and 5 to 15: Blend, Logic and Opaque replace these and leave bits 2 to 4 as they were.
constexpr u32 BLEND_FIELDS = 0xFFE3;

// The part of guest memory that textures take turns in.
constexpr u32 TEXTURE_AREA = 0x800000;
constexpr u32 TEXTURE_AREA_SIZE = 0x800000;

/// Tiles of 4 x 4 texels: alpha and red of all sixteen, then green and blue.
void AppendTiles(std::vector<u8>& bytes, const Picture& picture)
{
  // Sides that aren't multiples of 4 are padded by repeating the last column and row, so a picture
  // takes 64 bytes per started tile. For i = 21 the texel is in column 1 and row 1 of the tile,
  // and its green and blue are written.
  for (int top = 0; top < picture.height; top += 4)
  {
    for (int left = 0; left < picture.width; left += 4)
    {
      for (int i = 0; i < 32; ++i)
      {
        const Colour c = picture.At(std::min(left + i % 4, picture.width - 1),
                                    std::min(top + i / 4 % 4, picture.height - 1));
        bytes.push_back(i < 16 ? c.a : c.g);
        bytes.push_back(i < 16 ? c.r : c.b);
      }
    }
  }
}

Colour PeekWithAlpha(int x, int y)
{
  u16& mode = Core::System::GetInstance().GetPixelEngine().m_alpha_read;
  // The result must not depend on the guest's alpha mode, which is put back after the peek.
  const u16 guest_mode = std::exchange(mode, 2);
  const u32 argb = g_efb_interface->PeekColor(u16(x), u16(y));
  mode = guest_mode;
  return Colour::FromARGB(argb);
}
}  // namespace

// The guest is big-endian: 1.0 is 0x3F800000 and goes out as 3F 80 00 00.
void AppendFloats(std::vector<u8>& bytes, std::span<const float> values)
{
  for (const float value : values)
  {
    for (int shift = 24; shift >= 0; shift -= 8)
      bytes.push_back(u8(std::bit_cast<u32>(value) >> shift));
  }
}

// Inverts the constructor's viewport: x = 480 gives 0.5, which the viewport maps to 0.5 * 320 +
// 320 = 480 past the screen origin. Depth 0 gives -1 and depth 1 gives 0, which the viewport maps
// to 0 and FARTHEST.
std::array<float, 3> Scene::At(float x, float y, float depth)
{
  return {x / 320 - 1, 1 - y / 264, depth - 1};
}

Scene::Scene()
{
  for (const u32 address : {0u, 4 * TEXTURE_MATRIX_ROW})
    XFFloats(address, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0});
  XFFloats(XF_NORMAL_MATRICES, {1, 0, 0, 0, 1, 0, 0, 0, 1});
  // Puts 60 into the six-bit fields from bit 6 up and leaves the lowest at 0, which selects the
  // position matrix.
  CP(CP_MATRIX_INDEX_A, TEXTURE_MATRIX_ROW * 0x1041040);
  CP(CP_MATRIX_INDEX_B, TEXTURE_MATRIX_ROW * 0x41041);
  XF(XF_NUM_CHANNELS, {1}).XF(XF_COLOR_CHANNELS, {1}).XF(XF_ALPHA_CHANNELS, {1});
  XF(XF_NUM_TEXGENS, {0});
  XFFloats(XF_VIEWPORT, {320, -264, FARTHEST, SCREEN_ORIGIN + 320, SCREEN_ORIGIN + 264, FARTHEST});
  XFFloats(XF_PROJECTION, {1, 0, 1, 0, 1, 0}).XF(XF_PROJECTION_TYPE, {1});

  // The scissor offset counts in pairs of pixels, so each of its two fields gets 342 / 2 = 171.
  BP(BP_GEN_MODE, 0x10).Scissor(WHOLE).BP(BP_SCISSOR_OFFSET, SCREEN_ORIGIN / 2 * 0x401);
  BP(BP_DEPTH_MODE, 0).BP(BP_BLEND_MODE, 0x18).BP(BP_ALPHA_TEST, 0x3F0000);
  BP(BP_TEV_ORDERS, 0).BP(BP_TEV_COMBINERS, 0x08FFFA).BP(BP_TEV_COMBINERS + 1, 0x08FFD0);
  BP(BP_KONST_SELECT, 4).BP(BP_KONST_SELECT + 1, 0xE);
}

Scene& Scene::BP(u8 reg, u32 value)
{
  WriteBP(reg, value);
  return *this;
}

Scene& Scene::BP(u8 reg, u32 value, u32 mask)
{
  // The mask applies to the write that follows, so nothing may come between the two.
  return BP(BP_WRITE_MASK, mask).BP(reg, value);
}

Scene& Scene::XF(u32 address, std::initializer_list<u32> words)
{
  WriteXF(address, words);
  return *this;
}

Scene& Scene::XFFloats(u32 address, std::initializer_list<float> values)
{
  for (const float value : values)
    XF(address++, {std::bit_cast<u32>(value)});
  return *this;
}

Scene& Scene::CP(u8 reg, u32 value)
{
  WriteCP(reg, value);
  return *this;
}

Scene& Scene::Format(PixelFormat format)
{
  return BP(BP_PE_CONTROL, u32(format), 7);
}

Scene& Scene::Scissor(const Cell& cell)
{
  const auto corner = [](int x, int y) { return (SCREEN_ORIGIN + x) << 12 | (SCREEN_ORIGIN + y); };
  BP(BP_SCISSOR_TOP_LEFT, corner(cell.left, cell.top));
  // Cells exclude their right and bottom edges but the register includes them: a right edge at 640
  // gives 342 + 639 = 981.
  return BP(BP_SCISSOR_BOTTOM_RIGHT, corner(cell.right - 1, cell.bottom - 1));
}

Scene& Scene::Cull(CullMode mode)
{
  return BP(BP_GEN_MODE, u32(mode) << 14, 3 << 14);
}

Scene& Scene::DepthTest(CompareMode function, bool update)
{
  return BP(BP_DEPTH_MODE, 1 | u32(function) << 1 | update << 4);
}

Scene& Scene::Blend(SrcBlendFactor source, DstBlendFactor destination)
{
  return BP(BP_BLEND_MODE, 1 | u32(destination) << 5 | u32(source) << 8, BLEND_FIELDS);
}

Scene& Scene::Logic(LogicOp op)
{
  // Bit 0 is in the mask but not in the value, so an earlier Blend is switched off.
  return BP(BP_BLEND_MODE, 2 | u32(op) << 12, BLEND_FIELDS);
}

Scene& Scene::Opaque()
{
  return BP(BP_BLEND_MODE, 0, BLEND_FIELDS);
}

Scene& Scene::Perspective(float near_plane, float far_plane)
{
  // With planes 1 and 11 the scale is -0.1 and the offset -1.1: after the division by -z, z = -1
  // gives -1 and z = -11 gives 0, the same range as At's. The planes must differ, or this divides
  // by zero.
  const float scale = -near_plane / (far_plane - near_plane);
  return XFFloats(XF_PROJECTION, {1, 0, 1, 0, scale, scale * far_plane})
      .XF(XF_PROJECTION_TYPE, {0});
}

Scene& Scene::TevColour(u32 index, const std::array<int, 4>& colour, bool konst)
{
  // Eleven-bit two's complement fields, so -1 becomes 0x7FF. The first register holds red and
  // alpha, the second blue and green.
  const auto half = [&](int low, int high)
  { return (low & 0x7FF) | (high & 0x7FF) << 12 | konst << 23; };
  BP(u8(BP_TEV_COLORS + 2 * index), half(colour[0], colour[3]));
  return BP(u8(BP_TEV_COLORS + 2 * index + 1), half(colour[2], colour[1]));
}

/// A new address for each, so that no cache takes it for the one before.
u32 Scene::AllocateTexture(u32 size)
{
  // Starts over when the texture wouldn't fit in the rest of the area; from then on addresses
  // repeat.
  if (m_texture_offset + size > TEXTURE_AREA_SIZE)
    m_texture_offset = 0;
  return TEXTURE_AREA + std::exchange(m_texture_offset, m_texture_offset + size);
}

Scene& Scene::LoadTexture(u32 unit, const std::vector<Picture>& levels)
{
  std::vector<u8> bytes;
  for (const Picture& level : levels)
    AppendTiles(bytes, level);
  const u32 address = AllocateTexture(u32(bytes.size()));
  // Queued draws may still need the memory and registers that change below.
  Flush();
  Core::System::GetInstance().GetMemory().CopyToEmu(address, bytes.data(), bytes.size());

  const u32 size = (levels[0].width - 1) | (levels[0].height - 1) << 10;
  BP(TextureUnitRegister(BP_TEX_IMAGE0, unit), size | u32(TextureFormat::RGBA8) << 20);
  BP(TextureUnitRegister(BP_TEX_MODE1, unit), u32(levels.size() - 1) * 16 << 8);
  // In units of 32 bytes; whole tiles of 64 bytes keep the offset divisible.
  return BP(TextureUnitRegister(BP_TEX_IMAGE3, unit), address / 32);
}

Scene& Scene::Texture(const Picture& picture, WrapMode wrap, bool linear)
{
  LoadTexture(0, {picture}).BP(BP_TEX_MODE0, u32(wrap) | u32(wrap) << 2 | (linear ? 0x90 : 0));
  BP(BP_TEXCOORD_SCALES, picture.width - 1).BP(BP_TEXCOORD_SCALES + 1, picture.height - 1);
  XF(XF_NUM_TEXGENS, {1}).XF(XF_TEX_MATRIX_INFO, {u32(SourceRow::Tex0) << 7});
  // Masked, so that a cull mode set before survives.
  BP(BP_GEN_MODE, 1, 0xF).BP(BP_TEV_ORDERS, 0x40, 0xFFF);
  return BP(BP_TEV_COMBINERS, 0x08F8AF).BP(BP_TEV_COMBINERS + 1, 0x08F2F0);
}

Scene& Scene::Clear(Colour colour, u32 depth, const Cell& cell)
{
  // The clear needs other modes than the scene may have set, so both registers are saved here and
  // restored at the end.
  const u32 blend_mode = bpmem.blend_mode.hex, depth_mode = bpmem.depth_mode.hex;
  Flush().BP(BP_BLEND_MODE, blend_mode | 0x18).BP(BP_DEPTH_MODE, depth_mode | 0x10);
  BP(BP_COPY_SOURCE, cell.left | cell.top << 10);
  BP(BP_COPY_SIZE, (cell.right - cell.left - 1) | (cell.bottom - cell.top - 1) << 10);
  // {10, 20, 30, 255} is 0xFF0A141E, split into 0xFF0A and 0x141E.
  BP(BP_CLEAR_ALPHA_RED, colour.ToARGB() >> 16).BP(BP_CLEAR_GREEN_BLUE, colour.ToARGB() & 0xFFFF);
  BP(BP_CLEAR_DEPTH, depth);
  ClearEFB();
  return BP(BP_BLEND_MODE, blend_mode).BP(BP_DEPTH_MODE, depth_mode);
}

Scene& Scene::Draw(GXPrimitive primitive, const std::vector<Vertex>& vertices)
{
  // Position, normal and coordinate as floats and the colour as four bytes, all direct.
  CP(CP_DESCRIPTOR_LOW, 0x2A00).CP(CP_DESCRIPTOR_HIGH, 1).CP(CP_GROUP_A, 0x1215009);
  // The order of the parts must match the descriptors above: 12 + 12 + 4 + 8 = 36 bytes a vertex.
  std::vector<u8> bytes;
  for (const Vertex& vertex : vertices)
  {
    AppendFloats(bytes, vertex.position);
    AppendFloats(bytes, vertex.normal);
    for (const u8 byte : {vertex.colour.r, vertex.colour.g, vertex.colour.b, vertex.colour.a})
      bytes.push_back(byte);
    AppendFloats(bytes, vertex.tex_coord);
  }
  DrawVertices(primitive, 0, u16(vertices.size()), bytes);
  return *this;
}

Scene& Scene::Quad(const Cell& cell, Colour colour, float depth)
{
  const auto corner = [&](bool right, bool bottom)
  {
    return Vertex{
        At(float(right ? cell.right : cell.left), float(bottom ? cell.bottom : cell.top), depth),
        colour,
        {float(right), float(bottom)}};
  };
  return Draw(GXPrimitive::Quads,
              {corner(false, false), corner(true, false), corner(true, true), corner(false, true)});
}

Scene& Scene::Flush()
{
  g_vertex_manager->Flush();
  return *this;
}

Colour Scene::ColourAt(Pixel pixel)
{
  g_vertex_manager->Flush();
  return PeekWithAlpha(pixel.x, pixel.y);
}

u32 Scene::DepthAt(Pixel pixel)
{
  g_vertex_manager->Flush();
  return g_efb_interface->PeekDepth(u16(pixel.x), u16(pixel.y));
}

Picture Scene::Read(const Cell& cell)
{
  // One flush is enough, since the peeks queue no vertices.
  g_vertex_manager->Flush();
  Picture picture(cell.right - cell.left, cell.bottom - cell.top);
  for (int y = 0; y < picture.height; ++y)
  {
    for (int x = 0; x < picture.width; ++x)
      picture.At(x, y) = PeekWithAlpha(cell.left + x, cell.top + y);
  }
  return picture;
}
