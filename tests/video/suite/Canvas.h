#pragma once

#include <array>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractPipeline.h"
#include "VideoCommon/Gfx/AbstractShader.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "video/TestVideo.h"

/// One level of one layer, without room between the rows.
std::vector<u8> ReadBytes(const AbstractTexture& texture, u32 layer = 0, u32 level = 0);
Picture ReadPicture(const AbstractTexture& texture, u32 layer = 0, u32 level = 0);
void LoadPicture(AbstractTexture& texture, const Picture& picture, u32 layer = 0, u32 level = 0);
std::unique_ptr<AbstractTexture> MakeTexture(const Picture& picture, u32 flags = 0);

/// A brush's pixel text that shows the texture of unit 0.
constexpr std::string_view TEXTURED =
    "SAMPLER_BINDING(0) uniform sampler2DArray samp0;\n"
    "void main() { ocol0 = texture(samp0, v_tex0); }";

/// Something to draw into with a few lines of GLSL, through `AbstractGfx` alone. It counts rows as
/// the texture's memory does, and is a utility-drawing bracket for as long as it lives.
class Canvas
{
public:
  struct Vertex
  {
    std::array<float, 4> position;
    Colour colour;
    std::array<float, 3> texcoord;
  };

  /// Both shaders are a `main` and what it needs beside the vertex's members: `rawpos`, `rawcolor0`
  /// and `rawtex0` come in, `v_col0` and `v_tex0` go across, and `ocol0` goes out.
  struct Brush
  {
    std::string_view pixel_text = "void main() { ocol0 = v_col0; }";
    std::string_view vertex_text =
        "void main() { gl_Position = rawpos; v_col0 = rawcolor0; v_tex0 = rawtex0; }";
    const AbstractShader* geometry_shader = nullptr;
    const AbstractShader* pixel_shader = nullptr;  // in place of the text
    ShaderIncludeHandler* include_handler = nullptr;
    RasterizationState rasterization =
        RenderState::GetNoCullRasterizationState(PrimitiveKind::Triangles);
    DepthState depth = RenderState::GetNoDepthTestingDepthState();
    BlendingState blending = RenderState::GetNoBlendingBlendState();
    AbstractPipelineUsage usage = AbstractPipelineUsage::Utility;
    const NativeVertexFormat* vertex_format = nullptr;  // in place of that of `Vertex`
  };

  /// With a depth buffer, cleared to `background` and the far plane.
  explicit Canvas(int width, int height, Colour background = {0, 0, 0, 0}, u32 layers = 1,
                  u32 samples = 1);
  /// Into the framebuffer that is bound, or is given.
  explicit Canvas(AbstractFramebuffer* framebuffer);
  ~Canvas();

  void Bind();
  /// Any thread that may create pipelines.
  std::unique_ptr<AbstractPipeline> MakePipeline(const Brush& brush) const;
  /// The pipeline before it is destroyed.
  void Use(const Brush& brush);

  /// `depth` is the emulated one, from 0 to 1.
  Vertex At(float x, float y, Colour colour, float depth = 0) const;
  void Draw(std::span<const Vertex> vertices, std::span<const u16> indices = {});
  /// `texcoords` is spread over the rectangle.
  void Fill(const Rect& rect, Colour colour = {}, float depth = 0,
            const Common::Rectangle<float>& texcoords = {0, 0, 1, 1}, float layer = 0);

  Picture Read(u32 layer = 0) const { return ReadPicture(*colour_texture, layer); }

  std::unique_ptr<AbstractTexture> colour_texture;
  std::unique_ptr<AbstractTexture> depth_texture;

private:
  std::unique_ptr<AbstractFramebuffer> m_own_framebuffer;
  AbstractFramebuffer* m_framebuffer = nullptr;
  std::unique_ptr<NativeVertexFormat> m_vertex_format;
  std::unique_ptr<AbstractPipeline> m_pipeline;
};

/// The suite of all that `AbstractGfx` promises. Its cases choose by `g_backend_info` alone.
class EveryRenderer : public testing::TestWithParam<Renderer>
{
protected:
  bool Start() { return video.Start(GetParam()); }
  /// For what a draw or a dispatch has left.
  void ExpectDrawn(Colour actual, Colour expected, int tolerance = 0) const
  {
    if (GetParam().draws_pixels)
    {
      EXPECT_THAT(actual, IsWithin(tolerance, expected));
    }
  }

  TestVideo video;
};
