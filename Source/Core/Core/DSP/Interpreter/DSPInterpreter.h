#pragma once

#include <array>

#include "Common/Types.h"
#include "Core/DSP/DSPCore.h"
#include "Core/DSP/DSPMemoryMap.h"
#include "Core/DSP/InstructionFields.h"

namespace DSP
{
/// Runs the DSP one instruction at a time, and is the reference for the recompiler.
/// When a handler runs, `pc` stands behind the first word of its instruction.
class DSPInterpreter
{
public:
  explicit DSPInterpreter(DSPCore& core) : m_state(core.g_dsp) {}

  void Run(u32 cycles);
  /// One instruction, with the end of its loop and the entry into its exception.
  void Step();

  // Arithmetic
  void add(u16 word);
  void addp(u16 word);
  void addax(u16 word);
  void addaxl(u16 word);
  void addr(u16 word);
  void addis(u16 word);
  void addi(u16 word);
  void inc(u16 word);
  void incm(u16 word);
  void sub(u16 word);
  void subp(u16 word);
  void subax(u16 word);
  void subr(u16 word);
  void dec(u16 word);
  void decm(u16 word);
  void neg(u16 word);
  void cmp(u16 word);
  void cmpi(u16 word);
  void cmpis(u16 word);
  void cmpaxh(u16 word);
  void tst(u16 word);
  void tstaxh(u16 word);
  void clr(u16 word);
  void abs(u16 word);
  void clrl(u16 word);
  void mov(u16 word);
  void movr(u16 word);
  void movax(u16 word);

  // Logic and shifts
  void andi(u16 word);
  void ori(u16 word);
  void xori(u16 word);
  void andr(u16 word);
  void orr(u16 word);
  void xorr(u16 word);
  void andc(u16 word);
  void orc(u16 word);
  void xorc(u16 word);
  void not_(u16 word);
  void andf(u16 word);
  void andcf(u16 word);
  void lsl(u16 word);
  void lsr(u16 word);
  void asr(u16 word);
  void lsl16(u16 word);
  void lsr16(u16 word);
  void asr16(u16 word);
  void lsrn(u16 word);
  void asrn(u16 word);
  void lsrnr(u16 word);
  void asrnr(u16 word);
  void lsrnrx(u16 word);
  void asrnrx(u16 word);
  void sbset(u16 word);
  void sbclr(u16 word);
  void mode(u16 word);

  // The multiplier
  void mul(u16 word);
  void mulx(u16 word);
  void mulc(u16 word);
  void mulaxh(u16 word);
  void madd(u16 word);
  void maddx(u16 word);
  void maddc(u16 word);
  void clrp(u16 word);
  void tstprod(u16 word);
  void movp(u16 word);
  void movnp(u16 word);
  void movpz(u16 word);
  void addpaxz(u16 word);

  // Loads, stores and address registers
  void lri(u16 word);
  void lris(u16 word);
  void lr(u16 word);
  void sr(u16 word);
  void si(u16 word);
  void mrr(u16 word);
  void lrr(u16 word);
  void srr(u16 word);
  void lrs(u16 word);
  void srs(u16 word);
  void srsh(u16 word);
  void ilrr(u16 word);
  void dar(u16 word);
  void iar(u16 word);
  void subarn(u16 word);
  void addarn(u16 word);

  // Control flow
  void nop(u16 word);
  void nx(u16 word);
  void halt(u16 word);
  void jcc(u16 word);
  void jrcc(u16 word);
  void callcc(u16 word);
  void callrcc(u16 word);
  void retcc(u16 word);
  void rticc(u16 word);
  void ifcc(u16 word);
  void loop(u16 word);
  void loopi(u16 word);
  void bloop(u16 word);
  void bloopi(u16 word);

  // Extended operations
  void ext_step(u16 word);
  void ext_mv(u16 word);
  void ext_s(u16 word);
  void ext_l(u16 word);
  void ext_ls(u16 word);
  void ext_sl(u16 word);
  void ext_ld(u16 word);
  void ext_ldax(u16 word);

private:
  enum class Shift
  {
    Logical,
    Arithmetic,
  };

  void ApplyQueuedWrites();
  void EndLoopAt(u16 address);

  u16 FetchCode() { return DSPMemoryMap::FetchCode(m_state); }
  u16 ReadDataMem(u16 address) { return DSPMemoryMap::ReadDataMem(m_state, address); }
  void WriteDataMem(u16 address, u16 value) { DSPMemoryMap::WriteDataMem(m_state, address, value); }

  /// Stores, and takes the flags from what the accumulator then holds.
  void SetAccAndFlags(u32 n, s64 value);
  /// Stores, and takes the flags from the value before it is wrapped.
  void SetAccAndUnwrappedFlags(u32 n, s64 value);
  void AddToAcc(u32 n, s64 addend);
  void SubtractFromAcc(u32 n, s64 subtrahend);
  void Compare(s64 a, s64 b);
  s32 AxPartAtMid(u16 word);

  void SetMidAndFlags(u32 n, u16 value);
  void ShiftAcc(u32 n, Shift shift, int left_count);

  s64 Doubled(s64 product) const;
  s64 Mul(u16 a, u16 b) const;
  s64 MulAdd(u16 a, u16 b) const { return m_state.ProductLong() + Mul(a, b); }
  s64 MulSub(u16 a, u16 b) const { return m_state.ProductLong() - Mul(a, b); }
  s64 MulMixed(bool first_is_high, bool second_is_high, u16 a, u16 b) const;
  u16 ReadAxHalf(u32 n, bool high) const { return high ? m_state.AxHigh(n) : m_state.AxLow(n); }
  void ReplaceProduct(u16 word, s64 product);
  void AccumulateProduct(u16 word, u16 a, u16 b);

  void LoadRegister(u32 number, u16 value);
  void StepAddress(u32 n, AddressStep step) { m_state.ar[n] = m_state.AddrAfter(n, step); }
  u16 ShortAddress(u16 word) const { return u16(m_state.cr << 8 | u8(word)); }

  bool ConditionHolds(u16 word) const { return m_state.EvaluateCondition(Bits(word, 0, 3)); }
  void Call(u16 target);
  void BeginLoop(u16 count, u16 end);

  /// Fills the next slot. The main operation still sees the register as it was.
  void QueueRegisterWrite(u32 number, u16 value);
  void QueueAddressStep(u32 n, AddressStep step);
  void StoreAndLoad(u16 word, u32 store_pointer, u32 load_pointer);
  void LoadPair(u16 word, u32 pointer, u32 first_register, u32 second_register);

  CoreState& m_state;
  std::array<u16, 4> m_queued_values{};
  std::array<u32, 4> m_queued_registers{};
  u32 m_queued_count = 0;
};
}  // namespace DSP
