// The window that shows where a frame's scissors and viewports lie on the screen, which wraps.

#include <algorithm>
#include <initializer_list>

#include <imgui.h>

#include "Common/Math/SaturatingCast.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Registers/EFBSize.h"

namespace
{
constexpr int WRAP = 1024;
// The screen positions that the canvas shows: one wrap before the screen and one after it.
constexpr int CANVAS_BEGIN = -WRAP;
constexpr int CANVAS_END = 2 * WRAP;

constexpr ImU32 GREY = IM_COL32(128, 128, 128, 255);

// The colours repeat after six, so index 7 is yellow like index 1.
ImU32 GetCaptureColor(std::size_t index)
{
  constexpr std::array COLORS{IM_COL32(255, 0, 0, 255), IM_COL32(255, 255, 0, 255),
                              IM_COL32(0, 255, 0, 255), IM_COL32(0, 255, 255, 255),
                              IM_COL32(0, 0, 255, 255), IM_COL32(255, 0, 255, 255)};
  return COLORS[index % COLORS.size()];
}

ImU32 WithAlpha(ImU32 color, u8 alpha)
{
  return (color & ~IM_COL32_A_MASK) | ImU32(alpha) << IM_COL32_A_SHIFT;
}

/// The guest can give a viewport any value.
int ToInt(float value)
{
  // A plain cast of a float beyond the range of int is undefined, so such a value is held at the
  // nearest limit.
  return Common::SaturatingCast<int>(value);
}

/// Takes its room at the cursor, and draws there by screen positions.
class Canvas
{
public:
  explicit Canvas(int scale) : m_scale(scale)
  {
    // At scale 10 the 3072 positions take 307 pixels. The division is in whole numbers, as in At,
    // so the far border falls on the edge of the square.
    const float side = float((CANVAS_END - CANVAS_BEGIN) / scale);
    // m_origin read the cursor before this body began. Now the cursor moves past the square, so
    // that what follows is laid out below it.
    ImGui::Dummy({side, side});
    // Lines at -1024, 0, 1024 and 2048 make three cells each way, with the screen in the middle
    // one.
    for (int line = CANVAS_BEGIN; line <= CANVAS_END; line += WRAP)
    {
      m_list.AddLine(At(line, CANVAS_BEGIN), At(line, CANVAS_END), GREY);
      m_list.AddLine(At(CANVAS_BEGIN, line), At(CANVAS_END, line), GREY);
    }
  }

  void DrawCapture(const Statistics& stats, std::size_t index)
  {
    const ScissorRectSet& capture = stats.scissor_captures[index];
    const ImU32 color = GetCaptureColor(index);
    DrawEFBCopies(capture.scissor_offset, color);
    DrawCross(At(2 * capture.scissor_offset.x_raw, 2 * capture.scissor_offset.y_raw), color);
    if (stats.show_scissors)
    {
      // The bottom right corner belongs to the scissor, whereas Outline takes edges that lie just
      // outside. A scissor from 0 to 639 is therefore outlined from 0 to 640, and one with equal
      // corners is still one position wide.
      OutlineOrMark(capture.scissor_tl.x, capture.scissor_tl.y, capture.scissor_br.x + 1,
                    capture.scissor_br.y + 1, color);
    }
    if (stats.show_viewports)
    {
      OutlineOrMark(ToInt(capture.viewport_left), ToInt(capture.viewport_top),
                    ToInt(capture.viewport_right), ToInt(capture.viewport_bottom), color);
    }
    for (const ScissorRect& rect : capture.rects)
    {
      m_list.AddRectFilled(At(rect.left + rect.x_offset, rect.top + rect.y_offset),
                           At(rect.right + rect.x_offset, rect.bottom + rect.y_offset),
                           WithAlpha(color, &rect == &capture.rects.back() ? 0x40 : 0x80));
    }
  }

private:
  static int Clamp(int position) { return std::clamp(position, CANVAS_BEGIN, CANVAS_END); }
  static ImVec2 Moved(ImVec2 point, float x, float y) { return {point.x + x, point.y + y}; }

  ImVec2 At(int x, int y) const
  {
    // Position 342 at scale 10 lies (342 + 1024) / 10 = 136 pixels from the origin. Positions
    // beyond the canvas land on its border.
    return Moved(m_origin, float((Clamp(x) - CANVAS_BEGIN) / m_scale),
                 float((Clamp(y) - CANVAS_BEGIN) / m_scale));
  }

