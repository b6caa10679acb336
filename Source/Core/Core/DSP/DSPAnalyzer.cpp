#include "Core/DSP/DSPAnalyzer.h"

#include <algorithm>

#include "Common/Log.h"
#include "Core/DSP/DSPCore.h"
#include "Core/DSP/DSPMemoryMap.h"
#include "Core/DSP/InstructionSet.h"

namespace DSP::DSPAnalyzer
{
using DSPMemoryMap::ReadCodeMem;

namespace
{
constexpr u16 ANY = 0xFFFF;

/// Ends at its first 0.
using Signature = std::array<u16, 7>;

constexpr Signature IDLE_SIGNATURES[] = {
    {0x26FC, 0x02C0, 0x8000, 0x029D, ANY},          // LRS AC0.M, @DMBH; ANDCF; JLZ
    {0x27FC, 0x03C0, 0x8000, 0x029D, ANY},          // the same with AC1.M
    {0x26FE, 0x02C0, 0x8000, 0x029C, ANY},          // LRS AC0.M, @CMBH; ANDCF; JLNZ
    {0x27FE, 0x03C0, 0x8000, 0x029C, ANY},          // the same with AC1.M
    {0x26FC, 0x02A0, 0x8000, 0x029C, ANY},          // LRS AC0.M, @DMBH; ANDF; JLNZ
    {0x27FC, 0x03A0, 0x8000, 0x029C, ANY},          // the same with AC1.M
    {0x00DE, 0xFFFE, 0x02C0, 0x8000, 0x029C, ANY},  // LR AC0.M, @CMBH; ANDCF; JLNZ
    {0x00DA, 0x0352, 0x8600, 0x0295, ANY},          // LR AX0.H, @0x0352; TSTAXH; JZ
};

constexpr u16 LOOP_OPCODES[] = {0x0040, 0x0060, 0x1000, 0x1100};

/// LR, SR, SI, the LRR and SRR families, LRS, SRSH and SRS.
constexpr u16 DATA_ACCESS_OPCODES[] = {0x00C0, 0x00E0, 0x1600, 0x1800, 0x1880, 0x1900, 0x1980,
                                       0x1A00, 0x1A80, 0x1B00, 0x1B80, 0x2000, 0x2800, 0x2C00};

bool IsOneOf(const DSPOpcodeTemplate& instruction, std::span<const u16> opcodes)
{
  return std::ranges::find(opcodes, instruction.opcode) != opcodes.end();
}

void MarkInstructions(CodeFlags& flags, const CoreState& state, u16 start, u16 end)
{
  for (u16 address = start; address < end;)
  {
    const DSPOpcodeTemplate* const instruction = LookupTemplate(ReadCodeMem(state, address));
    if (!instruction)
    {
      ++address;
      continue;
    }

    flags[address] |= CodeFlag::InstructionStart;
    if (IsOneOf(*instruction, LOOP_OPCODES))
    {
      // The body is the next instruction, or reaches to where the second word says.
      const u16 next = address + 1;
      flags[address] |= CodeFlag::LoopStart;
      flags[instruction->size == 2 ? ReadCodeMem(state, next) : next] |= CodeFlag::LoopEnd;
    }
    address += instruction->size;
    if (instruction->has_extension || IsOneOf(*instruction, DATA_ACCESS_OPCODES))
      flags[address] |= CodeFlag::CheckAfter;
  }
}

bool Matches(const Signature& signature, const CoreState& state, u16 address)
{
  for (const u16* word = signature.data(); *word != 0; ++word, ++address)
  {
    if (ReadCodeMem(state, address) != *word && *word != ANY)
      return false;
  }
  return true;
}

void MarkIdleLoops(CodeFlags& flags, const CoreState& state, u16 start, u16 end)
{
  for (std::size_t i = 0; i < std::size(IDLE_SIGNATURES); ++i)
  {
    for (u16 address = start; address < end; ++address)
    {
      if (!Matches(IDLE_SIGNATURES[i], state, address))
        continue;
      LogInfo(LogType::DSP, "Idle skip location found at {:02x} (sigNum:{})", address, i + 1);
      flags[address] |= CodeFlag::IdleSkip;
    }
  }
}

void ScanRange(CodeFlags& flags, const CoreState& state, u16 start, u16 end)
{
  MarkInstructions(flags, state, start, end);
  MarkIdleLoops(flags, state, start, end);
  LogInfo(LogType::DSP, "Finished analysis.");
}
}  // namespace

void AnalyzeCode(CodeFlags& flags, const CoreState& state)
{
  flags.fill(0);
  ScanRange(flags, state, 0, IRAM_SIZE);
  ScanRange(flags, state, IROM_START, IROM_START + IROM_SIZE);
}
}  // namespace DSP::DSPAnalyzer
