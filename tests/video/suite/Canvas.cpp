/*
 * Gives tests a small surface to draw on and ways to move pictures between memory and textures. A
 * canvas makes or borrows a framebuffer and opens utility drawing, which its destructor closes.
 * `Use` turns a brush into a pipeline and has to come before `Fill` or `Draw`, unless the caller
 * sets a pipeline itself. `Fill` places four corners with `At` and hands them to `Draw`, which
 * uploads them to the shared buffers and draws from the offsets it gets back. Results return
 * through a staging copy in `ReadBytes`.
 */
#include "video/suite/Canvas.h"

#include <cstring>

#include <fmt/core.h>

#include "VideoCommon/Draw/VertexManagerBase.h"

namespace
{
std::unique_ptr<NativeVertexFormat> MakeVertexFormat()
{
  using Vertex = Canvas::Vertex;
  VertexDeclaration declaration;
  declaration.stride = sizeof(Vertex);
  // The three attributes arrive at locations 0, 5 and 8 of the text in `MakePipeline`. A change to
  // `Vertex` has to be made here and there alike.
  declaration.position = {ComponentFormat::Float, 4, offsetof(Vertex, position), true};
  declaration.colors[0] = {ComponentFormat::UnsignedByte, 4, offsetof(Vertex, colour), true};
  declaration.texcoords[0] = {ComponentFormat::Float, 3, offsetof(Vertex, texcoord), true};
  return g_gfx->CreateNativeVertexFormat(declaration);
}

std::string Varyings(std::string_view direction)
{
  // Where geometry shaders exist, the values cross in a named block, since such a stage has to
  // take them in and pass them on under the same names. The shader texts use the bare names in
  // both forms.
  if (g_backend_info.supports_geometry_shaders)
  {
    return fmt::format("VARYING_LOCATION(0) {} VertexData {{ float3 v_tex0; float4 v_col0; }};\n",
                       direction);
  }
  return fmt::format(
      "VARYING_LOCATION(0) {0} float3 v_tex0;\nVARYING_LOCATION(1) {0} float4 v_col0;\n",
      direction);
}
}  // namespace

std::vector<u8> ReadBytes(const AbstractTexture& texture, u32 layer, u32 level)
{
  const Rect rect = texture.GetConfig().GetMipRect(level);
  const TextureConfig config{
      .width = u32(rect.right), .height = u32(rect.bottom), .format = texture.GetFormat()};
  // The staging texture is as large as the level itself and not as level 0, and the stride for
  // reading is that of the vector, which leaves no gaps between rows.
  const auto staging = g_gfx->CreateStagingTexture(StagingTextureType::Readback, config);
  staging->CopyFromTexture(&texture, layer, level);
  std::vector<u8> bytes(config.GetStride() * config.height);
  staging->ReadTexels(rect, bytes.data(), config.GetStride());
  return bytes;
}

Picture ReadPicture(const AbstractTexture& texture, u32 layer, u32 level)
{
  const Rect rect = texture.GetConfig().GetMipRect(level);
  Picture picture(rect.right, rect.bottom);
  const std::vector<u8> bytes = ReadBytes(texture, layer, level);
  // The texture must have four bytes a texel in the order of `Colour`: the length comes from the
  // bytes read, not from the picture.
  std::memcpy(&picture.pixels.front().r, bytes.data(), bytes.size());
  return picture;
}

void LoadPicture(AbstractTexture& texture, const Picture& picture, u32 layer, u32 level)
{
  texture.Load(level, picture.width, picture.height, picture.width, picture.Bytes(),
               picture.pixels.size() * sizeof(Colour), layer);
}

std::unique_ptr<AbstractTexture> MakeTexture(const Picture& picture, u32 flags)
{
  auto texture = g_gfx->CreateTexture(
      {.width = u32(picture.width), .height = u32(picture.height), .flags = flags});
  LoadPicture(*texture, picture);
  return texture;
}

Canvas::Canvas(int width, int height, Colour background, u32 layers, u32 samples)
    : m_vertex_format(MakeVertexFormat())
{
  TextureConfig config{.width = u32(width),
                       .height = u32(height),
                       .layers = layers,
                       .samples = samples,
                       .flags = AbstractTextureFlag_RenderTarget};
  colour_texture = g_gfx->CreateTexture(config, "Canvas");
  // The rest of the config is kept, because both attachments must agree in size, layers and
  // samples.
  config.format = AbstractTextureFormat::D32F;
  depth_texture = g_gfx->CreateTexture(config, "Canvas depth");
  m_own_framebuffer = g_gfx->CreateFramebuffer(colour_texture.get(), depth_texture.get());
  m_framebuffer = m_own_framebuffer.get();

  g_gfx->BeginUtilityDrawing();
  g_gfx->SetAndClearFramebuffer(m_framebuffer, AbstractGfx::ToClearColor(background.ToARGB()),
                                AbstractGfx::ToHostDepth(0xFFFFFF));
  g_gfx->SetViewportAndScissor(m_framebuffer->GetRect());
}

