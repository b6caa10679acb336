/*
 * Routes the OpenGL driver's messages into the host GPU log and gives objects readable labels.
 * InstallDebugOutput registers the callback for the current context, and UpdateDebugOutput then
 * switches the driver's output on or off to match the log settings. Both rely on g_ogl_config, so
 * the capabilities must have been read first. The callback filters by id and severity and turns
 * the enum values into words through two small tables.
 */
#include "VideoBackends/OGL/Driver/DebugOutput.h"

#include <span>

#include "Common/GL/GLExtensions/GLExtensions.h"
#include "Common/Log.h"
#include "VideoBackends/OGL/Driver/OGLConfig.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"

namespace OGL
{
namespace
{
struct Word
{
  GLenum value;
  const char* text;
};

constexpr Word SOURCES[] = {
    {GL_DEBUG_SOURCE_API, "API"},
    {GL_DEBUG_SOURCE_WINDOW_SYSTEM, "Window System"},
    {GL_DEBUG_SOURCE_SHADER_COMPILER, "Shader Compiler"},
    {GL_DEBUG_SOURCE_THIRD_PARTY, "Third Party"},
    {GL_DEBUG_SOURCE_APPLICATION, "Application"},
    {GL_DEBUG_SOURCE_OTHER, "Other"},
};

constexpr Word TYPES[] = {
    {GL_DEBUG_TYPE_ERROR, "Error"},
    {GL_DEBUG_TYPE_DEPRECATED_BEHAVIOR, "Deprecated"},
    {GL_DEBUG_TYPE_UNDEFINED_BEHAVIOR, "Undefined"},
    {GL_DEBUG_TYPE_PORTABILITY, "Portability"},
    {GL_DEBUG_TYPE_PERFORMANCE, "Performance"},
    {GL_DEBUG_TYPE_OTHER, "Other"},
};

/// One driver sends this message all the time, about nothing that we could mend.
constexpr GLuint IGNORED_MESSAGE = 0x200B0;

// A value that the table lacks gives a fixed word and not null, so the result can go straight into
// the formatter.
const char* FindWord(std::span<const Word> words, GLenum value)
{
  for (const Word& word : words)
  {
    if (word.value == value)
      return word.text;
  }
  return "Unknown";
}
}  // namespace

void APIENTRY DebugMessageCallback(GLenum source, GLenum type, GLuint id, GLenum severity, GLsizei,
                                   const char* message, const void*)
{
  using Common::Log::LogLevel;
  // What passes this test is of medium or high severity. Medium becomes a warning below, and the
  // rest an error.
  if (id == IGNORED_MESSAGE || severity == GL_DEBUG_SEVERITY_LOW ||
      severity == GL_DEBUG_SEVERITY_NOTIFICATION)
  {
    return;
  }
  Common::LogLine(severity == GL_DEBUG_SEVERITY_MEDIUM ? LogLevel::Warning : LogLevel::Error,
                  LogType::HostGPU, "id: {:x}, source: {}, type: {} - {}", id,
                  FindWord(SOURCES, source), FindWord(TYPES, type), message);
}

void InstallDebugOutput()
{
  if (!g_ogl_config.bSupportsDebugOutput)
    return;
  // ES 3.2 has the functions of the first extension without listing it.
  if (GLExtensions::HasExtension("GL_KHR_debug") || GLExtensions::HasExtension("VERSION_GLES_3_2"))
  {
    // With GL_DONT_CARE three times and no list of ids, this enables every message, including
    // those that are off by default. The selection is left to the callback.
    glDebugMessageControl(GL_DONT_CARE, GL_DONT_CARE, GL_DONT_CARE, 0, nullptr, GL_TRUE);
    glDebugMessageCallback(DebugMessageCallback, nullptr);
  }
  else
  {
    glDebugMessageControlARB(GL_DONT_CARE, GL_DONT_CARE, GL_DONT_CARE, 0, nullptr, GL_TRUE);
    glDebugMessageCallbackARB(DebugMessageCallback, nullptr);
  }
  UpdateDebugOutput();
}

void UpdateDebugOutput()
{
  using namespace Common::Log;
  if (!g_ogl_config.bSupportsDebugOutput)
    return;
  // Error is the graver of the two levels that the callback logs, so it decides whether the output
  // is worth having.
  if (LogDispatcher::IsEnabled(LogType::HostGPU, LogLevel::Error))
    glEnable(GL_DEBUG_OUTPUT);
  else
    glDisable(GL_DEBUG_OUTPUT);
}

void LabelObject(GLenum kind, GLuint object, std::string_view name)
{
  // The length is passed along, so the view needn't end in a null character.
  if (!name.empty() && g_backend_info.supports_object_names)
    glObjectLabel(kind, object, GLsizei(name.size()), name.data());
}
}  // namespace OGL
