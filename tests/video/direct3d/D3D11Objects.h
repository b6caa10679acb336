/*
 * Declares what the Direct3D 11 device attaches to its resources, views and queries, so that an
 * interface pointer can be traced back to its storage.
 */
#pragma once

#include "VideoBackends/D3DCommon/Platform/D3D11.h"
#include "video/direct3d/Drawing.h"
#include "video/direct3d/Object.h"

// What a device of Direct3D 11 makes and its context takes.
namespace Direct3DLayer::Eleven
{
struct Memory
{
  // Throws std::bad_cast for a resource that isn't also a Memory.
  static Memory& Of(ID3D11Resource* resource) { return dynamic_cast<Memory&>(*resource); }

  virtual ~Memory() = default;

  std::shared_ptr<Storage> storage;
  u32 bind_flags = 0;
  u32 cpu_access = 0;
  bool mapped = false;
};

struct ViewOfResource
{
  ComPtr<ID3D11Resource> resource;
  View view;
};

struct Query
{
  u64 samples = 0;
  u32 polls_left = 0;
  bool ended = false;
};

ID3D11DeviceContext* MakeContext(IUnknown* device);
}  // namespace Direct3DLayer::Eleven
