#pragma once

#include "VideoCommon/Gfx/APIType.h"
#include "VideoCommon/ShaderGen/CustomShaderTexts.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"
#include "VideoCommon/ShaderGen/VertexShaderUid.h"

/// The vertex shader for exactly one state of the transform unit. Any thread.
///
/// A mod's code defines `void process_vertex(in PelorinVertexInput, out PelorinVertexOutput)`. It
/// may call `pelorin_process_emulated_vertex`, and read the `HAS_` macros and `custom_uniforms`.
ShaderCode GenerateVertexShaderCode(APIType api, HostShaderFlags host,
                                    const vertex_shader_uid_data& uid,
                                    const CustomShaderTexts& custom = {});
