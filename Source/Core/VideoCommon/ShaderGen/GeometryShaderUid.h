#pragma once

#include <functional>

#include "Common/Types.h"
#include "VideoCommon/Gfx/RenderState.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"
#include "VideoCommon/ShaderGen/ShaderUid.h"

struct geometry_shader_uid_data
{
  /// Whether, with the active settings, the shader would have nothing to do.
  bool IsPassthrough() const;
  /// The same with these flags, for any thread.
  bool IsPassthroughFor(HostShaderFlags host) const;

  u32 texgen_count : 4;
  PrimitiveKind primitive_type : 2;
  u32 unused : 26;
};

using GeometryShaderUid = ShaderUid<geometry_shader_uid_data>;
static_assert(sizeof(GeometryShaderUid) == 4);

GeometryShaderUid GetGeometryShaderUid(PrimitiveKind primitive);
/// Every UID that a draw on this backend can have.
void ForEachGeometryShaderUid(const std::function<void(const GeometryShaderUid&)>& callback);
