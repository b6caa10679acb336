#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "Common/Types.h"

namespace Core
{
class CPUThreadGuard;
}

namespace HLE
{
/// Where the arguments of a guest's print function are.
enum class ArgumentSource : u32
{
  Registers = 0,  // and then on the stack, as for any call
  VaList = 1,     // in the va_list that the register behind the format points to
};

/// Takes a call's arguments one after the other, as the guest's calling convention places them.
class GuestArgumentReader
{
public:
  GuestArgumentReader(const Core::CPUThreadGuard& guard, u32 format_register,
                      ArgumentSource source);

  u32 NextU32();
  u64 NextU64();
  double NextDouble();
  std::string NextString(std::optional<u32> max_length);
  std::u16string NextU16String(std::optional<u32> max_length);

private:
  u32 GetGPR(u32 index) const;
  double GetFPR(u32 index) const;
  template <typename T>
  T NextOnStack();

  const Core::CPUThreadGuard& m_guard;
  const ArgumentSource m_source;
  u32 m_next_gpr;
  u32 m_next_fpr = 1;
  u32 m_stack;
  u32 m_save_area = 0;  // of a va_list: where the guest has put the registers
};

/// What the guest's printf would print. The text stays in the guest's encoding, Shift-JIS.
std::string ConvertGuestPrintf(GuestArgumentReader& reader, std::string_view format);

/// The same for the call at hand, whose format a register points to.
std::string FormatGuestString(const Core::CPUThreadGuard& guard, u32 format_register,
                              ArgumentSource source);
}  // namespace HLE
