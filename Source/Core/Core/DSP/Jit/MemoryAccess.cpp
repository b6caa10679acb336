/*
 * Emits reads and writes of data memory and reads of code memory. An address in a register is
 * sorted by comparisons at run time, a constant one while compiling. RAM and coefficients are
 * accessed directly, hardware registers through helpers of the host. Words read arrive in AX, and
 * a write at run time expects its address in RAX.
 */
#include "Core/DSP/DSPMemoryMap.h"
#include "Core/DSP/Jit/DSPJitEmitter.h"

namespace DSP
{
using namespace X64;

u16 DSPJitEmitter::ReadHwRegHelper(DSPJitEmitter* jit, u32 address) noexcept
{
  const u16 value = DSPMemoryMap::ReadDataMem(jit->core->g_dsp, u16(address));
  jit->NoteWhetherToLeave();
  return value;
}

void DSPJitEmitter::WriteHwRegHelper(DSPJitEmitter* jit, u32 address, u32 value) noexcept
{
  DSPMemoryMap::WriteDataMem(jit->core->g_dsp, u16(address), u16(value));
  jit->NoteWhetherToLeave();
}

void DSPJitEmitter::NoteWhetherToLeave()
{
  // Tells the block to stop early: stale blocks and pending exceptions are dealt with in
  // `Dispatch`, between blocks.
  m_must_leave = m_blocks_are_stale || core->g_dsp.pending_exceptions != 0;
}

void DSPJitEmitter::EmitReadThroughHost(X64Reg address)
{
  m_calls_host = true;
  m_cache.PushRegs();
  CallHostObjReg(&ReadHwRegHelper, this, address);
  m_cache.PopPushedRegs();
}

void DSPJitEmitter::EmitWriteThroughHost(X64Reg value)
{
  m_calls_host = true;
  m_cache.PushRegs();
  CallHostObjRegReg(&WriteHwRegHelper, this, RAX, value);
  m_cache.PopPushedRegs();
}

void DSPJitEmitter::EmitReadWordOf(const u16* memory, u32 size, X64Reg address)
{
  // The size must be a power of two. If it is 0x800, address 0x1003 reads word 3. Both RCX and the
  // address register are overwritten, so they must differ.
  AND(32, Reg(address), Imm32(size - 1));
  MOV(64, Reg(RCX), AddressOf(memory));
  MOVZX(32, 16, EAX, Mem(RCX, address, 2));
}

void DSPJitEmitter::EmitReadDataMem(X64Reg address)
{
  CMP(16, Reg(address), Imm16(DRAM_SIZE));
  const PendingJump not_dram = J_CC(CC::AE);
  EmitReadWordOf(core->g_dsp.dram, DRAM_SIZE, address);
  const PendingJump dram_done = J(Jump::Near);

  SetJumpTarget(not_dram);
  CMP(16, Reg(address), Imm16(COEF_START + 2 * COEF_SIZE));
  const PendingJump not_coef = J_CC(CC::AE);
  EmitReadWordOf(core->g_dsp.coef, COEF_SIZE, address);
  const PendingJump coef_done = J(Jump::Near);

  SetJumpTarget(not_coef);
  // Only this path changes where the cache keeps registers. The merge restores the layout that the
  // two direct paths still have when all three meet.
  DSPJitRegCache snapshot(m_cache);
  EmitReadThroughHost(address);
  m_cache.FlushRegs(snapshot);

  SetJumpTarget(dram_done);
  SetJumpTarget(coef_done);
}

void DSPJitEmitter::EmitReadDataMemImm(u16 address)
{
  const CoreState& state = core->g_dsp;
  if (address < COEF_START + 2 * COEF_SIZE)
  {
    const u16* const word =
        address < DRAM_SIZE ? &state.dram[address] : &state.coef[address % COEF_SIZE];
    MOV(64, Reg(RDX), AddressOf(word));
    MOVZX(32, 16, EAX, Mem(RDX));
  }
  else if (address >= HW_REGS_START)
  {
    MOV(32, Reg(EDX), Imm32(address));
    EmitReadThroughHost(RDX);
  }
  else
  {
    // Logged once when the block is compiled, not at each read, which just yields zero.
    DSPMemoryMap::LogUnmappedRead(state, address);
    XOR(32, Reg(EAX), Reg(EAX));
  }
}

void DSPJitEmitter::EmitWriteDataMem(X64Reg value)
{
  // Compares 32 bits, so the address must be zero-extended. Everything beyond the RAM,
  // coefficients included, goes to the host.
  CMP(32, Reg(EAX), Imm32(DRAM_SIZE));
  const PendingJump not_dram = J_CC(CC::AE);
  MOV(64, Reg(RCX), AddressOf(core->g_dsp.dram));
  MOV(16, Mem(RCX, RAX, 2), Reg(value));
  const PendingJump done = J(Jump::Near);

  SetJumpTarget(not_dram);
  DSPJitRegCache snapshot(m_cache);
  EmitWriteThroughHost(value);
  m_cache.FlushRegs(snapshot);
  SetJumpTarget(done);
}

void DSPJitEmitter::EmitWriteDataMemImm(u16 address, X64Reg value)
{
  if (address < DRAM_SIZE)
  {
    MOV(64, Reg(RDX), AddressOf(&core->g_dsp.dram[address]));
    MOV(16, Mem(RDX), Reg(value));
  }
  else if (address >= HW_REGS_START)
  {
    MOV(32, Reg(EAX), Imm32(address));
    EmitWriteThroughHost(value);
  }
  else
  {
    // No code is emitted, so the write has no effect at run time.
    DSPMemoryMap::LogUnmappedWrite(core->g_dsp, address);
  }
}

/// Unlike the interpreter, finds the ROM at every address above the RAM.
void DSPJitEmitter::EmitReadCodeMem(X64Reg address)
{
  CMP(16, Reg(address), Imm16(IRAM_SIZE));
  const PendingJump rom = J_CC(CC::AE);
  EmitReadWordOf(core->g_dsp.iram, IRAM_SIZE, address);
  const PendingJump done = J();
  SetJumpTarget(rom);
  EmitReadWordOf(core->g_dsp.irom, IROM_SIZE, address);
  SetJumpTarget(done);
}
}  // namespace DSP
