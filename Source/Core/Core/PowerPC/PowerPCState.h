#pragma once

#include <array>
#include <bit>
#include <cstddef>

#include "Common/Types.h"
#include "Core/PowerPC/ConditionRegister.h"
#include "Core/PowerPC/MMU/Cache.h"
#include "Core/PowerPC/MMU/TLBEntry.h"

namespace PowerPC
{
/// Pending exceptions.
constexpr u32 EXCEPTION_DECREMENTER = 0x001;
constexpr u32 EXCEPTION_SYSTEM_CALL = 0x002;
constexpr u32 EXCEPTION_EXTERNAL_INTERRUPT = 0x004;
constexpr u32 EXCEPTION_DSI = 0x008;
constexpr u32 EXCEPTION_ISI = 0x010;
constexpr u32 EXCEPTION_ALIGNMENT = 0x020;
constexpr u32 EXCEPTION_FP_UNAVAILABLE = 0x040;
constexpr u32 EXCEPTION_PROGRAM = 0x080;
constexpr u32 EXCEPTION_PERFORMANCE_MONITOR = 0x100;
constexpr u32 EXCEPTION_MEMORY_CHECK = 0x200;  // a debugger's; the guest never sees it
/// Those that wait for MSR[EE].
constexpr u32 EXCEPTION_INTERRUPTS =
    EXCEPTION_DECREMENTER | EXCEPTION_EXTERNAL_INTERRUPT | EXCEPTION_PERFORMANCE_MONITOR;

constexpr u32 MSR_LE = 0x00000001;
constexpr u32 MSR_RI = 0x00000002;
constexpr u32 MSR_DR = 0x00000010;
constexpr u32 MSR_IR = 0x00000020;
constexpr u32 MSR_FE = 0x00000900;  // floating-point exceptions enabled, in one of three ways
constexpr u32 MSR_FP = 0x00002000;
constexpr u32 MSR_PR = 0x00004000;
constexpr u32 MSR_EE = 0x00008000;
constexpr u32 MSR_ILE = 0x00010000;

/// The causes of a program exception, as SRR1 shows them.
constexpr u32 CAUSE_FLOAT = 0x00100000;
constexpr u32 CAUSE_ILLEGAL = 0x00080000;
constexpr u32 CAUSE_PRIVILEGED = 0x00040000;
constexpr u32 CAUSE_TRAP = 0x00020000;

constexpr u32 MODE_DATA_TRANSLATION = 1;         // MSR[DR]
constexpr u32 MODE_INSTRUCTION_TRANSLATION = 2;  // MSR[IR]
constexpr u32 MODE_PERFORMANCE_MONITOR = 4;

constexpr u32 SPR_XER = 1;
constexpr u32 SPR_LR = 8;
constexpr u32 SPR_CTR = 9;
constexpr u32 SPR_DSISR = 18;
constexpr u32 SPR_DAR = 19;
constexpr u32 SPR_DEC = 22;
constexpr u32 SPR_SDR1 = 25;
constexpr u32 SPR_SRR0 = 26;
constexpr u32 SPR_SRR1 = 27;
constexpr u32 SPR_TL = 268;
constexpr u32 SPR_TU = 269;
constexpr u32 SPR_TL_WRITE = 284;
constexpr u32 SPR_TU_WRITE = 285;
constexpr u32 SPR_PVR = 287;
constexpr u32 SPR_IBAT0U = 528;
constexpr u32 SPR_DBAT0U = 536;
constexpr u32 SPR_IBAT4U = 560;
constexpr u32 SPR_DBAT4U = 568;
constexpr u32 SPR_GQR0 = 912;
constexpr u32 SPR_HID2 = 920;
constexpr u32 SPR_WPAR = 921;
constexpr u32 SPR_DMAU = 922;
constexpr u32 SPR_DMAL = 923;
constexpr u32 SPR_UPMC1 = 937;
constexpr u32 SPR_UPMC2 = 938;
constexpr u32 SPR_UPMC3 = 941;
constexpr u32 SPR_UPMC4 = 942;
constexpr u32 SPR_MMCR0 = 952;
constexpr u32 SPR_PMC1 = 953;
constexpr u32 SPR_PMC2 = 954;
constexpr u32 SPR_MMCR1 = 956;
constexpr u32 SPR_PMC3 = 957;
constexpr u32 SPR_PMC4 = 958;
constexpr u32 SPR_HID0 = 1008;
constexpr u32 SPR_HID1 = 1009;
constexpr u32 SPR_IABR = 1010;
constexpr u32 SPR_HID4 = 1011;

constexpr u32 HID0_ICE = 0x00008000;    // instruction cache enabled
constexpr u32 HID0_DCE = 0x00004000;    // data cache enabled
constexpr u32 HID0_ILOCK = 0x00002000;  // instruction cache locked
constexpr u32 HID0_DLOCK = 0x00001000;  // data cache locked
constexpr u32 HID0_ICFI = 0x00000800;   // flush the instruction cache; reads as 0

constexpr u32 HID2_LSQE = 0x80000000;  // quantized loads and stores enabled
constexpr u32 HID2_PSE = 0x20000000;   // paired singles enabled
constexpr u32 HID2_LCE = 0x10000000;   // locked cache enabled

/// A floating-point register: two doubles, kept as bits so that a move never changes a NaN.
struct PairedSingle
{
  u64 ps0 = 0;
  u64 ps1 = 0;

