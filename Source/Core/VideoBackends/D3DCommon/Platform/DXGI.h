/*
 * Declares the part of DXGI that puts pictures into a window. A factory lists the adapters and
 * makes a swap chain from one of two descriptors; the swap chain then hands out its buffers,
 * presents them and is resized. Newer interfaces derive from older ones and carry their own ID, so
 * code can hold the oldest and query upward, taking a refusal as a sign that the system lacks the
 * feature.
 */
#pragma once

#include "VideoBackends/D3DCommon/Platform/Base.h"
#include "VideoBackends/D3DCommon/Platform/DXGIFormat.h"

constexpr u32 DXGI_CREATE_FACTORY_DEBUG = 1;
constexpr u32 DXGI_USAGE_RENDER_TARGET_OUTPUT = 0x20;
// DXGI refuses `DXGI_PRESENT_ALLOW_TEARING` on a chain that was made without this flag, and a
// resize must pass the flag again.
constexpr u32 DXGI_SWAP_CHAIN_FLAG_ALLOW_TEARING = 0x800;
// Valid only with a sync interval of 0.
constexpr u32 DXGI_PRESENT_ALLOW_TEARING = 0x200;
constexpr u32 DXGI_MWA_NO_WINDOW_CHANGES = 1;
constexpr u32 DXGI_MWA_NO_ALT_ENTER = 2;
constexpr u32 DXGI_COLOR_SPACE_SUPPORT_PRESENT = 1;

enum DXGI_SCALING : u32
{
  DXGI_SCALING_STRETCH = 0,
};

// The flip effects hand the buffer itself to the compositor and need at least two buffers; discard
// copies it.
enum DXGI_SWAP_EFFECT : u32
{
  DXGI_SWAP_EFFECT_DISCARD = 0,
  DXGI_SWAP_EFFECT_FLIP_SEQUENTIAL = 3,
  DXGI_SWAP_EFFECT_FLIP_DISCARD = 4,
};

// The names give range, curve and primaries: G22 is the usual SDR curve, G10 is linear, and G2084
// is the HDR10 curve, here with the wide P2020 primaries.
enum DXGI_COLOR_SPACE : u32
{
  DXGI_COLOR_SPACE_RGB_FULL_G22_NONE_P709 = 0,
  DXGI_COLOR_SPACE_RGB_FULL_G10_NONE_P709 = 1,
  DXGI_COLOR_SPACE_RGB_FULL_G2084_NONE_P2020 = 12,
};

enum DXGI_FEATURE : u32
{
  DXGI_FEATURE_PRESENT_ALLOW_TEARING = 0,  // answers in an s32
};

struct DXGI_ADAPTER_DESC
{
  char16_t Description[128];  // terminated
};

struct DXGI_SWAP_CHAIN_DESC
{
  struct
  {
    u32 Width;
    u32 Height;
    DXGI_FORMAT Format;
  } BufferDesc;
  DXGI_SAMPLE_DESC SampleDesc;
  u32 BufferUsage;
  u32 BufferCount;
  HWND OutputWindow;
  bool Windowed;
  DXGI_SWAP_EFFECT SwapEffect;
  u32 Flags;
};

struct DXGI_SWAP_CHAIN_DESC1
{
  u32 Width;
  u32 Height;
  DXGI_FORMAT Format;
  bool Stereo;  // each buffer has two layers
  DXGI_SAMPLE_DESC SampleDesc;
  u32 BufferUsage;
  u32 BufferCount;
  DXGI_SCALING Scaling;
  DXGI_SWAP_EFFECT SwapEffect;
  u32 AlphaMode;
  u32 Flags;
};

struct IDXGIAdapter : IUnknown
{
  virtual HRESULT GetDesc(DXGI_ADAPTER_DESC* desc) = 0;
};

struct IDXGISwapChain : IUnknown
{
  virtual HRESULT Present(u32 sync_interval, u32 flags) = 0;
  /// Direct3D 11 asks only for buffer 0, which is always the one to draw into.
  virtual HRESULT GetBuffer(u32 index, IID id, void** buffer) = 0;
  /// A size of 0 is the window's; `DXGI_FORMAT_UNKNOWN` keeps the format. No buffer may be in use.
  virtual HRESULT ResizeBuffers(u32 count, u32 width, u32 height, DXGI_FORMAT format,
                                u32 flags) = 0;
  virtual HRESULT GetDesc(DXGI_SWAP_CHAIN_DESC* desc) = 0;
  virtual HRESULT GetFullscreenState(bool* fullscreen) = 0;
  virtual HRESULT SetFullscreenState(bool fullscreen) = 0;
};

struct IDXGISwapChain4 : IDXGISwapChain
{
  static constexpr IID ID = "IDXGISwapChain4";
  // Success says only that the question was answered; the answer is in the bits of `support`.
  virtual HRESULT CheckColorSpaceSupport(DXGI_COLOR_SPACE space, u32* support) = 0;
  virtual HRESULT SetColorSpace1(DXGI_COLOR_SPACE space) = 0;
};

/// A swap chain is made for a Direct3D 11 device or for a Direct3D 12 command queue.
struct IDXGIFactory : IUnknown
{
  static constexpr IID ID = "IDXGIFactory";
  /// `DXGI_ERROR_NOT_FOUND` past the last one.
  virtual HRESULT EnumAdapters(u32 index, IDXGIAdapter** adapter) = 0;
  virtual HRESULT CreateSwapChain(IUnknown* device, const DXGI_SWAP_CHAIN_DESC* desc,
                                  IDXGISwapChain** swap_chain) = 0;
  virtual HRESULT MakeWindowAssociation(HWND window, u32 flags) = 0;
};

struct IDXGIFactory2 : IDXGIFactory
{
  static constexpr IID ID = "IDXGIFactory2";
  virtual HRESULT CreateSwapChainForHwnd(IUnknown* device, HWND window,
                                         const DXGI_SWAP_CHAIN_DESC1* desc,
                                         IDXGISwapChain** swap_chain) = 0;
};

struct IDXGIFactory5 : IDXGIFactory2
{
  static constexpr IID ID = "IDXGIFactory5";
  // `size` must be that of the feature's own answer type, 4 bytes for the tearing question.
  virtual HRESULT CheckFeatureSupport(DXGI_FEATURE feature, void* data, u32 size) = 0;
};

// The entry points of dxgi.dll.
using PFN_CreateDXGIFactory = HRESULT (*)(IID id, void** factory);
using PFN_CreateDXGIFactory2 = HRESULT (*)(u32 flags, IID id, void** factory);
