#pragma once

#include "Common/Types.h"

namespace PowerPC
{
/// One instruction word. The fields have the names of the architecture's manuals; those of one line
/// share their place under the names that different forms give it.
union Instruction
{
  constexpr Instruction() : word(0) {}
  constexpr Instruction(u32 word_) : word(word_) {}

  u32 word;

  // clang-format off
  struct { u32 : 26, OPCD : 6; };               // primary opcode
  struct { u32 : 1, XO10 : 10; };               // extended opcode of tables 4, 19, 31 and 63
  struct { u32 : 1, XO5 : 5; };                 // of table 59 and of the A-form
  struct { u32 Rc : 1; };                       // record bit: updates CR0 or CR1
  struct { u32 LK : 1, AA : 1; };               // branches: link, absolute address
  struct { u32 : 10, OE : 1; };                 // updates XER[OV] and XER[SO]

  struct { u32 : 21, RD : 5; };
  struct { u32 : 21, RS : 5; };
  struct { u32 : 16, RA : 5; };
  struct { u32 : 11, RB : 5; };
  struct { u32 : 21, FD : 5; };
  struct { u32 : 21, FS : 5; };
  struct { u32 : 16, FA : 5; };
  struct { u32 : 11, FB : 5; };
  struct { u32 : 6, FC : 5; };

  struct { s32 SIMM : 16; };
  struct { u32 UIMM : 16; };

  struct { u32 : 11, SH : 5; };                 // rotates: shift, mask begin, mask end
  struct { u32 : 6, MB : 5; };
  struct { u32 : 1, ME : 5; };

  struct { u32 : 21, BO : 5; };                 // branches: condition, CR bit
  struct { u32 : 16, BI : 5; };
  struct { s32 : 2, BD : 14; };                 // displacements, in words
  struct { s32 : 2, LI : 24; };

  struct { u32 : 23, CRFD : 3; };               // CR fields
  struct { u32 : 18, CRFS : 3; };
  struct { u32 : 21, CRBD : 5; };               // CR bits, 0 is the highest
  struct { u32 : 16, CRBA : 5; };
  struct { u32 : 11, CRBB : 5; };
  struct { u32 : 12, CRM : 8; };                // mtcrf: field 0 is the highest bit
  struct { u32 : 21, L : 1; };                  // compares: 64-bit operands

  struct { u32 : 16, SR : 4; };
  struct { u32 : 21, TO : 5; };                 // traps
  struct { u32 : 11, NB : 5; };                 // lswi, stswi
  struct { u32 : 17, FM : 8; };                 // mtfsf: field 0 is the highest bit
  struct { u32 : 12, IMM : 4; };                // mtfsfi

  struct { s32 SIMM_12 : 12; };                 // quantized loads and stores: displacement,
  struct { u32 : 12, I : 3, W : 1; };           // quantization register, one value only
  struct { u32 : 7, IX : 3, WX : 1; };          // the same of the indexed forms
  // clang-format on

  /// The special-purpose register of mfspr, mtspr and mftb, whose halves stand swapped in the word.
  constexpr u32 SPR() const { return ((word >> 16) & 0x1F) | ((word >> 6) & 0x3E0); }

  /// Ones from bit MB to bit ME, around the end of the word if need be. Bit 0 is the highest.
  u32 RotateMask() const
  {
    const u32 mask = (0xFFFFFFFFu >> MB) ^ (0x7FFFFFFFu >> ME);
    return MB <= ME ? mask : ~mask;
  }

  friend constexpr bool operator==(Instruction a, Instruction b) { return a.word == b.word; }
};
static_assert(sizeof(Instruction) == sizeof(u32));
}  // namespace PowerPC
