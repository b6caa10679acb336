/*
 * Emits the work that an extension does beside the main operation. Loaded or moved words are
 * staged in EBX, with their destinations noted in `ext_dest_low` and `ext_dest_high`.
 * `EmitWriteBackStagedLoads` moves them to their registers and clears both notes. The low word has
 * to be staged before anything is put into the high half.
 */
#include "Core/DSP/Jit/DSPJitEmitter.h"

namespace DSP
{
using namespace X64;

// Stores and address updates happen at once, since no main operation that has an extension reads an
// address register. Loads wait in the two halves of EBX.

void DSPJitEmitter::EmitExtLoadLow(u32 destination, u32 pointer)
{
  EmitReadAt(pointer);
  // This also clears the high half, into which the second word or SR is later merged by OR.
  MOVZX(32, 16, EBX, Reg(AX));
  ext_dest_low = destination;
}

void DSPJitEmitter::EmitExtLoadHigh(u32 destination, X64Reg address)
{
  EmitReadDataMem(address);
  // The shift drops whatever lies above AX: 0x1234 is merged as 0x12340000.
  SHL(32, Reg(EAX), Imm8(16));
  OR(32, Reg(EBX), Reg(EAX));
  ext_dest_high = destination;
}

void DSPJitEmitter::EmitWriteBackStagedLoads()
{
  if (ext_dest_low != DSP_REG_NONE)
    EmitWriteRegister(ext_dest_low, RBX);
  if (IsAccMid(ext_dest_low))
  {
    // `ext_l` has left SR in the high half, so its mode bits are found 16 places higher.
    TEST(32, Reg(EBX), Imm32(u32(SrFlag::Extend40) << 16));
    EmitUnless(CC::Z, [&] { EmitWidenMid(ext_dest_low); });
  }
  if (ext_dest_high != DSP_REG_NONE)
  {
    // Pushes the low word out, which must therefore be written by now.
    SHR(32, Reg(EBX), Imm8(16));
    EmitWriteRegister(ext_dest_high, RBX);
  }
  ext_dest_low = ext_dest_high = DSP_REG_NONE;
}

void DSPJitEmitter::ext_step(u16 word)
{
  EmitAddrStep(Bits(word, 0, 1), AddressStep(Bits(word, 2, 3)));
}

void DSPJitEmitter::ext_mv(u16 word)
{
  EmitReadRegister(REG_AC0_L + Bits(word, 0, 1), RBX, ZeroExtend);
  ext_dest_low = REG_AX0_L + Bits(word, 2, 3);
}

void DSPJitEmitter::ext_s(u16 word)
{
  const u32 n = Bits(word, 0, 1);
  // The store needs the address as it was before the step.
  EmitStoreAt(n, REG_AC0_L + Bits(word, 3, 4));
  EmitAddrStep(n, ExtendedStep(word, EXT_N_BIT));
}

void DSPJitEmitter::ext_l(u16 word)
{
  const u32 n = Bits(word, 0, 1);
  EmitExtLoadLow(REG_AX0_L + Bits(word, 3, 5), n);
  // The mode counts as it is now, so SR waits in the high half.
  if (IsAccMid(ext_dest_low))
  {
    EmitReadRegister(REG_SR, RAX, Keep);
    SHL(32, Reg(EAX), Imm8(16));
    OR(32, Reg(EBX), Reg(EAX));
  }
  EmitAddrStep(n, ExtendedStep(word, EXT_N_BIT));
}

void DSPJitEmitter::EmitStoreAndLoad(u16 word, u32 store_pointer, u32 load_pointer)
{
  // The store comes first, so a load from the same address gets the stored word. Both use their
  // pointers before either is stepped.
  EmitStoreAt(store_pointer, REG_AC0_M + Bit(word, 0));
  EmitExtLoadLow(REG_AX0_L + Bits(word, 4, 5), load_pointer);
  EmitAddrStep(REG_AR3, ExtendedStep(word, EXT_M_BIT));
  EmitAddrStep(REG_AR0, ExtendedStep(word, EXT_N_BIT));
}

void DSPJitEmitter::ext_ls(u16 word)
{
  EmitStoreAndLoad(word, REG_AR3, REG_AR0);
}

void DSPJitEmitter::ext_sl(u16 word)
{
  EmitStoreAndLoad(word, REG_AR0, REG_AR3);
}

void DSPJitEmitter::EmitLoadPair(u16 word, u32 pointer, u32 first_register, u32 second_register)
{
  EmitExtLoadLow(first_register, pointer);

  // From one bank, the first word comes twice.
  const X64Reg second_address = m_cache.GetFreeXReg();
  // Read only now, because the first load overwrites RCX. Both reads precede the XOR and TEST, as
  // the cache may change the host's flags.
  EmitReadRegister(REG_AR0 + pointer, RCX, ZeroExtend);
  EmitReadRegister(REG_AR3, second_address, ZeroExtend);
  MOV(32, Reg(EAX), Reg(ECX));
  XOR(32, Reg(EAX), Reg(second_address));
  TEST(32, Reg(EAX), Imm32(BANK_MASK));
  CMOVcc(32, second_address, Reg(ECX), CC::Z);
  EmitExtLoadHigh(second_register, second_address);
  m_cache.PutXReg(second_address);

  EmitAddrStep(pointer, ExtendedStep(word, EXT_N_BIT));
  EmitAddrStep(REG_AR3, ExtendedStep(word, EXT_M_BIT));
}

void DSPJitEmitter::ext_ld(u16 word)
{
  EmitLoadPair(word, Bits(word, 0, 1), AxHalf(0, Bit(word, 5)), AxHalf(1, Bit(word, 4)));
}

void DSPJitEmitter::ext_ldax(u16 word)
{
  const u32 r = Bit(word, 4);
  EmitLoadPair(word, Bit(word, 5), REG_AX0_H + r, REG_AX0_L + r);
}
}  // namespace DSP
