#pragma once

#include <string_view>

#include "VideoCommon/Gfx/APIType.h"
#include "VideoCommon/Gfx/AbstractShader.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"

class ShaderCode;

// What travels from the vertex shader, through a geometry shader if there is one, to the pixel
// shader: `pos`, `colors_0` and `colors_1`, the texgens' `texN`, and as the host needs them
// `clipDist0` and `clipDist1`, `clipPos`, `Normal` and `WorldPos`.

enum class VaryingDirection
{
  In,
  Out,
};

std::string_view InterpolationQualifierFor(bool multisampled, bool sample_rate_shading,
                                           bool in_interface_block, bool is_input);

void WriteVertexOutputMembers(ShaderCode& out, APIType api, u32 texgens, HostShaderFlags host,
                              std::string_view qualifier, ShaderStage stage);
/// `struct VS_OUTPUT`.
void WriteVertexOutputStruct(ShaderCode& out, APIType api, u32 texgens, HostShaderFlags host,
                             ShaderStage stage);
/// Copies member by member, since a struct and an interface block are different types.
void WriteVertexOutputAssignments(ShaderCode& out, std::string_view dest, std::string_view source,
                                  u32 texgens, HostShaderFlags host);
/// Moves all members of `dest` towards those of `other`, by `fraction` of the way.
void WriteVertexOutputInterpolation(ShaderCode& out, std::string_view dest, std::string_view other,
                                    std::string_view fraction, u32 texgens, HostShaderFlags host);

/// The interface block `VertexData`. Without an `instance` its members are global names.
void WriteVaryingBlock(ShaderCode& out, VaryingDirection direction, std::string_view instance,
                       u32 texgens, HostShaderFlags host);

// A block on a host with geometry shaders, else one variable for each member.
void WriteVertexShaderOutputs(ShaderCode& out, u32 texgens, HostShaderFlags host);
void WritePixelShaderInputs(ShaderCode& out, u32 texgens, HostShaderFlags host);
/// Hands the `VS_OUTPUT` named `o` to the outputs.
void WriteVertexShaderOutputAssignments(ShaderCode& out, u32 texgens, HostShaderFlags host);
