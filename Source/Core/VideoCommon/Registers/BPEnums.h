#pragma once

#include "Common/Types.h"
#include "VideoCommon/Registers/NamedEnumFormatter.h"

// The values that fields of the pixel pipeline's (BP) registers take.

enum class CullMode : u32
{
  None,
  Back,
  Front,
  All,
};
constexpr auto EnumNames(CullMode)
{
  return NameTable("None", "Back", "Front", "All");
}

/// Of the depth test and the alpha test.
enum class CompareMode : u32
{
  Never,
  Less,
  Equal,
  LEqual,
  Greater,
  NEqual,
  GEqual,
  Always,
};
constexpr auto EnumNames(CompareMode)
{
  return NameTable("Never", "Less", "Equal", "LEqual", "Greater", "NEqual", "GEqual", "Always");
}

/// How the two comparisons of the alpha test are combined.
enum class AlphaTestOp : u32
{
  And,
  Or,
  Xor,
  Xnor,
};
constexpr auto EnumNames(AlphaTestOp)
{
  return NameTable("And", "Or", "Xor", "Xnor");
}

/// What is known of the alpha test without a fragment.
enum class AlphaTestResult : u32
{
  Undetermined,
  Fail,
  Pass,
};

enum class SrcBlendFactor : u32
{
  Zero,
  One,
  DstColor,
  InvDstColor,
  SrcAlpha,
  InvSrcAlpha,
  DstAlpha,
  InvDstAlpha,
};
constexpr auto EnumNames(SrcBlendFactor)
{
  return NameTable("0", "1", "dst_color", "1-dst_color", "src_alpha", "1-src_alpha", "dst_alpha",
                   "1-dst_alpha");
}

enum class DstBlendFactor : u32
{
  Zero,
  One,
  SrcColor,
  InvSrcColor,
  SrcAlpha,
  InvSrcAlpha,
  DstAlpha,
  InvDstAlpha,
};
constexpr auto EnumNames(DstBlendFactor)
{
  return NameTable("0", "1", "src_color", "1-src_color", "src_alpha", "1-src_alpha", "dst_alpha",
                   "1-dst_alpha");
}

enum class LogicOp : u32
{
  Clear,
  And,
  AndReverse,
  Copy,
  AndInverted,
  NoOp,
  Xor,
  Or,
  Nor,
  Equivalent,
  Invert,
  OrReverse,
  CopyInverted,
  OrInverted,
  Nand,
  Set,
};
constexpr auto EnumNames(LogicOp)
{
  return NameTable("Clear", "And", "AndReverse", "Copy", "AndInverted", "NoOp", "Xor", "Or", "Nor",
                   "Equivalent", "Invert", "OrReverse", "CopyInverted", "OrInverted", "Nand",
                   "Set");
}

/// Of the EFB. Only RGBA6_Z24 stores alpha.
enum class PixelFormat : u32
{
  RGB8_Z24,
  RGBA6_Z24,
  RGB565_Z16,
  Z24,
  Y8,
  U8,
  V8,
  YUV420,
};
constexpr auto EnumNames(PixelFormat)
{
  return NameTable("RGB8_Z24", "RGBA6_Z24", "RGB565_Z16", "Z24", "Y8", "U8", "V8", "YUV420");
}

enum class DepthTexFormat : u32
{
  U8,
  U16,
  U24,
};
constexpr auto EnumNames(DepthTexFormat)
{
  return NameTable("u8", "u16", "u24");
}

/// What a depth texture does to the fragment's depth. The value 3 replaces too.
enum class DepthTexOp : u32
{
  Disabled,
  Add,
  Replace,
};
constexpr auto EnumNames(DepthTexOp)
{
  return NameTable("Disabled", "Add", "Replace");
}

enum class FogType : u32
{
  Off = 0,
  Linear = 2,
  Exp = 4,
  ExpSq = 5,
  BackwardsExp = 6,
  BackwardsExpSq = 7,
};
constexpr auto EnumNames(FogType)
{
  return NameTable("Off (no fog)", "", "Linear fog", "", "Exponential fog",
                   "Exponential-squared fog", "Backwards exponential fog",
                   "Backwards exponenential-sequared fog");
}

enum class WrapMode : u32
{
  Clamp,
  Repeat,
  Mirror,
};
constexpr auto EnumNames(WrapMode)
{
  return NameTable("Clamp", "Repeat", "Mirror");
}

