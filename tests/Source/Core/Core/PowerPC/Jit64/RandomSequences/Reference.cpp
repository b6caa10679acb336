/*
 * Executes one guest instruction at a time in the interpreter, then either adjusts the state it
 * leaves or takes the whole step back. TryStep first refuses by operands alone, before anything
 * has changed. Execute then runs the handler and applies the rules that can be put simply, and the
 * predicates in DIFFERENCES judge a Step, which ties the state before to the live state after. If
 * one applies, the Snapshot is written back, so the caller needs a fresh one for each step.
 */
#include "Reference.h"

#include <algorithm>
#include <cmath>

#include "Core/Config/MainSettings.h"
#include "Core/PowerPC/InstructionTable.h"
#include "Core/PowerPC/Interpreter/FloatingPoint.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

using namespace PowerPC;
using namespace PowerPC::OpFlags;

namespace RandomSequences
{
namespace
{
constexpr u32 FPSCR_FPRF = 0x1F000;

/// An instruction that the interpreter has executed.
struct Step
{
  // Finds `part` anywhere in the name: "madd" covers fnmadds and ps_madd too, and "ps_sum" both
  // ps_sum0 and ps_sum1.
  bool Is(std::string_view part) const
  {
    return std::string_view(op.name).find(part) != std::string_view::npos;
  }
  bool Computes() const
  {
    return is_compiled_float && op.flags & WritesFD && !(op.flags & (NoArithmetic | Selects));
  }
  bool IsMultiplyAdd() const { return Computes() && (Is("madd") || Is("msub")); }
  bool IsSingle() const
  {
    return op.type == OpType::Single || op.type == OpType::Paired || Is("frsp");
  }

  /// Whether either half of a register passes a test; of a scalar's operands only ps0 counts.
  template <typename Test>
  bool Any(const PairedSingle& value, Test test) const
  {
    return test(value.ReadPs0()) || (Is("ps") && test(value.ReadPs1()));
  }
  template <typename Test>
  bool AnyInput(Test test) const
  {
    return (op.flags & ReadsFA && Any(before.ps[inst.FA], test)) ||
           (op.flags & ReadsFB && Any(before.ps[inst.FB], test)) ||
           (op.flags & ReadsFC && Any(before.ps[inst.FC], test));
  }
  /// The same for the a, c and b of each lane of a multiply-add, with c rounded as it is used.
  template <typename Test>
  bool AnyLane(Test test) const
  {
    const PairedSingle &a = before.ps[inst.FA], &b = before.ps[inst.FB];
    // Each c is tried with both lanes of a and b, which makes four combinations for a paired
    // operation. That covers ps_madds0 and ps_madds1, where one c serves both lanes, and at worst
    // refuses too much.
    return Any(before.ps[inst.FC],
               [&](double c)
               {
                 c = IsSingle() ? RoundMultiplierTo25Bits(c) : c;
                 const double sign = Is("msub") ? -1 : 1;
                 return test(a.ReadPs0(), c, sign * b.ReadPs0()) ||
                        (Is("ps") && test(a.ReadPs1(), c, sign * b.ReadPs1()));
               });
  }
  const PairedSingle& Result() const { return after.ps[inst.FD]; }

