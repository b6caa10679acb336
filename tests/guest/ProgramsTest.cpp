#include <gtest/gtest.h>

#include <stdexcept>

#include "Common/FileUtil.h"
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
  const std::string expected = ReadCommandOutput(std::string(GUEST_PROGRAMS "host-") + GetParam());
  ASSERT_FALSE(expected.empty());
  for (const char* const variant : {"-fast", "-small"})
  {
    std::string elf;
    ASSERT_TRUE(FileUtil::LoadFileContents(
        std::string(GUEST_PROGRAMS) + GetParam() + variant + ".elf", &elf));
    const std::span<const u8> image(reinterpret_cast<const u8*>(elf.data()), elf.size());
    EXPECT_EQ(Guest::RunUnderQemu(image), expected) << variant;

    for (const char* const machine : {"real", "bat", "paged", "cached"})
    {
      for (const bool recompiler : {false, true}) {
      std::string output;
      const Guest::RunResult result = Guest::Run(
          Guest::ReadProgram(image), {.machine = *Guest::ParseMachineKind(machine),
                                      .recompiler = recompiler, .write = [&](std::string_view text) { output += text; }});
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
  EXPECT_NO_THROW(read(elf));
  EXPECT_THROW(read("#!/bin/sh"), std::runtime_error);
  EXPECT_THROW(read(elf.substr(0, 200)), std::runtime_error);
  EXPECT_THROW(read(with(4, 2)), std::runtime_error);      // 64 bits
  EXPECT_THROW(read(with(17, 3)), std::runtime_error);     // a shared object
  EXPECT_THROW(read(with(19, 62)), std::runtime_error);    // another processor
  EXPECT_THROW(read(with(60, 0x10)), std::runtime_error);  // above the RAM
}
}  // namespace
