/*
 * Builds thread records and stack frames by hand in guest memory and checks how the debugger lists
 * threads, decodes a record and walks a callstack. The fixture turns translation on, so the code
 * under test reads through 0x80000000 addresses while Write stores to the physical ones. Links,
 * stack bounds and frames are then broken on purpose to see where each walk stops.
 */
#include "Core/Debugger/GuestThreadView.h"

#include <functional>

#include <gtest/gtest.h>

#include "Core/Debugger/Callstack.h"
#include "Source/Core/Core/DebuggedGuest.h"

namespace
{
constexpr u32 HEAD_POINTER = 0x800000DC;
constexpr u32 THREADS = 0x80004000, THREAD_SIZE = 0x400;

u32 Thread(u32 number)
{
  return THREADS + number * THREAD_SIZE;
}

class GuestThreads : public testing::Test
{
protected:
  void SetUp() override { guest.SetTranslation(true); }

  void Write(u32 address, u32 value) { guest.Write(address & 0x7FFFFFFF, value); }

  /// Each thread's stack ends right behind its record. 0 means no neighbour.
  void MakeThread(u32 number, u32 previous, u32 next)
  {
    // The links are at 0x2FC and 0x300 and the stack's bounds at 0x304 and 0x308. The word at the
    // stack's lower end marks it as intact; a thread without that mark is not listed.
    const u32 record = Thread(number);
    Write(record + 0x2FC, next ? Thread(next) : 0);
    Write(record + 0x300, previous ? Thread(previous) : 0);
    Write(record + 0x304, record + 0x3F0);
    Write(record + 0x308, record + 0x320);
    Write(record + 0x320, 0xDEADBABE);
  }

  std::vector<u32> List()
  {
    std::vector<u32> numbers;
    for (const GuestThreadView& thread : ListGuestThreads(guard))
      numbers.push_back((thread.RecordAddress() - THREADS) / THREAD_SIZE);
    return numbers;
  }

  // Must stay above guard, which is initialised from guest.system.
  DebuggedGuest guest;
  const Core::CPUThreadGuard guard{guest.system};
};
}  // namespace

TEST_F(GuestThreads, AreListedInTheirOrder)
{
  EXPECT_EQ(List(), std::vector<u32>{});
  for (u32 i = 1; i <= 5; ++i)
    MakeThread(i, i - 1, i == 5 ? 0 : i + 1);
  // The head is in the middle of the chain, so the list has to go back to thread 1 before it goes
  // forward.
  Write(HEAD_POINTER, Thread(3));
  EXPECT_EQ(List(), (std::vector<u32>{1, 2, 3, 4, 5}));

  // Going back from 3 passes 2, 1, 5 and 4 and would then meet 3 again, so the list begins with 4.
  MakeThread(5, 4, 1);  // a ring
  MakeThread(1, 5, 2);
  EXPECT_EQ(List(), (std::vector<u32>{4, 5, 1, 2, 3}));

  MakeThread(5, 4, 0);
  Write(Thread(2) + 0x320, 0);  // its stack has run over
  EXPECT_EQ(List(), (std::vector<u32>{3, 4, 5}));
  Write(Thread(3) + 0x320, 0);
  EXPECT_EQ(List(), std::vector<u32>{});
}

TEST_F(GuestThreads, ShowTheirRecord)
{
  MakeThread(1, 0, 0);
  // Each word holds its own offset, so a wrong field shows where it was read: gpr[31] is
  // 0x0100007C, from offset 0x7C. The loop stops before the links that MakeThread wrote.
  for (u32 offset = 0; offset < 0x2FC; offset += 4)
    Write(Thread(1) + offset, 0x01000000 + offset);
  Write(Thread(1) + 0x2CC, 0xFFFFFFFF);
  Write(Thread(1) + 0x30C, 7);
  Write(Thread(1) + 0x310, Thread(1) + 0x330);
  // The second specific pointer cannot be read and adds no line to the text. The first leads to
  // the bytes of "hi" at 0x80004400 + 0x330.
  Write(Thread(1) + 0x314, 0xF0000000);
  Write(Thread(1) + 0x330, 0x68690000);

  const GuestThreadView thread(guard, Thread(1));
  const std::optional<GuestThreadView::PartialContext> context = thread.ReadContext(guard);
  ASSERT_TRUE(context);
  EXPECT_EQ(context->gpr[31], 0x0100007Cu);
  EXPECT_EQ(context->xer, 0x0100008Cu);
  EXPECT_EQ(context->ps0[1], 0x010000980100009Cu);
  EXPECT_EQ(context->fpscr, 0x0100019001000194u);
  EXPECT_EQ(context->srr1, 0x0100019Cu);
  EXPECT_EQ(context->state, 0x01A0u);
  EXPECT_EQ(context->gqr[7], 0x010001C0u);
  EXPECT_EQ(context->ps1[0], 0x010001C8010001CCu);
  EXPECT_EQ(thread.ThreadState(), 0x0100u);
  EXPECT_TRUE(thread.HasAttributes());
  EXPECT_FALSE(thread.IsSuspended());
  EXPECT_EQ(thread.EffectivePriority(), 0x010002D0);
  EXPECT_EQ(thread.BasePriority(), 0x010002D4);
  EXPECT_EQ(thread.StackSize(), 0xD0u);
  EXPECT_EQ(thread.ErrorNumber(), 7u);
  EXPECT_EQ(thread.SpecificText(guard), "80004730 \"hi\"\n");
  Write(Thread(1) + 0x320, 0);
  EXPECT_FALSE(thread.ReadContext(guard));
}

