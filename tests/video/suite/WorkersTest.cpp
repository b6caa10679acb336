/*
 * Compiles pipelines through the async compiler while the test goes on drawing, then draws with
 * each result. Every job builds its pipeline in Compile and hands it over in Retrieve to a vector
 * owned by the test. The test waits for all jobs, retrieves them and stops the workers before it
 * reads that vector.
 */
#include "VideoCommon/Pipelines/AsyncShaderCompiler.h"
#include "video/suite/Canvas.h"

namespace
{
/// Makes one pipeline and drops it, and makes the same again to keep.
struct PipelineJob final : AsyncShaderCompiler::WorkItem
{
  PipelineJob(const Canvas& canvas_, std::vector<std::unique_ptr<AbstractPipeline>>& results_)
      : canvas(canvas_), results(results_)
  {
  }
  bool Compile() override
  {
    // The returned pipeline is a temporary, destroyed at once, before the identical one below is
    // made.
    canvas.MakePipeline({});
    pipeline = canvas.MakePipeline({});
    return true;
  }
  void Retrieve() override { results.push_back(std::move(pipeline)); }

  const Canvas& canvas;
  std::vector<std::unique_ptr<AbstractPipeline>>& results;
  std::unique_ptr<AbstractPipeline> pipeline;
};
}  // namespace

TEST_P(EveryRenderer, DrawsWhileWorkersCompile)
{
  ASSERT_TRUE(Start());
  constexpr int JOBS = 8;
  const Picture colours = Noise(JOBS, 1, 5);
  Canvas canvas(JOBS, 1);
  // Jobs hold references to this vector and to the canvas, so both are declared before the
  // compiler and outlive it.
  std::vector<std::unique_ptr<AbstractPipeline>> pipelines;

  const auto compiler = g_gfx->CreateAsyncShaderCompiler();
  ASSERT_TRUE(compiler->StartWorkerThreads(g_backend_info.supports_background_compiling ? 2 : 0));
  for (int i = 0; i < JOBS; i++)
    compiler->QueueWorkItem(std::make_unique<PipelineJob>(canvas, pipelines), 0);
  // Drawing stops after 20 rounds or once the compiler is idle.
  for (int i = 0; i < 20 && compiler->IsBusy(); i++)
  {
    canvas.Use({});
    canvas.Fill({0, 0, JOBS, 1});
    g_gfx->Flush();
  }
  EXPECT_TRUE(compiler->WaitForAll([](std::size_t, std::size_t) {}));
  compiler->RetrieveCompleted();
  compiler->StopWorkerThreads();

  ASSERT_EQ(std::ssize(pipelines), JOBS);
  for (int x = 0; x < JOBS; x++)
  {
    // Which job filled which slot does not matter, as all were made with the same arguments. Each
    // pipeline gets one pixel: x = 3 fills from 3 to 4.
    g_gfx->SetPipeline(pipelines[x].get());
    canvas.Fill({x, 0, x + 1, 1}, colours.At(x, 0));
  }
  const Picture picture = canvas.Read();
  for (int x = 0; x < JOBS; x++)
    ExpectDrawn(picture.At(x, 0), colours.At(x, 0));
}
