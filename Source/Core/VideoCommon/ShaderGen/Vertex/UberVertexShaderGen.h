#pragma once

#include "VideoCommon/Gfx/APIType.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"
#include "VideoCommon/ShaderGen/UberShaderUid.h"

namespace UberShader
{
/// The vertex shader for every state of the transform unit with this many texgens. Any thread.
ShaderCode GenVertexShader(APIType api, HostShaderFlags host,
                           const vertex_ubershader_uid_data& uid);
}  // namespace UberShader
