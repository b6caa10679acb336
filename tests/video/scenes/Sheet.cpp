/*
 * Lays out test panels in a grid on the EFB and feeds each one's registers and vertices. A panel's
 * draw function runs between a snapshot of the registers and their return, so its state does not
 * leak into the next panel, apart from what the restore leaves out. The helpers write guest
 * registers through the same feed as the panels. Know and CurrentPanel refer to the panel added
 * last, so they belong inside a draw function. Calls made between panels set the state from which
 * all later panels start.
 */
#include "video/scenes/Sheet.h"

#include <bit>

#include "VideoCommon/Feed/ClearEFB.h"
#include "VideoCommon/Feed/DrawVertices.h"
#include "VideoCommon/Feed/RegisterWrites.h"
#include "VideoCommon/Registers/CPMemory.h"

namespace
{
std::vector<u32> ReadXFRegisters()
{
  std::vector<u32> words;
  for (u32 address = XF_REGISTERS; address < XF_END; ++address)
    words.push_back(xfmem.Word(address));
  return words;
}

// Writes only what has changed, and through WriteBP instead of assigning to bpmem, so that the
// renderer learns of it. The loop ends before the write mask, which is no state of its own but
// limits the write that follows it.
void RestoreBP(const BPMemory& old)
{
  for (u32 reg = 0; reg < BP_WRITE_MASK; ++reg)
  {
    const bool is_colour = reg >= BP_TEV_COLORS && reg < BP_FOG_RANGE;
    if (!is_colour && old.Word(u8(reg)) != bpmem.Word(u8(reg)))
      WriteBP(u8(reg), old.Word(u8(reg)));
  }
}

/// All attributes direct: colours as four bytes, the others as floats.
void DescribeVertices(const VertexLayout& layout)
{
  // In each field, 1 stands for direct data. The lowest two bits announce the indices for the
  // position and the first texture coordinate.
  WriteCP(CP_DESCRIPTOR_LOW, (layout.matrix_indices ? 3 : 0) | 1 << 9 | (layout.normals > 0) << 11 |
                                 layout.colours[0] << 13 | layout.colours[1] << 15);
  // Two bits to a coordinate, all direct. Shifting drops those not sent: 0x5555 >> 14 = 1 for one
  // coordinate, 0x5555 >> 12 = 5 for two, and 0 for none.
  WriteCP(CP_DESCRIPTOR_HIGH, 0x5555 >> 2 * (MAX_TEXGENS - layout.tex_coords));
  WriteCP(CP_GROUP_A + 1, 0x1377009 | (layout.normals == 3) << 9);
  WriteCP(CP_GROUP_B + 1, 0x48241209);
  WriteCP(CP_GROUP_C + 1, 0x04824120);
}

// The order of the attributes is fixed by the guest's vertex format and has to agree with what
// DescribeVertices announces, or all bytes that follow are misread.
void AppendVertex(std::vector<u8>& bytes, const VertexLayout& layout, const FullVertex& vertex)
{
  if (layout.matrix_indices)
    bytes.insert(bytes.end(), {vertex.position_matrix, vertex.texture_matrix});
  AppendFloats(bytes, vertex.position);
  for (u32 i = 0; i < layout.normals; ++i)
    AppendFloats(bytes, vertex.normals[i]);
  for (u32 i = 0; i < 2; ++i)
  {
    if (const Colour c = vertex.colours[i]; layout.colours[i])
      bytes.insert(bytes.end(), {c.r, c.g, c.b, c.a});
  }
  for (u32 i = 0; i < layout.tex_coords; ++i)
    AppendFloats(bytes, vertex.tex_coords[i]);
}
}  // namespace

Sheet::Sheet(PixelFormat format, int panel_size, const Selection& selection)
    : m_panel_size(panel_size), m_selection(selection), m_random(selection.seed)
{
  Format(format).Clear(BACKGROUND, BACKGROUND_DEPTH);
}

void Sheet::AddPanel(std::string label, Demand demand, const std::function<void(const Cell&)>& draw)
{
  // A skipped panel uses up its number too, so a number means the same panel under each selection.
  const Panel panel{m_next_number++, std::move(label), {}, demand};
  if (m_selection.stage_by_stage == panel.number)
  {
    // The member itself is the loop's counter, as SetStageCount reads it while drawing. It ends
    // one above the maximum and then limits nothing.
    for (m_stage_limit = 1; m_stage_limit <= MAX_TEV_STAGES; ++m_stage_limit)
      DrawPanel(panel, draw);
  }
  else if (!m_selection.stage_by_stage && panel.number % m_selection.step == 0)
  {
    DrawPanel(panel, draw);
  }
  // Chance used between panels must not depend on whether this one was drawn.
  m_random.seed(m_selection.seed);
}

