#pragma once

#include <string>

#include "Common/GL/GLExtensions/GLFunctions.h"

class GLInterfaceContext;

namespace GLHelpers
{
/// Compiles and links. For fixed texts of our own: no status is examined.
GLuint BuildProgram(const std::string& vertex_source, const std::string& fragment_source);

/// Lets the index 0xFFFF end a strip, in the way that the current context knows.
void EnablePrimitiveRestart(const GLInterfaceContext* context);

/// One value of `glGetIntegerv`; 0 when the driver doesn't know it.
GLint GetInteger(GLenum name);
}  // namespace GLHelpers
