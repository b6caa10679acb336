#pragma once

#include <string>
#include <vector>

#include "VideoCommon/GraphicsModSystem/Config/GraphicsTarget.h"

/// Targets under one name, by which the features of any mod can refer to them.
struct GraphicsTargetGroup
{
  /// Logs why when it fails.
  bool ReadDefinition(const VideoCommon::JsonObject& object);

  std::string name;
  std::vector<GraphicsTarget> targets;
};
