#pragma once

struct EFBCopy;

namespace SW
{
class SWStagingTexture;

/// Filters a rectangle of the EFB, stretches it vertically and writes it as YUYV. The last pixels
/// of a row lie beyond the rectangle where its width is no whole number of blocks.
void CopyToXfb(SWStagingTexture& xfb, const EFBCopy& copy);
}  // namespace SW
