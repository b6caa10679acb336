#include <gtest/gtest.h>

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
    if (reference.empty())
      reference = Guest::Sweep::ReadOutput(cases, Guest::RunUnderQemu(program));
    ADD_FAILURE() << cases[i].text << ": "
                  << Guest::Sweep::DescribeDifference(ours[i], reference[i]);
  }
}
