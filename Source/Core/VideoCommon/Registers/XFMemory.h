#pragma once

#include <array>
#include <cstring>

#include "Common/BitField.h"
#include "Common/Types.h"
#include "VideoCommon/Registers/XFEnums.h"

// What the GPU has. The count registers have room for more.
constexpr u32 MAX_TEXGENS = 8;
constexpr u32 MAX_COLOR_CHANNELS = 2;
constexpr u32 NUM_LIGHTS = 8;

/// Word addresses in the transform unit. Where there are several of a kind, this is the first.
enum XFAddress : u32
{
  XF_POSITION_MATRICES = 0x000,
  XF_POSITION_MATRICES_END = 0x100,
  XF_NORMAL_MATRICES = 0x400,
  XF_NORMAL_MATRICES_END = 0x460,
  XF_POST_MATRICES = 0x500,
  XF_POST_MATRICES_END = 0x600,
  XF_LIGHTS = 0x600,
  XF_LIGHTS_END = 0x680,
  XF_REGISTERS = 0x1000,
  XF_CLIP_DISABLE = 0x1005,
  XF_NUM_CHANNELS = 0x1009,
  XF_AMBIENT_COLORS = 0x100A,
  XF_MATERIAL_COLORS = 0x100C,
  XF_COLOR_CHANNELS = 0x100E,
  XF_ALPHA_CHANNELS = 0x1010,
  XF_DUAL_TEXTURE = 0x1012,
  XF_VIEWPORT = 0x101A,
  XF_PROJECTION = 0x1020,
  XF_PROJECTION_TYPE = 0x1026,
  XF_NUM_TEXGENS = 0x103F,
  XF_TEX_MATRIX_INFO = 0x1040,
  XF_POST_MATRIX_INFO = 0x1050,
  XF_END = 0x1058,
};

/// How the colour or the alpha of a channel is lit.
union LitChannel
{
  u32 hex = 0;
  Common::BitField<0, 1, ColorSource> material_source;
  Common::BitField<1, 1, bool> lighting_enabled;
  Common::BitField<2, 4, u32> lights_0_to_3;
  Common::BitField<6, 1, ColorSource> ambient_source;
  Common::BitField<7, 2, DiffuseFunc> diffuse_func;
  Common::BitField<9, 2, AttenuationFunc> attenuation_func;
  Common::BitField<11, 4, u32> lights_4_to_7;

  /// Bit n for light n; none when the lighting is off.
  u32 LightMask() const { return lighting_enabled ? lights_0_to_3 | lights_4_to_7 << 4 : 0; }
};

union TexMtxInfo
{
  u32 hex = 0;
  Common::BitField<1, 1, TexGenProjection> projection;
  Common::BitField<2, 1, TexInputForm> inputform;
  Common::BitField<4, 3, TexGenType> texgentype;
  Common::BitField<7, 5, SourceRow> sourcerow;
  Common::BitField<12, 3, u32> emboss_source;
  Common::BitField<15, 3, u32> emboss_light;
};

union PostMtxInfo
{
  u32 hex = 0;
  Common::BitField<0, 6, u32> base_index;
  Common::BitField<8, 1, bool> normalize;
};

struct XFLight
{
  std::array<u32, 3> unused;
  /// 0xRRGGBBAA.
  u32 color;
  std::array<float, 3> cosatt;
  std::array<float, 3> distatt;
  std::array<float, 3> position;
  std::array<float, 3> direction;
};

/// Screen position = clip position / w * (half_width, half_height, z_range) + (origin, far_z).
struct Viewport
{
  float half_width;
  float half_height;
  float z_range;
  float x_origin;
  float y_origin;
  float far_z;
};

struct Projection
{
  std::array<float, 6> raw;
  ProjectionType type;
};

/// The transform unit's memory and registers, each at the place of its address.
struct XFMemory
{
  union Switch
  {
    u32 hex = 0;
    Common::BitField<0, 1, bool> enabled;
  };
  union ChannelCount
  {
    u32 hex = 0;
    Common::BitField<0, 2, u32> numColorChans;
  };
  union TexGenCount
  {
    u32 hex = 0;
    Common::BitField<0, 4, u32> numTexGens;
  };

  /// The address is below `XF_END`.
  u32 Word(u32 address) const;
  /// Only stores. The guest's writes go through `WriteXF`.
  void SetWord(u32 address, u32 value);

  // An index names a matrix's first row, so one near the end of its area reads on past that.
  /// Three rows of four. Texture matrices are these too.
  const float* PositionMatrix(u32 index) const
  {
    return &memory[XF_POSITION_MATRICES + 4 * (index % 64)];
  }
  /// Three rows of three, by the position matrix's index.
  const float* NormalMatrix(u32 index) const
  {
    return &memory[XF_NORMAL_MATRICES + 3 * (index % 32)];
  }
  /// Three rows of four.
  const float* PostMatrix(u32 index) const { return &memory[XF_POST_MATRICES + 4 * (index % 64)]; }

  XFLight Light(u32 index) const
  {
    XFLight light;
    std::memcpy(&light, &memory[XF_LIGHTS + 16 * (index % NUM_LIGHTS)], sizeof(light));
    return light;
  }

  std::array<float, XF_REGISTERS> memory;
  std::array<u32, 5> unused_1000;
  Switch clip_disable;
  std::array<u32, 3> unused_1006;
  ChannelCount numChan;
  // 0xRRGGBBAA.
  std::array<u32, MAX_COLOR_CHANNELS> ambient_color;
  std::array<u32, MAX_COLOR_CHANNELS> material_color;
  std::array<LitChannel, MAX_COLOR_CHANNELS> color;
  std::array<LitChannel, MAX_COLOR_CHANNELS> alpha;
  /// Whether texture coordinates pass through the post-transform matrices.
  Switch dual_texture;
  std::array<u32, 7> unused_1013;
  Viewport viewport;
  Projection projection;
  std::array<u32, 24> unused_1027;
  TexGenCount numTexGen;
  std::array<TexMtxInfo, MAX_TEXGENS> texMtxInfo;
  std::array<u32, 8> unused_1048;
  std::array<PostMtxInfo, MAX_TEXGENS> postMtxInfo;
};

/// Video thread only.
extern XFMemory xfmem;
