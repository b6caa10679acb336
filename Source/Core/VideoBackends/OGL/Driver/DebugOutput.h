#pragma once

#include <string_view>

#include "Common/GL/GLExtensions/GLFunctions.h"

namespace OGL
{
/// Leads what the driver says about the current context into the log, where it can say anything.
void InstallDebugOutput();
/// The driver is spared the work while nobody reads that log.
void UpdateDebugOutput();

/// The driver may call it on any thread.
void APIENTRY DebugMessageCallback(GLenum source, GLenum type, GLuint id, GLenum severity,
                                   GLsizei length, const char* message, const void* user_data);

/// Gives an object its name in the driver's messages and in debuggers.
void LabelObject(GLenum kind, GLuint object, std::string_view name);
}  // namespace OGL
