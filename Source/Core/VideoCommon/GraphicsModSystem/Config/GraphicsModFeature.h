#pragma once

#include <string>

#include <picojson.h>

/// Applies an action to a group of targets.
struct GraphicsModFeature
{
  /// Logs why when it fails.
  bool ReadDefinition(const picojson::object& object);

  std::string group;
  std::string action;
  picojson::value action_data;  // only the action knows what it means
};
