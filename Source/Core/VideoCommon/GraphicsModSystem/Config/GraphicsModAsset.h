#pragma once

#include <string>

#include "VideoCommon/Assets/AssetFileMap.h"
#include "VideoCommon/Assets/JsonObject.h"

/// Files that a mod brings, under the id by which actions and other assets refer to them.
struct GraphicsModAsset
{
  /// Logs why when it fails.
  bool ReadDefinition(const VideoCommon::JsonObject& object);

  std::string asset_id;
  VideoCommon::AssetFileMap data;  // the paths as the mod gives them
};
