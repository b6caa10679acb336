#include "VideoCommon/GraphicsModSystem/Config/GraphicsTarget.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "Common/Formats/Json.h"
#include "Common/Log.h"
#include "Common/Text.h"

namespace
{
constexpr std::string_view EFB_PREFIX = "efb1";
constexpr std::string_view XFB_PREFIX = "xfb1";

std::nullopt_t RefuseOption(std::string_view key, std::string_view fault)
{
  LogError(LogType::Video, "Failed to load mod configuration file, option '{}' {}", key, fault);
  return std::nullopt;
}

std::nullopt_t RefuseCopyName(std::string_view detail)
{
  LogError(LogType::Video,
           "Failed to load mod configuration file, value in 'texture_filename' is not valid{}",
           detail);
  return std::nullopt;
}

std::optional<std::string> ReadOption(const picojson::object& object, const std::string& key)
{
  if (!object.contains(key))
    return RefuseOption(key, "not found");
  if (std::optional<std::string> text = Common::ReadJsonString(object, key))
    return text;
  return RefuseOption(key, "is not a string type");
}

/// A dump numbers the copies, as in "efb1_n000042_640x528_6", but a target means all of them.
std::optional<std::string> StripCopyCount(std::string name, std::string_view kind)
{
  const std::size_t count = name.find("_n");
  if (count == name.npos)
  {
    LogError(LogType::Video,
             "Failed to load mod configuration file, value in 'texture_filename' is {} without a "
             "count",
             kind);
    return std::nullopt;
  }
  return name.erase(count, std::min(name.find('_', count + 2), name.size()) - count);
}

std::optional<std::string> ReadTargetTextureName(const picojson::object& object)
{
  std::optional<std::string> name = ReadOption(object, "texture_filename");
  if (name && name->starts_with(EFB_PREFIX))
    return StripCopyCount(*name, "an efb");
  if (name && name->starts_with(XFB_PREFIX))
    return StripCopyCount(*name, "a xfb");
  return name;
}

bool IsTextureFormat(u32 number)
{
  using enum TextureFormat;
  constexpr TextureFormat FORMATS[] = {I4,    I8, IA4, IA8,   RGB565, RGB5A3,
                                       RGBA8, C4, C8,  C14X2, CMPR};
  return std::ranges::count(FORMATS, TextureFormat(number)) != 0;
}

/// Of "efb1_[COUNT_]WIDTHxHEIGHT_FORMAT[_ANYTHING]". What the first five letters are doesn't
/// matter.
std::optional<FramebufferKey> ReadFramebufferKey(const picojson::object& object,
                                                 std::string_view prefix)
{
  const std::optional<std::string> name = ReadOption(object, "texture_filename");
  if (!name)
    return std::nullopt;
  if (name->size() <= prefix.size())
    return RefuseCopyName("");

  const std::string rest = name->substr(prefix.size() + 1);
  if (Common::SplitString(rest, '_').size() == 1)
    return RefuseCopyName("");
  const std::vector<std::string> halves = Common::SplitString(rest, 'x');
  if (halves.size() != 2)
    return RefuseCopyName(", width and height separator found more matches than expected");
  const std::string &left = halves[0], &right = halves[1];

  FramebufferKey key;
  if (!Common::ParseUnsigned32(left.substr(left.rfind('_') + 1), &key.width))
    return RefuseCopyName(", width not a number");

  const std::size_t height_end = right.find('_');
  if (height_end == right.npos || height_end + 1 == right.size())
    return RefuseCopyName(", underscore after height is missing or incomplete");
  if (!Common::ParseUnsigned32(right.substr(0, height_end), &key.height))
    return RefuseCopyName(", height not a number");

  const std::string tail = right.substr(height_end + 1);
  u32 format = 0;
  if (!Common::ParseUnsigned32(tail.substr(0, tail.find('_')), &format))
    return RefuseCopyName(", texture format is not a number");
  if (!IsTextureFormat(format))
    return RefuseCopyName(", texture format is not valid");
  key.format = TextureFormat(format);
  return key;
}

std::optional<GraphicsTarget> ReadProjectionTarget(const picojson::object& object)
{
  ProjectionTarget target;
  if (object.contains("texture_filename"))
  {
    target.texture_name = ReadTargetTextureName(object);
    if (!target.texture_name)
      return std::nullopt;
  }

  const std::optional<std::string> value = ReadOption(object, "value");
  if (!value)
    return std::nullopt;
  if (value != "2d" && value != "3d")
    return RefuseOption("value", "is not a valid value, valid values are: 2d, 3d");
  target.kind = value == "2d" ? ProjectionType::Orthographic : ProjectionType::Perspective;
  return target;
}

template <typename Target, typename Content>
std::optional<GraphicsTarget> MakeTarget(std::optional<Content> content)
{
  if (!content)
    return std::nullopt;
  return Target{std::move(*content)};
}
}  // namespace

std::optional<GraphicsTarget> ReadGraphicsTarget(const picojson::object& object)
{
  const std::optional<std::string> type = ReadOption(object, "type");
  if (!type)
    return std::nullopt;

  if (type == "draw_started")
    return MakeTarget<DrawStartedTarget>(ReadTargetTextureName(object));
  if (type == "load_texture")
    return MakeTarget<LoadTextureTarget>(ReadTargetTextureName(object));
  if (type == "create_texture")
    return MakeTarget<CreateTextureTarget>(ReadTargetTextureName(object));
  if (type == "efb")
    return MakeTarget<EFBTarget>(ReadFramebufferKey(object, EFB_PREFIX));
  if (type == "xfb")
    return MakeTarget<XFBTarget>(ReadFramebufferKey(object, XFB_PREFIX));
  if (type == "projection")
    return ReadProjectionTarget(object);
  return RefuseOption("type", "is not a valid value");
}
