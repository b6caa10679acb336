/*
 * Disassembles DSP code into text lines and keeps two indexes, from line to address and back.
 * BuildSymbols extends all three containers together, so that line numbers agree between them, and
 * ClearSymbols must empty them together.
 */
#include "Core/HW/DSPLLE/DSPSymbols.h"

#include "Common/Log.h"
#include "Core/DSP/DSPCore.h"
#include "Core/DSP/DSPDisassembler.h"

namespace DSP
{
void DSPSymbols::ClearSymbols()
{
  m_lines.clear();
  m_address_of_line.clear();
  m_line_of_address.clear();
}

void DSPSymbols::BuildSymbols(const CoreState& state, u16 start, u16 end)
{
  // The start alone chooses the memory, so a range must not run from one into the other.
  const std::span<const u16> words =
      start < IROM_START ? std::span(state.iram, IRAM_SIZE) : std::span(state.irom, IROM_SIZE);
  const DSPDisassembler disassembler;
  for (u16 next = start; next < end;)
  {
    // DisassembleOne moves `next` past the instruction. If one at 0x0010 takes two words, `next`
    // becomes 0x0012 and 0x0011 gets no entry.
    const u16 address = next;
    std::string text;
    if (!disassembler.DisassembleOne(words, next, text))
    {
      LogError(LogType::DSP, "disasm failed at {:04x}", next);
      // Lines added before the failure stay, and the rest of the range is left out.
      return;
    }
    // Must precede the push_back calls: the size is still the index of the new line. The hint at
    // the end suits ascending addresses.
    m_line_of_address.insert_or_assign(m_line_of_address.end(), address, u32(m_lines.size()));
    m_address_of_line.push_back(address);
    m_lines.push_back(std::move(text));
  }
}

std::optional<u16> DSPSymbols::GetAddressOfLine(u32 line) const
{
  return line < m_address_of_line.size() ? std::optional(m_address_of_line[line]) : std::nullopt;
}

std::optional<u32> DSPSymbols::GetLineOfAddress(u16 address) const
{
  const auto found = m_line_of_address.find(address);
  return found != m_line_of_address.end() ? std::optional(found->second) : std::nullopt;
}
}  // namespace DSP