// A borrowed framebuffer is neither cleared nor owned, so it has to outlive the canvas.
// `colour_texture` stays null here, which rules out `Read`.
Canvas::Canvas(AbstractFramebuffer* framebuffer)
    : m_framebuffer(framebuffer), m_vertex_format(MakeVertexFormat())
{
  g_gfx->BeginUtilityDrawing();
  Bind();
}

Canvas::~Canvas()
{
  g_gfx->EndUtilityDrawing();
}

void Canvas::Bind()
{
  g_gfx->SetFramebuffer(m_framebuffer);
  g_gfx->SetViewportAndScissor(m_framebuffer->GetRect());
}

std::unique_ptr<AbstractPipeline> Canvas::MakePipeline(const Brush& brush) const
{
  const std::string vertex_text = fmt::format(R"(
ATTRIBUTE_LOCATION(0) in float4 rawpos;
ATTRIBUTE_LOCATION(5) in float4 rawcolor0;
ATTRIBUTE_LOCATION(8) in float3 rawtex0;
{}{}
)",
                                              Varyings("out"), brush.vertex_text);
  const std::string pixel_text = fmt::format(
      "{}{}\n{}\n", Varyings("in"),
      brush.blending.dual_source ? "FRAGMENT_OUTPUT_LOCATION_INDEXED(0, 0) out float4 ocol0;\n"
                                   "FRAGMENT_OUTPUT_LOCATION_INDEXED(0, 1) out float4 ocol1;"
                                 : "FRAGMENT_OUTPUT_LOCATION(0) out float4 ocol0;",
      brush.pixel_text);
  const auto vertex_shader = g_gfx->CreateShaderFromSource(ShaderStage::Vertex, vertex_text);
  const auto pixel_shader =
      g_gfx->CreateShaderFromSource(ShaderStage::Pixel, pixel_text, brush.include_handler);
  if (!vertex_shader || !pixel_shader)
    return nullptr;

  // A pipeline fits one kind of target, so formats, samples and the number of extra textures are
  // taken from the framebuffer of this canvas.
  FramebufferState target = RenderState::GetColorFramebufferState(m_framebuffer->GetColorFormat());
  target.depth_format = m_framebuffer->GetDepthFormat();
  target.sample_count = m_framebuffer->GetSamples();
  target.extra_color_count = m_framebuffer->GetExtraColorTextures().size();
  return g_gfx->CreatePipeline({
      .vertex_format = brush.vertex_format ? brush.vertex_format : m_vertex_format.get(),
      .vertex_shader = vertex_shader.get(),
      .geometry_shader = brush.geometry_shader,
      .pixel_shader = brush.pixel_shader ? brush.pixel_shader : pixel_shader.get(),
      .rasterization_state = brush.rasterization,
      .depth_state = brush.depth,
      .blending_state = brush.blending,
      .framebuffer_state = target,
      .usage = brush.usage,
  });
}

void Canvas::Use(const Brush& brush)
{
  // In this order the new one is likely to get the old one's address.
  m_pipeline.reset();
  m_pipeline = MakePipeline(brush);
  EXPECT_TRUE(m_pipeline);
  g_gfx->SetPipeline(m_pipeline.get());
}

Canvas::Vertex Canvas::At(float x, float y, Colour colour, float depth) const
{
  // Without a reversed range the depth is turned round, and without clip control 0 to 1 is spread
  // over -1 to 1. A depth of 0.25 with neither becomes 0.75 and then 0.5. Row 0 lies at y = -1.
  const float host_depth = g_backend_info.supports_reversed_depth_range ? depth : 1 - depth;
  return {{2 * x / m_framebuffer->GetWidth() - 1, 2 * y / m_framebuffer->GetHeight() - 1,
           g_backend_info.supports_clip_control ? host_depth : 2 * host_depth - 1, 1},
          colour,
          {}};
}

void Canvas::Draw(std::span<const Vertex> vertices, std::span<const u16> indices)
{
  u32 base_vertex, base_index;
  g_vertex_manager->UploadUtilityVertices(vertices.data(), sizeof(Vertex), vertices.size(),
                                          indices.data(), indices.size(), base_vertex, base_index);
  if (indices.empty())
    g_gfx->Draw(base_vertex, vertices.size());
  else
    g_gfx->DrawIndexed(base_index, indices.size(), base_vertex);
}

void Canvas::Fill(const Rect& rect, Colour colour, float depth,
                  const Common::Rectangle<float>& texcoords, float layer)
{
  std::array<Vertex, 4> corners;
  for (int i = 0; i < 4; i++)
  {
    const bool right = i & 1, bottom = i & 2;
    corners[i] = At(right ? rect.right : rect.left, bottom ? rect.bottom : rect.top, colour, depth);
    corners[i].texcoord = {right ? texcoords.right : texcoords.left,
                           bottom ? texcoords.bottom : texcoords.top, layer};
  }
  // Corner bit 0 means right and bit 1 bottom. Both triangles share the edge from 1 to 2 and wind
  // the same way, so culling treats them alike.
  static constexpr u16 indices[] = {0, 1, 2, 2, 1, 3};
  Draw(corners, indices);
}
