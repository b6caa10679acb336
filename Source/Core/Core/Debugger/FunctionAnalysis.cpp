#include "Core/Debugger/FunctionAnalysis.h"

#include <algorithm>
#include <bit>
#include <optional>

#include <fmt/format.h>

#include "Common/Debug/SymbolDatabase.h"
#include "Core/Core.h"
#include "Core/PowerPC/InstructionTable.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/System.h"

namespace PowerPC
{
namespace
{
constexpr u32 SIZE_LIMIT = 128000;

constexpr u32 BLR = 0x4E800020, BLRL = 0x4E800021, BCTR = 0x4E800420, BCTRL = 0x4E800421;
constexpr u32 RFI = 0x4C000064;

constexpr u32 CONDITIONAL_BRANCH = 16, BRANCH = 18;  // primary opcodes

std::optional<u32> GetBranchTarget(Instruction inst, u32 address)
{
  if (inst.OPCD != CONDITIONAL_BRANCH && inst.OPCD != BRANCH)
    return std::nullopt;
  const u32 offset = u32(inst.OPCD == BRANCH ? inst.LI : inst.BD) * 4;
  return inst.AA ? offset : address + offset;
}

/// Without immediates and displacements; the registers stay where they don't tell what the
/// instruction is.
u32 MaskRelocatable(Instruction inst)
{
  constexpr u32 PRIMARY = 0xFC000000, REGISTERS = 0x03FF0000;
  constexpr u32 SHORT_OPCODE = 0x3F, OPCODE_EXTENSION = 0x7C0;
  const u32 word = inst.word;
  const u32 op = inst.OPCD;
  const u32 short_opcode = word & SHORT_OPCODE;
  if (op == 4)
  {
    const bool extended = short_opcode == 0 || short_opcode == 8 || short_opcode == 16 ||
                          short_opcode == 21 || short_opcode == 22;
    return word & (PRIMARY | SHORT_OPCODE | (extended ? OPCODE_EXTENSION : 0));
  }
  if (op == 59)
    return word & (PRIMARY | SHORT_OPCODE | (word & 0x30 ? 0 : OPCODE_EXTENSION));
  if (op == 19 || op == 31 || op == 63)
    return word & (PRIMARY | 0x7FF);
  if (op == 7 || op == 8 || (op >= 10 && op <= 15) || (op >= 32 && op <= 55))
    return word & (PRIMARY | REGISTERS);
  return word & PRIMARY;
}
}  // namespace

u32 ComputeCodeChecksum(const Core::CPUThreadGuard& guard, u32 first, u32 last)
{
  MMU& mmu = guard.GetSystem().GetMMU();
  u32 hash = 0;
  const u32 count = first > last ? 0 : (last - first) / 4 + 1;
  for (u32 i = 0; i < count; ++i)
    hash = std::rotr(hash, 15) ^ MaskRelocatable(mmu.HostReadInstruction(guard, first + 4 * i));
  return hash;
}

bool AnalyzeFunction(const Core::CPUThreadGuard& guard, u32 start, Common::Symbol& symbol,
                     u32 max_size)
{
  if (symbol.name.empty())
    symbol.SetName(fmt::format("zz_{:08x}_", start));
  if (symbol.analyzed)
    return true;
  if (max_size != 0 && max_size < 4)
    return false;

  symbol.calls.clear();
  symbol.flags = Common::Symbol::LEAF;
  u32 farthest_target = start;
  bool straight = true;

  const auto finish = [&](u32 end)
  {
    symbol.address = start;
    symbol.size = end - start;
    symbol.hash = ComputeCodeChecksum(guard, start, end - 4);
    if (straight)
      symbol.flags |= Common::Symbol::STRAIGHT;
    symbol.analyzed = true;
    return true;
  };

  for (u32 address = start; address - start < SIZE_LIMIT - 4; address += 4)
  {
    if (!HostIsInstructionRAMAddress(guard, address))
      return false;
    if (max_size != 0 && address - start + 4 > max_size)
      return finish(address);

    const InstructionFetch fetch = guard.GetSystem().GetMMU().TryFetchInstruction(address);
    if (!fetch.valid || !IsKnownInstruction(fetch.word))
      return false;

    const Instruction inst = fetch.word;
    const u32 word = inst.word;
    if (word == BLR || word == RFI)
    {
      // What stands behind a return belongs to the function if it is jumped to.
      if (address >= farthest_target)
        return finish(address + 4);
    }
    else if (word == BLRL || word == BCTR || word == BCTRL)
    {
      symbol.flags &= ~Common::Symbol::LEAF;
      symbol.flags |= Common::Symbol::INDIRECT_CALLS;
    }
    else if (const std::optional<u32> target = GetBranchTarget(inst, address))
    {
      if (inst.LK || *target < start || (max_size != 0 && *target >= start + max_size))
      {
        symbol.calls.push_back({*target, address});
        symbol.flags &= ~Common::Symbol::LEAF;
      }
      else if (inst.OPCD == CONDITIONAL_BRANCH)
      {
        straight = false;
        farthest_target = std::max(farthest_target, *target);
      }
    }
  }
  return false;
}
}  // namespace PowerPC
