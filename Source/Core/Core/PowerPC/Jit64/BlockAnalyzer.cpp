/*
 * Collects the guest instructions from one address on into m_block, then works out facts about
 * them in separate passes over the array. Collection may follow unconditional branches, so
 * neighbours in the array need not be neighbours in memory. The passes write their findings into
 * the ops, and some build on others: FindIdleLoop compares targets that FindReturnTargets may have
 * filled in, and FindLaterUses counts the tests that FindPermissionTests has placed as points
 * where the block may be left. The result is a single buffer that the next call overwrites.
 */
#include "Core/PowerPC/Jit64/BlockAnalyzer.h"

#include <algorithm>
#include <bit>
#include <ranges>

#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/JitCoreBase.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

using namespace PowerPC;
using namespace PowerPC::OpFlags;
using Common::IndexSet;

namespace
{
constexpr std::size_t MAX_OPS = 250;
// Each one copies code that other blocks have too.
constexpr u32 MAX_FOLLOWED_BRANCHES = 3;
constexpr u32 PAGE_MASK = 0xFFF;
constexpr u32 SPR_SPRG0 = 272;

/// The instruction table knows an instruction by its handler.
template <typename... Handlers>
bool Is(const AnalyzedOp& op, Handlers... handlers)
{
  return ((op.op_info->handler == handlers) || ...);
}

bool Has(const AnalyzedOp& op, u64 any_of_flags)
{
  return op.op_info->flags & any_of_flags;
}

bool IsBranch(const AnalyzedOp& op)
{
  return op.op_info->type == OpType::Branch;
}

bool IsUnconditional(const AnalyzedOp& branch)
{
  // BO 0x14 neither tests a condition nor counts. BO 0x10 alone still counts CTR down and tests
  // it, which makes bcx and bclrx conditional, but not bcctrx.
  if (Is(branch, Interpreter::bcctrx))  // it never counts
    return branch.inst.BO & BO_IGNORE_CONDITION;
  return Is(branch, Interpreter::bx) || BranchesAlways(branch.inst);
}

bool IsFloatOperation(const AnalyzedOp& op)
{
  const OpType type = op.op_info->type;
  return type == OpType::Single || type == OpType::Double || type == OpType::Paired;
}

bool WritesSPR(const AnalyzedOp& op, u32 number)
{
  return Is(op, Interpreter::mtspr) && op.inst.SPR() == number;
}

/// From `first` on, and behind r31 from r0 on.
IndexSet GetRegisterRun(u32 first, u32 count)
{
  // The shift is done in 64 bits because lmw with RD 0 asks for a count of 32. For first 30 and
  // count 4, the mask 0xF turns into 0xC0000003: r30, r31, r0 and r1.
  return IndexSet::FromBits(std::rotl(u32((u64(1) << count) - 1), int(first)));
}

/// What a multiple or string transfer moves; the flags tell of one register at most.
IndexSet GetTransferredRegisters(const AnalyzedOp& op)
{
  const Instruction inst = op.inst;
  if (Is(op, Interpreter::lmw, Interpreter::stmw))
    return GetRegisterRun(inst.RD, 32 - inst.RD);
  // NB counts bytes, and 0 stands for 32 of them, hence the 8 registers. A partly filled last
  // register counts too: 5 bytes take 2 registers.
  if (Is(op, Interpreter::lswi, Interpreter::stswi))
    return GetRegisterRun(inst.RD, inst.NB ? (inst.NB + 3) / 4 : 8);
  // The byte count is in XER and known only at run time, so the set has to be the largest
  // possible.
  if (Is(op, Interpreter::lswx, Interpreter::stswx))
    return IndexSet::All();
  return {};
}

void FindRegisters(AnalyzedOp& op)
{
  const Instruction inst = op.inst;
  const auto with = [&](u64 flag, u32 number)
  { return Has(op, flag) ? IndexSet::Of(number) : IndexSet(); };

  // With ReadsAOrZero an RA of 0 means the number zero and not r0, so it must not make the op
  // depend on r0.
  op.gprs_read = with(inst.RA != 0 ? ReadsA | ReadsAOrZero : ReadsA, inst.RA) |
                 with(ReadsB, inst.RB) | with(ReadsS, inst.RS);
  op.gprs_written = with(WritesD, inst.RD) | with(WritesA, inst.RA);
  const bool loads = Is(op, Interpreter::lmw, Interpreter::lswi, Interpreter::lswx);
  (loads ? op.gprs_written : op.gprs_read) |= GetTransferredRegisters(op);

  // A double goes into ps0 and has to keep ps1.
  op.fprs_read = with(ReadsFA, inst.FA) | with(ReadsFB, inst.FB) | with(ReadsFC, inst.FC) |
                 with(ReadsFS, inst.FS) | with(WritesDouble, inst.FD);
  if (Has(op, WritesFD))
    op.fpr_written = s8(inst.FD);
}

/// What `Interpreter::RefuseInstruction` asks of HID2.
u32 GetRequiredHID2Bits(Instruction inst)
{
  // Clearing the bits of 5 maps all four opcodes to 56, since these are the bits in which they
  // differ.
  const bool is_quantized_access = (inst.OPCD & ~5u) == 56;  // 56, 57, 60, 61
  if (is_quantized_access)
    return HID2_PSE | HID2_LSQE;
  return inst.OPCD == 4 ? HID2_PSE : 0;
}
}  // namespace

