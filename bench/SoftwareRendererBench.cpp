// A quad over the whole EFB, of a bilinear texture times a colour, depth-tested and blended: on
// Mesa's softpipe, and on the software renderer.

#include "Ratio.h"
#include "video/FixedFunctionGL.h"
#include "video/Scene.h"
#include "video/TestVideo.h"

namespace
{
// An alpha of 160 is about 0.63, so blending has to mix the quad with what lies beneath.
constexpr Colour TINT = {240, 128, 16, 160};

void Softpipe(benchmark::State& state)
{
  const FixedFunctionGL gl("softpipe");
  const Picture texture = Noise(256, 256, 1);
  gl.TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, texture.width, texture.height, 0, GL_RGBA,
                GL_UNSIGNED_BYTE, texture.Bytes());
  // Only the minifying filter needs setting: its default wants mipmaps, and the magnifying one is
  // linear already.
  gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
  for (const GLenum feature : {GL_TEXTURE_2D, GL_DEPTH_TEST, GL_BLEND})
    gl.Enable(feature);
  // Every quad has the same depth, so a strict comparison would reject all but the first.
  gl.DepthFunc(GL_LEQUAL);
  gl.BlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
  gl.Clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
  // Reads four bytes from here on, so the colour's components must lie in a row, red first and
  // alpha last.
  gl.Color4ubv(&TINT.r);

  for (auto _ : state)
  {
    gl.Begin(GL_QUADS);
    for (const auto& [s, t] : {std::pair{0.f, 0.f}, {1, 0}, {1, 1}, {0, 1}})
    {
      gl.TexCoord2f(s, t);
      gl.PixelVertex(s * Scene::WHOLE.right, t * Scene::WHOLE.bottom, 0.5f);
    }
    gl.End();
    // Without this the iteration could end before the quad is drawn.
    gl.Finish();
  }
}

void SoftwareRenderer(benchmark::State& state)
{
  TestVideo video;
  if (!video.Start(SOFTWARE))
    return state.SkipWithError("the backend doesn't start");
  Scene scene;
  scene.Clear({})
      .Texture(Noise(256, 256, 1), WrapMode::Repeat, true)
      .DepthTest(CompareMode::LEqual);
  scene.Blend(SrcBlendFactor::SrcAlpha, DstBlendFactor::InvSrcAlpha);
  for (auto _ : state)
    scene.Quad(Scene::WHOLE, TINT).Flush();
}
}  // namespace

// Runs first, so a ratio below 1 means that the software renderer is the faster.
BENCHMARK(Softpipe)->Unit(benchmark::kMillisecond);
BENCHMARK(SoftwareRenderer)->Unit(benchmark::kMillisecond);

int main(int argc, char** argv)
{
  return RunWithRatios(argc, argv);
}
