/*
 * Checks the recompiler against the interpreter on random instruction sequences, under several
 * combinations of host processor, recompiler options and address translation. For each sequence,
 * `Session` executes word by word through `Reference` while it writes the words to memory, and
 * keeps the resulting state. It then restores the starting state and lets the recompiler run the
 * same words. A timing event drives all this: `LookIn` compares the finished sequence and prepares
 * the next.
 */
#include <algorithm>
#include <optional>

#include <fmt/format.h>

#include "Common/CPUInfo.h"
#include "Common/Config/Layers.h"
#include "Common/Threads/AutoResetEvent.h"
#include "Core/Config/MainSettings.h"
#include "Core/CoreTiming.h"
#include "Core/Debugger/PPCDisassembler.h"
#include "Core/HW/CPU.h"
#include "Core/HW/Memmap.h"
#include "Core/PowerPC/Jit64/Jit64.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Generator.h"
#include "Reference.h"
#include "Source/Core/Common/X64/HostX86Disassembler/Walker.h"
#include "Source/Core/Core/TestMachine.h"

using namespace PowerPC;

namespace RandomSequences
{
namespace
{
using Common::CPUInfo;

// Processors. They only take away from the one that runs the test.
void Native(CPUInfo&) {}
void AMD(CPUInfo& cpu)
{
  cpu.vendor = Common::CPUVendor::AMD;
}
void IntelWithoutFMA(CPUInfo& cpu)
{
  cpu.vendor = Common::CPUVendor::Intel;
  cpu.has_fma = cpu.has_bmi2 = false;
}
void Atom(CPUInfo& cpu)
{
  cpu.is_atom = true;
  cpu.has_avx = cpu.has_fma = cpu.has_bmi1 = cpu.has_bmi2 = cpu.has_lzcnt = false;
}
void SSE2(CPUInfo& cpu)
{
  cpu = {};
}

// Options.
void AsTheyCome(JitOptions&) {}
void Accurate(JitOptions& options)
{
  options.fprf = options.accurate_nans = options.accurate_fmadds = true;
}
void ThroughCalls(JitOptions& options)
{
  Accurate(options);
  options.fastmem = options.fastmem_arena = false;
  options.scramble_after_host_calls = true;
}
void BATTests(JitOptions& options)
{
  options.fastmem = false;
  options.accurate_nans = options.scramble_after_host_calls = true;
}
void Plain(JitOptions& options)
{
  options.analyzer_options = 0;
  options.link_blocks = options.fake_return_stack = options.accurate_singles = false;
  options.jit_register_cache_off = true;
}
void IntegersAndLoadsOff(JitOptions& options)
{
  options.jit_integer_off = options.jit_load_store_off = options.jit_paired_off = true;
  options.fprf = options.divide_exceptions = options.scramble_after_host_calls = true;
}
void FloatsAndBranchesOff(JitOptions& options)
{
  options.jit_floating_point_off = options.jit_branch_off = options.jit_system_registers_off = true;
  options.jit_load_store_floating_off = options.jit_load_store_lxz_off = true;
}
void Watchful(JitOptions& options)
{
  options.float_exceptions = options.enable_debugging = options.enable_profiling = true;
  options.scramble_after_host_calls = true;
}

// `REAL` leaves address translation off in the MSR. The other two turn it on for code and data,
// and `BAT_WITH_MMU` also starts the machine with its `mmu` option.
enum Machine : u8
{
  REAL,
  BAT,
  BAT_WITH_MMU,
};

struct Configuration
{
  const char* name;
  void (*processor)(CPUInfo&);
  void (*options)(JitOptions&);
  Machine machine;
  bool use_fma = true;
};

void PrintTo(const Configuration& configuration, std::ostream* out)
{
  *out << configuration.name;
}

// The position of an entry is part of its seed, so inserting one before others changes the
// sequences that those get.
const Configuration CONFIGURATIONS[] = {
    {"AsItComes", Native, AsTheyCome, BAT},
    {"Accurate", AMD, Accurate, BAT_WITH_MMU},
    {"AccurateOnAtom", Atom, Accurate, REAL},
    {"AccurateOnSSE2", SSE2, Accurate, BAT},
    {"UnfusedOnSSE2", SSE2, AsTheyCome, BAT_WITH_MMU, false},
    {"UnfusedAndAccurate", Native, Accurate, REAL, false},
    {"ThroughCalls", IntelWithoutFMA, ThroughCalls, BAT_WITH_MMU},
    {"BATTests", Atom, BATTests, BAT},
    {"Plain", Native, Plain, BAT},
    {"IntegersAndLoadsOff", Native, IntegersAndLoadsOff, BAT},
    {"FloatsAndBranchesOff", AMD, FloatsAndBranchesOff, BAT_WITH_MMU},
    {"Watchful", Native, Watchful, BAT},
};

/// Makes one sequence after the other, has the recompiler run it, and compares. Each ends in a loop
/// on the spot, where an event finds it: so all of this happens on the CPU thread, in one start.
class Session : TestMachine
{
public:
  Session(const Configuration& configuration, u32 seed)
      : TestMachine({.mmu = configuration.machine == BAT_WITH_MMU,
                     .recompiler = true,
                     .adjust_recompiler = configuration.options}),
        m_msr(MSR_FP | (configuration.machine == REAL ? 0 : MSR_DR | MSR_IR)),
        m_generator(seed, configuration.machine != REAL)
  {
    // The first value is a block length of 256 MiB with both valid bits set. The first pair of
    // BATs maps low memory onto itself for code and data; the second data BAT maps `UNCACHED` to
    // the same physical memory, cache-inhibited and guarded.
    constexpr u32 BLOCK_OF_256_MIB = 0x7FF << 2 | 3, WRITEABLE = 2, INHIBITED = 0x28;
    state.spr[SPR_IBAT0U] = state.spr[SPR_DBAT0U] = BLOCK_OF_256_MIB;
    state.spr[SPR_IBAT0U + 1] = state.spr[SPR_DBAT0U + 1] = WRITEABLE;
    state.spr[SPR_DBAT0U + 2] = UNCACHED | BLOCK_OF_256_MIB;
    state.spr[SPR_DBAT0U + 3] = WRITEABLE | INHIBITED;
    // The registers were written straight into the state, so the lookup tables have to be rebuilt
    // by hand.
    system.GetMMU().RebuildInstructionBATTable();
    system.GetMMU().RebuildDataBATTable();
    state.spr[SPR_HID0] = HID0_DCE;
    state.spr[SPR_HID2] = HID2_PSE | HID2_LSQE;
    // A trap taken in a sequence ends up here and stays until `LookIn` finds it. The machine also
    // starts here, which makes the first look prepare the first sequence.
    system.GetMemory().WriteU32(STAY, TRAP_VECTOR);
    state.pc = state.next_pc = TRAP_VECTOR;
  }