bool BlockAnalyzer::IsPlainSPR(u32 number)
{
  // The two range tests rely on unsigned wrap-around: 272 to 275 pass the first, while 271 - 272
  // gives 0xFFFFFFFF and fails it. Decode lets a block go on behind an mtspr to one of these
  // registers.
  return number == SPR_XER || number == SPR_LR || number == SPR_CTR || number == SPR_SRR0 ||
         number == SPR_SRR1 || number == SPR_DMAU || number - SPR_SPRG0 < 4 ||
         number - SPR_GQR0 < 8;
}

const AnalyzedBlock& BlockAnalyzer::Analyze(u32 address)
{
  CollectOps(address);
  if (!m_block.ops.empty())
  {
    FindReturnTargets();
    FindPermissionTests();
    FindIdleLoop();
    FindSteadyGQRs();
    FindFloatFormats();
    FindLaterUses();
  }
  return m_block;
}

void BlockAnalyzer::CollectOps(u32 address)
{
  std::vector<AnalyzedOp>& ops = m_block.ops;
  ops.clear();
  m_block.lines.clear();
  m_block.hook = LookupHook(address);

  u32 followed_branches = 0;
  for (bool goes_on = true; goes_on;)
  {
    const std::optional<InstructionFetch> fetch = Fetch(address);
    // When the very first fetch fails, ops stays empty, which leaves the address to the
    // interpreter.
    if (!fetch)
      break;
    if (ops.empty())
    {
      m_block.physical_address = fetch->physical_address;
      m_block.is_paged = !fetch->from_bat;
    }
    else if (m_block.is_paged == fetch->from_bat || LookupHook(address).type != HLE::HookType::None)
    {
      // All ops of a block share one kind of translation, which is_paged records. A hook runs only
      // before the first op, so a hooked address has to begin a block of its own.
      break;
    }

    constexpr u32 LINE_MASK = ~(Cache::LINE_SIZE - 1);
    const JitBlock::Line line{address & LINE_MASK, fetch->physical_address & LINE_MASK};
    // A followed branch can come back to a line that was recorded earlier, so comparing with the
    // last entry would not be enough.
    if (std::ranges::find(m_block.lines, line) == m_block.lines.end())
      m_block.lines.push_back(line);

    const AnalyzedOp& op = ops.emplace_back(Decode(address, fetch->word));
    // The op is already in the array when CanFollow searches it, so a branch to itself is not
    // followed.
    const bool follows = followed_branches < MAX_FOLLOWED_BRANCHES && CanFollow(op);
    followed_branches += follows;
    address = follows ? op.branch_target : address + 4;

    // Paged blocks follow no branches, so the address only moves on by 4, and an offset of 0 means
    // that the next page begins: 0x3FFC + 4 = 0x4000. That page may be mapped to somewhere else
    // entirely.
    const bool leaves_page = m_block.is_paged && (address & PAGE_MASK) < 4;
    goes_on = (follows || !EndsBlock(op)) && !leaves_page && ops.size() < MAX_OPS &&
              m_block.hook.type != HLE::HookType::Replace;
  }
  // If the last op was a followed branch, this is its target and not the address behind it.
  m_block.next_address = address;
}

