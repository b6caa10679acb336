/*
 * Declares the enumerations and pipeline descriptions that one translation of the render state can
 * fill for either version. The descriptions are plain data, and a field left out of a designated
 * initialiser is zero. Zero names nothing in several of the enumerations, such as blend factors
 * and comparisons, so those fields need a value wherever the device reads them. The interfaces at
 * the end let objects of both versions carry a debug name.
 */
#pragma once

#include "VideoBackends/D3DCommon/Platform/Base.h"
#include "VideoBackends/D3DCommon/Platform/DXGIFormat.h"

// What Direct3D 11 and Direct3D 12 number alike.

enum D3D_FEATURE_LEVEL : u32
{
  // The numbers rise with the level, so levels can be compared: 0xa100 is below 0xb000.
  D3D_FEATURE_LEVEL_10_0 = 0xa000,
  D3D_FEATURE_LEVEL_10_1 = 0xa100,
  D3D_FEATURE_LEVEL_11_0 = 0xb000,
};

enum D3D_PRIMITIVE_TOPOLOGY : u32
{
  D3D_PRIMITIVE_TOPOLOGY_UNDEFINED = 0,
  D3D_PRIMITIVE_TOPOLOGY_POINTLIST = 1,
  D3D_PRIMITIVE_TOPOLOGY_LINELIST = 2,
  D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST = 4,
  D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP = 5,
};

enum D3D_BLEND : u32
{
  D3D_BLEND_ZERO = 1,
  D3D_BLEND_ONE = 2,
  D3D_BLEND_SRC_COLOR = 3,
  D3D_BLEND_INV_SRC_COLOR = 4,
  D3D_BLEND_SRC_ALPHA = 5,
  D3D_BLEND_INV_SRC_ALPHA = 6,
  D3D_BLEND_DEST_ALPHA = 7,
  D3D_BLEND_INV_DEST_ALPHA = 8,
  D3D_BLEND_DEST_COLOR = 9,
  D3D_BLEND_INV_DEST_COLOR = 10,
  // Reads the alpha of the pixel shader's second output, which serves as a factor and is not
  // written itself.
  D3D_BLEND_SRC1_ALPHA = 18,
  D3D_BLEND_INV_SRC1_ALPHA = 19,
};

// Both products are formed first: with both factors one, a source of 0.25 and a destination of
// 0.75, the reversed subtraction gives 0.5.
enum D3D_BLEND_OP : u32
{
  D3D_BLEND_OP_ADD = 1,
  D3D_BLEND_OP_REV_SUBTRACT = 3,  // destination minus source
};

// This order differs from that of the emulated state, so a value must go through a table and not a
// cast.
enum D3D_LOGIC_OP : u32
{
  D3D_LOGIC_OP_CLEAR = 0,
  D3D_LOGIC_OP_SET = 1,
  D3D_LOGIC_OP_COPY = 2,
  D3D_LOGIC_OP_COPY_INVERTED = 3,
  D3D_LOGIC_OP_NOOP = 4,
  D3D_LOGIC_OP_INVERT = 5,
  D3D_LOGIC_OP_AND = 6,
  D3D_LOGIC_OP_NAND = 7,
  D3D_LOGIC_OP_OR = 8,
  D3D_LOGIC_OP_NOR = 9,
  D3D_LOGIC_OP_XOR = 10,
  D3D_LOGIC_OP_EQUIV = 11,
  D3D_LOGIC_OP_AND_REVERSE = 12,
  D3D_LOGIC_OP_AND_INVERTED = 13,
  D3D_LOGIC_OP_OR_REVERSE = 14,
  D3D_LOGIC_OP_OR_INVERTED = 15,
};

// One bit each for red, green and blue; with alpha the full mask is 15.
constexpr u8 D3D_COLOR_WRITE_ENABLE_RGB = 7;
constexpr u8 D3D_COLOR_WRITE_ENABLE_ALPHA = 8;

