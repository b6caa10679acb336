#pragma once

#include <optional>
#include <string>
#include <variant>

#include "VideoCommon/Assets/JsonObject.h"
#include "VideoCommon/GraphicsModSystem/Config/FramebufferKey.h"
#include "VideoCommon/Registers/XFEnums.h"

// What in the emulated frame a mod can act on. Textures go by their names in the texture cache,
// letter for letter.

struct DrawStartedTarget
{
  bool operator==(const DrawStartedTarget&) const = default;
  std::string texture_name;
};

struct LoadTextureTarget
{
  bool operator==(const LoadTextureTarget&) const = default;
  std::string texture_name;
};

struct CreateTextureTarget
{
  bool operator==(const CreateTextureTarget&) const = default;
  std::string texture_name;
};

struct EFBTarget
{
  bool operator==(const EFBTarget&) const = default;
  FramebufferKey key;
};

struct XFBTarget
{
  bool operator==(const XFBTarget&) const = default;
  FramebufferKey key;
};

struct ProjectionTarget
{
  bool operator==(const ProjectionTarget&) const = default;
  std::optional<std::string> texture_name;  // none: every draw with that kind of projection
  ProjectionType kind = ProjectionType::Perspective;
};

using GraphicsTarget = std::variant<DrawStartedTarget, LoadTextureTarget, CreateTextureTarget,
                                    EFBTarget, XFBTarget, ProjectionTarget>;

/// Logs why when there is none.
std::optional<GraphicsTarget> ReadGraphicsTarget(const VideoCommon::JsonObject& object);