/// Nothing for what the interpreter would take an exception or show an alert for: the guest may
/// never get there.
std::optional<InstructionFetch> BlockAnalyzer::Fetch(u32 address) const
{
  MMU& mmu = m_system.GetMMU();
  const ICacheTranslation translation = mmu.TranslateForInstructionCache(address);
  if (!translation.valid || !mmu.IsPhysicalRAMAddress(translation.physical_address))
    return std::nullopt;
  const InstructionFetch fetch = mmu.TryFetchInstruction(address);
  return fetch.valid && fetch.word != 0 ? std::optional(fetch) : std::nullopt;
}

HLE::Hook BlockAnalyzer::LookupHook(u32 address) const
{
  if (!HLE::HasHooks())
    return {};
  return HLE::LookupHook(m_system.GetPPCSymbolDatabase(), address, HLE::CPUCore::Recompiler);
}

/// All that follows from the op alone.
AnalyzedOp BlockAnalyzer::Decode(u32 address, Instruction inst) const
{
  AnalyzedOp op;
  op.inst = inst;
  op.op_info = &GetOpInfo(inst);
  op.address = address;
  FindRegisters(op);

  if (Is(op, Interpreter::bx, Interpreter::bcx))
  {
    // LI and BD are signed counts of words. The sum wraps as unsigned, so a BD of -2 at 0x80001000
    // gives 0x80000FF8.
    const s32 words = Is(op, Interpreter::bx) ? inst.LI : inst.BD;
    op.branch_target = (inst.AA ? 0 : address) + u32(words * 4);
    // This is how code learns its own address.
    op.no_fake_return_frame = inst.LK && op.branch_target == address + 4;
  }
  op.may_assign = m_options.memory_breakpoints_assign && Has(op, AccessesMemory);
  // An op with may_assign thereby becomes the last of its block, so nothing found out before it is
  // relied on behind it.
  op.may_end_block = op.may_assign || (Has(op, OpFlags::EndsBlock) &&
                                       !(Is(op, Interpreter::mtspr) && IsPlainSPR(inst.SPR())));
  op.carry_in_host_flags = op.op_info->type == OpType::Integer && Has(op, ReadsCarry);

  op.has_breakpoint = m_options.enable_debugging &&
                      m_system.GetPowerPC().GetBreakPoints().IsAddressBreakPoint(address);
  op.has_exception_check = std::ranges::any_of(m_core.m_exception_check_addresses,
                                               [&](auto& set) { return set.contains(address); });
  return op;
}

bool BlockAnalyzer::EndsBlock(const AnalyzedOp& op) const
{
  // Without CONDITIONAL_CONTINUE the block stops at the first branch or trap. With it, the block
  // goes on along the path where a conditional branch is not taken. CollectOps overrules the
  // answer for a branch that it follows.
  const bool continues = m_options.analyzer_options & JitOptions::CONDITIONAL_CONTINUE;
  if (IsBranch(op))
    return !continues || IsUnconditional(op);
  if (Is(op, Interpreter::tw, Interpreter::twi))
    return !continues;
  // The last three may change what the next address means.
  return op.may_end_block || Is(op, Interpreter::mtsr, Interpreter::mtsrin, Interpreter::tlbie);
}

bool BlockAnalyzer::CanFollow(const AnalyzedOp& op) const
{
  // A target that is already in the block is not followed, or a loop would be unrolled. Its branch
  // then stays the last op, where FindIdleLoop can recognise it.
  return Is(op, Interpreter::bx, Interpreter::bcx) && IsUnconditional(op) && !m_block.is_paged &&
         (m_options.analyzer_options & JitOptions::CONDITIONAL_CONTINUE) &&
         std::ranges::find(m_block.ops, op.branch_target, &AnalyzedOp::address) ==
             m_block.ops.end();
}