enum class MipMode : u32
{
  None,
  Point,
  Linear,
};
constexpr auto EnumNames(MipMode)
{
  return NameTable("None", "Point", "Linear");
}

/// An input of a colour combiner.
enum class TevColorArg : u32
{
  PrevColor,
  PrevAlpha,
  Color0,
  Alpha0,
  Color1,
  Alpha1,
  Color2,
  Alpha2,
  TexColor,
  TexAlpha,
  RasColor,
  RasAlpha,
  One,
  Half,
  Konst,
  Zero,
};
constexpr auto EnumNames(TevColorArg)
{
  return NameTable("prev.rgb", "prev.aaa", "c0.rgb", "c0.aaa", "c1.rgb", "c1.aaa", "c2.rgb",
                   "c2.aaa", "tex.rgb", "tex.aaa", "ras.rgb", "ras.aaa", "ONE", "HALF", "konst.rgb",
                   "ZERO");
}

/// An input of an alpha combiner.
enum class TevAlphaArg : u32
{
  PrevAlpha,
  Alpha0,
  Alpha1,
  Alpha2,
  TexAlpha,
  RasAlpha,
  Konst,
  Zero,
};
constexpr auto EnumNames(TevAlphaArg)
{
  return NameTable("prev", "c0", "c1", "c2", "tex", "ras", "konst", "ZERO");
}

/// The register that a combiner writes.
enum class TevOutput : u32
{
  Prev,
  Color0,
  Color1,
  Color2,
};
constexpr auto EnumNames(TevOutput)
{
  return NameTable("prev", "c0", "c1", "c2");
}

/// `Compare` turns the combiner from interpolating to comparing.
enum class TevBias : u32
{
  Zero,
  AddHalf,
  SubHalf,
  Compare,
};
constexpr auto EnumNames(TevBias)
{
  return NameTable("Zero", "AddHalf", "SubHalf", "Compare");
}

enum class TevOp : u32
{
  Add,
  Sub,
};
constexpr auto EnumNames(TevOp)
{
  return NameTable("Add", "Sub");
}

enum class TevScale : u32
{
  Scale1,
  Scale2,
  Scale4,
  Divide2,
};
constexpr auto EnumNames(TevScale)
{
  return NameTable("Scale1", "Scale2", "Scale4", "Divide2");
}

/// What a comparing combiner compares. The last is each channel on its own.
enum class TevComparison : u32
{
  R8,
  GR16,
  BGR24,
  RGB8_A8,
};
constexpr auto EnumNames(TevComparison)
{
  return NameTable("R8", "GR16", "BGR24", "RGB8 / A8");
}

/// Where a stage takes its rasterised colour from.
enum class RasColorChan : u32
{
  Color0 = 0,
  Color1 = 1,
  AlphaBump = 5,
  NormalizedAlphaBump = 6,
  Zero = 7,
};
constexpr auto EnumNames(RasColorChan)
{
  return NameTable("Color chan 0", "Color chan 1", "", "", "", "Alpha bump", "Norm alpha bump",
                   "Zero");
}

/// How many bits of an indirect texel are offset; the others are bump alpha.
enum class IndTexFormat : u32
{
  ITF_8,
  ITF_5,
  ITF_4,
  ITF_3,
};
constexpr auto EnumNames(IndTexFormat)
{
  return NameTable("ITF_8", "ITF_5", "ITF_4", "ITF_3");
}

enum class IndTexBumpAlpha : u32
{
  Off,
  S,
  T,
  U,
};
constexpr auto EnumNames(IndTexBumpAlpha)
{
  return NameTable("Off", "S", "T", "U");
}

/// What multiplies the indirect texel: the chosen matrix, or one made of the coordinate.
enum class IndMtxId : u32
{
  Indirect,
  S,
  T,
};
constexpr auto EnumNames(IndMtxId)
{
  return NameTable("Indirect", "S", "T");
}

/// The size in texels at which a coordinate wraps before its offset is added.
enum class IndTexWrap : u32
{
  Off,
  Wrap256,
  Wrap128,
  Wrap64,
  Wrap32,
  Wrap16,
  Wrap0,
};
constexpr auto EnumNames(IndTexWrap)
{
  return NameTable("Off", "256", "128", "64", "32", "16", "0");
}
