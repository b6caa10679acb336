/*
 * Condenses the transform unit's registers and the vertex components into the key by which vertex
 * shaders are told apart. `GetVertexShaderUid` takes the counts first, as `FillTexGen` then reads
 * `dualTexInfo` back from the key.
 */
#include "VideoCommon/ShaderGen/VertexShaderUid.h"

#include <algorithm>

#include "Common/Alert.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/VertexComponents.h"
#include "VideoCommon/Registers/XFMemory.h"

namespace
{
void FillTexGen(vertex_shader_uid_data& uid, u32 index)
{
  const TexMtxInfo info = xfmem.texMtxInfo[index];
  vertex_shader_uid_data::TexGen& texgen = uid.texMtxInfo[index];
  texgen.sourcerow = info.sourcerow;
  texgen.texgentype = info.texgentype;
  texgen.inputform = info.inputform;

  switch (info.texgentype)
  {
    case TexGenType::EmbossMap:
      texgen.emboss_source = info.emboss_source;
      texgen.emboss_light = info.emboss_light;
      break;
    case TexGenType::Color0:
    case TexGenType::Color1:
      break;
    // Only these types record the projection: texgen 2 with STQ sets bit 2, which
    // `IsProjective(2)` reads.
    default:
      uid.texgen_projective |= (info.projection == TexGenProjection::STQ) << index;
  }

  // Otherwise the post transform is left out, so registers without effect do not tell two keys
  // apart.
  if (uid.dualTexInfo && info.texgentype == TexGenType::Regular)
  {
    uid.postMtxInfo[index].base_index = xfmem.postMtxInfo[index].base_index;
    uid.postMtxInfo[index].normalize = xfmem.postMtxInfo[index].normalize;
  }
}
}  // namespace

VertexShaderUid GetVertexShaderUid()
{
  ASSERT(LogType::Video, bpmem.genMode.numtexgens == xfmem.numTexGen.numTexGens);
  ASSERT(LogType::Video, bpmem.genMode.numcolchans == xfmem.numChan.numColorChans);

  VertexShaderUid uid;
  uid->components = g_vertex_components;
  uid->texgen_count = xfmem.numTexGen.numTexGens;
  uid->color_channel_count = xfmem.numChan.numColorChans;
  uid->dualTexInfo = uid->texgen_count != 0 && xfmem.dual_texture.enabled;
  FillLightingChannelsUid(uid->lighting_channels);
  // The 4 bits of the count reach 15, but the arrays hold 8.
  for (u32 i = 0; i < std::min<u32>(uid->texgen_count, MAX_TEXGENS); ++i)
    FillTexGen(*uid, i);
  return uid;
}
