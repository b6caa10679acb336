#pragma once

#include <functional>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "video/Scene.h"

/// How far two renderers may differ in a panel.
struct Demand
{
  int colour = 0;
  int depth = 4;
  /// Whether pixels beside the outline of what was drawn are let off.
  bool slanted_edges = false;
};

/// A cell of the EFB with a state of its own.
struct Panel
{
  struct KnownPixel
  {
    Pixel pixel;
    Colour colour;
    std::optional<u32> depth;
  };

  u32 number;
  std::string label;
  Cell cell;
  Demand demand;
  /// Worked out by hand: all renderers share the way in, and could agree on a fault of it.
  std::vector<KnownPixel> known_pixels{};
  /// What the guest has read from the GPU, and what it should have.
  std::vector<std::pair<s32, s32>> readings{};
  /// As the panel's last draw found them.
  BPMemory bp{};
  std::vector<u32> xf_registers{};
};

/// A vertex with all that one can have.
struct FullVertex
{
  using Vector = std::array<float, 3>;

  Vector position{};
  std::array<Colour, 2> colours{{{255, 255, 255, 255}, {255, 255, 255, 255}}};
  std::array<std::array<float, 2>, MAX_TEXGENS> tex_coords{};
  /// Normal, tangent and binormal.
  std::array<Vector, 3> normals{{{0, 0, 1}, {1, 0, 0}, {0, 1, 0}}};
  u8 position_matrix = 0;
  u8 texture_matrix = 0;
};

/// Which members of a `FullVertex` are sent.
struct VertexLayout
{
  u32 tex_coords = 0;
  u32 normals = 0;  // 0, 1 or 3
  std::array<bool, 2> colours{true, true};
  /// For the position and the first texture coordinate.
  bool matrix_indices = false;
};

/// Which panels of a scene are drawn, where compiling for all of them would take too long.
struct Selection
{
  u32 step = 1;
  u32 seed = 0;
  /// Only this panel, once for each number of combiner stages.
  std::optional<u32> stage_by_stage = {};
};

/// A scene that is a grid of panels, so that one read-back checks many states. It feeds and keeps
/// account; it never looks at a pixel.
class Sheet : public Scene
{
public:
  static constexpr Colour BACKGROUND = {32, 65, 97, 130};  // the same in six bits
  static constexpr u32 BACKGROUND_DEPTH = 0xC00000;

  Sheet(PixelFormat format, int panel_size, const Selection& selection = {});

  /// Has `draw` fill the next cell, if the panel is selected, and then puts the registers back. The
  /// combiners' colours and the transform unit's memory stay as it has left them.
  void AddPanel(std::string label, Demand demand, const std::function<void(const Cell&)>& draw);
  const std::vector<Panel>& GetPanels() const { return m_panels; }
  /// The one that is being drawn.
  Panel& CurrentPanel() { return m_panels.back(); }
  void Know(Pixel pixel, Colour colour, std::optional<u32> depth = {});

  // Chance. What a panel gets does not depend on which others are drawn.
  u32 Below(u32 limit) { return u32(m_random() % limit); }
  bool OneIn(u32 times) { return Below(times) == 0; }
  float Between(float low, float high) { return low + (high - low) * float(Below(4096)) / 4096; }
  Colour AnyColour() { return Colour::FromARGB(u32(m_random())); }
  Picture AnyPicture(int width, int height);

  /// By a clear, which needs no shader of a draw.
  void Fill(const Cell& cell, Colour colour, u32 depth = BACKGROUND_DEPTH);
  /// Texgens that hand the vertex's coordinates on.
  void UseTexGens(u32 count);
  /// Both channels hand the vertex's colours on.
  void UseTwoColours();
  void SetStageCount(u32 count);
  void SetOrder(u32 stage, TevStageOrder order);
  /// Unit 0 gets a mirrored texture whose red and green are each texel's column and row, and the
  /// first stage shows it at this coordinate.
  void ShowCoordinate(u32 coordinate);

  /// Through attribute group 1.
  void DrawFull(GXPrimitive primitive, const VertexLayout& layout,
                const std::vector<FullVertex>& vertices);
  /// Covers the cell with squares in one draw. The corners of each differ only in their place, so
  /// interpolation plays no part. Of the position that `make` gives, z is the depth, from 0 to 1.
  void Mosaic(const Cell& cell, int side, const VertexLayout& layout,
              const std::function<FullVertex()>& make);

private:
  void DrawPanel(Panel panel, const std::function<void(const Cell&)>& draw);

  const int m_panel_size;
  const Selection m_selection;
  std::vector<Panel> m_panels;
  u32 m_next_number = 0;
  u32 m_stage_limit = MAX_TEV_STAGES;
  std::mt19937 m_random;
};
