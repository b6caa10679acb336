/*
 * Assembles short instruction sequences, lets the block analyzer read them from guest memory, and
 * compares one chosen fact about the resulting ops with a string of signs. The length of the
 * string counts too: it shows where a block ends and which branches are followed.
 */
#include "Core/PowerPC/Jit64/BlockAnalyzer.h"

#include "Core/Core.h"
#include "Core/HW/Memmap.h"
#include "Core/PowerPC/JitInterface.h"
#include "Source/Core/Core/PowerPC/Jit64/AssembledGuest.h"

namespace
{
using Fact = bool (*)(const AnalyzedOp& op);

// Tests the extent of the block alone. Five instructions with `mtdec` as the fourth give four
// signs, as the block ends there, and a followed `b` leaves out the `nop` that it jumps over.
constexpr Fact EXISTS = [](const AnalyzedOp&) { return true; };
// The sign belongs to the branch that closes the loop. A loop that stores, counts, or feeds a
// result into its next round, like `lwz r3,0(r3)`, is not idle.
constexpr Fact IDLE = [](const AnalyzedOp& op) { return op.is_idle_loop_branch; };
constexpr Fact CARRY_SEEN = [](const AnalyzedOp& op) { return op.reads_carry; };
// A compare replaces only a part of the FPRF bits, so the `fadd` before it still has to deliver
// them.
constexpr Fact FPRF_SEEN = [](const AnalyzedOp& op) { return op.updates_fprf; };
constexpr Fact NO_FRAME = [](const AnalyzedOp& op) { return op.no_fake_return_frame; };
constexpr Fact F1_SINGLE = [](const AnalyzedOp& op) { return op.fprs_single.Contains(1); };
constexpr Fact F1_DUPLICATED = [](const AnalyzedOp& op) { return op.fprs_duplicated.Contains(1); };
constexpr Fact F1_STORE_SAFE = [](const AnalyzedOp& op) { return op.fprs_store_safe.Contains(1); };
// String loads go on from r31 to r0: 8 bytes fill r30 and r31, a ninth reaches r0. `lswx` takes
// its length at run time and must be assumed to reach it.
constexpr Fact R0_WRITTEN = [](const AnalyzedOp& op) { return op.gprs_written.Contains(0); };
// Only later ops count, so the sign is missing at the `stmw` itself.
constexpr Fact R31_IN_USE = [](const AnalyzedOp& op) { return op.gprs_in_use.Contains(31); };

TEST(BlockAnalyzer, FindsWhatEmittersRelyOn)
{
  // The facts on f1 describe it as an op finds it: it is not single at the `lfs`, but is at the
  // `fadds` behind it.
  constexpr const char* FORMATS =
      "lfs f1,0(r3); fadds f1,f1,f1; mtfsb1 29; ps_add f1,f1,f1; fadds. f1,f1,f1; frsp f1,f1; "
      "fadd f1,f1,f1; psq_l f1,0(r3),0,0; nop";
  // `expected` has a sign for each op of the block: whether the fact holds for it.
  const struct
  {
    const char* source;
    Fact fact;
    const char* expected;
  } cases[] = {
      {"beq .+8; twi 4,r3,0; mtlr r3; mtdec r3; nop", EXISTS, "++++"},
      {"nop; tlbie r3; nop", EXISTS, "++"},
      {"b 1f; nop; 1: bl 2f; nop; 2: blr", EXISTS, "+++"},
      {"1: nop; b 1b", EXISTS, "++"},
      {"bcl 20,31,1f; 1: bl 2f; nop; 2: blr", NO_FRAME, "+--"},

      {"b .", IDLE, "+"},
      {"1: lwz r3,0(r4); andi. r3,r3,1; beq 1b", IDLE, "--+"},
      {"1: lwz r3,0(r3); cmpwi r3,0; bne 1b", IDLE, "---"},
      {"1: addze r3,r4; b 1b", IDLE, "--"},
      {"1: stw r3,0(r4); b 1b", IDLE, "--"},
      {"bdnz .", IDLE, "-"},
      {"1: b 3f; 2: lwz r3,0(r4); blr; 3: bl 2b", IDLE, "----"},

      {"srawi r3,r3,1; lwz r4,0(r5); addic r3,r3,1; adde r3,r3,r3", CARRY_SEEN, "--++"},
      {"srawi r3,r3,1; mfxer r4; srawi r3,r3,1; beq .+8; addic r3,r3,1", CARRY_SEEN, "+-+-+"},
      {"srawi r3,r3,1; fmr f1,f2; srawi r3,r3,1; fmr f1,f2; addic r3,r3,1", CARRY_SEEN, "+---+"},
      {"fadd f1,f1,f1; fadd f1,f1,f1; fcmpu 0,f1,f1; fcmpu 0,f1,f1", FPRF_SEEN, "-+-+"},
      {"fadd f1,f1,f1; mffs f2; fadd f1,f1,f1", FPRF_SEEN, "+-+"},

      {FORMATS, F1_SINGLE, "-++++-+-+"},
      {FORMATS, F1_DUPLICATED, "-+++--+--"},
      {FORMATS, F1_STORE_SAFE, "--+-+-+--"},

      {"lswi r30,r3,8; lswi r30,r3,9; lswx r30,r3,r4; lmw r1,0(0)", R0_WRITTEN, "-++-"},
      {"nop; stmw r29,0(r1); nop", R31_IN_USE, "+--"},
  };

  AssembledGuest guest("", {.recompiler = true});
  const Core::CPUThreadGuard guard(guest.system);
  const JitOptions options;
  BlockAnalyzer analyzer(guest.system, *guest.system.GetJitInterface().GetCore(), options);
  for (const auto& c : cases)
  {
    // The zero word ends the block without becoming an op, so the remains of a longer image behind
    // it are not reached.
    const std::string image = AssembleGuest(c.source + std::string("; .long 0"));
    guest.system.GetMemory().CopyToEmu(0, image.data(), image.size());
    std::string found;
    for (const AnalyzedOp& op : analyzer.Analyze(AssembledGuest::START).ops)
      found += c.fact(op) ? '+' : '-';
    EXPECT_EQ(found, c.expected) << c.source;
  }
}
}  // namespace
