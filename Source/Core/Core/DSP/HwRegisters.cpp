/*
 * Holds the table of known hardware registers and answers two questions from it: whether a low
 * byte has a name, and how to print a full address. Both go through Find, a linear search that
 * gives null for an unlisted index. The table is constant, so the pointers that Find returns stay
 * valid.
 */
#include "Core/DSP/HwRegisters.h"

#include <algorithm>

#include <fmt/core.h>

namespace DSP
{
namespace
{
struct NamedHwRegister
{
  u8 index;
  const char* name;
  // A row that gives no description gets its name here, so the pointer is set for the coefficients
  // too.
  const char* description = name;
};

// A register left out of this table is printed as a number, and DSPHWInterface logs an error when
// an access to it falls through to hw_regs.
constexpr NamedHwRegister NAMED_HW_REGISTERS[] = {
    {0xA0, "COEF_A1_0"},
    {0xA1, "COEF_A2_0"},
    {0xA2, "COEF_A1_1"},
    {0xA3, "COEF_A2_1"},
    {0xA4, "COEF_A1_2"},
    {0xA5, "COEF_A2_2"},
    {0xA6, "COEF_A1_3"},
    {0xA7, "COEF_A2_3"},
    {0xA8, "COEF_A1_4"},
    {0xA9, "COEF_A2_4"},
    {0xAA, "COEF_A1_5"},
    {0xAB, "COEF_A2_5"},
    {0xAC, "COEF_A1_6"},
    {0xAD, "COEF_A2_6"},
    {0xAE, "COEF_A1_7"},
    {0xAF, "COEF_A2_7"},
    {DSCR, "DSCR", "DSP DMA Control Reg"},
    {DSBL, "DSBL", "DSP DMA Block Length"},
    {DSPA, "DSPA", "DSP DMA DMEM Address"},
    {DSMAH, "DSMAH", "DSP DMA Mem Address H"},
    {DSMAL, "DSMAL", "DSP DMA Mem Address L"},
    {FORMAT, "FORMAT", "Accelerator sample format"},
    {ACDRAW, "ACDRAW", "Accelerator raw read/write from ARAM"},
    {ACSAH, "ACSAH", "Accelerator start address H"},
    {ACSAL, "ACSAL", "Accelerator start address L"},
    {ACEAH, "ACEAH", "Accelerator end address H"},
    {ACEAL, "ACEAL", "Accelerator end address L"},
    {ACCAH, "ACCAH", "Accelerator current address H"},
    {ACCAL, "ACCAL", "Accelerator current address L"},
    {PRED_SCALE, "PRED_SCALE", "ADPCM predictor and scale"},
    {YN1, "YN1", "ADPCM output history Y[N - 1]"},
    {YN2, "YN2", "ADPCM output history Y[N - 2]"},
    {ACDSAMP, "ACDSAMP", "Accelerator processed sample read from ARAM or ACIN"},
    {GAIN, "GAIN", "Gain"},
    {ACIN, "ACIN", "Accelerator MMIO PCM input value"},
    {AMDM, "AMDM", "ARAM DMA Request Mask"},
    {DIRQ, "DIRQ", "DSP IRQ Request"},
    {DMBH, "DMBH", "DSP Mailbox H"},
    {DMBL, "DMBL", "DSP Mailbox L"},
    {CMBH, "CMBH", "CPU Mailbox H"},
    {CMBL, "CMBL", "CPU Mailbox L"},
};

const NamedHwRegister* Find(u8 index)
{
  const auto found = std::ranges::find(NAMED_HW_REGISTERS, index, &NamedHwRegister::index);
  return found == std::end(NAMED_HW_REGISTERS) ? nullptr : found;
}
}  // namespace

bool IsNamedHwRegister(u8 index)
{
  return Find(index) != nullptr;
}

std::string HwRegName(u16 value)
{
  // The range is tested before the address is cut to its low byte; otherwise 0x12C9 would be taken
  // for DSCR. 0xFFC9 gives "DSCR", while 0xFFC8 has no row and gives "0xffc8".
  if (const NamedHwRegister* const named = value >= 0xFF00 ? Find(u8(value)) : nullptr)
    return named->name;
  return fmt::format("0x{:04x}", value);
}
}  // namespace DSP
