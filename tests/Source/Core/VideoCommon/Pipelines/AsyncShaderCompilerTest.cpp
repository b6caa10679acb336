/*
 * Checks the order in which queued jobs are compiled and handed back, with and without worker
 * threads. Each job appends its letter to `retrieved` when its result is collected, so one string
 * tells both which jobs came back and in what order. Where the order matters, a first job holds up
 * the only worker until the test has filled the queue.
 */
#include "VideoCommon/Pipelines/AsyncShaderCompiler.h"

#include <future>

#include <gmock/gmock.h>

#include "CountOf.h"
#include "MessageRecorder.h"

using testing::ElementsAre;

namespace
{
class Compiler : public testing::Test
{
protected:
  struct Job final : AsyncShaderCompiler::WorkItem
  {
    bool Compile() override { return compile(); }
    void Retrieve() override { retrieve(); }

    std::function<bool()> compile;
    std::function<void()> retrieve;
  };

  // The workers use the members declared after `compiler`, which are destroyed before it, so they
  // are stopped while those still exist.
  ~Compiler() override { compiler.StopWorkerThreads(); }

  void Queue(
      char name, u32 priority, std::function<bool()> compile = [] { return true; })
  {
    auto job = std::make_unique<Job>();
    job->compile = std::move(compile);
    job->retrieve = [this, name] { retrieved += name; };
    compiler.QueueWorkItem(std::move(job), priority);
  }

  /// Returns when the only worker is held up by a job "x", until `release` is set.
  void OccupyWorker()
  {
    // To be called once in a test, since either promise can be used only once. The test has to set
    // `release`, or the worker never finishes.
    ASSERT_TRUE(compiler.StartWorkerThreads(1));
    Queue('x', 0,
          [this]
          {
            started.set_value();
            release.get_future().wait();
            return true;
          });
    started.get_future().wait();
  }

  AsyncShaderCompiler compiler;
  std::string retrieved;
  std::promise<void> started, release;
};
}  // namespace

TEST_F(Compiler, WorksOnTheSpotWithoutWorkers)
{
  // Without workers the priority has no effect: 'a' is compiled as it is queued, and the failing
  // 'b' is retrieved as well.
  Queue('a', 9);
  Queue('b', 1, [] { return false; });
  EXPECT_TRUE(compiler.HasResultsWaiting());
  compiler.RetrieveCompleted();
  EXPECT_EQ(retrieved, "ab");
}

TEST_F(Compiler, TakesAnExceptionForAFailure)
{
  MessageRecorder log;
  const auto run_out_of_memory = []() -> bool { throw std::bad_alloc(); };
  // Thrown once on the calling thread and once on a worker; both jobs are still retrieved, and
  // both are logged.
  Queue('a', 0, run_out_of_memory);
  ASSERT_TRUE(compiler.StartWorkerThreads(1));
  Queue('b', 0, run_out_of_memory);
  Queue('c', 1);
  EXPECT_TRUE(compiler.WaitForAll([](std::size_t, std::size_t) {}));
  compiler.RetrieveCompleted();
  EXPECT_EQ(retrieved, "abc");
  EXPECT_EQ(CountOf(log.Take(), "std::bad_alloc"), 2u);
}

TEST_F(Compiler, GoesByPriorityAndTellsOfItsProgress)
{
  OccupyWorker();
  Queue('d', 300);
  Queue('a', 100);
  Queue('b', 100);
  // A job that returns false to a worker is not retrieved. Lower numbers go first, and equal ones
  // in the order they were queued.
  Queue('-', 150, [] { return false; });
  Queue('c', 200);

  std::vector<std::size_t> first_report;
  EXPECT_TRUE(compiler.WaitForAll(
      [&](std::size_t done, std::size_t total)
      {
        // Setting `release` twice would throw, so only the first report is taken. Until then "x"
        // holds the worker, which makes the numbers certain.
        if (!first_report.empty())
          return;
        first_report = {done, total};
        release.set_value();
      }));
  // The five queued jobs are what is left of 7; the one being compiled no longer counts as left.
  EXPECT_THAT(first_report, ElementsAre(2, 7));
  compiler.RetrieveCompleted();
  EXPECT_EQ(retrieved, "xabcd");
}

TEST_F(Compiler, ClearsAllButWhatIsBeingCompiled)
{
  OccupyWorker();
  Queue('a', 0);
  // Before the release, as the worker could otherwise take 'a' first.
  compiler.ClearAllWork();
  release.set_value();
  Queue('b', 0);
  // New workers take what the old ones have left, without being woken.
  ASSERT_TRUE(compiler.SetWorkerCount(2));
  EXPECT_TRUE(compiler.WaitForAll([](std::size_t, std::size_t) {}));
  compiler.RetrieveCompleted();
  EXPECT_EQ(retrieved, "xb");
}

TEST(AsyncShaderCompiler, KeepsTheWorkersThatCouldBePrepared)
{
  struct OneContext final : AsyncShaderCompiler
  {
    // Only the first worker ever prepared succeeds. One is enough for the first start to return
    // true, while the second start gets none.
    bool PrepareWorkerOnWorkerThread(void*) override { return prepared++ == 0; }
    void CleanupWorker(void*) override { cleaned++; }

    // Atomic because the worker threads count here too.
    std::atomic<int> prepared = 0, cleaned = 0;
  } compiler;
  EXPECT_TRUE(compiler.StartWorkerThreads(3));
  EXPECT_FALSE(compiler.SetWorkerCount(2));
  EXPECT_EQ(compiler.prepared, 3);
  // Only the worker that was prepared is cleaned up, not those that failed.
  EXPECT_EQ(compiler.cleaned, 1);
}
