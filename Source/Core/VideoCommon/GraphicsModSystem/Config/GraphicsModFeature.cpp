#include "VideoCommon/GraphicsModSystem/Config/GraphicsModFeature.h"

#include "Common/Log.h"
#include "VideoCommon/Assets/JsonFields.h"

bool GraphicsModFeature::ReadDefinition(const picojson::object& object)
{
  for (const auto& [key, text] : {std::pair{"group", &group}, std::pair{"action", &action}})
  {
    if (!VideoCommon::ReadOptionalString(object, key, text))
    {
      LogError(LogType::Video,
               "Failed to load mod configuration file, specified feature's {} is not a string",
               key);
      return false;
    }
  }
  if (const auto data = object.find("action_data"); data != object.end())
    action_data = data->second;
  return true;
}
