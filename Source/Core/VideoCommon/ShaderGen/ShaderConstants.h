/*
 * Mirrors, byte for byte, the PSBlock, VSBlock and GSBlock uniform blocks that UniformBlocks.cpp
 * writes as shader text. The two sides share no definition, so a member that is added, moved or
 * resized has to change in both. The asserts pin offsets and sizes on the C++ side alone; they
 * stop the build when an edit shifts a member that they name.
 */
#pragma once

#include <array>
#include <cstddef>

#include "Common/Types.h"

// The uniform blocks of the shaders. The fields have their names from the shaders' text and stand
// where its std140 layout has them.
using float2 = std::array<float, 2>;
using float4 = std::array<float, 4>;
using int4 = std::array<s32, 4>;
using uint4 = std::array<u32, 4>;

struct alignas(16) PSBlock
{
  std::array<int4, 4> color;
  std::array<int4, 4> k;
  int4 alphaRef;
  std::array<int4, 8> texdim;
  std::array<int4, 2> czbias;
  std::array<int4, 2> cindscale;
  std::array<int4, 6> cindmtx;
  int4 cfogcolor;
  int4 cfogi;
  float4 cfogf;
  std::array<float4, 3> cfogrange;
  float4 czslope;
  float2 cefbscale;
  u32 bpmem_genmode;
  u32 bpmem_alphaTest;
  u32 bpmem_fogParam3;
  u32 bpmem_fogRangeBase;
  u32 bpmem_dstalpha;
  u32 bpmem_ztex_op;
  u32 bpmem_late_ztest;  // this and the next three are booleans
  u32 bpmem_rgba6_format;
  u32 bpmem_dither;
  u32 bpmem_bounding_box;
  // std140 gives each element of an array at least 16 bytes, even a single uint, so values with an
  // index are packed four to a uint4. Macros after the shader's block name the components.
  std::array<uint4, 16> bpmem_pack1;
  std::array<uint4, 8> bpmem_pack2;
  std::array<int4, 32> konstLookup;
  u32 blend_enable;
  u32 blend_src_factor;
  u32 blend_src_factor_alpha;
  u32 blend_dst_factor;
  u32 blend_dst_factor_alpha;
  u32 blend_subtract;
  u32 blend_subtract_alpha;
  u32 logic_op_enable;
  u32 logic_op_mode;
  u32 time_ms;
};
static_assert(offsetof(PSBlock, czslope) == 528);
static_assert(offsetof(PSBlock, bpmem_pack1) == 592);
static_assert(offsetof(PSBlock, konstLookup) == 976);
static_assert(offsetof(PSBlock, time_ms) == 1524);
// The last field ends at byte 1528, and alignas(16) rounds the size up to 1536.
static_assert(sizeof(PSBlock) == 1536);

struct alignas(16) VSBlock
{
  struct Light
  {
    int4 color;
    float4 cosatt;
    float4 distatt;
    float4 pos;
    float4 dir;
  };

  u32 components;
  u32 xfmem_dualTexInfo;
  u32 xfmem_numColorChans;
  u32 missing_color_hex;
  float4 missing_color_value;
  std::array<float4, 6> cpnmtx;
  std::array<float4, 4> cproj;
  // Ambient colours of channels 0 and 1, then their materials in 2 and 3, on a scale of 255.
  std::array<int4, 4> cmtrl;
  std::array<Light, 8> clights;
  std::array<float4, 24> ctexmtx;
  std::array<float4, 64> ctrmtx;
  std::array<float4, 32> cnmtx;
  std::array<float4, 64> cpostmtx;
  float4 cpixelcenter;
  float2 cviewport;
  // std140 starts the array that follows at a multiple of 16, while C++ would put it right after
  // cviewport, at 3864 instead of 3872.
  float2 padding;
  std::array<uint4, 8> xfmem_pack1;
  float4 cnormal;
  float4 ctangent;
  float4 cbinormal;
  u32 vertex_stride;
  u32 vertex_offset_rawnormal;
  u32 vertex_offset_rawtangent;
  u32 vertex_offset_rawbinormal;
  u32 vertex_offset_rawpos;
  u32 vertex_offset_posmtx;
  u32 vertex_offset_rawcolor0;
  u32 vertex_offset_rawcolor1;
  std::array<uint4, 2> vertex_offset_rawtex;
};
static_assert(offsetof(VSBlock, clights) == 256);
static_assert(offsetof(VSBlock, ctrmtx) == 1280);
static_assert(offsetof(VSBlock, cpixelcenter) == 3840);
static_assert(offsetof(VSBlock, xfmem_pack1) == 3872);
static_assert(offsetof(VSBlock, vertex_stride) == 4048);
static_assert(sizeof(VSBlock) == 4112);

struct alignas(16) GSBlock
{
  float4 cstereo;
  float4 clinept;
  int4 ctexoffset;
  u32 vs_expand;
};
static_assert(sizeof(GSBlock) == 64);
