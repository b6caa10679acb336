/*
 * Builds one program out of the case table, runs it in the emulated machine and compares the
 * records it prints with those of a reference. The first test compares hashes with the ones stored
 * beside the cases and asks qemu only when one is off, to show which rows differ. The second
 * compares word by word with records from qemu, as both sides are read with for_recompiler and
 * such records have other hashes. The lists follow the order of the cases, so one index fits them
 * all.
 */
#include <gtest/gtest.h>

#include "Common/CPUInfo.h"
#include "Common/Config/Layers.h"
#include "Core/Config/MainSettings.h"
#include "Core/PowerPC/Jit64/JitOptions.h"
#include "guest/Qemu.h"
#include "guest/Run.h"
#include "guest/Sweep.h"

TEST(InstructionSweep, LeavesWhatTheProcessorLeaves)
{
  const auto cases = Guest::Sweep::ReadCases(GUEST_SOURCES "sweep/instructions.txt");
  const std::vector<u8> program = Guest::Sweep::BuildProgram(cases);
  std::string output;
  const Guest::RunResult result = Guest::Run(
      Guest::ReadProgram(program), {.write = [&](std::string_view text) { output += text; }});
  ASSERT_EQ(result.exit_code, 0) << result.crash;
  const auto ours = Guest::Sweep::ReadOutput(cases, output);

  std::vector<Guest::Sweep::Records> reference;
  for (std::size_t i = 0; i < cases.size(); ++i)
  {
    if (ours[i].GetHash() == cases[i].expected)
      continue;
    // The first mismatch fills this and later ones reuse it, so qemu runs at most once and a
    // passing test does without it.
    if (reference.empty())
      reference = Guest::Sweep::ReadOutput(cases, Guest::RunUnderQemu(program));
    ADD_FAILURE() << cases[i].text << ": "
                  << Guest::Sweep::DescribeDifference(ours[i], reference[i]);
  }
}

/// On this processor, and on one that has nothing but SSE2.
class RecompiledSweep : public testing::TestWithParam<bool>
{
};

TEST_P(RecompiledSweep, LeavesWhatTheProcessorLeaves)
{
  const auto cases = Guest::Sweep::ReadCases(GUEST_SOURCES "sweep/instructions.txt");
  const std::vector<u8> program = Guest::Sweep::BuildProgram(cases);
  const auto reference = Guest::Sweep::ReadOutput(cases, Guest::RunUnderQemu(program), true);

  Config::SetOnLayer(Config::LayerKind::CurrentRun, MainSettings::UseFMA, true);
  // With the parameter true, a default-constructed CPUInfo stands in for the host's. It must be in
  // place before Guest::Run starts the recompiler.
  const Common::ScopedCPUInfo host(GetParam() ? Common::CPUInfo() : cpu_info);
  std::string output;
  const Guest::RunResult result = Guest::Run(
      Guest::ReadProgram(program), {.recompiler = true,
                                    .adjust_recompiler = [](JitOptions& o)
                                    { o.fprf = o.accurate_nans = o.accurate_fmadds = true; },
                                    .write = [&](std::string_view text) { output += text; }});
  ASSERT_EQ(result.exit_code, 0) << result.crash;

  const auto ours = Guest::Sweep::ReadOutput(cases, output, true);
  for (std::size_t i = 0; i < cases.size(); ++i)
  {
    EXPECT_TRUE(ours[i].words == reference[i].words)
        << cases[i].text << ": " << Guest::Sweep::DescribeDifference(ours[i], reference[i]);
  }
}

INSTANTIATE_TEST_SUITE_P(, RecompiledSweep, testing::Bool(),
                         [](const auto& info) { return info.param ? "SSE2" : "Native"; });
