/*
 * Checks what JitInterface hands on to the recompiler core it has been given. A ListeningCore
 * turns the calls that reach it into text in heard, which the tests compare with what they expect.
 * The same calls also have to work while no core is set, and the state's memory base has to follow
 * the data translation bit of the MSR.
 */
#include "Core/PowerPC/JitInterface.h"

#include <gtest/gtest.h>

#include "Core/Core.h"
#include "Core/HW/Memmap.h"
#include "Source/Core/Core/PowerPC/ListeningCore.h"
#include "Source/Core/Core/TestMachine.h"

class RecompilerInterface : public testing::Test
{
protected:
  // The core keeps a reference to heard, which is destroyed before machine, so the core has to go
  // first.
  void TearDown() override { jit.SetCore(nullptr); }

  TestMachine machine;
  Core::CPUThreadGuard guard{machine.system};
  std::string heard;
  JitInterface& jit = machine.system.GetJitInterface();
};

TEST_F(RecompilerInterface, PassesOnWhatCodeHasChanged)
{
  // A single line is passed on with its address as it is, but a count becomes a range of whole
  // lines: 0x1004 is rounded down to 0x1000, and 2 lines of 32 bytes make 0x40. 0x8000000 lines
  // would be 2^32 bytes, more than 32 bits hold, and give ffffffff, as a count of 0 does.
  struct
  {
    std::function<void()> call;
    const char* heard;
  } const cases[] = {
      {[&] { jit.ClearCache(guard); }, "all"},
      {[&] { jit.ClearBlockCache(); }, "blocks"},
      {[&] { jit.InvalidateICache(0x1004, 8, true); }, "1004+8 forced"},
      {[&] { jit.InvalidateICacheLines(0x1004, 1); }, "line 1004"},
      {[&] { jit.InvalidateICacheLines(0x1004, 2); }, "1000+40"},
      {[&] { jit.InvalidateICacheLines(0x1004, 0x7FFFFFF); }, "1000+ffffffe0"},
      {[&] { jit.InvalidateICacheLines(0x1004, 0x8000000); }, "1000+ffffffff"},
      {[&] { jit.InvalidateICacheLines(0x1004, 0); }, "1000+ffffffff"},
      {[&] { jit.ForgetPages(0x1004); }, "page 1004"},
      {[&] { jit.CompileExceptionCheck(1); }, "0+4 forced"},
  };
  for (const auto& c : cases)
    c.call();  // nobody listens
  EXPECT_FALSE(jit.UsesPageTableMappings());

  jit.SetCore(std::make_unique<ListeningCore>(heard));
  EXPECT_TRUE(jit.UsesPageTableMappings());
  for (const auto& c : cases)
  {
    heard.clear();
    c.call();
    EXPECT_EQ(heard, c.heard);
  }
}

TEST_F(RecompilerInterface, ChecksForExceptionsAfterStoresToTheGatherPipe)
{
  jit.SetCore(std::make_unique<ListeningCore>(heard));
  const struct
  {
    const char* instruction;
    u32 word;
    bool checked;
  } cases[] = {
      {"stw r0, 0(r3)", 0x90030000, true},    {"stfd f0, 0(r3)", 0xD8030000, true},
      {"psq_st f0, 0(r3)", 0xF0030000, true}, {"lwz r0, 0(r3)", 0x80030000, false},
      {"mtspr WPAR, r3", 0x7C79E3A6, false},
  };
  u32& pc = machine.state.pc;
  pc = 0x3000;
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.instruction);
    machine.system.GetMemory().WriteU32(c.word, pc);
    heard.clear();
    jit.CompileExceptionCheck(JitInterface::CHECK_AFTER_GATHER_PIPE_WRITE);
    EXPECT_EQ(heard, c.checked ? fmt::format("{:x}+4 forced", pc) : "");
    heard.clear();
    // An address is reported once only, so the second check at the same pc stays silent and each
    // case needs a pc of its own.
    jit.CompileExceptionCheck(JitInterface::CHECK_AFTER_GATHER_PIPE_WRITE);
    EXPECT_EQ(heard, "");
    pc += 4;
  }
}

TEST_F(RecompilerInterface, FollowsDataTranslationWithTheMemoryBase)
{
  jit.SetCore(std::make_unique<ListeningCore>(heard));
  const Memory::MemoryManager& memory = machine.system.GetMemory();
  EXPECT_EQ(machine.state.memory_base, memory.GetPhysicalBase());
  machine.state.msr = PowerPC::MSR_DR;
  machine.system.GetPowerPC().OnMsrChanged();
  EXPECT_EQ(machine.state.memory_base, memory.GetLogicalBase());
}
