/*
 * Gives the tests the smallest complete draw: a triangle that fills a target of one pixel, and a
 * way to read that pixel back. Triangle builds its shaders, target and framebuffer through g_gfx,
 * so a backend must be running before one is made. Draw makes a pipeline, DrawWith clears and
 * draws with it, and ReadTexel fetches the result.
 */
#pragma once

#include <memory>

#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractPipeline.h"
#include "VideoCommon/Gfx/AbstractShader.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "video/TestVideo.h"

// Copies one texel of level 0 into a staging texture of the same format. No size is passed along,
// so Texel must be as large as a texel of that format.
template <typename Texel = Colour>
Texel ReadTexel(const AbstractTexture& texture, int x, int y, u32 layer = 0)
{
  const auto staging = g_gfx->CreateStagingTexture(
      StagingTextureType::Readback, {.width = 1, .height = 1, .format = texture.GetFormat()});
  staging->CopyFromTexture(&texture, {x, y, x + 1, y + 1}, layer, 0, {0, 0, 1, 1});
  Texel texel{};
  staging->ReadTexel(0, 0, &texel);
  return texel;
}

/// Covers a target of one pixel, without reading vertices.
struct Triangle
{
  // What the default pixel shader's output becomes in eight bits: 0.2 * 255 = 51, 0.4 * 255 = 102
  // and 0.8 * 255 = 204.
  static constexpr Colour COLOUR{51, 102, 204};

  explicit Triangle(
      std::string_view pixel_text = "void main() { ocol0 = float4(0.2, 0.4, 0.8, 1.0); }")
      : pixel_shader(g_gfx->CreateShaderFromSource(ShaderStage::Pixel,
                                                   "out float4 ocol0;\n" + std::string(pixel_text)))
  {
  }

  std::unique_ptr<AbstractPipeline> MakePipeline(std::span<const u8> cache_data = {}) const
  {
    return g_gfx->CreatePipeline(
        {.vertex_shader = vertex_shader.get(),
         .pixel_shader = pixel_shader.get(),
         .rasterization_state = RenderState::GetNoCullRasterizationState(PrimitiveKind::Triangles),
         .blending_state = RenderState::GetNoBlendingBlendState()},
        cache_data);
  }

  Colour DrawWith(const AbstractPipeline* pipeline) const
  {
    g_gfx->BeginUtilityDrawing();
    g_gfx->SetAndClearFramebuffer(framebuffer.get());
    g_gfx->SetViewportAndScissor(framebuffer->GetRect());
    g_gfx->SetPipeline(pipeline);
    g_gfx->Draw(0, 3);
    g_gfx->EndUtilityDrawing();
    return ReadTexel(*target, 0, 0);
  }
  // The temporary pipeline lives until the full expression ends, which is after DrawWith has read
  // the pixel.
  Colour Draw() const { return DrawWith(MakePipeline().get()); }

  // The corners are (-1, -1), (3, -1) and (-1, 3), whose long edge passes through (1, 1), so the
  // whole viewport is covered.
  const std::unique_ptr<AbstractShader> vertex_shader =
      g_gfx->CreateShaderFromSource(ShaderStage::Vertex,
                                    "void main() { gl_Position = float4(gl_VertexID == 1 ? 3 : -1, "
                                    "gl_VertexID == 2 ? 3 : -1, 0, 1); }");
  const std::unique_ptr<AbstractShader> pixel_shader;
  const std::unique_ptr<AbstractTexture> target =
      g_gfx->CreateTexture({.width = 1,
                            .height = 1,
                            .flags = AbstractTextureFlag_RenderTarget,
                            .type = AbstractTextureKind::Texture2D});
  // Members are initialised in the order they are declared, so this must stay below the target
  // that it points to.
  const std::unique_ptr<AbstractFramebuffer> framebuffer =
      g_gfx->CreateFramebuffer(target.get(), nullptr);
};
