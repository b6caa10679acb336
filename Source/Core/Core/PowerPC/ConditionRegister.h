#pragma once

#include <array>

#include "Common/Types.h"

namespace PowerPC
{
/// The bits of a 4-bit condition field.
constexpr u32 CR_SO = 1;
constexpr u32 CR_EQ = 2;
constexpr u32 CR_GT = 4;
constexpr u32 CR_LT = 8;

/// The encoding of each 4-bit field value. Recompiled code embeds the table's address.
inline constexpr std::array<u64, 16> CR_FIELD_ENCODINGS = []
{
  std::array<u64, 16> table{};
  for (u64 flags = 0; flags < 16; ++flags)
  {
    table[flags] = u64(!(flags & CR_GT)) << 63 | u64((flags & CR_LT) != 0) << 62 |
                   u64((flags & CR_SO) != 0) << 59 | u64(1) << 32 | u64(!(flags & CR_EQ));
  }
  return table;
}();

/// The eight condition fields, each as a 64-bit value from which one instruction tests any flag:
/// GT: greater than zero; EQ: the low 32 bits are zero; SO: bit 59; LT: bit 62.
/// A result, sign-extended, is such a value already, but for SO.
struct ConditionRegister
{
  std::array<u64, 8> fields{};

  static constexpr u64 EncodeResult(u32 result, bool summary_overflow)
  {
    const u64 value = result ? u64(s64(s32(result))) : u64(1) << 63;
    return (value & ~(u64(1) << 59)) | u64(summary_overflow) << 59;
  }

  static constexpr u32 Decode(u64 value)
  {
    return (s64(value) > 0 ? CR_GT : 0) | (u32(value) == 0 ? CR_EQ : 0) |
           (value >> 59 & 1 ? CR_SO : 0) | (value >> 62 & 1 ? CR_LT : 0);
  }

  u32 GetField(u32 field) const { return Decode(fields[field]); }
  void SetField(u32 field, u32 flags) { fields[field] = CR_FIELD_ENCODINGS[flags]; }

  /// Bits count from the highest, as in the instructions: 0 is LT of field 0.
  bool GetBit(u32 bit) const { return GetField(bit / 4) >> (3 - bit % 4) & 1; }
  void SetBit(u32 bit, bool value)
  {
    const u32 mask = CR_LT >> (bit % 4);
    SetField(bit / 4, (GetField(bit / 4) & ~mask) | (value ? mask : 0));
  }

  /// The 32-bit register that the guest sees.
  u32 Pack() const
  {
    u32 word = 0;
    for (u32 field = 0; field < 8; ++field)
      word = word << 4 | GetField(field);
    return word;
  }
  void Unpack(u32 word)
  {
    for (u32 field = 0; field < 8; ++field)
      SetField(field, word >> (28 - 4 * field) & 0xF);
  }
};
static_assert(sizeof(ConditionRegister) == 64);
}  // namespace PowerPC
