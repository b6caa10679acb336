#pragma once

#include <string>

#include "VideoCommon/Gfx/APIType.h"
#include "VideoCommon/ShaderGen/GeometryShaderUid.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"

/// The geometry shader that widens lines and points, draws each primitive for both eyes, and makes
/// outlines for the wireframe. GLSL for OpenGL and Vulkan, else HLSL. Any thread.
ShaderCode GenerateGeometryShaderCode(APIType api, HostShaderFlags host,
                                      const geometry_shader_uid_data& uid);

/// For debug names. Any thread.
std::string FormatGeometryShaderUid(HostShaderFlags host, const geometry_shader_uid_data& uid);
