/*
 * Packs the four lighting registers of xfmem into a shader key, each part in bits of its own.
 */
#include "VideoCommon/ShaderGen/LightingUid.h"

#include "VideoCommon/Registers/XFMemory.h"

void FillLightingChannelsUid(lighting_channels_uid_data& uid)
{
  const std::array parts = {xfmem.color[0], xfmem.color[1], xfmem.alpha[0], xfmem.alpha[1]};
  for (u32 i = 0; i < parts.size(); ++i)
  {
    const LitChannel part = parts[i];
    uid.material_sources |= u32(part.material_source.Value()) << i;
    // The other fields of an unlit part stay zero, so states that differ only there share a key.
    if (!part.lighting_enabled)
      continue;

    uid.lit_parts |= 1 << i;
    uid.ambient_sources |= u32(part.ambient_source.Value()) << i;
    // Two bits for each part: part 3 uses bits 6 and 7.
    uid.diffuse_funcs |= u32(part.diffuse_func.Value()) << 2 * i;
    uid.attenuation_funcs |= u32(part.attenuation_func.Value()) << 2 * i;
    uid.light_masks |= part.LightMask() << 8 * i;
  }
}
