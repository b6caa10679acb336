#pragma once

#include <optional>

#include "VideoBackends/D3DCommon/Platform/Direct3D.h"
#include "VideoCommon/Gfx/TexelBufferFormat.h"
#include "VideoCommon/Gfx/TextureConfig.h"

namespace D3DCommon
{
// For a format that has no such use these four show an alert, and the first answers with 8-bit
// RGBA, the others with `DXGI_FORMAT_UNKNOWN`.

/// Of the resource. A depth format is always typeless, since shaders read it as another.
DXGI_FORMAT GetDXGIFormatForAbstractFormat(AbstractTextureFormat format, bool typeless);
DXGI_FORMAT GetSRVFormatForAbstractFormat(AbstractTextureFormat format);
/// Logic operations need the integer form. A format without one gives its normal form.
DXGI_FORMAT GetRTVFormatForAbstractFormat(AbstractTextureFormat format, bool integer);
DXGI_FORMAT GetDSVFormatForAbstractFormat(AbstractTextureFormat format);

/// Whether a logic operation draws into a format through a view of its own. That view is then the
/// only target.
bool HasIntegerView(AbstractTextureFormat format);

/// For a texture that the platform has made.
AbstractTextureFormat GetAbstractFormatForDXGIFormat(DXGI_FORMAT format);

DXGI_FORMAT GetDXGIFormatForTexelBufferFormat(TexelBufferFormat format);

/// How shaders see a texture. Nothing for a kind that is unknown.
std::optional<D3D_SRV_DIMENSION> GetSRVDimension(const TextureConfig& config);
}  // namespace D3DCommon
