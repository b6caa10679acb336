#pragma once

#include <string_view>

#include "Common/Threads/AutoResetEvent.h"
#include "Common/Types.h"

// This folder declares what the two Direct3D backends need of their platform, and no more. The
// declarations are our own: the order of methods, the identifiers of interfaces and the layout of
// records are not those of any system library.

/// Negative on failure.
using HRESULT = s32;

constexpr HRESULT S_OK = 0;
constexpr HRESULT S_FALSE = 1;  // a query that is not ready
constexpr HRESULT E_NOINTERFACE = HRESULT(0x80004002);
constexpr HRESULT E_FAIL = HRESULT(0x80004005);
constexpr HRESULT E_OUTOFMEMORY = HRESULT(0x8007000E);
constexpr HRESULT E_INVALIDARG = HRESULT(0x80070057);
constexpr HRESULT DXGI_ERROR_INVALID_CALL = HRESULT(0x887A0001);
constexpr HRESULT DXGI_ERROR_NOT_FOUND = HRESULT(0x887A0002);
constexpr HRESULT DXGI_ERROR_DEVICE_REMOVED = HRESULT(0x887A0005);
constexpr HRESULT DXGI_ERROR_DEVICE_HUNG = HRESULT(0x887A0006);

constexpr bool SUCCEEDED(HRESULT result)
{
  return result >= 0;
}

constexpr bool FAILED(HRESULT result)
{
  return result < 0;
}

/// An interface is identified by its name. One that can be asked for has it as `ID`.
using IID = std::string_view;

/// The base of all objects. Whatever hands out an object hands out one reference with it.
struct IUnknown
{
  /// `*out` is a pointer to the interface that was asked for, or null after a failure.
  virtual HRESULT QueryInterface(IID id, void** out) = 0;
  /// Both return the new count.
  virtual u32 AddRef() = 0;
  virtual u32 Release() = 0;

protected:
  ~IUnknown() = default;
};

struct RECT
{
  s32 left, top, right, bottom;
};

/// All that the backends know of a window. `WindowSystemInfo::render_surface` points to one.
struct PlatformWindow
{
  s32 width = 0;
  s32 height = 0;
  bool has_client_area = true;
};
using HWND = const PlatformWindow*;

inline bool GetClientRect(HWND window, RECT* rect)
{
  if (!window || !window->has_client_area)
    return false;
  *rect = {0, 0, window->width, window->height};
  return true;
}

/// What a fence sets when it reaches a value.
using FenceEvent = Common::AutoResetEvent;
