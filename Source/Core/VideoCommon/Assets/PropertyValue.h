#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "Common/Types.h"
#include "VideoCommon/Assets/JsonObject.h"

namespace VideoCommon
{
enum class PropertyKind : u8
{
  Int,
  Int2,
  Int3,
  Int4,
  Float,
  Float2,
  Float3,
  Float4,
  Bool,
  // Of shaders only:
  RGB,
  RGBA,
};

struct PropertyKindInfo
{
  std::string_view name;         // in the files
  std::string_view scalar_type;  // in shader text
  u32 components;
};
const PropertyKindInfo& GetPropertyKindInfo(PropertyKind kind);
/// By its name in lower case.
std::optional<PropertyKind> FindPropertyKind(std::string_view name);

/// What a material gives to a property of its shader, or the shader's default for it.
struct PropertyValue
{
  PropertyKind kind = PropertyKind::Int;
  /// As in a slot of the uniform buffer: integers, the bits of floats or 1 for true, then zeros.
  std::array<u32, 4> components{};
};

/// Who is named when a value doesn't fit its kind.
struct PropertyOwner
{
  const std::string& asset_id;
  std::string attribute;  // "material has attribute", say
  PropertyKind last_kind;
};

/// Logs why when there is no value.
std::optional<PropertyValue> ReadPropertyValue(const PropertyOwner& owner,
                                               std::string_view kind_name,
                                               const picojson::value& json);
}  // namespace VideoCommon
