#pragma once

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D12.h"

namespace D3D12
{
/// For `Map` and `Unmap`: the CPU reads nothing, or has written nothing.
constexpr D3D12_RANGE EMPTY_RANGE{};

/// In the state that its heap demands.
HRESULT CreateBuffer(D3D12_HEAP_TYPE heap, u32 size, ComPtr<ID3D12Resource>& buffer, u32 flags = 0);
HRESULT MapBuffer(ID3D12Resource* buffer, const D3D12_RANGE& read, u8*& pointer);
}  // namespace D3D12
