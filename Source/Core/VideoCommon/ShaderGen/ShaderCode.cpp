#include "VideoCommon/ShaderGen/ShaderCode.h"

#include <fmt/format.h>

ShaderCode::ShaderCode()
{
  m_buffer.reserve(16384);
}

void ShaderCode::WriteFormatted(fmt::string_view format, fmt::format_args args)
{
  // Formatting straight into a string would clear all of its spare capacity at every call.
  fmt::memory_buffer piece;
  fmt::vformat_to(fmt::appender(piece), format, args);
  m_buffer.append(piece.data(), piece.size());
}
