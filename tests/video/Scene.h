#pragma once

#include <array>
#include <initializer_list>
#include <span>
#include <vector>

#include "VideoCommon/Draw/GXPrimitive.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "video/Picture.h"

struct Pixel
{
  int x, y;
};

/// Pixels of the EFB, without `right` and `bottom`.
struct Cell
{
  Pixel Centre() const { return {(left + right) / 2, (top + bottom) / 2}; }

  int left, top, right, bottom;
};

/// As the guest has them in a vertex.
void AppendFloats(std::vector<u8>& bytes, std::span<const float> values);

/// Draws on the backend that runs as a guest would: by register writes and vertices alone.
///
/// It starts with a viewport and a scissor of the whole EFB, identity matrices, and one stage that
/// passes the vertex colour; nothing is culled, tested or blended.
class Scene
{
public:
  static constexpr Cell WHOLE = {0, 0, 640, 528};
  static constexpr u32 FARTHEST = 0xFFFFFF;

  struct Vertex
  {
    std::array<float, 3> position;
    Colour colour{255, 255, 255, 255};
    std::array<float, 2> tex_coord{};
    std::array<float, 3> normal{0, 0, 1};
  };

  /// Where the starting transforms bring a vertex to this place of the EFB. Depth runs from 0, the
  /// nearest, to 1.
  static std::array<float, 3> At(float x, float y, float depth = 0.5f);

  Scene();

  Scene& BP(u8 reg, u32 value);
  /// Only the bits of `mask`.
  Scene& BP(u8 reg, u32 value, u32 mask);
  Scene& XF(u32 address, std::initializer_list<u32> words);
  Scene& XFFloats(u32 address, std::initializer_list<float> values);
  Scene& CP(u8 reg, u32 value);

  Scene& Format(PixelFormat format);
  Scene& Scissor(const Cell& cell);
  /// What runs clockwise on the screen faces the front.
  Scene& Cull(CullMode mode);
  Scene& DepthTest(CompareMode function, bool update = true);
  Scene& Blend(SrcBlendFactor source, DstBlendFactor destination);
  Scene& Logic(LogicOp op);
  /// Neither blending nor a logic operation.
  Scene& Opaque();
  /// The eye looks along -z, and sees as far to each side as ahead.
  Scene& Perspective(float near_plane, float far_plane);
  /// A colour register (prev, c0, c1, c2), or with `konst` a konst colour: red, green, blue, alpha.
  Scene& TevColour(u32 index, const std::array<int, 4>& colour, bool konst = false);

  /// Puts the levels of an RGBA8 texture into guest memory and points a unit at them.
  Scene& LoadTexture(u32 unit, const std::vector<Picture>& levels);
  /// Makes the first stage the vertex colour times this picture, in unit 0.
  Scene& Texture(const Picture& picture, WrapMode wrap = WrapMode::Clamp, bool linear = false);

  /// Whatever the update enables and the scissor say.
  Scene& Clear(Colour colour, u32 depth = FARTHEST, const Cell& cell = WHOLE);
  /// Through attribute group 0.
  Scene& Draw(GXPrimitive primitive, const std::vector<Vertex>& vertices);
  /// Faces the front, and shows a whole texture upright.
  Scene& Quad(const Cell& cell, Colour colour = {255, 255, 255, 255}, float depth = 0.5f);
  Scene& Flush();

  // These draw the pending batch first. Alpha is the stored one.
  static Colour ColourAt(Pixel pixel);
  static u32 DepthAt(Pixel pixel);
  static Picture Read(const Cell& cell = WHOLE);

private:
  u32 AllocateTexture(u32 size);

  u32 m_texture_offset = 0;
};