/// How one render target takes a pixel.
struct D3D_RENDER_TARGET_BLEND_DESC
{
  bool BlendEnable;
  // Direct3D does not allow this together with `BlendEnable`.
  bool LogicOpEnable;
  D3D_BLEND SrcBlend;
  D3D_BLEND DestBlend;
  D3D_BLEND_OP BlendOp;
  D3D_BLEND SrcBlendAlpha;
  D3D_BLEND DestBlendAlpha;
  D3D_BLEND_OP BlendOpAlpha;
  D3D_LOGIC_OP LogicOp;
  u8 RenderTargetWriteMask;
};

struct D3D_BLEND_DESC
{
  bool AlphaToCoverageEnable;
  bool IndependentBlendEnable;  // otherwise the first entry holds for all targets
  D3D_RENDER_TARGET_BLEND_DESC RenderTarget[8];
};

// The new value stands on the left: with less, a pixel passes if its depth is below the stored
// one.
enum D3D_COMPARISON : u32
{
  D3D_COMPARISON_NEVER = 1,
  D3D_COMPARISON_LESS = 2,
  D3D_COMPARISON_EQUAL = 3,
  D3D_COMPARISON_LESS_EQUAL = 4,
  D3D_COMPARISON_GREATER = 5,
  D3D_COMPARISON_NOT_EQUAL = 6,
  D3D_COMPARISON_GREATER_EQUAL = 7,
  D3D_COMPARISON_ALWAYS = 8,
};

enum D3D_DEPTH_WRITE_MASK : u32
{
  D3D_DEPTH_WRITE_MASK_ZERO = 0,
  D3D_DEPTH_WRITE_MASK_ALL = 1,
};

enum D3D_STENCIL_OP : u32
{
  D3D_STENCIL_OP_KEEP = 1,
};

struct D3D_STENCIL_FACE_DESC
{
  D3D_STENCIL_OP FailOp;
  D3D_STENCIL_OP DepthFailOp;
  D3D_STENCIL_OP PassOp;
  D3D_COMPARISON Func;
};

struct D3D_DEPTH_STENCIL_DESC
{
  bool DepthEnable;
  D3D_DEPTH_WRITE_MASK DepthWriteMask;
  D3D_COMPARISON DepthFunc;
  bool StencilEnable;
  u8 StencilReadMask;
  u8 StencilWriteMask;
  D3D_STENCIL_FACE_DESC FrontFace;
  D3D_STENCIL_FACE_DESC BackFace;
};

enum D3D_FILL_MODE : u32
{
  D3D_FILL_SOLID = 3,
};

enum D3D_CULL_MODE : u32
{
  D3D_CULL_NONE = 1,
  D3D_CULL_FRONT = 2,
  D3D_CULL_BACK = 3,
};

struct D3D_RASTERIZER_DESC
{
  D3D_FILL_MODE FillMode;
  D3D_CULL_MODE CullMode;
  // Decides which triangles `CullMode` takes for front.
  bool FrontCounterClockwise;
  s32 DepthBias;
  float DepthBiasClamp;
  float SlopeScaledDepthBias;
  // When off, depth outside the viewport's range is clamped and the triangle is not cut.
  bool DepthClipEnable;
  bool ScissorEnable;  // Direct3D 12 always scissors
  bool MultisampleEnable;
  bool AntialiasedLineEnable;
};

// A filter is a sum of the three linear bits, or anisotropic.
constexpr u32 D3D_FILTER_MIP_LINEAR = 0x1;
// Linear minification and magnification without mip blending make 0x14; all three bits make 0x15.
constexpr u32 D3D_FILTER_MAG_LINEAR = 0x4;
constexpr u32 D3D_FILTER_MIN_LINEAR = 0x10;
constexpr u32 D3D_FILTER_ANISOTROPIC = 0x55;

enum D3D_TEXTURE_ADDRESS_MODE : u32
{
  D3D_TEXTURE_ADDRESS_WRAP = 1,
  D3D_TEXTURE_ADDRESS_MIRROR = 2,
  D3D_TEXTURE_ADDRESS_CLAMP = 3,
};

