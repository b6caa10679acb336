/*
 * Builds the key of a geometry shader from the number of texgens and the kind of primitive, either
 * for the current draw out of xfmem or for each combination in turn.
 */
#include "VideoCommon/ShaderGen/GeometryShaderUid.h"

#include "VideoCommon/Registers/XFMemory.h"

namespace
{
GeometryShaderUid MakeUid(u32 texgen_count, PrimitiveKind primitive)
{
  GeometryShaderUid uid;
  uid->texgen_count = texgen_count;
  uid->primitive_type = primitive;
  return uid;
}
}  // namespace

bool geometry_shader_uid_data::IsPassthrough() const
{
  return IsPassthroughFor(HostShaderFlags::FromActiveConfig());
}

bool geometry_shader_uid_data::IsPassthroughFor(HostShaderFlags host) const
{
  // Stereo or wireframe gives the shader work even for faces.
  return HasFaces(primitive_type) && !host.stereo && !host.wireframe;
}

GeometryShaderUid GetGeometryShaderUid(PrimitiveKind primitive)
{
  return MakeUid(xfmem.numTexGen.numTexGens, primitive);
}

void ForEachGeometryShaderUid(const std::function<void(const GeometryShaderUid&)>& callback)
{
  using enum PrimitiveKind;
  for (const PrimitiveKind primitive : {GetHostKindOfFaces(), Lines, Points})
  {
    // Includes both ends, since a draw may use no texgen or all of them.
    for (u32 texgens = 0; texgens <= MAX_TEXGENS; ++texgens)
      callback(MakeUid(texgens, primitive));
  }
}