  double ReadPs0() const { return std::bit_cast<double>(ps0); }
  double ReadPs1() const { return std::bit_cast<double>(ps1); }
  void WritePs0(double value) { ps0 = std::bit_cast<u64>(value); }
  void WritePs1(double value) { ps1 = std::bit_cast<u64>(value); }
};

/// The registers of the guest's CPU. They belong to the CPU thread; another thread touches them
/// only under a `Core::CPUThreadGuard`.
///
/// Recompiled code addresses the fields by the offsets that are pinned below, those before `ps`
/// with one byte. There is no room for another field before `ps`.
struct alignas(16) PowerPCState
{
  u32 pc = 0;
  u32 next_pc = 0;
  void* saved_host_stack = nullptr;  // recompiled code reloads its stack pointer from here
  u8* gather_write_ptr = nullptr;
  u8* gather_buffer_base = nullptr;

  std::array<u32, 32> gpr{};
  ConditionRegister cr;

  u32 msr = 0;
  u32 fpscr = 0;
  u32 mode_flags = 0;          // MODE_...
  u32 pending_exceptions = 0;  // EXCEPTION_...
  s32 downcount = 0;           // cycles left in the timing slice

  u8 xer_carry = 0;
  u8 xer_overflow_bits = 0;  // SO in bit 1, OV in bit 0
  u16 xer_string_control = 0;

  u32 reserve_address = 0;
  bool reserve = false;
  // A TLB entry was invalidated while data translation was off.
  bool page_table_refresh_due = false;
  bool data_cache_on = false;

  alignas(16) std::array<PairedSingle, 32> ps{};
  std::array<u32, 16> sr{};
  std::array<u32, 1024> spr{};

  u8* memory_base = nullptr;  // host view of guest memory for the current MSR[DR]

  u32 page_table_base = 0;
  u32 page_table_hash_mask = 0;
  std::array<TLBEntry, TLB_SETS> data_tlb, instruction_tlb;

  InstructionCache instruction_cache;
  Cache data_cache;

  bool GetCarry() const { return xer_carry != 0; }
  void SetCarry(bool carry) { xer_carry = carry; }
  bool GetSummaryOverflow() const { return xer_overflow_bits >> 1; }
  /// A set overflow also sets the summary, which stays until the guest clears it.
  void SetOverflow(bool overflow) { xer_overflow_bits = overflow ? 3 : u8(xer_overflow_bits & 2); }

  u32 GetXER() const
  {
    return u32(xer_overflow_bits) << 30 | u32(xer_carry) << 29 | xer_string_control;
  }
  void SetXER(u32 value)
  {
    xer_overflow_bits = u8(value >> 30);
    xer_carry = value >> 29 & 1;
    xer_string_control = u16(value);
  }

  /// CR0 from an integer result.
  void SetCR0(u32 result)
  {
    cr.fields[0] = ConditionRegister::EncodeResult(result, GetSummaryOverflow());
  }

  /// To be delivered at the next check.
  void RaiseProgram(u32 cause)
  {
    pending_exceptions |= EXCEPTION_PROGRAM;
    spr[SPR_SRR1] = cause;
  }

  u64 GetTimeBase() const { return u64(spr[SPR_TU]) << 32 | spr[SPR_TL]; }
  void SetTimeBase(u64 value)
  {
    spr[SPR_TL] = u32(value);
    spr[SPR_TU] = u32(value >> 32);
  }

  /// Store the class of a result in FPSCR[FPRF] and return the new FPSCR.
  u32 SetFprfFromDouble(double value);
  u32 SetFprfFromSingle(float value);
};

// The caches hold vectors, which makes `offsetof` conditionally supported; our compilers do.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof"
static_assert(offsetof(PowerPCState, pc) == 0);
static_assert(offsetof(PowerPCState, next_pc) == 4);
static_assert(offsetof(PowerPCState, saved_host_stack) == 8);
static_assert(offsetof(PowerPCState, gather_write_ptr) == 16);
static_assert(offsetof(PowerPCState, gather_buffer_base) == 24);
static_assert(offsetof(PowerPCState, gpr) == 32);
static_assert(offsetof(PowerPCState, cr) == 160);
static_assert(offsetof(PowerPCState, msr) == 224);
static_assert(offsetof(PowerPCState, fpscr) == 228);
static_assert(offsetof(PowerPCState, mode_flags) == 232);
static_assert(offsetof(PowerPCState, pending_exceptions) == 236);
static_assert(offsetof(PowerPCState, downcount) == 240);
static_assert(offsetof(PowerPCState, xer_carry) == 244);
static_assert(offsetof(PowerPCState, xer_overflow_bits) == 245);
static_assert(offsetof(PowerPCState, xer_string_control) == 246);
static_assert(offsetof(PowerPCState, reserve_address) == 248);
static_assert(offsetof(PowerPCState, reserve) == 252);
static_assert(offsetof(PowerPCState, page_table_refresh_due) == 253);
static_assert(offsetof(PowerPCState, data_cache_on) == 254);
static_assert(offsetof(PowerPCState, ps) == 256);
static_assert(offsetof(PowerPCState, sr) == 768);
static_assert(offsetof(PowerPCState, spr) == 832);
static_assert(offsetof(PowerPCState, memory_base) == 4928);
#pragma GCC diagnostic pop
}  // namespace PowerPC
