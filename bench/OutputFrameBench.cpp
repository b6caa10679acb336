// A frame in an OpenGL window: the bare calls that clear, draw a texture and swap, then
// `OutputFrame` of an XFB copy.

#include "Common/GL/GLExtensions/GLExtensions.h"
#include "Common/GL/GLHelpers.h"
#include "Common/GL/GLInterfaceContext.h"
#include "Core/Config/GraphicsSettings.h"
#include "Ratio.h"
#include "Source/Core/VideoCommon/Present/Frames.h"
#include "VideoBackends/StartVideo.h"

namespace
{
constexpr int WIDTH = 800;
constexpr int HEIGHT = 600;
// Both benchmarks draw in this one window, which main opens and closes.
std::unique_ptr<TestWindow> s_window;

void BareCalls(benchmark::State& state)
{
  const auto context = GLInterfaceContext::Create(s_window->GetInfo(), false, true, false);
  if (!context || !GLExtensions::Init(context.get()))
    return state.SkipWithError("no OpenGL");

  // One triangle covers the window without a vertex buffer: the vertices 0, 1 and 2 get the places
  // (0, 0), (2, 0) and (0, 2), hence the positions (-1, -1), (3, -1) and (-1, 3).
  glUseProgram(GLHelpers::BuildProgram(R"(#version 140
out vec2 place;
void main()
{
  place = vec2(gl_VertexID << 1 & 2, gl_VertexID & 2);
  gl_Position = vec4(place * 2.0 - 1.0, 0.0, 1.0);
})",
                                       R"(#version 140
in vec2 place;
out vec4 colour;
uniform sampler2D picture;
void main() { colour = texture(picture, place); })"));
  GLuint texture, vertex_array;
  glGenTextures(1, &texture);
  glBindTexture(GL_TEXTURE_2D, texture);
  // The default filter wants mipmaps. With level 0 alone the texture would be incomplete and not
  // be sampled.
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 640, 528, 0, GL_RGBA, GL_UNSIGNED_BYTE,
               Picture(640, 528, {200, 40, 30}).Bytes());
  // A core context draws nothing without a bound vertex array, even when the shader reads no
  // attributes.
  glGenVertexArrays(1, &vertex_array);
  glBindVertexArray(vertex_array);
  glViewport(0, 0, WIDTH, HEIGHT);

  const auto frame = [&]
  {
    glClear(GL_COLOR_BUFFER_BIT);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    context->Swap();
  };
  frame();  // compiles
  for (auto _ : state)
    frame();
}

void ThroughOutputFrame(benchmark::State& state)
{
  if (!StartVideo(OPENGL.backend_name, s_window->GetInfo()))
    return state.SkipWithError("no OpenGL");
  Scene scene;
  const Card card;
  card.Output(scene);
  for (auto _ : state)
    OutputXFB();
  // Looks at the window only after the timed loop, so reading it back costs the result nothing.
  if (!card.IsShown(s_window->Read(), {0, 0, WIDTH, HEIGHT}))
    state.SkipWithError("the picture is not to be seen");
  StopVideo();
}
}  // namespace

// The driver draws on threads of its own.
BENCHMARK(BareCalls)->MeasureProcessCPUTime()->Iterations(300);
// A fixed count also spares the trial runs by which the library finds one, and each of those would
// start the video again. The ratio is taken from CPU time, so the work of the driver's threads
// enters it.
BENCHMARK(ThroughOutputFrame)->MeasureProcessCPUTime()->Iterations(300);

int main(int argc, char** argv)
{
  TestVideo video;
  video.Set(GraphicsSettings::EnableValidationLayer, false);
  OPENGL.prepare();
  s_window = OPENGL.open_window(WIDTH, HEIGHT);
  const int result = RunWithRatios(argc, argv);
  // As a static it would otherwise be destroyed after main returns, later than the video object.
  s_window.reset();
  return result;
}
