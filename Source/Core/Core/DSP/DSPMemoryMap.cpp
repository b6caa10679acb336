/*
 * Maps the DSP's 16-bit code and data addresses onto the arrays in CoreState, and sends the top of
 * the data space to the hardware registers. Code reads leave the state alone, but a data read may
 * change it, since some registers react to being read.
 */
#include "Core/DSP/DSPMemoryMap.h"

#include "Common/Log.h"
#include "Core/DSP/DSPCore.h"
#include "Core/DSP/DSPHWInterface.h"
#include "Core/DSP/InstructionSet.h"

namespace DSP::DSPMemoryMap
{
u16 ReadCodeMem(const CoreState& state, u16 address)
{
  if (address < IRAM_SIZE)
    return state.iram[address];
  if (address >= IROM_START && address < IROM_START + IROM_SIZE)
    return state.irom[address - IROM_START];
  LogError(LogType::DSP, "{:04x} DSP ERROR: Executing from invalid ({:04x}) memory", state.pc,
           address);
  return 0;
}

u16 PeekCode(const CoreState& state)
{
  return ReadCodeMem(state, state.pc);
}

u16 FetchCode(CoreState& state)
{
  const u16 word = PeekCode(state);
  ++state.pc;
  return word;
}

void SkipNextInstruction(CoreState& state)
{
  // The size comes from the decoded word, so both words of a long instruction are skipped; an
  // unknown word counts as one.
  state.pc += Decode(PeekCode(state)).size;
}

u16 ReadDataMem(CoreState& state, u16 address)
{
  if (address < DRAM_SIZE)
    return state.dram[address];
  // The lower bound is left to the DRAM test above. The modulo makes addresses COEF_SIZE apart
  // read the same coefficient.
  if (address < COEF_START + 2 * COEF_SIZE)
    return state.coef[address % COEF_SIZE];
  if (address >= HW_REGS_START)
    return DSPHWInterface::ReadHwReg(state, address);
  LogUnmappedRead(state, address);
  return 0;
}

void WriteDataMem(CoreState& state, u16 address, u16 value)
{
  if (address < DRAM_SIZE)
    state.dram[address] = value;
  else if (address >= HW_REGS_START)
    DSPHWInterface::WriteHwReg(state, address, value);
  else
    LogUnmappedWrite(state, address);
}

void LogUnmappedRead(const CoreState& state, u16 address)
{
  LogError(LogType::DSP, "{:04x} DSP ERROR: Read from UNKNOWN ({:04x}) memory", state.pc, address);
}

void LogUnmappedWrite(const CoreState& state, u16 address)
{
  LogError(LogType::DSP, "{:04x} DSP ERROR: Write to UNKNOWN ({:04x}) memory", state.pc, address);
}
}  // namespace DSP::DSPMemoryMap
