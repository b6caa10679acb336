// Writes what qemu-ppc answers into the sweep's list of instructions: record-sweep instructions.txt

#include <cstdio>
#include <exception>
#include <iostream>

#include "guest/Qemu.h"
#include "guest/Sweep.h"

int main(int argc, char** argv)
{
  if (argc != 2)
  {
    std::cerr << "usage: record-sweep instructions.txt\n";
    return 1;
  }
  try
  {
    std::vector<Guest::Sweep::Case> cases = Guest::Sweep::ReadCases(argv[1]);
    const std::string output = Guest::RunUnderQemu(Guest::Sweep::BuildProgram(cases));
    // Records are matched to cases by index, so both lists must keep the same order.
    const auto records = Guest::Sweep::ReadOutput(cases, output);
    for (std::size_t i = 0; i < cases.size(); ++i)
      cases[i].expected = records[i].GetHash();
    // Overwrites the input file, and only after the run and the parsing are through: an exception
    // before this leaves the list as it was.
    Guest::Sweep::WriteCases(argv[1], cases);
  }
  catch (const std::exception& error)
  {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
