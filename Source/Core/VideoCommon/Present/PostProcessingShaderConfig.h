#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Types.h"

class ShaderIncludeHandler;

/// A value that a post-processing shader lets the user choose. It reaches the shader as a uniform.
struct PostProcessingOption
{
  enum class Kind : u32
  {
    Bool = 0,
    Float = 1,
    Integer = 2,
  };
  /// What a uniform slot holds.
  static constexpr std::size_t MAX_VALUES = 4;

  bool m_bool_state = false;
  std::vector<float> m_float_values;
  std::vector<s32> m_integer_values;
  // The ranges, the label and the dependency are for whoever shows the option to a person.
  std::vector<float> m_float_min, m_float_max, m_float_step;
  std::vector<s32> m_integer_min, m_integer_max, m_integer_step;
  Kind m_kind = Kind::Bool;
  std::string m_gui_name;
  std::string m_option_name;
  std::string m_dependent_option;
  bool m_dirty = true;  // until it has gone into a uniform buffer
};

/// By name, which is also their order in the uniform block.
using PostProcessingOptions = std::map<std::string, PostProcessingOption>;

/// The user's post-processing shader: the body of a pixel shader from a ".glsl" file, with the
/// options that it declares between "[configuration]" and "[/configuration]". That block stays in
/// the text, so the file puts it into a comment.
struct PostProcessingShaderConfig
{
  PostProcessingShaderConfig();
  ~PostProcessingShaderConfig();

  /// Without a name, or without such a file, it is the default shader.
  void Load(std::string name);
  /// Shows the picture as it is.
  void UseDefaultShader();
  void ParseOptionBlock(std::string_view text);
  void ApplySavedOptions();

  bool m_options_dirty = false;
  std::unique_ptr<ShaderIncludeHandler> m_includes;
  std::string m_shader_name;  // empty for the default shader
  std::string m_shader_text;
  PostProcessingOptions m_options;
};

/// From the user's shader folder, or else from the system's. A subfolder ends with "/".
bool LoadPostProcessingShaderText(const std::string& name, const std::string& subfolder,
                                  std::string* text);

/// False at the first piece that is no number; the values before it stay.
bool ParseIntList(std::string_view text, std::vector<s32>* values, char separator = ',');
bool ParseFloatList(std::string_view text, std::vector<float>* values, char separator = ',');
