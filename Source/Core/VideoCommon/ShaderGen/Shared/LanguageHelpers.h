#pragma once

#include <source_location>
#include <string>
#include <string_view>

#include "Common/EnumMap.h"
#include "VideoCommon/Gfx/APIType.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"

/// Defines `bitfieldExtract` for a host that lacks it.
void WriteBitfieldExtractHelpers(ShaderCode& out, HostShaderFlags host);
/// Defines `pelorin_isnan`.
void WriteIsNanHelper(ShaderCode& out, APIType api);

/// The expression that reads a register's field from the word `source`, so that a field's place is
/// known only to its register: `BitfieldExtractExpr(&GenMode::last_tev_stage, "bpmem_genmode")`.
template <typename Field, typename Register>
std::string BitfieldExtractExpr(Field Register::*, std::string_view source)
{
  return fmt::format("bitfieldExtract({}({}), {}, {})", Field::IS_SIGNED ? "int" : "uint", source,
                     Field::FIRST_BIT, Field::WIDTH);
}

/// The same for a field that is tested where it stands.
template <typename Field, typename Register>
constexpr u32 BitfieldMask(Field Register::*)
{
  return Field::MASK;
}

/// Chooses one statement by the value of `variable`, among the values from `first` up to but not
/// including `end`. It is a balanced tree of ifs, which drivers compile better than a switch.
template <typename Text, auto last>
void WriteSwitch(ShaderCode& out, std::string_view variable,
                 const Common::EnumMap<Text, last>& statements, int indent, u32 first = 0,
                 u32 end = u32(last) + 1)
{
  if (end - first == 1)
  {
    const auto value = decltype(last)(first);
    out.Write("{:{}}{}  // {}\n", "", indent, statements[value], value);
    return;
  }
  const u32 middle = first + (end - first) / 2;
  out.Write("{:{}}if ({} < {}u) {{\n", "", indent, variable, middle);
  WriteSwitch(out, variable, statements, indent + 2, first, middle);
  out.Write("{:{}}}} else {{\n", "", indent);
  WriteSwitch(out, variable, statements, indent + 2, middle, end);
  out.Write("{:{}}}}\n", "", indent);
}

/// Raises the assertion alert for a UID that the hardware has no meaning for; the text goes on.
void AlertInvalidUid(const char* condition, const char* generator,
                     std::source_location place = std::source_location::current());
