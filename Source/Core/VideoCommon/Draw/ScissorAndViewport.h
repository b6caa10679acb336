#pragma once

#include <vector>

#include "Common/Types.h"
#include "VideoCommon/Registers/PixelRegisters.h"

class FramebufferManager;
struct Viewport;

/// A piece of the EFB that the scissor lets through, right and bottom excluded. A screen position
/// less the offsets is a position in the EFB.
struct ScissorRect
{
  bool operator==(const ScissorRect&) const = default;

  s32 left, top, right, bottom;
  s32 x_offset, y_offset;
};

/// Screen positions wrap every 1024 pixels, so a scissor can meet the EFB in several places.
struct ScissorRectSet
{
  /// How much of the viewport falls into the rectangle.
  s32 ViewportArea(const ScissorRect& rect) const;
  /// The one that a host, which has only one scissor, should take.
  ScissorRect Best() const;

  ScissorCorner scissor_tl;
  ScissorCorner scissor_br;
  ScissorOffset scissor_offset;
  float viewport_left, viewport_right, viewport_top, viewport_bottom;
  /// The best comes last.
  std::vector<ScissorRect> rects;
};

ScissorRectSet CollectScissorRects(ScissorCorner top_left, ScissorCorner bottom_right,
                                   ScissorOffset offset, const Viewport& viewport);

/// Gives the backend the best scissor, and the viewport and depth range that go with it.
void ApplyScissorAndViewport(const FramebufferManager& framebuffers, ScissorCorner top_left,
                             ScissorCorner bottom_right, ScissorOffset offset,
                             const Viewport& viewport);
