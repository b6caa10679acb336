/*
 * Records draws through the on_draw hook of the Direct3D layer and works out in plain arithmetic
 * what a recorded draw's state should do to a pixel. A test creates the recorder, renders, calls
 * Take and passes the draws to the functions below, which read nothing but the draw and their
 * arguments. The state tables are looked up with at(), so a value that a table lacks throws
 * instead of giving a wrong answer.
 */
#include "video/suite/RecordedDraws.h"

#include <cmath>

#include "VideoCommon/Gfx/AbstractGfx.h"

using Direct3DLayer::Draw;

namespace
{
u8 Combine(D3D_LOGIC_OP operation, u8 s, u8 d)
{
  // The operands are promoted to int, so an inverted value has its high bits set; the cast on
  // return keeps the low byte. For s = 0xF0, ~s ends up as 0x0F.
  const std::map<D3D_LOGIC_OP, int> results{
      {D3D_LOGIC_OP_CLEAR, 0},
      {D3D_LOGIC_OP_SET, ~0},
      {D3D_LOGIC_OP_COPY, s},
      {D3D_LOGIC_OP_COPY_INVERTED, ~s},
      {D3D_LOGIC_OP_NOOP, d},
      {D3D_LOGIC_OP_INVERT, ~d},
      {D3D_LOGIC_OP_AND, s & d},
      {D3D_LOGIC_OP_NAND, ~(s & d)},
      {D3D_LOGIC_OP_OR, s | d},
      {D3D_LOGIC_OP_NOR, ~(s | d)},
      {D3D_LOGIC_OP_XOR, s ^ d},
      {D3D_LOGIC_OP_EQUIV, ~(s ^ d)},
      {D3D_LOGIC_OP_AND_REVERSE, s & ~d},
      {D3D_LOGIC_OP_AND_INVERTED, ~s & d},
      {D3D_LOGIC_OP_OR_REVERSE, s | ~d},
      {D3D_LOGIC_OP_OR_INVERTED, ~s | d},
  };
  return u8(results.at(operation));
}
}  // namespace

RecordedDraws::RecordedDraws()
{
  // Work submitted earlier has to run before the hook is set, or its draws would be recorded too.
  Direct3DLayer::RunSubmitted();
  // The hook holds this object's address, so the object must stay where it is until the destructor
  // clears the hook. There is one hook, so a second recorder would replace the first.
  Direct3DLayer::GetSettings().on_draw = [this](const Draw& draw) { m_draws.push_back(draw); };
}

RecordedDraws::~RecordedDraws()
{
  Direct3DLayer::GetSettings().on_draw = {};
}

std::vector<Draw> RecordedDraws::Take()
{
  g_gfx->WaitForGPUIdle();
  return std::exchange(m_draws, {});
}

Colour WorkOutColour(const Draw& draw, Colour source, u8 second_alpha, Colour behind)
{
  const D3D_RENDER_TARGET_BLEND_DESC& blend = draw.blend;
  // Works out one channel. The order matters: a masked channel keeps what was behind, a logic
  // operation takes the place of blending, and blending comes last.
  const auto work_out = [&](u8 Colour::*channel, u8 mask_bit) -> u8
  {
    const u8 s = source.*channel, d = behind.*channel;
    if (!(blend.RenderTargetWriteMask & mask_bit))
      return d;
    // On a target of another format the logic operation is ignored and the blend state decides.
    if (blend.LogicOpEnable && draw.targets.at(0).format == DXGI_FORMAT_R8G8B8A8_UINT)
      return Combine(blend.LogicOp, s, d);
    if (!blend.BlendEnable)
      return s;

    // Factors are scaled so that 255 means one, and the division of the sum by 255 undoes that.
    const std::map<D3D_BLEND, int> factors{
        {D3D_BLEND_ZERO, 0},
        {D3D_BLEND_ONE, 255},
        {D3D_BLEND_SRC_COLOR, s},
        {D3D_BLEND_INV_SRC_COLOR, 255 - s},
        {D3D_BLEND_DEST_COLOR, d},
        {D3D_BLEND_INV_DEST_COLOR, 255 - d},
        {D3D_BLEND_SRC_ALPHA, source.a},
        {D3D_BLEND_INV_SRC_ALPHA, 255 - source.a},
        {D3D_BLEND_DEST_ALPHA, behind.a},
        {D3D_BLEND_INV_DEST_ALPHA, 255 - behind.a},
        {D3D_BLEND_SRC1_ALPHA, second_alpha},
        {D3D_BLEND_INV_SRC1_ALPHA, 255 - second_alpha},
    };
    const bool alpha = channel == &Colour::a;
    const int from_source = s * factors.at(alpha ? blend.SrcBlendAlpha : blend.SrcBlend);
    const int from_behind = d * factors.at(alpha ? blend.DestBlendAlpha : blend.DestBlend);
    const bool adds = (alpha ? blend.BlendOpAlpha : blend.BlendOp) == D3D_BLEND_OP_ADD;
    // An operation other than ADD is taken as behind minus source. With s = 200 at factor 100 and
    // d = 50 at factor 155, adding gives 27750 / 255, rounded to 109; subtracting falls below zero
    // and is clamped to 0.
    const int sum = adds ? from_behind + from_source : from_behind - from_source;
    return u8(std::lround(std::clamp(sum / 255.0, 0.0, 255.0)));
  };
  return {work_out(&Colour::r, 1), work_out(&Colour::g, 2), work_out(&Colour::b, 4),
          work_out(&Colour::a, 8)};
}

bool PassesDepthTest(const Draw& draw, float source, float behind)
{
  const std::map<D3D_COMPARISON, bool> results{
      {D3D_COMPARISON_NEVER, false},
      {D3D_COMPARISON_ALWAYS, true},
      {D3D_COMPARISON_LESS, source < behind},
      {D3D_COMPARISON_LESS_EQUAL, source <= behind},
      {D3D_COMPARISON_EQUAL, source == behind},
      {D3D_COMPARISON_NOT_EQUAL, source != behind},
      {D3D_COMPARISON_GREATER, source > behind},
      {D3D_COMPARISON_GREATER_EQUAL, source >= behind},
  };
  // With the test disabled the function is not looked up, so DepthFunc may then hold anything.
  return !draw.depth.DepthEnable || results.at(draw.depth.DepthFunc);
}

bool WritesDepth(const Draw& draw)
{
  // Direct3D writes no depth while the depth test is disabled, whatever the mask says.
  return draw.depth.DepthEnable && draw.depth.DepthWriteMask == D3D_DEPTH_WRITE_MASK_ALL;
}

bool IsCulled(const Draw& draw, bool clockwise)
{
  // Clockwise triangles face front unless FrontCounterClockwise turns that round. A cull mode of
  // none equals neither side, so nothing is culled.
  const bool front = clockwise != draw.rasterizer.FrontCounterClockwise;
  return draw.rasterizer.CullMode == (front ? D3D_CULL_FRONT : D3D_CULL_BACK);
}
