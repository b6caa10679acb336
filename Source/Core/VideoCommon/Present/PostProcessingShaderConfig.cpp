/*
 * Reads the user's shader and works out its options. `Load` fetches the text, `ParseOptionBlock`
 * builds the option map from the block inside it, and `ApplySavedOptions` then replaces defaults
 * with the values that the user saved. That order matters, since parsing empties the map and saved
 * values are looked up by the names in it. If the text cannot be read, the default shader without
 * options takes its place.
 */
#include "VideoCommon/Present/PostProcessingShaderConfig.h"

#include <algorithm>
#include <utility>

#include "Common/Files/FileUtil.h"
#include "Common/Files/RegularFile.h"
#include "Common/Files/UserPaths.h"
#include "Common/Formats/IniDocument.h"
#include "Common/Log.h"
#include "Common/Text.h"
#include "VideoCommon/ShaderGen/ShaderIncludeHandler.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
using Option = PostProcessingOption;

// Pointers to members let one loop in `ReadOptionLine` store the text of each key.
constexpr struct
{
  std::string_view key;
  std::string Option::*text;
} TEXT_KEYS[] = {
    {"GUIName", &Option::m_gui_name},
    {"OptionName", &Option::m_option_name},
    {"DependentOption", &Option::m_dependent_option},
};

// Each key has a list for floats and one for integers; the option's kind decides which is filled.
constexpr struct
{
  std::string_view key;
  std::vector<float> Option::*floats;
  std::vector<s32> Option::*integers;
} VALUE_KEYS[] = {
    {"MinValue", &Option::m_float_min, &Option::m_integer_min},
    {"MaxValue", &Option::m_float_max, &Option::m_integer_max},
    {"DefaultValue", &Option::m_float_values, &Option::m_integer_values},
    {"StepAmount", &Option::m_float_step, &Option::m_integer_step},
};

std::string GetUserShaderFolder(const std::string& subfolder)
{
  return FileUtil::LookUpUserPath(FileUtil::UserPathIndex::PostProcessingShaders) + subfolder;
}

std::string GetSysShaderFolder(const std::string& subfolder)
{
  return FileUtil::GetSysFolder() + "Shaders/" + subfolder;
}

/// In two stereo modes it is the shader that joins the eyes' pictures.
std::string GetStereoSubfolder()
{
  switch (g_active_video_settings.stereo_mode)
  {
    case StereoMode::Anaglyph:
      return "Anaglyph/";
    case StereoMode::Passive:
      return "Passive/";
    default:
      return "";
  }
}

// The old values go first, even if parsing then fails: "1,2,x,4" leaves 1 and 2 and answers false.
template <typename T>
bool ParseList(std::string_view text, std::vector<T>* values, char separator)
{
  values->clear();
  for (const std::string& piece : Common::SplitString(text, separator))
  {
    T value;
    if (!Common::ParseText(piece, &value))
      return false;
    values->push_back(value);
  }
  return true;
}

// Shortens a list of six to four values but leaves one of three as it is, since the shader's
// declaration depends on the count.
template <typename T>
void CutToSlot(std::vector<T>& values)
{
  values.resize(std::min(values.size(), Option::MAX_VALUES));
}

// Answers an empty view if a tag is missing or the closing one comes first. Cutting the end off
// first keeps `opening` valid as an index.
std::string_view FindOptionBlock(std::string_view text)
{
  constexpr std::string_view OPENING = "[configuration]";
  const std::size_t opening = text.find(OPENING);
  const std::size_t closing = text.find("[/configuration]");
  if (opening == text.npos || closing == text.npos || closing < opening)
    return {};
  return text.substr(0, closing).substr(opening + OPENING.size());
}

// A section with an unknown name counts as a Bool.
Option::Kind GetKindOfSection(std::string_view section)
{
  if (section == "OptionRangeFloat")
    return Option::Kind::Float;
  return section == "OptionRangeInteger" ? Option::Kind::Integer : Option::Kind::Bool;
}

// The kind must be set already, as it decides how a value is read. Keys that are in neither table
// are ignored.
void ReadOptionLine(std::string_view line, Option& option)
{
  std::string key, value;
  Common::IniDocument::SplitKeyValueLine(line, &key, &value);
  for (const auto& row : TEXT_KEYS)
  {
    if (key == row.key)
      option.*row.text = value;
  }
  for (const auto& row : VALUE_KEYS)
  {
    if (key != row.key)
      continue;
    switch (option.m_kind)
    {
      case Option::Kind::Bool:
        Common::ParseText(value, &option.m_bool_state);
        break;
      case Option::Kind::Float:
        ParseFloatList(value, &(option.*row.floats));
        CutToSlot(option.*row.floats);
        break;
      case Option::Kind::Integer:
        ParseIntList(value, &(option.*row.integers));
        CutToSlot(option.*row.integers);
        break;
    }
  }
}

