#pragma once

#include <string>
#include <string_view>
#include <utility>

#include <fmt/core.h>

/// The text of a shader while it is written.
///
/// All generators write one dialect: GLSL with HLSL's names of types, and macros for bindings and
/// locations. The backend puts a header in front that defines both.
class ShaderCode
{
public:
  ShaderCode();

  /// Appends formatted text; a brace of the shader stands doubled in `format`.
  template <typename... Args>
  void Write(fmt::format_string<Args...> format, Args&&... args)
  {
    WriteFormatted(format, fmt::make_format_args(args...));
  }

  /// Appends text as it stands: a fixed passage, or code that somebody else wrote.
  void Append(std::string_view text) { m_buffer += text; }

  const std::string& GetBuffer() const { return m_buffer; }
  std::string TakeBuffer() { return std::move(m_buffer); }

private:
  void WriteFormatted(fmt::string_view format, fmt::format_args args);

  std::string m_buffer;
};