  void Run(u32 count)
  {
    m_sequences_left = count;
    m_event = system.GetCoreTiming().RegisterEvent("Sequences",
                                                   [this](Core::System&, u64, s64) { LookIn(); });
    // Scheduled while the CPU is still stopped, so the first look comes as soon as it starts. The
    // wait keeps this object alive until the last event has run.
    system.GetCoreTiming().ScheduleEvent(0, m_event, 0, CoreTiming::ScheduleOrigin::OtherThread);
    system.GetCPU().SetStepping(false);
    m_done.Wait();
  }

private:
  static constexpr u32 STAY = 0x48000000, NOP = 0x60000000;
  static constexpr u32 TRAP_VECTOR = 0x700;

  const Jit64& GetJit() const
  {
    return static_cast<const Jit64&>(*system.GetJitInterface().GetCore());
  }

  void LookIn()
  {
    constexpr s64 PERIOD = 300;
    // Anywhere else the sequence is still under way, and the event only comes back later.
    if (state.pc == m_end || state.pc == TRAP_VECTOR)
    {
      // The comparison comes before the count, so the last sequence is checked too: with a count
      // of 1, the first look makes a sequence and the second compares it and stops. A difference
      // stops the run at once.
      if (!Agrees() || m_sequences_left-- == 0)
      {
        system.GetCPU().Break();
        return m_done.Set();
      }
      MakeSequence();
      // Making the sequence has already executed it, so the starting state must be put back for
      // the recompiler.
      m_start.Restore(system);
    }
    system.GetCoreTiming().ScheduleEvent(PERIOD, m_event);
  }

  /// Each word is chosen in the state that the words before it have left.
  void MakeSequence()
  {
    // Starts behind the previous sequence's closing loop, so no address is used twice and no block
    // compiled earlier can stand for new code. From 0x10000, twelve words run from 0x10004 and the
    // new end is 0x10034.
    const u32 first = m_end + 4;
    m_end = first + 4 * m_generator.BeginSequence();
    m_start = m_generator.MakeState(first, m_end);
    m_start.pc = first;
    m_start.msr = m_msr;
    m_start.Restore(system);

    Memory::MemoryManager& memory = system.GetMemory();
    Instruction previous = NOP;
    std::vector<u32> prepared;
    for (u32 address = first; address < m_end; address += 4)
    {
      if (prepared.empty())
        prepared = m_generator.MaybeLoadConstant();
      previous = ChooseAndExecute(address, previous, prepared);
      memory.WriteU32(previous.word, address);
    }
    // The closing loop is `b .`, a branch to itself, which holds the pc at `m_end` until the next
    // event.
    memory.WriteU32(STAY, m_end);
    m_expected = Snapshot::Take(system);
  }

