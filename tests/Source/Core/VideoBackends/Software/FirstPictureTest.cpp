/*
 * Draws one triangle from raw register values and vertex bytes and reads it back, first through
 * the EFB interface and then through the guest's memory. The registers must be written before the
 * vertices, and the flush must come before any pixel is read.
 */
#include <bit>

#include "Core/PowerPC/MMU/MMU.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/EFB/EFBInterface.h"
#include "VideoCommon/Feed/DrawVertices.h"
#include "VideoCommon/Feed/RegisterWrites.h"
#include "VideoCommon/Registers/EFBSize.h"
#include "video/TestVideo.h"

namespace
{
void WriteFloats(u32 address, std::initializer_list<float> values)
{
  for (const float value : values)
    WriteXF(address++, std::array{std::bit_cast<u32>(value)});
}

/// In bare numbers, so that it also holds the names and fields of the registers to their places.
TEST(FirstPicture, IsAnOrangeTriangleThatTheGuestCanRead)
{
  TestVideo video;
  ASSERT_TRUE(video.Start(SOFTWARE));

  WriteCP(0x50, 0x2200);
  WriteCP(0x70, 0x14009);
  // Three rows of four that leave a position unchanged.
  WriteFloats(0, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0});
  WriteFloats(0x101A, {320, -264, 16777215, 662, 606, 16777215});
  WriteFloats(0x1020, {1, 0, 1, 0, 1, 0});
  for (const u32 address : {0x1009, 0x100E, 0x1010, 0x1026})
    WriteXF(address, std::array{1u});
  const std::pair<u8, u32> registers[] = {
      {0x00, 0x10},     {0x20, 0x156156}, {0x21, 0x3D5365}, {0x59, 0x2ACAB}, {0x41, 0x18},
      {0xC0, 0x08FFFA}, {0xC1, 0x08FFD0}, {0xF3, 0x3F0000}, {0xF6, 4},       {0xF7, 0xE}};
  for (const auto& [reg, value] : registers)
    WriteBP(reg, value);

  constexpr u8 PLUS = 0x3F, MINUS = 0xBF;  // the first bytes of 0.5 and -0.5
  // Each vertex is three big-endian floats and four colour bytes, 16 bytes in all.
  const u8 vertices[3][16] = {
      {MINUS, 0, 0, 0, PLUS, 0, 0, 0, MINUS, 0, 0, 0, 0xF0, 0x80, 0x10, 0xFF},
      {PLUS, 0, 0, 0, PLUS, 0, 0, 0, MINUS, 0, 0, 0, 0xF0, 0x80, 0x10, 0xFF},
      {MINUS, 0, 0, 0, MINUS, 0, 0, 0, MINUS, 0, 0, 0, 0xF0, 0x80, 0x10, 0xFF}};
  DrawVertices(GXPrimitive::Triangles, 0, 3, {&vertices[0][0], sizeof(vertices)});
  g_vertex_manager->Flush();

  int set = 0;
  for (u16 y = 0; y < EFB_HEIGHT; ++y)
  {
    for (u16 x = 0; x < EFB_WIDTH; ++x)
      set += g_efb_interface->PeekColor(x, y) != 0;
  }
  // The triangle spans half the EFB each way, so its area is 320 * 264 / 2 = 42,240 pixels, and
  // the count must come close to that.
  EXPECT_EQ(set, 42'200);
  EXPECT_EQ(g_efb_interface->PeekColor(200, 150), 0x00F08010u);
  // A pixel takes four bytes and a row 4096, whatever the width of the EFB.
  EXPECT_EQ(video.system.GetMMU().ReadU32(0x08000000 | 150 << 12 | 200 << 2), 0x00F08010u);
}
}  // namespace
