/*
 * Translates the rasterization, depth and blending words of a pipeline into OpenGL state. Each
 * Apply method compares the new word with the remembered one, returns if they match, and otherwise
 * stores it before making its calls. The two Restore methods derive the write masks from those
 * stored words, so they serve both the Apply methods and a clear that has changed the masks.
 */
#include "VideoBackends/OGL/FixedFunctionState.h"

#include "Common/GL/GLExtensions/GLFunctions.h"
#include "VideoBackends/OGL/Driver/OGLConfig.h"

namespace OGL
{
namespace
{
// Each without and with the dual-source bit.
constexpr GLenum SOURCE_FACTORS[][2] = {
    {GL_ZERO, GL_ZERO},
    {GL_ONE, GL_ONE},
    {GL_DST_COLOR, GL_DST_COLOR},
    {GL_ONE_MINUS_DST_COLOR, GL_ONE_MINUS_DST_COLOR},
    {GL_SRC_ALPHA, GL_SRC1_ALPHA},
    {GL_ONE_MINUS_SRC_ALPHA, GL_ONE_MINUS_SRC1_ALPHA},
    {GL_DST_ALPHA, GL_DST_ALPHA},
    {GL_ONE_MINUS_DST_ALPHA, GL_ONE_MINUS_DST_ALPHA},
};
constexpr GLenum DESTINATION_FACTORS[][2] = {
    {GL_ZERO, GL_ZERO},
    {GL_ONE, GL_ONE},
    {GL_SRC_COLOR, GL_SRC_COLOR},
    {GL_ONE_MINUS_SRC_COLOR, GL_ONE_MINUS_SRC_COLOR},
    {GL_SRC_ALPHA, GL_SRC1_ALPHA},
    {GL_ONE_MINUS_SRC_ALPHA, GL_ONE_MINUS_SRC1_ALPHA},
    {GL_DST_ALPHA, GL_DST_ALPHA},
    {GL_ONE_MINUS_DST_ALPHA, GL_ONE_MINUS_DST_ALPHA},
};

void SetEnabled(GLenum capability, bool enabled)
{
  (enabled ? glEnable : glDisable)(capability);
}

GLenum ToEquation(bool subtract)
{
  // The reverse form computes destination minus source; GL_FUNC_SUBTRACT would give source minus
  // destination.
  return subtract ? GL_FUNC_REVERSE_SUBTRACT : GL_FUNC_ADD;
}

// The emulated GPU numbers both in OpenGL's order.
GLenum ToFunction(CompareMode mode)
{
  // Works by offset from the first constant: a mode of value 3 gives 0x200 + 3 = 0x203, GL_LEQUAL.
  return GL_NEVER + GLenum(mode);
}

GLenum ToOperation(LogicOp operation)
{
  // The same trick from 0x1500: an operation of value 3 gives 0x1503, GL_COPY.
  return GL_CLEAR + GLenum(operation);
}
}  // namespace

void FixedFunctionState::ApplyRasterizationState(RasterizationState state)
{
  if (state == m_applied_raster_state)
    return;
  m_applied_raster_state.hex = state.hex;

  // It is always the back face that is culled; the winding decides which one that is.
  SetEnabled(GL_CULL_FACE, state.cull_mode != CullMode::None);
  // With culling off the winding stays as it was; the next state that culls sets it anew.
  if (state.cull_mode != CullMode::None)
    glFrontFace(state.cull_mode == CullMode::Front ? GL_CCW : GL_CW);
}

void FixedFunctionState::ApplyDepthState(DepthState state)
{
  if (state == m_applied_depth_state)
    return;
  // Must come before RestoreDepthMask, which reads the stored word and not the argument.
  m_applied_depth_state.hex = state.hex;

  SetEnabled(GL_DEPTH_TEST, state.test_enabled);
  RestoreDepthMask();
  // The comparison has no effect while the test is off, so the old one may stay.
  if (state.test_enabled)
    glDepthFunc(ToFunction(state.compare_function));
}

void FixedFunctionState::ApplyBlendingState(BlendingState state)
{
  if (state == m_applied_blend_state)
    return;
  m_applied_blend_state.hex = state.hex;

  const bool dual = state.dual_source;
  // The factor picks the row and the dual-source bit the column: row 4 is GL_SRC_ALPHA without the
  // bit and GL_SRC1_ALPHA with it. The factor must lie within the table, as nothing checks it.
  const auto source = [&](SrcBlendFactor factor) { return SOURCE_FACTORS[u32(factor)][dual]; };
  const auto destination = [&](DstBlendFactor factor)
  { return DESTINATION_FACTORS[u32(factor)][dual]; };
  SetEnabled(GL_BLEND, state.blend_enabled);
  glBlendEquationSeparate(ToEquation(state.color_subtract), ToEquation(state.alpha_subtract));
  glBlendFuncSeparate(source(state.color_src_factor), destination(state.color_dst_factor),
                      source(state.alpha_src_factor), destination(state.alpha_dst_factor));
  // OpenGL ES has no logic operations, so there the bits are ignored.
  if (!g_ogl_config.bIsES)
  {
    SetEnabled(GL_COLOR_LOGIC_OP, state.logic_op_enabled);
    if (state.logic_op_enabled)
      glLogicOp(ToOperation(state.logic_op));
  }
  RestoreColorMask();
}

void FixedFunctionState::RestoreColorMask() const
{
  const bool color = m_applied_blend_state.color_write;
  // One bit governs red, green and blue together; alpha has its own.
  glColorMask(color, color, color, bool(m_applied_blend_state.alpha_write));
}

void FixedFunctionState::RestoreDepthMask() const
{
  // A word with the write bit set but the test off still closes the mask. OpenGL writes no depth
  // from draws without the test, but a clear obeys the mask alone.
  glDepthMask(m_applied_depth_state.test_enabled && m_applied_depth_state.write_enabled);
}
}  // namespace OGL
