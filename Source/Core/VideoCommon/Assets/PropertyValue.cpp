/*
 * Turns a JSON value and the name of its kind into a `PropertyValue`. `ReadPropertyValue` looks
 * the name up in a table, checks that the kind is allowed and that the JSON has the right shape,
 * then stores each number as 32 raw bits. The row number in the table is the enum's value, so both
 * must keep the same order.
 */
#include "VideoCommon/Assets/PropertyValue.h"

#include <bit>

#include "VideoCommon/Assets/JsonFields.h"

namespace VideoCommon
{
namespace
{
/// In the order of `PropertyKind`.
constexpr PropertyKindInfo KINDS[] = {
    {"int", "int", 1},     {"int2", "int", 2},     {"int3", "int", 3},     {"int4", "int", 4},
    {"float", "float", 1}, {"float2", "float", 2}, {"float3", "float", 3}, {"float4", "float", 4},
    {"bool", "bool", 1},   {"rgb", "float", 3},    {"rgba", "float", 4},
};
// Catches a missing or extra row, but not two that are swapped.
static_assert(std::size(KINDS) == std::size_t(PropertyKind::RGBA) + 1);

/// What is wrong with a value that is to be so many numbers, as the end of a sentence.
std::optional<std::string> FindMismatch(const picojson::value& json, u32 count)
{
  // A single number stands bare, so `[5]` is refused for "int", while "int2" needs an array such
  // as `[5, 6]`.
  if (count == 1)
  {
    if (!json.is<double>())
      return "where a double was expected but not provided.";
    return std::nullopt;
  }
  if (!json.is<picojson::array>())
    return "where an array was expected but not provided.";
  if (json.get<picojson::array>().size() != count)
    return fmt::format("with incorrect number of elements, expected {}", count);
  if (!AreAll<double>(json.get<picojson::array>()))
    return "where all elements are not of type double.";
  return std::nullopt;
}

u32 ToComponent(const PropertyKindInfo& info, double number)
{
  // Either way the result is a bit pattern: -1 as an int gives 0xFFFFFFFF, and 1 as a float gives
  // 0x3F800000.
  return info.scalar_type == "int" ? u32(Common::SaturatingCast<s32>(number))
                                   : std::bit_cast<u32>(float(number));
}
}  // namespace

const PropertyKindInfo& GetPropertyKindInfo(PropertyKind kind)
{
  return KINDS[std::size_t(kind)];
}

std::optional<PropertyKind> FindPropertyKind(std::string_view name)
{
  const auto found = std::ranges::find(KINDS, name, &PropertyKindInfo::name);
  // "float2" is found at row 5 and so becomes `PropertyKind(5)`. The match is exact, including
  // case.
  return found != std::end(KINDS) ? std::optional(PropertyKind(found - KINDS)) : std::nullopt;
}

std::optional<PropertyValue> ReadPropertyValue(const PropertyOwner& owner,
                                               std::string_view kind_name,
                                               const picojson::value& json)
{
  const std::optional<PropertyKind> kind = FindPropertyKind(kind_name);
  // The comparison relies on the enum's order. A bool is checked here because `FindMismatch`
  // accepts only numbers.
  if (!kind || *kind > owner.last_kind || (*kind == PropertyKind::Bool && !json.is<bool>()))
  {
    LogError(LogType::Video,
             "Asset '{}' failed to parse the json, value is not valid for type '{}'",
             owner.asset_id, kind_name);
    return std::nullopt;
  }
  // True becomes 1 in the first component, and the others are zero.
  if (*kind == PropertyKind::Bool)
    return PropertyValue{*kind, {json.get<bool>()}};

  const PropertyKindInfo& info = GetPropertyKindInfo(*kind);
  if (const std::optional<std::string> mismatch = FindMismatch(json, info.components))
  {
    LogError(LogType::Video, "Asset id '{}' {} {}", owner.asset_id, owner.attribute, *mismatch);
    return std::nullopt;
  }
  PropertyValue value{*kind};
  for (std::size_t i = 0; i < info.components; ++i)
  {
    const picojson::value& number = info.components == 1 ? json : json.get(i);
    value.components[i] = ToComponent(info, number.get<double>());
  }
  return value;
}
}  // namespace VideoCommon
