#pragma once

#include "VideoCommon/Gfx/APIType.h"
#include "VideoCommon/ShaderGen/CustomShaderTexts.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"
#include "VideoCommon/ShaderGen/PixelShaderUid.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"

/// The pixel shader for exactly one state of the pixel pipeline, whose UID has been stripped for
/// this host. Any thread.
///
/// A mod's code defines `void process_fragment(in PelorinFragmentInput, out
/// PelorinFragmentOutput)`. It may call `pelorin_process_emulated_fragment` and read
/// `custom_uniforms`; the alpha test and all that follows act on its result. With such code the
/// shader reads `VSBlock` too.
ShaderCode GeneratePixelShaderCode(APIType api, HostShaderFlags host,
                                   const pixel_shader_uid_data& uid,
                                   const CustomShaderTexts& custom = {});
