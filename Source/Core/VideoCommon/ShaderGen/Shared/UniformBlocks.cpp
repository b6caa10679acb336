/*
 * Writes the uniform blocks as shader text, with binding numbers from 1 to 5 that must stay
 * distinct. The PSBlock, VSBlock and GSBlock texts have to match the structs in ShaderConstants.h
 * in order and size, or the shader reads the wrong bytes without any error. Macros after the pixel
 * and vertex blocks name the components of the packed arrays, so that other generators need not
 * know the packing.
 */
#include "VideoCommon/ShaderGen/Shared/UniformBlocks.h"

#include "VideoCommon/ShaderGen/ShaderCode.h"

void WritePixelUniformBlock(ShaderCode& out)
{
  // A bool takes four bytes in std140, so it lines up with the u32 that the C++ struct has in its
  // place.
  out.Append(R"(
UBO_BINDING(std140, 1) uniform PSBlock {
  int4 color[4];
  int4 k[4];
  int4 alphaRef;
  int4 texdim[8];
  int4 czbias[2];
  int4 cindscale[2];
  int4 cindmtx[6];
  int4 cfogcolor;
  int4 cfogi;
  float4 cfogf;
  float4 cfogrange[3];
  float4 czslope;
  float2 cefbscale;
  uint bpmem_genmode;
  uint bpmem_alphaTest;
  uint bpmem_fogParam3;
  uint bpmem_fogRangeBase;
  uint bpmem_dstalpha;
  uint bpmem_ztex_op;
  bool bpmem_late_ztest;
  bool bpmem_rgba6_format;
  bool bpmem_dither;
  bool bpmem_bounding_box;
  uint4 bpmem_pack1[16];
  uint4 bpmem_pack2[8];
  int4 konstLookup[32];
  bool blend_enable;
  uint blend_src_factor;
  uint blend_src_factor_alpha;
  uint blend_dst_factor;
  uint blend_dst_factor_alpha;
  bool blend_subtract;
  bool blend_subtract_alpha;
  bool logic_op_enable;
  uint logic_op_mode;
  uint time_ms;
};
#define bpmem_combiners(i) (bpmem_pack1[(i)].xy)
#define bpmem_tevind(i) (bpmem_pack1[(i)].z)
#define bpmem_iref(i) (bpmem_pack1[(i)].w)
#define bpmem_tevorder(i) (bpmem_pack2[(i)].x)
#define bpmem_tevksel(i) (bpmem_pack2[(i)].y)
#define samp_texmode0(i) (bpmem_pack2[(i)].z)
#define samp_texmode1(i) (bpmem_pack2[(i)].w)

)");
}

void WriteVertexUniformBlock(ShaderCode& out)
{
  // Light has to be declared before the block that uses it. The struct's padding after cviewport
  // has no member here, since std140 aligns the uint4 array by itself.
  out.Append(R"(
struct Light {
  int4 color;
  float4 cosatt;
  float4 distatt;
  float4 pos;
  float4 dir;
};

UBO_BINDING(std140, 2) uniform VSBlock {
  uint components;
  uint xfmem_dualTexInfo;
  uint xfmem_numColorChans;
  uint missing_color_hex;
  float4 missing_color_value;
  float4 cpnmtx[6];
  float4 cproj[4];
  int4 cmtrl[4];
  Light clights[8];
  float4 ctexmtx[24];
  float4 ctrmtx[64];
  float4 cnmtx[32];
  float4 cpostmtx[64];
  float4 cpixelcenter;
  float2 cviewport;
  uint4 xfmem_pack1[8];
  float4 cnormal;
  float4 ctangent;
  float4 cbinormal;
  uint vertex_stride;
  uint vertex_offset_rawnormal;
  uint vertex_offset_rawtangent;
  uint vertex_offset_rawbinormal;
  uint vertex_offset_rawpos;
  uint vertex_offset_posmtx;
  uint vertex_offset_rawcolor0;
  uint vertex_offset_rawcolor1;
  uint4 vertex_offset_rawtex[2];
};
#define xfmem_texMtxInfo(i) (xfmem_pack1[(i)].x)
#define xfmem_postMtxInfo(i) (xfmem_pack1[(i)].y)
#define xfmem_color(i) (xfmem_pack1[(i)].z)
#define xfmem_alpha(i) (xfmem_pack1[(i)].w)

)");
}

void WriteCustomUniformBlock(ShaderCode& out, std::string_view members)
{
  // GLSL allows no block without members, so a mod that has none gets no block at all.
  if (members.empty())
    return;
  // With the instance name, members are reached as custom_uniforms.name and cannot clash with the
  // global names of the other blocks.
  out.Write("UBO_BINDING(std140, 3) uniform CustomShaderBlock {{\n{}\n}} custom_uniforms;\n",
            members);
}

void WriteGeometryUniformBlock(ShaderCode& out, bool hlsl)
{
  // Only the opening differs: these members fall on the same offsets, 0, 16, 32 and 48, under the
  // packing rules of both languages.
  out.Append(hlsl ? "cbuffer" : "UBO_BINDING(std140, 4) uniform");
  out.Append(R"( GSBlock {
  float4 cstereo;
  float4 clinept;
  int4 ctexoffset;
  uint vs_expand;
};

)");
}

void WriteBaseVertexBlock(ShaderCode& out, APIType api)
{
  if (api == APIType::D3D)
    out.Append("UBO_BINDING(std140, 5) uniform DX_Constants {\n  uint base_vertex;\n};\n\n");
}