  Instruction ChooseAndExecute(u32 address, Instruction previous, std::vector<u32>& prepared)
  {
    constexpr int TRIES_FOR_EACH_OP = 20;
    Reference reference(system, GetJit().GetOptions());
    const Snapshot before = Snapshot::Take(system);
    // When a branch has jumped ahead, the words in between are accepted without being executed. A
    // branch at 0x10004 over a distance of 3 goes to 0x10010 and leaves 0x10008 and 0x1000C such
    // words.
    const auto suits = [&](Instruction inst)
    { return before.pc != address || reference.TryStep(inst, previous, before, m_end); };

    if (!prepared.empty())
    {
      const Instruction inst = prepared.front();
      prepared.erase(prepared.begin());
      // Called for its step, which moves the state on; the word is used whatever the answer, as a
      // `lis` needs the `ori` after it to complete the constant.
      suits(inst);
      return inst;
    }
    // Each op gets twenty sets of operands before another op is drawn, since some ops rarely suit
    // the current state. There is no limit on the number of ops.
    while (true)
    {
      const OpInfo& op = m_generator.ChooseOp(previous);
      for (int i = 0; i < TRIES_FOR_EACH_OP; ++i)
      {
        const Instruction inst =
            m_generator.MakeInstruction(op, previous, before, (m_end - address) / 4);
        if (suits(inst))
          return inst;
      }
    }
  }

  bool Agrees()
  {
    // Nothing has run yet at the very first look.
    if (!m_expected)
      return true;
    const std::string difference =
        Snapshot::Take(system).DescribeDifference(*m_expected) + TakeAlerts();
    EXPECT_TRUE(difference.empty()) << difference << Describe();
    return difference.empty();
  }

  std::string Describe() const
  {
    std::string text = "after\n";
    for (u32 address = m_start.pc; address < m_end; address += 4)
      text += fmt::format(
          "  {:x}  {}\n", address,
          PPCDisassembler::Disassemble(system.GetMemory().ReadU32(address), address, true));

    text += "as\n";
    GetJit().GetBlockCache().ForEachBlock(
        [&](const JitBlock& block)
        {
          // Picks the blocks that start inside this sequence; the cache also holds those of
          // earlier ones.
          if (block.address >= m_start.pc && block.address < m_end)
            text += HostX86::Walker().List({block.code, block.code_size});
        });
    // Compared with an empty snapshot, the starting state shows just what differs from the
    // defaults.
    return text + "from\n" + m_start.DescribeDifference({});
  }

  const u32 m_msr;
  Generator m_generator;
  CoreTiming::EventType* m_event = nullptr;
  u32 m_sequences_left = 0;
  Common::AutoResetEvent m_done;

  // The sequence that is running. Each has addresses of its own.
  u32 m_end = 0x10000;
  Snapshot m_start;
  std::optional<Snapshot> m_expected;
};

class RandomSequences : public testing::TestWithParam<Configuration>
{
};

TEST_P(RandomSequences, LeaveWhatTheInterpreterLeaves)
{
  // With --gtest_repeat each run has new ones.
  static u32 s_runs[std::size(CONFIGURATIONS)];
  const Configuration& configuration = GetParam();
  const u32 number = u32(
      std::ranges::find(CONFIGURATIONS, configuration.name, &Configuration::name) - CONFIGURATIONS);

  // A changed copy takes the place of the host's description for this scope. It must be in place
  // before `Session` creates the recompiler.
  CPUInfo processor = cpu_info;
  configuration.processor(processor);
  const Common::ScopedCPUInfo host(processor);
  Config::SetOnLayer(Config::LayerKind::CurrentRun, MainSettings::UseFMA, configuration.use_fma);
  // The seed joins run and configuration: the second run of the entry at index 2 gets 102. Seeds
  // stay distinct as long as there are no more than 100 configurations.
  Session(configuration, 100 * s_runs[number]++ + number).Run(8000);
}

INSTANTIATE_TEST_SUITE_P(, RandomSequences, testing::ValuesIn(CONFIGURATIONS),
                         testing::PrintToStringParamName());
}  // namespace
}  // namespace RandomSequences