// Parses into a list of its own, so that a faulty entry such as "1,x" leaves the shader's defaults
// whole instead of half replaced.
template <typename T>
void ApplySavedList(std::string_view text, std::vector<T>& values)
{
  std::vector<T> saved;
  if (!text.empty() && ParseList(text, &saved, ','))
    values = std::move(saved);
}
}  // namespace

bool ParseIntList(std::string_view text, std::vector<s32>* values, char separator)
{
  return ParseList(text, values, separator);
}

bool ParseFloatList(std::string_view text, std::vector<float>* values, char separator)
{
  return ParseList(text, values, separator);
}

bool LoadPostProcessingShaderText(const std::string& name, const std::string& subfolder,
                                  std::string* text)
{
  // A user's file hides one of the same name in the system folder.
  std::string path = GetUserShaderFolder(subfolder) + name + ".glsl";
  if (!FileUtil::Exists(path))
    path = GetSysShaderFolder(subfolder) + name + ".glsl";
  std::optional<std::string> contents = FileUtil::ReadTextFile(path);
  if (!contents)
    LogError(LogType::Video, "Post-processing shader not found: {}", path);
  *text = std::move(contents).value_or("");
  // Moving the string out does not empty the optional, so this still tells whether the file was
  // read.
  return contents.has_value();
}

PostProcessingShaderConfig::PostProcessingShaderConfig() = default;
PostProcessingShaderConfig::~PostProcessingShaderConfig() = default;

void PostProcessingShaderConfig::Load(std::string name)
{
  const std::string subfolder = GetStereoSubfolder();
  if (name.empty() || !LoadPostProcessingShaderText(name, subfolder, &m_shader_text))
  {
    UseDefaultShader();
    return;
  }

  m_shader_name = std::move(name);
  ParseOptionBlock(m_shader_text);
  ApplySavedOptions();
  // Includes are looked for in the same two folders as the shader itself, with the subfolder of
  // the stereo mode.
  m_includes = std::make_unique<ShaderIncludeHandler>(GetUserShaderFolder(subfolder),
                                                      GetSysShaderFolder(subfolder));
}

void PostProcessingShaderConfig::UseDefaultShader()
{
  // With no options left, the uniform block shrinks to its fixed part, so shaders compiled for the
  // old options no longer fit.
  m_options.clear();
  m_options_dirty = false;
  m_shader_name.clear();
  // Both functions come from the header that is put before every shader's text.
  m_shader_text = "void main() { SetOutput(Sample()); }\n";
}

void PostProcessingShaderConfig::ParseOptionBlock(std::string_view text)
{
  std::vector<Option> sections;
  for (const std::string& line : Common::SplitString(FindOptionBlock(text), '\n'))
  {
    // In "[OptionRangeFloat]" the bracket is at 17, so the 16 characters from 1 on are the name.
    // Other lines belong to the section above them, and are skipped if there is none.
    const std::size_t bracket = line.find(']');
    if (line.starts_with('[') && bracket != line.npos)
      sections.emplace_back().m_kind = GetKindOfSection(line.substr(1, bracket - 1));
    else if (!sections.empty())
      ReadOptionLine(line, sections.back());
  }

  m_options.clear();
  m_options_dirty = true;
  // An option's name is known only once its section has been read, hence the list before the map.
  // Of two options with one name the later stays.
  for (const Option& option : sections)
    m_options[option.m_option_name] = option;
}

void PostProcessingShaderConfig::ApplySavedOptions()
{
  Common::IniDocument saved;
  saved.Load(FileUtil::LookUpUserPath(FileUtil::UserPathIndex::PostProcessingOptions));
  // Adding a missing section changes only this local document, which is not saved here.
  const Common::IniDocument::Section& section = saved.FindOrAddSection(m_shader_name + "-options");

  // Going by the shader's options passes over saved entries that it no longer declares; an option
  // without an entry keeps its default.
  for (auto& [name, option] : m_options)
  {
    std::string value;
    if (!section.Get(name, &value))
      continue;
    switch (option.m_kind)
    {
      case Option::Kind::Bool:
        Common::ParseText(value, &option.m_bool_state);
        break;
      case Option::Kind::Float:
        ApplySavedList(value, option.m_float_values);
        break;
      case Option::Kind::Integer:
        ApplySavedList(value, option.m_integer_values);
        break;
    }
  }
}
