/*
 * Turns the name of an action and its JSON data into the action object. The name is compared with
 * a fixed list, letter for letter, and the data is used only for the names that take any. The
 * asset library is passed on to the custom pipeline alone.
 */
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModActionFactory.h"

#include <utility>

#include "Common/Formats/Json.h"
#include "VideoCommon/GraphicsModSystem/Runtime/Actions/CustomPipelineAction.h"
#include "VideoCommon/GraphicsModSystem/Runtime/Actions/MoveAction.h"
#include "VideoCommon/GraphicsModSystem/Runtime/Actions/PrintAction.h"
#include "VideoCommon/GraphicsModSystem/Runtime/Actions/ScaleAction.h"
#include "VideoCommon/GraphicsModSystem/Runtime/Actions/SkipAction.h"

namespace
{
/// What is missing or no number is 0.
Common::Vec3 ReadCoordinates(const picojson::value& data)
{
  if (!data.is<picojson::object>())
    return {};
  const auto read = [&](const std::string& key)
  {
    // With {"X": 1.5, "Y": "2"} the result is (1.5, 0, 0): Y is a string and Z is missing, so both
    // lookups give null. The default is 0 for "scale" as well, not 1.
    const double* const number = Common::FindJsonMember<double>(data.get<picojson::object>(), key);
    return number ? float(*number) : 0.0f;
  };
  return {read("X"), read("Y"), read("Z")};
}
}  // namespace

std::unique_ptr<GraphicsModAction> CreateGraphicsModAction(
    std::string_view name, const picojson::value& data,
    std::shared_ptr<VideoCommon::CustomAssetLibrary> library)
{
  if (name == "print")
    return std::make_unique<PrintAction>();
  if (name == "skip")
    return std::make_unique<SkipAction>();
  if (name == "move")
    return std::make_unique<MoveAction>(ReadCoordinates(data));
  if (name == "scale")
    return std::make_unique<ScaleAction>(ReadCoordinates(data));
  if (name == "custom_pipeline")
    return CustomPipelineAction::Create(data, std::move(library));
  return nullptr;
}