  /// False for a rectangle of which the canvas holds nothing.
  bool Outline(int left, int top, int right, int bottom, ImU32 color)
  {
    // Compared after clamping, so a rectangle from 2100 to 2200 collapses to 2048 and is left out,
    // while one that is partly visible is cut at the border.
    if (Clamp(left) >= Clamp(right) || Clamp(top) >= Clamp(bottom))
      return false;
    m_list.AddRect(At(left, top), At(right, bottom), color);
    return true;
  }

  /// One that is empty or inside out shows as its two corners.
  void OutlineOrMark(int left, int top, int right, int bottom, ImU32 color)
  {
    if (Outline(left, top, right, bottom, color))
      return;
    // The first corner's arms point right and down, the second's left and up, which tells the two
    // apart.
    for (const auto& [corner, length] :
         {std::pair{At(left, top), 8.0f}, {At(right, bottom), -8.0f}})
    {
      m_list.AddLine(corner, Moved(corner, length, 0), color);
      m_list.AddLine(corner, Moved(corner, 0, length), color);
    }
  }

  void DrawEFBCopies(ScissorOffset offset, ImU32 color)
  {
    // The EFB recurs at each wrap. An offset of 171 stands for position 342, which gives copies at
    // -1706, -682, 342 and 1366; Outline drops those that the canvas doesn't reach.
    for (int x = 2 * int(offset.x) - 2 * WRAP; x < CANVAS_END; x += WRAP)
    {
      for (int y = 2 * int(offset.y) - 2 * WRAP; y < CANVAS_END; y += WRAP)
        Outline(x, y, x + int(EFB_WIDTH), y + int(EFB_HEIGHT), color);
    }
  }

  void DrawCross(ImVec2 centre, ImU32 color)
  {
    m_list.AddLine(Moved(centre, 5, 5), Moved(centre, -4, -4), color);
    m_list.AddLine(Moved(centre, 5, -5), Moved(centre, -4, 4), color);
  }

