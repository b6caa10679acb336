/*
 * Asks the driver whether a compile or a link worked and turns the answer into a log entry and, on
 * failure, a dump file and an alert. Both checks fetch status and text through AskDriver, write
 * through Dump, and return whether the object can be used. The failure counter is the state they
 * share; it is atomic because compiler workers come here too.
 */
#include "VideoBackends/OGL/Shaders/ShaderChecks.h"

#include <atomic>
#include <string>

#include "Common/Alert.h"
#include "Common/Files/FileUtil.h"
#include "VideoBackends/OGL/Driver/OGLConfig.h"
#include "VideoCommon/VideoBackendBase.h"

namespace OGL::ProgramShaderCache
{
namespace
{
// Indexed by the value of ShaderStage, so the order must be that of the enumeration.
constexpr const char* STAGE_WORDS[] = {"vs", "gs", "ps", "cs"};

std::atomic<int> s_failure_count = 0;

struct Verdict
{
  bool succeeded;
  std::string log;
};

/// Shaders and programs are asked alike, through different functions.
Verdict AskDriver(GLuint object, GLenum status_name, PFNGLGETSHADERIVPROC get_integer,
                  PFNGLGETSHADERINFOLOGPROC get_log)
{
  GLint status = GL_FALSE, length = 0;
  get_integer(object, status_name, &status);
  get_integer(object, GL_INFO_LOG_LENGTH, &length);

  std::string log;
  // The length includes the closing zero, so 1 means an empty log. For "abc" the driver reports 4:
  // room is made for four bytes, 3 are said to be written, and the string is cut to those.
  if (length > 1)
  {
    log.resize(length);
    GLsizei written = 0;
    get_log(object, length, &written, log.data());
    log.resize(written);
  }
  return {status == GL_TRUE, std::move(log)};
}

/// Returns the file's name.
std::string Dump(std::string_view stage_word, std::string_view texts, std::string_view log)
{
  // Compile and link failures draw from the same counter, so two dumps of one run don't get the
  // same number, even from different threads.
  const std::string file_name = MakeBadShaderFileName(stage_word, s_failure_count++);
  FileUtil::StoreFileContents(file_name,
                              fmt::format("{}{}\n{}", texts, log, MakeBadShaderSignature()));
  return file_name;
}
}  // namespace

bool VerifyShaderCompile(GLuint shader, ShaderStage stage, std::string_view header,
                         std::string_view source)
{
  const auto [compiled, log] =
      AskDriver(shader, GL_COMPILE_STATUS, glGetShaderiv, glGetShaderInfoLog);
  const char* const word = STAGE_WORDS[u32(stage)];
  if (compiled)
  {
    if (!log.empty())
      LogWarning(LogType::Video, "{} compiled with warnings:\n{}", word, log);
    return true;
  }

  LogError(LogType::Video, "{} failed compilation:\n{}", word, log);
  const std::string file_name = Dump(word, fmt::format("{}{}", header, source), log);
  Common::ShowWarning(
      LogType::Alert, "Failed to compile {} shader: {}\nDebug info ({}, {}, {}):\n{}", word,
      file_name, g_ogl_config.gl_vendor, g_ogl_config.gl_renderer, g_ogl_config.gl_version, log);
  return false;
}

bool VerifyProgramLink(GLuint program, std::string_view header,
                       std::span<const std::string_view> sources)
{
  const auto [linked, log] =
      AskDriver(program, GL_LINK_STATUS, glGetProgramiv, glGetProgramInfoLog);
  if (linked)
  {
    if (!log.empty())
      LogWarning(LogType::Video, "Program linked with warnings:\n{}", log);
    return true;
  }

  LogError(LogType::Video, "Program failed linking:\n{}", log);
  std::string texts;
  // Each shader was compiled with the header before it, so the dump repeats the header for each
  // source.
  for (const std::string_view source : sources)
    texts += fmt::format("{}{}\n", header, source);
  const std::string file_name = Dump("p", texts, log);
  Common::ShowWarning(LogType::Alert, "Failed to link shaders: {}\nDebug info ({}, {}, {}):\n{}",
                      file_name, g_ogl_config.gl_vendor, g_ogl_config.gl_renderer,
                      g_ogl_config.gl_version, log);
  return false;
}
}  // namespace OGL::ProgramShaderCache
