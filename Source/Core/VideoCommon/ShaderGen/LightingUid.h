#pragma once

#include "Common/Types.h"
#include "VideoCommon/Registers/XFEnums.h"

/// The four lighting registers, as far as they matter. A part is one register: a channel's colour
/// is part `channel`, its alpha part `channel + 2`. An unlit part keeps only its material source.
struct lighting_channels_uid_data
{
  ColorSource MaterialSource(u32 part) const { return ColorSource(material_sources >> part & 1); }
  bool IsLit(u32 part) const { return lit_parts >> part & 1; }
  ColorSource AmbientSource(u32 part) const { return ColorSource(ambient_sources >> part & 1); }
  DiffuseFunc Diffuse(u32 part) const { return DiffuseFunc(diffuse_funcs >> 2 * part & 3); }
  AttenuationFunc Attenuation(u32 part) const
  {
    return AttenuationFunc(attenuation_funcs >> 2 * part & 3);
  }
  u32 LightMask(u32 part) const { return light_masks >> 8 * part & 0xFF; }

  u32 material_sources : 4;
  u32 lit_parts : 4;
  u32 ambient_sources : 4;
  u32 diffuse_funcs : 8;
  u32 attenuation_funcs : 8;
  u32 unused : 4;
  u32 light_masks;
};

/// Adds the registers of `xfmem` to a record of zeros.
void FillLightingChannelsUid(lighting_channels_uid_data& uid);
