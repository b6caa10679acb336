#pragma once

#include "VideoCommon/Gfx/APIType.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"

class ShaderCode;

/// The texture environment as an interpreter of the registers in `PSBlock`.
namespace UberShader
{
/// The functions that the loop calls. They stand before `main`.
void WriteTevFunctions(ShaderCode& out, APIType api, HostShaderFlags host, u32 texgens);

/// Within `main`: from the inputs to the last stage's result in `prev` and the last texel in
/// `s.RawTexColor`.
void WriteTevLoop(ShaderCode& out, HostShaderFlags host, u32 texgens);
}  // namespace UberShader
