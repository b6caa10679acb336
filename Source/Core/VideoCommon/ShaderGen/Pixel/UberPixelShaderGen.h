#pragma once

#include "VideoCommon/Gfx/APIType.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"
#include "VideoCommon/ShaderGen/UberShaderUid.h"

namespace UberShader
{
/// The pixel shader for every state of the pixel pipeline that has this UID, which has been
/// stripped for this host. Any thread.
ShaderCode GenPixelShader(APIType api, HostShaderFlags host, const pixel_ubershader_uid_data& uid);
}  // namespace UberShader
