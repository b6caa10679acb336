#pragma once

#include "Common/Math/Rectangle.h"
#include "Common/Types.h"

class AbstractStagingTexture;
struct EfbCopyToRamParams;

namespace SW::TextureEncoder
{
/// Writes an EFB copy as the guest's memory will hold it into a staging texture of this backend,
/// whose rows lie `memory_stride` bytes apart from then on. What doesn't fit is left out.
///
/// The copy registers give the size and the stride of any copy but an XFB's. Only that one has a
/// `y_scale` and a `gamma`. False, with nothing written, for formats that it has no encoder for.
bool Encode(AbstractStagingTexture* dst, const EfbCopyToRamParams& params, u32 memory_stride,
            const Common::Rectangle<int>& src_rect, bool scale_by_half, float y_scale, float gamma);
}  // namespace SW::TextureEncoder