  const int m_scale;
  const ImVec2 m_origin = ImGui::GetCursorScreenPos();
  ImDrawList& m_list = *ImGui::GetWindowDrawList();
};

void DrawOptions(Statistics& stats)
{
  if (!ImGui::TreeNode("Options"))
    return;
  // This choice and those to show scissors or viewports also steer AddScissorRect, so they change
  // which captures are kept from then on and not just what is drawn.
  ImGui::Checkbox("Allow Duplicates", &stats.allow_duplicates);
  ImGui::Checkbox("Show Scissors", &stats.show_scissors);
  ImGui::BeginDisabled(!stats.show_scissors);
  ImGui::Checkbox("Show Raw Values", &stats.show_raw_values);
  ImGui::EndDisabled();
  ImGui::Checkbox("Show Viewports", &stats.show_viewports);
  ImGui::Checkbox("Show Text", &stats.show_text);
  // A number that is typed in is kept in range too: the canvas divides by the scale.
  ImGui::DragInt("Scale", &stats.inspector_scale, 0.2f, 1, 16, "%d", ImGuiSliderFlags_AlwaysClamp);
  ImGui::DragInt("Expected Scissor Count", &stats.expected_scissor_count, 0.2f, 0, 16, "%d",
                 ImGuiSliderFlags_AlwaysClamp);
  ImGui::TreePop();
}

void DrawSelector(std::size_t& selected, std::size_t count)
{
  // A disabled arrow is still drawn, so the text beside it doesn't shift when an end of the range
  // is reached.
  const auto arrow = [](const char* name, ImGuiDir direction, bool enabled)
  {
    ImGui::BeginDisabled(!enabled);
    const bool pressed = ImGui::ArrowButton(name, direction);
    ImGui::EndDisabled();
    ImGui::SameLine();
    return pressed && enabled;
  };
  // The selection outlives the frame in which it was made, so it can exceed the count. It isn't
  // pulled back: with 5 selected and 2 captures, the left arrow goes to 4 and the right one is
  // disabled.
  if (arrow("##left", ImGuiDir_Left, selected > 0))
    --selected;
  if (arrow("##right", ImGuiDir_Right, selected < count))
    ++selected;

  if (selected == 0)
    ImGui::Text("Displaying all %zu rectangle(s)", count);
  else if (selected <= count)
    ImGui::Text("Displaying rectangle %zu / %zu", selected, count);
  else
    ImGui::Text("Displaying rectangle %zu / %zu (OoB)", selected, count);
}

bool BeginTable(const char* name, std::initializer_list<const char*> headers)
{
  // On false the caller must return without EndTable.
  if (!ImGui::BeginTable(name, int(headers.size())))
    return false;
  for (const char* const header : headers)
    ImGui::TableSetupColumn(header);
  ImGui::TableHeadersRow();
  return true;
}

/// Returns the colour for its first cell.
ImVec4 BeginRow(std::size_t index)
{
  // Callers use this as an argument of TextColored, so the table has moved to the new row before
  // the text is placed.
  ImGui::TableNextRow();
  ImGui::TableNextColumn();
  return ImGui::ColorConvertU32ToFloat4(GetCaptureColor(index));
}

void DrawCells(std::initializer_list<int> values)
{
  for (const int value : values)
  {
    ImGui::TableNextColumn();
    ImGui::Text("%d", value);
  }
}

/// The EFB in small, with the pieces that the scissor lets through. It reaches into the row of raw
/// values, so it claims no height.
void DrawAffectedArea(const ScissorRectSet& capture, ImU32 color, bool two_rows)
{
  const float line = ImGui::GetFontSize();
  // With a font of 13 pixels and a spacing of 4, two rows give 30 pixels and one gives 13.
  const float height = two_rows ? 2 * line + ImGui::GetStyle().ItemSpacing.y : line;
  const float scale = height / EFB_HEIGHT;
  const ImVec2 origin = ImGui::GetCursorScreenPos();
  const auto at = [&](int x, int y) -> ImVec2 {
    return {origin.x + float(x) * scale, origin.y + float(y) * scale};
  };

  // Reserves the picture's width, so that the number of pieces can stand to its right.
  ImGui::Dummy({EFB_WIDTH * scale, 1});
  ImDrawList& list = *ImGui::GetWindowDrawList();
  for (const ScissorRect& rect : capture.rects)
  {
    list.AddRectFilled(at(rect.left, rect.top), at(rect.right, rect.bottom),
                       WithAlpha(color, &rect == &capture.rects.back() ? 0x80 : 0x40));
  }
  list.AddRect(origin, at(EFB_WIDTH, EFB_HEIGHT), GREY);
  ImGui::SameLine();
  ImGui::Text("%d", int(capture.rects.size()));
}

/// From the viewport's corner.
void DrawScissorCells(const ScissorRectSet& capture)
{
  // The subtraction is done in floats because the result may be negative: position 342 with the
  // viewport at 400 gives -58, which unsigned numbers can't hold.
  const auto x = [&](u32 position) { return ToInt(float(position) - capture.viewport_left); };
  const auto y = [&](u32 position) { return ToInt(float(position) - capture.viewport_top); };
  // The offset register counts in steps of two, so 171 is shown as 342 before the viewport's
  // corner is taken off.
  DrawCells({x(capture.scissor_tl.x), y(capture.scissor_tl.y), x(capture.scissor_br.x),
             y(capture.scissor_br.y), x(2 * capture.scissor_offset.x),
             y(2 * capture.scissor_offset.y)});
}

/// With the top bits, which have no effect.
void DrawRawScissorCells(const ScissorRectSet& capture)
{
  // X lies in bits 12 to 23 and y in bits 0 to 11: 0x156200 gives x 0x156, or 342, and y 0x200, or
  // 512.
  const auto x = [](ScissorCorner corner) { return int(corner.hex >> 12 & 0xFFF); };
  const auto y = [](ScissorCorner corner) { return int(corner.hex & 0xFFF); };
  DrawCells({x(capture.scissor_tl), y(capture.scissor_tl), x(capture.scissor_br),
             y(capture.scissor_br), int(capture.scissor_offset.x_raw),
             int(capture.scissor_offset.y_raw)});
}

/// Null for a row that only keeps the window's size steady while the number of captures varies.
const ScissorRectSet* FindCapture(const Statistics& stats, std::size_t index)
{
  return index < stats.scissor_captures.size() ? &stats.scissor_captures[index] : nullptr;
}

void DrawScissorTable(const Statistics& stats, std::size_t begin, std::size_t end)
{
  if (!BeginTable("Scissors", {"#", "x0", "y0", "x1", "y1", "xOff", "yOff", "Affected"}))
    return;
  for (std::size_t index = begin; index < end; ++index)
  {
    const ScissorRectSet* const capture = FindCapture(stats, index);
    ImGui::TextColored(BeginRow(index), "%zu", index + 1);
    // The number alone gives a row its height, so a row without a capture needs no other cells.
    if (capture)
    {
      DrawScissorCells(*capture);
      ImGui::TableNextColumn();
      DrawAffectedArea(*capture, GetCaptureColor(index), stats.show_raw_values);
    }
    if (!stats.show_raw_values)
      continue;
    ImGui::TextColored(BeginRow(index), "Raw");
    if (capture)
      DrawRawScissorCells(*capture);
  }
  ImGui::EndTable();
}

void DrawViewportTable(const Statistics& stats, std::size_t begin, std::size_t end)
{
  if (!BeginTable("Viewports", {"#", "vx0", "vy0", "vx1", "vy1"}))
    return;
  for (std::size_t index = begin; index < end; ++index)
  {
    ImGui::TextColored(BeginRow(index), "%zu", index + 1);
    const ScissorRectSet* const capture = FindCapture(stats, index);
    if (!capture)
      continue;
    for (const float edge : {capture->viewport_left, capture->viewport_top, capture->viewport_right,
                             capture->viewport_bottom})
    {
      ImGui::TableNextColumn();
      ImGui::Text("%.1f", edge);
    }
  }
  ImGui::EndTable();
}

void DrawAllCaptures(const Statistics& stats, Canvas& canvas)
{
  const std::size_t count = stats.scissor_captures.size();
  for (std::size_t index = 0; index < count; ++index)
    canvas.DrawCapture(stats, index);

  // With 3 captures and 5 expected, rows 4 and 5 hold just their labels. The expected count must
  // not be negative, since the conversion would turn it into a huge number of rows; DrawOptions
  // keeps it from 0 to 16.
  const std::size_t rows = std::max(count, std::size_t(stats.expected_scissor_count));
  if (stats.show_text && stats.show_scissors)
    DrawScissorTable(stats, 0, rows);
  if (stats.show_text && stats.show_viewports)
    DrawViewportTable(stats, 0, rows);
}

// The index counts from 0 and must be below the number of captures, which DrawCapture doesn't
// check; DrawScissorWindow does so before the call.
void DrawOneCapture(const Statistics& stats, Canvas& canvas, std::size_t index)
{
  canvas.DrawCapture(stats, index);
  if (stats.show_text && stats.show_scissors)
  {
    DrawScissorTable(stats, index, index + 1);
    DrawViewportTable(stats, index, index + 1);
  }
}

// Reached when the frame has fewer captures than the selected number, which still counts from 1
// here, as in the selector.
void DrawMissingCapture(const Statistics& stats)
{
  if (stats.show_text && stats.show_scissors)
    ImGui::Text("Scissor %zu: Does not exist", stats.selected_capture);
  if (stats.show_text && stats.show_viewports)
    ImGui::Text("Viewport %zu: Does not exist", stats.selected_capture);
}
}  // namespace

void Statistics::DrawScissorWindow()
{
  const float scale = ImGui::GetIO().DisplayFramebufferScale.x;
  ImGui::SetNextWindowPos({10 * scale, 10 * scale}, ImGuiCond_FirstUseEver);
  if (ImGui::Begin("Scissor Rectangles", nullptr, ImGuiWindowFlags_AlwaysAutoResize))
  {
    // Comes before the canvas, so that a changed scale is already clamped and takes effect in the
    // same frame.
    DrawOptions(*this);
    DrawSelector(selected_capture, scissor_captures.size());
    // Has to be made inside the open window, since it takes that window's cursor and draw list,
    // and after the selector, below which it lies.
    Canvas canvas(inspector_scale);
    // Zero stands for all captures, and selection 3 is index 2. The size is compared anew in each
    // frame, as the list may have shrunk since the choice.
    if (selected_capture == 0)
      DrawAllCaptures(*this, canvas);
    else if (selected_capture <= scissor_captures.size())
      DrawOneCapture(*this, canvas, selected_capture - 1);
    else
      DrawMissingCapture(*this);
  }
  ImGui::End();
}