/// False only where it is sure.
bool BlockAnalyzer::MayGoToInterpreter(const AnalyzedOp& op) const
{
  const JitOptions& options = m_options;
  if (options.jit_off)
    return true;
  if (IsFloatOperation(op))
  {
    return options.jit_floating_point_off || options.jit_paired_off ||
           (Has(op, RecordsInCR1) && op.inst.Rc) || options.ShouldCheckFPException(*op.op_info);
  }
  // The loads and stores that can be ruled out have a displacement and a base register. Indexed
  // forms, and those with RA 0, count as possible calls of the interpreter.
  const bool is_displaced_access = op.inst.OPCD != 31 && op.inst.RA != 0;
  switch (op.op_info->type)
  {
    case OpType::Integer:
      return options.jit_integer_off;
    case OpType::ConditionLogic:
      return options.jit_system_registers_off;
    case OpType::Load:
    case OpType::Store:
      return !is_displaced_access || options.jit_load_store_off || options.jit_load_store_lxz_off ||
             options.jit_load_store_lwz_off;
    case OpType::FloatLoad:
    case OpType::FloatStore:
      return !is_displaced_access || options.jit_load_store_floating_off;
    default:
      // Branches end up here as well, so FindLaterUses takes XER[CA] and FPRF as seen in front of
      // each branch.
      return true;
  }
}

/// Whether anyone may see the whole register record as it stands before the op.
bool BlockAnalyzer::MayLeaveAt(const AnalyzedOp& op) const
{
  return op.has_breakpoint || op.needs_fpu_test || op.untested_hid2_bits != 0 ||
         (m_options.memory_breakpoints_active && Has(op, AccessesMemory)) || MayGoToInterpreter(op);
}

void BlockAnalyzer::FindReturnTargets()
{
  // What LR is sure to hold before the op. After a followed call at 0x80001000 it is 0x80001004,
  // and a bclrx that comes next gets this as its target.
  u32 link = AnalyzedOp::UNKNOWN_TARGET;
  for (AnalyzedOp& op : m_block.ops)
  {
    // A breakpoint's condition may assign to registers.
    if (op.has_breakpoint || WritesSPR(op, SPR_LR))
      link = AnalyzedOp::UNKNOWN_TARGET;
    // This comes before the update below, because a bclrx with LK set jumps to the old link and
    // then replaces it.
    if (Is(op, Interpreter::bclrx))
      op.branch_target = link;
    // An unconditional call that has ops behind it was followed.
    if (IsBranch(op) && op.inst.LK)
      link = IsUnconditional(op) ? op.address + 4 : AnalyzedOp::UNKNOWN_TARGET;
  }
}

/// Whatever writes the MSR or HID2 ends its block, so one test holds for the rest.
void BlockAnalyzer::FindPermissionTests()
{
  bool fpu_tested = false;
  u32 tested_hid2_bits = 0;
  for (AnalyzedOp& op : m_block.ops)
  {
    // The breakpoint's condition may have changed the MSR or HID2, so earlier tests no longer
    // count.
    if (op.has_breakpoint)
    {
      fpu_tested = false;
      tested_hid2_bits = 0;
    }
    op.needs_fpu_test = Has(op, UsesFPU) && !fpu_tested;
    // If an earlier op has tested HID2_PSE, a quantized load behind it only has HID2_LSQE left to
    // test.
    op.untested_hid2_bits = GetRequiredHID2Bits(op.inst) & ~tested_hid2_bits;
    fpu_tested |= op.needs_fpu_test;
    tested_hid2_bits |= op.untested_hid2_bits;
  }
}

/// A loop that writes nothing which it reads in the next round does the same until memory changes.
void BlockAnalyzer::FindIdleLoop()
{
  // Inputs are the registers that a round reads before it has written them. A loop that loads r3
  // through r13 and compares r3 has only r13 as input and is idle; one that adds 1 to r3 has r3 in
  // both sets and is not.
  IndexSet inputs, written;
  bool carry_is_input = false, carry_written = false;
  for (AnalyzedOp& op : m_block.ops)
  {
    if (IsBranch(op))
    {
      // A loop that counts CTR down changes state in each round, even if it writes no general
      // register. A bx has no BO field to look at.
      const bool counts = !Is(op, Interpreter::bx) && !(op.inst.BO & BO_KEEP_CTR);
      if (op.branch_target == m_block.ops.front().address && !counts)
        op.is_idle_loop_branch = (inputs & written).IsEmpty() && !(carry_is_input && carry_written);
      if (!IsUnconditional(op))
        return;
    }
    else if (op.op_info->type != OpType::Integer && op.op_info->type != OpType::Load)
    {
      return;
    }
    // Reads are taken before writes, so an op that reads and writes the same register makes it an
    // input. The carry follows the same rule.
    inputs |= op.gprs_read - written;
    written |= op.gprs_written;
    carry_is_input |= Has(op, ReadsCarry) && !carry_written;
    carry_written |= Has(op, WritesCarry);
  }
}

