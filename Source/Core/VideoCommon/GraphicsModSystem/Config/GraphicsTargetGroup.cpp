#include "VideoCommon/GraphicsModSystem/Config/GraphicsTargetGroup.h"

#include "Common/Formats/Json.h"
#include "Common/Log.h"
#include "VideoCommon/Assets/JsonFields.h"

bool GraphicsTargetGroup::ReadDefinition(const picojson::object& object)
{
  if (!VideoCommon::ReadOptionalString(object, "name", &name))
  {
    LogError(LogType::Video,
             "Failed to load mod configuration file, specified group's name is not a string");
    return false;
  }
  if (!object.contains("targets"))
    return true;

  const picojson::array* const elements =
      Common::FindJsonMember<picojson::array>(object, "targets");
  if (!elements)
  {
    LogError(LogType::Video,
             "Failed to load mod configuration file, specified group's targets is not an array");
    return false;
  }
  for (const picojson::value& element : *elements)
  {
    if (!element.is<picojson::object>())
    {
      LogError(LogType::Video,
               "Failed to load shader configuration file, specified target is not a json object");
      return false;
    }
    std::optional<GraphicsTarget> target = ReadGraphicsTarget(element.get<picojson::object>());
    if (!target)
      return false;
    targets.push_back(std::move(*target));
  }
  return true;
}