void Sheet::DrawPanel(Panel panel, const std::function<void(const Cell&)>& draw)
{
  const int columns = WHOLE.right / m_panel_size, place = int(m_panels.size());
  // Places count the panels drawn, not their numbers, so a selection leaves no gaps. With 64
  // pixels and ten columns, place 13 is at left 192, top 64.
  const int left = place % columns * m_panel_size, top = place / columns * m_panel_size;
  const Cell cell = panel.cell = {left, top, left + m_panel_size, top + m_panel_size};
  ASSERT_LE(cell.bottom, WHOLE.bottom) << "too many panels";
  std::seed_seq seeds{m_selection.seed, panel.number, bpmem.genMode.hex};
  m_random.seed(seeds);
  // Before `draw` is called, since CurrentPanel returns the last element.
  m_panels.push_back(std::move(panel));

  const BPMemory old_bp = bpmem;
  const std::vector<u32> old_xf = ReadXFRegisters();
  draw(cell);
  // Vertices still waiting must be drawn with this panel's registers, before they are recorded and
  // put back.
  Flush();
  CurrentPanel().bp = bpmem;
  CurrentPanel().xf_registers = ReadXFRegisters();
  RestoreBP(old_bp);
  WriteXF(XF_REGISTERS, old_xf);
}

void Sheet::Know(Pixel pixel, Colour colour, std::optional<u32> depth)
{
  CurrentPanel().known_pixels.push_back({pixel, colour, depth});
}

Picture Sheet::AnyPicture(int width, int height)
{
  Picture picture(width, height);
  for (Colour& pixel : picture.pixels)
    pixel = AnyColour();
  return picture;
}

void Sheet::Fill(const Cell& cell, Colour colour, u32 depth)
{
  // A clear goes through registers of its own, which the panel around it may be using.
  const BPMemory old = bpmem;
  Clear(colour, depth, cell);
  RestoreBP(old);
}

void Sheet::UseTexGens(u32 count)
{
  // The count is kept in both the transform unit and the general mode register, and the two have
  // to agree.
  XF(XF_NUM_TEXGENS, {count}).BP(BP_GEN_MODE, count, 0xF);
  for (u32 i = 0; i < count; ++i)
    XF(XF_TEX_MATRIX_INFO + i, {(u32(SourceRow::Tex0) + i) << 7});
}

void Sheet::UseTwoColours()
{
  XF(XF_NUM_CHANNELS, {2}).XF(XF_COLOR_CHANNELS, {1, 1, 1, 1}).BP(BP_GEN_MODE, 0x20, 0x70);
}

void Sheet::SetStageCount(u32 count)
{
  // Stored as one less, so the count must be at least 1. With a limit of 3, a request for 5 stages
  // stores 2.
  BP(BP_GEN_MODE, (std::min(count, m_stage_limit) - 1) << 10, 0xF << 10);
}

void Sheet::SetOrder(u32 stage, TevStageOrder order)
{
  // Two stages share a register with twelve bits each: stage 3 is the upper half of the second
  // one.
  const u32 shift = stage % 2 * 12;
  BP(u8(BP_TEV_ORDERS + stage / 2), order.hex << shift, 0xFFF << shift);
}

void Sheet::ShowCoordinate(u32 coordinate)
{
  Picture places(256, 256);
  for (int i = 0; i < 256 * 256; ++i)
    places.pixels[i] = {u8(i), u8(i >> 8), 255};
  // The factor 5 puts the wrap mode into both two-bit fields, for s and for t.
  LoadTexture(0, {places}).BP(BP_TEX_MODE0, u32(WrapMode::Mirror) * 5);
  for (u32 i = 0; i < 2 * MAX_TEXGENS; ++i)
    BP(u8(BP_TEXCOORD_SCALES + i), 255);
  SetOrder(0, {0x40 | coordinate << 3});
  BP(BP_TEV_COMBINERS, 0x08FFF8).BP(BP_TEV_COMBINERS + 1, 0x08FFC0);
}

void Sheet::DrawFull(GXPrimitive primitive, const VertexLayout& layout,
                     const std::vector<FullVertex>& vertices)
{
  DescribeVertices(layout);
  std::vector<u8> bytes;
  for (const FullVertex& vertex : vertices)
    AppendVertex(bytes, layout, vertex);
  DrawVertices(primitive, 1, u16(vertices.size()), bytes);
}

void Sheet::Mosaic(const Cell& cell, int side, const VertexLayout& layout,
                   const std::function<FullVertex()>& make)
{
  std::vector<FullVertex> vertices;
  for (int y = cell.top; y < cell.bottom; y += side)
  {
    for (int x = cell.left; x < cell.right; x += side)
    {
      // Called once for each square and not for each corner, so that random values agree across
      // it. The cell's sides should be multiples of `side`, or the last squares reach beyond it.
      const FullVertex square = make();
      for (const Pixel corner : {Pixel{x, y}, {x + side, y}, {x + side, y + side}, {x, y + side}})
      {
        vertices.push_back(square);
        vertices.back().position = At(float(corner.x), float(corner.y), square.position[2]);
      }
    }
  }
  DrawFull(GXPrimitive::Quads, layout, vertices);
}