  Instruction inst, previous;
  const OpInfo& op;
  const Snapshot& before;
  // The live state and not a copy, so the predicates have to run before Restore.
  const PowerPCState& after;
  const JitOptions& options;
  bool is_compiled_float;
};

// std::isnan is overloaded and can't be passed as a template argument by its name alone.
bool IsNaN(double value)
{
  return std::isnan(value);
}

bool SetsIntegerCondition(Instruction inst)
{
  const OpInfo& op = GetOpInfo(inst);
  return op.type == OpType::Integer &&
         (op.flags & (WritesCR0 | WritesNamedCRField) || (op.flags & RecordsInCR0 && inst.Rc));
}

/// What recompiled code does otherwise than the interpreter, by design.
constexpr struct
{
  const char* what;
  bool (*applies)(const Step& step);
} DIFFERENCES[] = {
    {"no alignment is tested",
     [](const Step& s) { return (s.after.pending_exceptions & ~EXCEPTION_PROGRAM) != 0; }},
    {"only a merged branch finds XER[SO] in the field",
     [](const Step& s)
     {
       // Execute has left LT in this bit, while a merged branch goes by XER[SO]. Where the two are
       // equal, both ways branch alike and the step can stay.
       return s.op.type == OpType::Branch && s.inst.BI % 4 == 3 &&
              SetsIntegerCondition(s.previous) &&
              s.after.cr.GetBit(s.inst.BI) != s.after.GetSummaryOverflow();
     }},
    {"the reserved bit of the FPSCR can be set",
     [](const Step& s)
     {
       // Bit 20 is the first of field 5, so it is 8 in the immediate of mtfsfi, and the mask bit
       // of that field in mtfsf is 0x80 >> 5 = 4.
       return (s.Is("mtfsb1") && s.inst.CRBD == 20) ||
              (s.Is("mtfsfi") && s.inst.CRFD == 5 && s.inst.IMM & 8) ||
              (s.Is("mtfsfx") && s.inst.FM & 4 && s.before.ps[s.inst.FB].ps0 & FPSCR_RESERVED);
     }},
    {"the high word of an integer is always the same",
     [](const Step& s) { return s.Is("fctiw") && s.Result().ps0 >> 32 != 0xFFF80000; }},
    {"the host chooses the NaN",
     [](const Step& s)
     {
       // An operation that reads FA has other operands as well, so more than one NaN can come in.
       const bool has_choice =
           (s.op.flags & ReadsFA) && (!s.options.accurate_nans || s.Is("ps_sum"));
       return s.Computes() && has_choice && s.Any(s.Result(), IsNaN);
     }},
    {"ps_res cuts a NaN to a single", [](const Step& s)
     { return s.Is("ps_res") && ((s.Result().ps0 | s.Result().ps1) & 0x1FFFFFFF) != 0; }},
    {"ps_sum1 tells the class of ps0",
     [](const Step& s) { return s.Is("ps_sum1") && s.options.fprf; }},
    {"a denormal multiplier is rounded at the place of a normal one",
     [](const Step& s)
     {
       return s.Computes() && s.IsSingle() && s.op.flags & ReadsFC &&
              s.Any(s.before.ps[s.inst.FC],
                    [](double c) { return std::fpclassify(c) == FP_SUBNORMAL; });
     }},
    {"a quantized store converts as the host does",
     [](const Step& s)
     {
       return s.Is("psq_st") &&
              s.Any(s.before.ps[s.inst.FS],
                    [](double value) {
                      // Only zero and values that are normal singles without loss pass: 1.5 does,
                      // while 0.1 changes in the cast and is refused.
                      return value != 0 && (!std::isnormal(float(value)) || float(value) != value);
                    });
     }},
    {"a quantized load makes a NaN quiet",
     [](const Step& s) { return s.Is("psq_l") && s.Any(s.Result(), IsSignalingNaN); }},
    {"without UseFMA the product is rounded",
     [](const Step& s)
     {
       return s.IsMultiplyAdd() && !MainSettings::UseFMA.Get() &&
              s.AnyLane(
                  [](double a, double c, double) {
                    // The fma yields the exact rounding error of the product: 0 for 3 * 3. The
                    // factor 0x1p-60 keeps a * c at 2^-962 or more, so that the lowest of its 106
                    // bits, at 2^-1067, is still above the smallest denormal and the error can't
                    // vanish. Infinities and NaNs aren't normal either.
                    return a != 0 && c != 0 &&
                           (!std::isnormal(a * c * 0x1p-60) || std::fma(a, c, -(a * c)) != 0);
                  });
     }},
    {"without AccurateFmadds a single sum is rounded twice",
     [](const Step& s)
     {
       // A double has 29 bits more than a single. If they are exactly 0x10000000, the sum lies
       // halfway between two singles, and the first rounding may have hidden on which side it
       // really was.
       return s.IsMultiplyAdd() && s.IsSingle() && !s.options.accurate_fmadds &&
              s.AnyLane(
                  [](double a, double c, double b)
                  { return (std::bit_cast<u64>(std::fma(a, c, b)) & 0x1FFFFFFF) == 0x10000000; });
     }},
    {"without accurate singles nothing is rounded",
     [](const Step& s)
     {
       // Whole numbers up to 256 give at most 256 * 256 + 256 = 65792, which a single holds
       // exactly, so rounding makes no difference. Quotients have no such bound. The negated
       // comparison catches NaNs too.
       return s.Computes() && s.IsSingle() && !s.options.accurate_singles &&
              (s.op.flags & Divides ||
               s.AnyInput([](double x) { return !(std::fabs(x) <= 256 && x == std::trunc(x)); }));
     }},
};

// Works out the effective address from the registers before the instruction runs, since a Snapshot
// can't bring back memory outside the scratch area.
bool StaysInScratch(Instruction inst, const Snapshot& state)
{
  const OpInfo& op = GetOpInfo(inst);
  if (!(op.flags & AccessesMemory) && op.type != OpType::DataCache)
    return true;

  // As a base, RA = 0 means the number zero and not r0.
  u32 address = inst.RA == 0 ? 0 : state.gpr[inst.RA];
  if (op.flags & ReadsB)
    address += state.gpr[inst.RB];
  else if (op.type == OpType::PairedLoad || op.type == OpType::PairedStore)
    address += u32(inst.SIMM_12);
  else if (inst.OPCD != 31)
    address += u32(inst.SIMM);

  if (state.msr & MSR_DR && address >= UNCACHED)
    address -= UNCACHED;
  // The unsigned difference checks both ends at once: 0x3FFC - 0x4000 wraps to 0xFFFFFFFC and is
  // refused. The second half leaves room for long accesses, such as the 128 bytes of a full stmw.
  return address - SCRATCH < SCRATCH_SIZE / 2;
}

bool KeepsGQRsValid(Instruction inst, const Snapshot& state)
{
  const OpInfo& op = GetOpInfo(inst);
  // Types 0 and 4 to 7 pass, 1 to 3 don't. A GQR holds one type in its lowest bits and one from
  // bit 16 up, so 0x00040000 is accepted and 0x00010003 is not.
  const auto is_type = [](u32 bits) { return bits % 8 == 0 || bits % 8 >= 4; };
  const u32 value = state.gpr[inst.RS];
  return op.name != std::string_view("mtspr") || inst.SPR() - SPR_GQR0 >= 8 ||
         (is_type(value) && is_type(value >> 16));
}
}  // namespace

bool Reference::IsCompiledFloat(Instruction inst) const
{
  const OpInfo& op = GetOpInfo(inst);
  const std::string_view name = op.name;
  const bool is_arithmetic =
      op.type == OpType::Double || op.type == OpType::Single || op.type == OpType::Paired;
  // ps_sum and ps_muls have a switch of their own; the other paired operations obey the one for
  // floating point.
  const bool has_paired_switch = name.starts_with("ps_sum") || name.starts_with("ps_muls");
  return is_arithmetic && !inst.Rc && !m_options.jit_off && !m_options.ShouldCheckFPException(op) &&
         !(has_paired_switch ? m_options.jit_paired_off : m_options.jit_floating_point_off);
}

void Reference::Execute(Instruction inst)
{
  PowerPCState& state = m_system.GetPowerPC().GetState();
  const bool is_compiled_float = IsCompiledFloat(inst);
  const u32 fpscr = state.fpscr;

  // Compiled arithmetic knows nothing of exceptions, and of the FPSCR it writes FPRF at most. It
  // leaves non-IEEE mode to the host, which flushes after rounding and not before.
  if (is_compiled_float)
    state.fpscr &= ~(FPSCR_VE | FPSCR_ZE | FPSCR_NI);
  // Set before the handler runs, because a taken branch replaces it.
  state.next_pc = state.pc + 4;
  GetOpInfo(inst).handler(m_system.GetInterpreter(), inst);
  if (const u32 written = m_options.fprf ? FPSCR_FPRF : 0; is_compiled_float)
    state.fpscr = (fpscr & ~written) | (state.fpscr & written);

  // A compiled comparison leaves LT in SO as well.
  if (SetsIntegerCondition(inst) && !m_options.jit_off && !m_options.jit_integer_off)
  {
    // A comparison with CRFD = 2 has its LT in bit 8, which is copied to bit 11.
    const u32 first_bit = GetOpInfo(inst).flags & WritesNamedCRField ? 4 * inst.CRFD : 0;
    state.cr.SetBit(first_bit + 3, state.cr.GetBit(first_bit));
  }
}

bool Reference::TryStep(Instruction inst, Instruction previous, const Snapshot& before, u32 end)
{
  if (!StaysInScratch(inst, before) || !KeepsGQRsValid(inst, before))
    return false;

  Execute(inst);
  PowerPCState& state = m_system.GetPowerPC().GetState();
  const Step step{inst, previous, GetOpInfo(inst), before, state, m_options, IsCompiledFloat(inst)};
  // Control may only go forward, so a sequence can't loop. Reaching `end` itself is allowed.
  if (state.next_pc <= before.pc || state.next_pc > end ||
      std::ranges::any_of(DIFFERENCES,
                          [&](const auto& difference) { return difference.applies(step); }))
  {
    before.Restore(m_system);
    return false;
  }

  // A program exception may still be pending here. It is dealt with while pc is that of the
  // instruction, and pc follows next_pc only afterwards.
  m_system.GetPowerPC().CheckExceptions();
  state.pc = state.next_pc;
  return true;
}
}  // namespace RandomSequences
