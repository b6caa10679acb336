#include "VideoCommon/ShaderGen/GeometryShaderUid.h"

#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/VideoSettings.h"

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
  return primitive_type >= PrimitiveKind::Triangles &&
         g_active_video_settings.stereo_mode == StereoMode::Off &&
         !g_active_video_settings.wireframe;
}

GeometryShaderUid GetGeometryShaderUid(PrimitiveKind primitive)
{
  return MakeUid(xfmem.numTexGen.numTexGens, primitive);
}

void ForEachGeometryShaderUid(const std::function<void(const GeometryShaderUid&)>& callback)
{
  using enum PrimitiveKind;
  const PrimitiveKind faces = g_backend_info.supports_primitive_restart ? TriangleStrip : Triangles;
  for (const PrimitiveKind primitive : {faces, Lines, Points})
  {
    for (u32 texgens = 0; texgens <= MAX_TEXGENS; ++texgens)
      callback(MakeUid(texgens, primitive));
  }
}
