#pragma once

#include <string>

#include "Common/Types.h"

namespace DSP
{
/// The low bytes of the addresses of the hardware registers.
enum HwRegister : u8
{
  COEF_A1_0 = 0xA0,  // the first of eight pairs
  DSCR = 0xC9,
  DSBL = 0xCB,
  DSPA = 0xCD,
  DSMAH = 0xCE,
  DSMAL = 0xCF,
  FORMAT = 0xD1,
  ACDRAW = 0xD3,
  ACSAH = 0xD4,
  ACSAL = 0xD5,
  ACEAH = 0xD6,
  ACEAL = 0xD7,
  ACCAH = 0xD8,
  ACCAL = 0xD9,
  PRED_SCALE = 0xDA,
  YN1 = 0xDB,
  YN2 = 0xDC,
  ACDSAMP = 0xDD,
  GAIN = 0xDE,
  ACIN = 0xDF,
  AMDM = 0xEF,
  DIRQ = 0xFB,
  DMBH = 0xFC,
  DMBL = 0xFD,
  CMBH = 0xFE,
  CMBL = 0xFF,
};

/// Whether something is known of the register with this low byte.
bool IsNamedHwRegister(u8 index);

/// The name of the register at 0xFFA0 to 0xFFFF; for all else, the value in hexadecimal.
std::string HwRegName(u16 value);
}  // namespace DSP
