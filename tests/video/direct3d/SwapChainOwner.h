#pragma once

#include <functional>
#include <memory>

#include "VideoBackends/D3DCommon/Platform/Base.h"
#include "video/direct3d/Storage.h"

namespace Direct3DLayer
{
/// What a swap chain is made for: a device of Direct3D 11, or a queue of Direct3D 12.
class SwapChainOwner
{
public:
  /// Direct3D 12 leaves it to the program to follow the buffers round, and to keep their states.
  virtual bool IsExplicit() const = 0;
  /// A new object for the buffer, or null for an interface of the other version.
  virtual IUnknown* WrapBuffer(std::shared_ptr<Storage> buffer, IID id) = 0;
  /// Behind all that is submitted.
  virtual void Enqueue(std::function<void()> work) = 0;

protected:
  ~SwapChainOwner() = default;
};
}  // namespace Direct3DLayer
