#pragma once

#include <string_view>

#include "Common/GL/GLExtensions/GLFunctions.h"

class GLInterfaceContext;

/// Binds the entry points to a context, and knows that context's version and extensions.
/// Only `Init` writes; it must not run while another thread uses OpenGL.
namespace GLExtensions
{
/// The context must be current. False when a function that it ought to have is missing; all the
/// others are loaded even then.
bool Init(GLInterfaceContext* context);

/// Also knows what the version implies, and the tokens "VERSION_GL", "VERSION_4_2",
/// "VERSION_GLES_3" and their like.
bool HasExtension(std::string_view name);

/// Major x 100 + minor x 10.
int GetGLVersion();

/// Reads tokens from left to right, starting from true and without precedence: "A" means
/// "and A", "!A" means "and not A", "|A" means "or A".
bool RequirementHolds(std::string_view requirement);
}  // namespace GLExtensions
