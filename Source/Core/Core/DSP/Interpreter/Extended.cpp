/*
 * Executes the loads, stores, copies and address steps that ride along with a main instruction.
 * The handlers run before the main one, so all they read is the state from before the instruction.
 * Stores to memory take effect at once, while register writes wait in a queue that
 * DSPInterpreter::ApplyQueuedWrites empties in order.
 */
#include "Core/DSP/Interpreter/DSPInterpreter.h"

namespace DSP
{
void DSPInterpreter::QueueRegisterWrite(u32 number, u16 value)
{
  // There are four slots. LoadPair fills all of them, and so does ext_l in Extend40 mode.
  m_queued_registers[m_queued_count] = number;
  m_queued_values[m_queued_count] = value;
  ++m_queued_count;
}

void DSPInterpreter::QueueAddressStep(u32 n, AddressStep step)
{
  QueueRegisterWrite(REG_AR0 + n, m_state.AddrAfter(n, step));
}

void DSPInterpreter::ext_step(u16 word)
{
  QueueAddressStep(Bits(word, 0, 1), AddressStep(Bits(word, 2, 3)));
}

void DSPInterpreter::ext_mv(u16 word)
{
  QueueRegisterWrite(REG_AX0_L + Bits(word, 2, 3),
                     m_state.OpReadRegister(REG_AC0_L + Bits(word, 0, 1)));
}

void DSPInterpreter::ext_s(u16 word)
{
  const u32 n = Bits(word, 0, 1);
  WriteDataMem(m_state.ar[n], m_state.OpReadRegister(REG_AC0_L + Bits(word, 3, 4)));
  QueueAddressStep(n, ExtendedStep(word, EXT_N_BIT));
}

void DSPInterpreter::ext_l(u16 word)
{
  const u32 n = Bits(word, 0, 1);
  const u32 destination = REG_AX0_L + Bits(word, 3, 5);
  const u16 value = ReadDataMem(m_state.ar[n]);
  QueueRegisterWrite(destination, value);
  // The mode counts as it is now: the main operation may be the one that changes it.
  if (IsAccMid(destination) && m_state.IsSet(SrFlag::Extend40))
  {
    const u32 d = destination - REG_AC0_M;
    // The high part is filled with the sign and the low part is cleared: 0x8000 gives a high part
    // of 0xFFFF, 0x7FFF gives 0.
    QueueRegisterWrite(REG_AC0_H + d, u16(s16(value) >> 15));
    QueueRegisterWrite(REG_AC0_L + d, 0);
  }
  QueueAddressStep(n, ExtendedStep(word, EXT_N_BIT));
}

void DSPInterpreter::StoreAndLoad(u16 word, u32 store_pointer, u32 load_pointer)
{
  // The store comes first, so a load from the same RAM word gets the value just written.
  WriteDataMem(m_state.ar[store_pointer], m_state.OpReadRegister(REG_AC0_M + Bit(word, 0)));
  QueueRegisterWrite(REG_AX0_L + Bits(word, 4, 5), ReadDataMem(m_state.ar[load_pointer]));
  // REG_AR3 serves both as a register number and as an index into `ar`, which holds only while
  // REG_AR0 is 0.
  QueueAddressStep(REG_AR3, ExtendedStep(word, EXT_M_BIT));
  QueueAddressStep(REG_AR0, ExtendedStep(word, EXT_N_BIT));
}

void DSPInterpreter::ext_ls(u16 word)
{
  StoreAndLoad(word, REG_AR3, REG_AR0);
}

void DSPInterpreter::ext_sl(u16 word)
{
  StoreAndLoad(word, REG_AR0, REG_AR3);
}

void DSPInterpreter::LoadPair(u16 word, u32 pointer, u32 first_register, u32 second_register)
{
  const u16 first = m_state.ar[pointer];
  const u16 second = m_state.ar[REG_AR3];
  // The XOR leaves the bits in which the addresses differ. If none of them lies under BANK_MASK,
  // both registers receive the word at the first address, yet both pointers still step.
  const bool is_same_bank = ((first ^ second) & BANK_MASK) == 0;
  QueueRegisterWrite(first_register, ReadDataMem(first));
  QueueRegisterWrite(second_register, ReadDataMem(is_same_bank ? first : second));
  QueueAddressStep(pointer, ExtendedStep(word, EXT_N_BIT));
  QueueAddressStep(REG_AR3, ExtendedStep(word, EXT_M_BIT));
}

void DSPInterpreter::ext_ld(u16 word)
{
  LoadPair(word, Bits(word, 0, 1), AxHalf(0, Bit(word, 5)), AxHalf(1, Bit(word, 4)));
}

void DSPInterpreter::ext_ldax(u16 word)
{
  const u32 r = Bit(word, 4);
  // The high half comes from AR0 or AR1 and the low half of the same AX register from AR3.
  LoadPair(word, Bit(word, 5), REG_AX0_H + r, REG_AX0_L + r);
}
}  // namespace DSP