struct D3D_SAMPLER_DESC
{
  u32 Filter;
  D3D_TEXTURE_ADDRESS_MODE AddressU;
  D3D_TEXTURE_ADDRESS_MODE AddressV;
  D3D_TEXTURE_ADDRESS_MODE AddressW;
  float MipLODBias;
  u32 MaxAnisotropy;
  D3D_COMPARISON ComparisonFunc;
  float BorderColor[4];
  float MinLOD;
  float MaxLOD;
};

enum D3D_INPUT_CLASSIFICATION : u32
{
  D3D_INPUT_PER_VERTEX_DATA = 0,
};

struct D3D_INPUT_ELEMENT_DESC
{
  const char* SemanticName;
  u32 SemanticIndex;
  DXGI_FORMAT Format;
  u32 InputSlot;
  u32 AlignedByteOffset;
  D3D_INPUT_CLASSIFICATION InputSlotClass;
  // Zero for data that advances with each vertex.
  u32 InstanceDataStepRate;
};

struct D3D_VIEWPORT
{
  float TopLeftX, TopLeftY, Width, Height, MinDepth, MaxDepth;
};

/// In texels, or in bytes for a buffer. The far sides are exclusive.
struct D3D_BOX
{
  // A block of 64 by 32 texels at (16, 8) in a flat texture has left 16, right 80, top 8, bottom
  // 40, front 0 and back 1.
  u32 left, top, front, right, bottom, back;
};

enum D3D_SRV_DIMENSION : u32
{
  D3D_SRV_DIMENSION_BUFFER = 1,
  D3D_SRV_DIMENSION_TEXTURE2D = 4,
  D3D_SRV_DIMENSION_TEXTURE2DARRAY = 5,
  D3D_SRV_DIMENSION_TEXTURE2DMS = 6,
  D3D_SRV_DIMENSION_TEXTURE2DMSARRAY = 7,
  D3D_SRV_DIMENSION_TEXTURECUBE = 9,
};

enum D3D_UAV_DIMENSION : u32
{
  D3D_UAV_DIMENSION_BUFFER = 1,
  D3D_UAV_DIMENSION_TEXTURE2DARRAY = 5,
};

enum D3D_RTV_DIMENSION : u32
{
  D3D_RTV_DIMENSION_TEXTURE2D = 4,
  D3D_RTV_DIMENSION_TEXTURE2DARRAY = 5,
  D3D_RTV_DIMENSION_TEXTURE2DMS = 6,
  D3D_RTV_DIMENSION_TEXTURE2DMSARRAY = 7,
};

// Numbered apart from the other views: a plain 2D texture is 3 here but 4 for a shader resource or
// a render target, so the kinds cannot be cast into each other.
enum D3D_DSV_DIMENSION : u32
{
  D3D_DSV_DIMENSION_TEXTURE2D = 3,
  D3D_DSV_DIMENSION_TEXTURE2DARRAY = 4,
  D3D_DSV_DIMENSION_TEXTURE2DMS = 5,
  D3D_DSV_DIMENSION_TEXTURE2DMSARRAY = 6,
};

/// The key under which an object's debug name is kept.
constexpr std::string_view WKPDID_D3DDebugObjectName = "429B8C22-9188-4B0C-8742-ACB0BF85C200";

/// The base of all that a Direct3D 11 device makes.
struct ID3D11DeviceChild : IUnknown
{
  static constexpr IID ID = "ID3D11DeviceChild";
  virtual HRESULT SetPrivateData(std::string_view key, u32 size, const void* data) = 0;
};

/// The base of all that a Direct3D 12 device makes.
struct ID3D12DeviceChild : IUnknown
{
  static constexpr IID ID = "ID3D12DeviceChild";
  virtual HRESULT SetPrivateData(std::string_view key, u32 size, const void* data) = 0;
  virtual HRESULT SetName(const char16_t* name) = 0;
};
