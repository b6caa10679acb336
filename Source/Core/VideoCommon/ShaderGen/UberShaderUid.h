#pragma once

#include <functional>

#include <fmt/core.h>

#include "Common/Types.h"
#include "VideoCommon/Gfx/APIType.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"
#include "VideoCommon/ShaderGen/ShaderUid.h"

/// An uber shader reads the registers from its uniforms, so that few of them serve every draw.
namespace UberShader
{
struct vertex_ubershader_uid_data
{
  u32 texgen_count : 4;
  u32 unused : 28;
};

struct pixel_ubershader_uid_data
{
  u32 texgen_count : 4;
  bool early_depth : 1;
  bool per_pixel_depth : 1;
  /// For a host that has logic operations on integer targets only.
  bool uint_output : 1;
  bool no_dual_source_blend : 1;
  u32 unused : 24;
};

using VertexShaderUid = ShaderUid<vertex_ubershader_uid_data>;
using PixelShaderUid = ShaderUid<pixel_ubershader_uid_data>;
static_assert(sizeof(VertexShaderUid) == 4 && sizeof(PixelShaderUid) == 4);

// For the present registers and the active settings.
VertexShaderUid GetVertexShaderUid();
PixelShaderUid GetPixelShaderUid();

/// Settles the bits that this host leaves no choice about, so that equal shaders have equal keys.
void StripHostIrrelevantPixelUidBits(APIType api, HostShaderFlags host, PixelShaderUid& uid);

void ForEachVertexShaderUid(const std::function<void(const VertexShaderUid&)>& callback);
void ForEachPixelShaderUid(const std::function<void(const PixelShaderUid&)>& callback);
}  // namespace UberShader

template <>
struct fmt::formatter<UberShader::vertex_ubershader_uid_data>
{
  constexpr auto parse(format_parse_context& context) { return context.begin(); }
  format_context::iterator format(const UberShader::vertex_ubershader_uid_data& uid,
                                  format_context& context) const;
};

template <>
struct fmt::formatter<UberShader::pixel_ubershader_uid_data>
{
  constexpr auto parse(format_parse_context& context) { return context.begin(); }
  format_context::iterator format(const UberShader::pixel_ubershader_uid_data& uid,
                                  format_context& context) const;
};
