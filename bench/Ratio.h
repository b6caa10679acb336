#pragma once

#include <string>
#include <vector>

#include <benchmark/benchmark.h>

/// Prints beside each benchmark how many times as long it takes as the one that ran first, since
/// times alone mean nothing on a busy machine. A program calls it from `main`.
inline int RunWithRatios(int argc, char** argv)
{
  class Reporter : public benchmark::ConsoleReporter
  {
    void ReportRuns(const std::vector<Run>& runs) override
    {
      std::vector<Run> with_ratios = runs;
      for (Run& run : with_ratios)
      {
        const double time = run.GetAdjustedCPUTime();
        if (m_first_time == 0)
          m_first_time = time;
        run.counters["ratio"] = time / m_first_time;
      }
      ConsoleReporter::ReportRuns(with_ratios);
    }
    double m_first_time = 0;
  };

  benchmark::Initialize(&argc, argv);
  if (benchmark::ReportUnrecognizedArguments(argc, argv))
    return 1;
  Reporter reporter;
  benchmark::RunSpecifiedBenchmarks(&reporter);
  return 0;
}
