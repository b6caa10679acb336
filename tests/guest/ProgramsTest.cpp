/*
 * Runs PowerPC programs in the emulated machine and holds what they print against an independent
 * run: a host program for the prebuilt ones, qemu-ppc for those assembled here. Guest output
 * reaches these tests through a `write` callback that appends to a string, while the exit code and
 * the reason of a crash come back in the result. Further tests take programs that must end at an
 * alert, and an ELF image with single bytes changed, which the reader must refuse.
 */
#include <gtest/gtest.h>

#include <stdexcept>

#include "Common/Files/FileUtil.h"
#include "TemporaryFolder.h"
#include "guest/CommandOutput.h"
#include "guest/Qemu.h"
#include "guest/Run.h"

namespace
{
class GuestPrograms : public testing::TestWithParam<const char*>
{
};

TEST_P(GuestPrograms, PrintWhatTheyPrintElsewhere)
{
  const std::string expected =
      ReadCommandOutput("'" GUEST_PROGRAMS "host-" + std::string(GetParam()) + "'");
  // Two silent programs would compare as equal, so a host program that printed nothing fails here.
  ASSERT_FALSE(expected.empty());
  for (const char* const variant : {"-fast", "-small"})
  {
    std::string elf;
    ASSERT_TRUE(FileUtil::LoadFileContents(
        std::string(GUEST_PROGRAMS) + GetParam() + variant + ".elf", &elf));
    const std::span<const u8> image(reinterpret_cast<const u8*>(elf.data()), elf.size());
    // A mismatch here lies with the guest file or qemu-ppc, not with the machine that the loop
    // below tries.
    EXPECT_EQ(Guest::RunUnderQemu(image), expected) << variant;

    // Four machines, each interpreted and recompiled, make 8 runs per variant and 16 per program.
    for (const char* const machine : {"real", "bat", "paged", "cached"})
    {
      for (const bool recompiler : {false, true})
      {
        std::string output;
        const Guest::RunResult result = Guest::Run(
            Guest::ReadProgram(image), {.machine = *Guest::ParseMachineKind(machine),
                                        .recompiler = recompiler,
                                        .write = [&](std::string_view text) { output += text; }});
        EXPECT_EQ(output, expected) << variant << " " << machine << " " << recompiler;
        EXPECT_EQ(result.exit_code, 0) << result.crash;
      }
    }
  }
}

INSTANTIATE_TEST_SUITE_P(, GuestPrograms,
                         testing::Values("atomics", "bignum", "fourier", "inflate", "numbers",
                                         "sha256", "sort", "switch"),
                         [](const auto& info) { return std::string(info.param); });

/// The path of a program that runs `source`, and then exits with 0. It may `print` r3.
std::string Assemble(const TemporaryFolder& folder, const std::string& source)
{
  // `print` stores r3 with stwu, which leaves the address of `word` in r4 as the buffer for the
  // write. It overwrites r0, r3, r4 and r5, and r3 then holds what the call returned.
  const std::string file = folder.Write("program.s", R"(
    .macro call number;  li r0, \number;  sc;  .endm
    .macro print descriptor=1
      lis r4, word@ha;  stwu r3, word@l(r4);  li r3, \descriptor;  li r5, 4;  call 4
    .endm
    .lcomm word, 64
    .globl _start
    _start: )" + source + "\n li r3, 0;  call 1\n");
  ReadCommandOutput(
      "powerpc-linux-gnu-gcc -mregnames -static -nostdlib -Wl,-Ttext-segment=0x00100000 " + file +
      " -o " + (folder / "program"));
  return folder / "program";
}

TEST(GuestRun, ServesSmallProgramsAsQemuDoes)
{
  // The first program prints link registers: a `bltl` that isn't taken still sets LR to the next
  // instruction. The second prints 4, the bytes that went to descriptor 2, and then 9, the error
  // for descriptor 77. The third prints 0x2000, the growth of its heap, wherever that heap lies.
  const char* const sources[] = {
      // The C library finds its own address so.
      R"(bl where;  print;  b 2f
       where: mflr r9;  cmpw r3, r3;  bltl 1f
       1: mflr r3;  mtlr r9;  blr
       2: bltlrl;  mflr r3;  print;  bltctrl;  mflr r3;  print)",
      "lis r3, 0x2020;  ori r3, r3, 0x200A;  print 2;  print;  print 77;  print",
      // With a stack of its own, below the heap.
      R"(lis r1, word@ha;  addi r1, r1, word@l + 64
         li r3, 0;  call 45;  mr r20, r3;  addi r3, r3, 0x2000;  call 45;  sub r3, r3, r20;  print)",
  };
  const TemporaryFolder folder;
  for (const char* const source : sources)
  {
    const std::string file = Assemble(folder, source);
    const std::string expected = ReadCommandOutput("qemu-ppc " + file + " 2>/dev/null");
    ASSERT_FALSE(expected.empty());
    for (const bool recompiler : {false, true})
    {
      std::string output;
      Guest::Run(
          Guest::ReadProgramFile(file),
          {.recompiler = recompiler, .write = [&](std::string_view text) { output += text; }});
      EXPECT_EQ(output, expected) << source << " " << recompiler;
    }
  }
}

TEST(GuestRun, EndsAtAnAlert)
{
  const struct
  {
    const char *source, *alert;
  } cases[] = {
      {".long 0x04000000", "Unknown instruction"},
      {"lis r4, 0x3000;  stw r4, 0(r4)", "Unable to resolve write address"},
      {"lis r4, 0x3000;  mtctr r4;  bctr", "Unknown Pointer"},
  };
  const TemporaryFolder folder;
  for (const auto& c : cases)
  {
    const Guest::Program program = Guest::ReadProgramFile(Assemble(folder, c.source));
    for (const bool recompiler : {false, true})
    {
      // An empty `write` will do, because these programs fail before they make a system call.
      const Guest::RunResult result = Guest::Run(
          program, {.machine = Guest::MachineKind::Real, .recompiler = recompiler, .write = {}});
      ASSERT_EQ(result.exit_code, 125) << c.source << " " << recompiler;
      EXPECT_NE(result.crash.find(c.alert), std::string::npos) << result.crash;
    }
  }
}

TEST(GuestRun, TellsWhatAFileIsNot)
{
  std::string elf;
  ASSERT_TRUE(FileUtil::LoadFileContents(GUEST_PROGRAMS "sort-fast.elf", &elf));
  const auto read = [](std::string_view file) {
    Guest::ReadProgram({reinterpret_cast<const u8*>(file.data()), file.size()});
  };
  const auto with = [&](std::size_t at, char value)
  {
    std::string copy = elf;
    copy[at] = value;
    return copy;
  };
  // The offsets below are those of a 32-bit ELF header, whose big-endian fields end in their low
  // byte: 17 belongs to the type at 16, 19 to the machine at 18. Byte 60 is the top of the first
  // segment's address, 8 bytes into the program header at 52.
  EXPECT_NO_THROW(read(elf));
  EXPECT_THROW(read("#!/bin/sh"), std::runtime_error);
  EXPECT_THROW(read(elf.substr(0, 200)), std::runtime_error);
  EXPECT_THROW(read(with(4, 2)), std::runtime_error);      // 64 bits
  EXPECT_THROW(read(with(17, 3)), std::runtime_error);     // a shared object
  EXPECT_THROW(read(with(19, 62)), std::runtime_error);    // another processor
  EXPECT_THROW(read(with(60, 0x10)), std::runtime_error);  // above the RAM
}
}  // namespace
