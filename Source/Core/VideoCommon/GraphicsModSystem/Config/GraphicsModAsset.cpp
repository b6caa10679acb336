#include "VideoCommon/GraphicsModSystem/Config/GraphicsModAsset.h"

#include "Common/Formats/Json.h"
#include "Common/Log.h"
#include "VideoCommon/Assets/JsonFields.h"

namespace
{
bool Refuse(std::string_view fault)
{
  LogError(LogType::Video, "Failed to load mod configuration file, specified asset {}", fault);
  return false;
}
}  // namespace

bool GraphicsModAsset::ReadDefinition(const picojson::object& object)
{
  if (!object.contains("name"))
    return Refuse("has no name");
  if (!VideoCommon::ReadOptionalString(object, "name", &asset_id))
    return Refuse("has a name that is not a string");

  if (!object.contains("data"))
    return Refuse(fmt::format("'{}' has no data", asset_id));
  const picojson::object* const files = Common::FindJsonMember<picojson::object>(object, "data");
  if (!files)
    return Refuse(fmt::format("'{}' has data that is not an object", asset_id));

  for (const auto& [kind, path] : *files)
  {
    if (!path.is<std::string>())
    {
      return Refuse(fmt::format("'{}' has data with a value for key '{}' that is not a string",
                                asset_id, kind));
    }
    data[kind] = path.get<std::string>();
  }
  return true;
}