TEST_F(GuestThreads, HaveCallstacksThatEnd)
{
  constexpr u32 STACK = 0x80005000, CALLER = 0x80001234;
  const auto list = [&](u32 sp, u32 lr)
  {
    guest.state.gpr[1] = sp;
    guest.state.spr[PowerPC::SPR_LR] = lr;
    std::vector<Pelorin_Debugger::CallstackEntry> entries;
    Pelorin_Debugger::GetCallstack(guard, &entries);
    return entries;
  };
  // A frame starts with the address of its caller's frame, and the word after that holds a return
  // address. The walk takes it from the caller's frame, so the 0 in the first frame below does no
  // harm.
  const auto make_frame = [&](u32 address, u32 caller_frame, u32 return_address)
  {
    Write(address, caller_frame);
    Write(address + 4, return_address);
  };
  make_frame(STACK, STACK + 0x20, 0);
  make_frame(STACK + 0x20, STACK + 0x40, CALLER);

  make_frame(STACK + 0x40, 0xF0000000, CALLER + 4);  // broken
  // Entries name the calling instruction, 4 bytes before the return address: an LR of 0x80001230
  // shows as 8000122c.
  const auto entries = list(STACK, CALLER - 4);
  ASSERT_EQ(entries.size(), 3u);
  EXPECT_EQ(entries[0].name, " *  ---  [ LR = 8000122c ]\n");
  EXPECT_EQ(entries[1].name, " *  ---  [ addr = 80001230 ]\n");
  EXPECT_EQ(entries[2].address, CALLER);

  make_frame(STACK + 0x40, 0, CALLER);  // address 4 is RAM, and counts as one more frame
  EXPECT_EQ(list(STACK, CALLER).size(), 4u);
  make_frame(STACK + 0x40, STACK + 0x20, CALLER);  // a loop
  // One entry for LR and 20 for frames, where the walk gives up.
  EXPECT_EQ(list(STACK, CALLER).size(), 21u);

  std::string log;
  Common::Log::LogDispatcher::Create();
  Common::Log::LogDispatcher::AddListener([&log](auto, std::string_view line)
                                          { log += line.substr(line.find("]: ") + 3); });
  make_frame(STACK + 0x20, 0xF0000000, CALLER);
  guest.system.GetPPCSymbolDatabase().AddKnownSymbol(guard, CALLER, 8, "Draw",
                                                     Common::Symbol::Type::Function);
  for (const u32 lr : {CALLER + 4, 0u})
  {
    guest.state.spr[PowerPC::SPR_LR] = lr;
    Pelorin_Debugger::PrintCallstack(guard, LogType::PowerPC, Common::Log::LogLevel::Notice);
    // Must add nothing: the expected log has one trace for each LR. Unlike the list, the log
    // prints return addresses without taking off 4, and goes on to the frames when LR is 0.
    Pelorin_Debugger::PrintCallstack(guard, LogType::PowerPC, Common::Log::LogLevel::Debug);
  }
  Common::Log::LogDispatcher::Destroy();
  guest.system.GetPPCSymbolDatabase().Clear(guard);
  EXPECT_EQ(log,
            "== STACK TRACE - SP = 80005000 ==\n"
            " * Draw  [ LR = 80001238 ]\n"
            " * Draw [ addr = 80001234 ]\n"
            "== STACK TRACE - SP = 80005000 ==\n"
            " LR = 0 - this is bad\n"
            " * Draw [ addr = 80001234 ]\n");

  EXPECT_EQ(list(0xF0000000, CALLER).size(), 0u);
  ASSERT_EQ(list(STACK, 0).size(), 1u);
  EXPECT_EQ(list(STACK, 0)[0].name, "(error: LR=0)");
}
