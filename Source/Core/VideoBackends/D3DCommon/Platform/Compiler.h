#pragma once

#include "VideoBackends/D3DCommon/Platform/Base.h"

constexpr u32 D3DCOMPILE_DEBUG = 0x1;
constexpr u32 D3DCOMPILE_SKIP_VALIDATION = 0x2;
constexpr u32 D3DCOMPILE_SKIP_OPTIMIZATION = 0x4;
constexpr u32 D3DCOMPILE_OPTIMIZATION_LEVEL3 = 0x8000;

/// A list of them ends with one without a name.
struct D3D_SHADER_MACRO
{
  const char* Name;
  const char* Definition;
};

/// Bytes that the platform hands back. A text in one may or may not be terminated.
struct ID3DBlob : IUnknown
{
  virtual const void* GetBufferPointer() = 0;
  virtual std::size_t GetBufferSize() = 0;
};

/// The entry point of d3dcompiler_47.dll. `*errors` may stay null, also after a failure.
using PFN_D3DCompile = HRESULT (*)(const char* text, std::size_t length,
                                   const D3D_SHADER_MACRO* macros, const char* entry_point,
                                   const char* target, u32 flags1, u32 flags2, ID3DBlob** code,
                                   ID3DBlob** errors);
