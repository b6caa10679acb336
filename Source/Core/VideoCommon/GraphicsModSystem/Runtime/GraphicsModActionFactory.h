#pragma once

#include <memory>
#include <string_view>

#include "VideoCommon/Assets/JsonObject.h"
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModAction.h"

namespace VideoCommon
{
class CustomAssetLibrary;
}

/// Null for an unknown name, and for data that the action can't use.
std::unique_ptr<GraphicsModAction> CreateGraphicsModAction(
    std::string_view name, const picojson::value& data,
    std::shared_ptr<VideoCommon::CustomAssetLibrary> library);