void BlockAnalyzer::FindSteadyGQRs()
{
  IndexSet used, changed;
  // The hook may have written any GQR before the first op, so none can be called steady.
  if (m_block.hook.type != HLE::HookType::None)
    changed = IndexSet::All();
  for (const AnalyzedOp& op : m_block.ops)
  {
    if (op.op_info->type == OpType::PairedLoad || op.op_info->type == OpType::PairedStore)
      used.Add(op.inst.OPCD == 4 ? op.inst.IX : op.inst.I);
    else if (Is(op, Interpreter::mtspr) && op.inst.SPR() - SPR_GQR0 < 8)
      changed.Add(op.inst.SPR() - SPR_GQR0);
    if (op.has_breakpoint)
      changed = IndexSet::All();
  }
  // Order plays no part here: an mtspr behind the last use still disqualifies its GQR.
  m_block.steady_gqrs = used - changed;
}

void BlockAnalyzer::FindFloatFormats()
{
  IndexSet single, duplicated, store_safe;
  for (AnalyzedOp& op : m_block.ops)
  {
    if (op.has_breakpoint)
      single = duplicated = store_safe = {};
    // The op gets the state in front of it; its own result only shows in the ops that follow.
    op.fprs_single = single;
    op.fprs_duplicated = duplicated;
    op.fprs_store_safe = store_safe;

    const OpType type = op.op_info->type;
    // In another mode the host would flush a denormal that this one has let stand.
    if (type == OpType::FPSCR && Has(op, WritesFPResultFlags))
      store_safe = {};
    if (op.fpr_written < 0)
      continue;

    // The interpreter leaves frD as it was when an enabled exception strikes.
    const bool is_rounded = IsFloatOperation(op) && !Has(op, WritesDouble | NoArithmetic) &&
                            m_options.accurate_singles && !MayGoToInterpreter(op);
    const bool loads_single = type == OpType::FloatLoad && !Has(op, WritesDouble);
    const u32 d = u32(op.fpr_written);
    // An lfs makes its register single and duplicated, but not store-safe. A rounded fadds earns
    // all three, a rounded ps_add all but duplicated, and a paired load only single. A double
    // result clears all three, since the register's old state is gone.
    single.Set(d, is_rounded || loads_single || type == OpType::PairedLoad);
    duplicated.Set(d, (is_rounded && type != OpType::Paired) || loads_single);
    store_safe.Set(d, is_rounded);  // what was loaded may be a signalling NaN
  }
}

/// Backwards from the block's end, where everything is seen.
void BlockAnalyzer::FindLaterUses()
{
  IndexSet gprs, fprs;
  bool carry_seen = true;
  // FPRF has two parts: arithmetic replaces both, a compare only the condition code.
  bool class_seen = true, condition_code_seen = true;
  for (AnalyzedOp& op : std::views::reverse(m_block.ops))
  {
    // Stored before the op's own reads are added, so a register that is read here for the last
    // time is not in use any more. Writes remove nothing: a register that is overwritten before
    // its next read still counts.
    op.gprs_in_use = gprs;
    op.fprs_in_use = fprs;
    gprs |= op.gprs_read;
    fprs |= op.fprs_read;

    // The check counts as standing behind the op, so the op's own carry and FPRF have to be there.
    if (op.has_exception_check)
      carry_seen = class_seen = condition_code_seen = true;
    const bool sets_fprf = IsFloatOperation(op) && Has(op, WritesFPResultFlags);
    const bool compares = sets_fprf && Has(op, WritesNamedCRField);
    op.reads_carry = carry_seen;
    // A compare leaves the class bit alone, so arithmetic in front of it must still produce FPRF
    // when the class is seen later. Arithmetic before that can skip it, if the block cannot be
    // left in between.
    op.updates_fprf = condition_code_seen || (class_seen && !compares);

    // An op that both reads and writes the carry still needs the one from before it, so the read
    // decides.
    carry_seen = Has(op, ReadsCarry) || (carry_seen && !Has(op, WritesCarry));
    condition_code_seen &= !sets_fprf;
    class_seen &= !sets_fprf || compares;
    // Reading XER or the FPSCR is among what counts as leaving.
    if (MayLeaveAt(op))
      carry_seen = class_seen = condition_code_seen = true;
  }
}
