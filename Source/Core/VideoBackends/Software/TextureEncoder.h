#pragma once

class AbstractStagingTexture;
struct EFBCopy;

namespace SW::TextureEncoder
{
/// Writes an EFB copy as the guest's memory will hold it into a staging texture of this backend:
/// each of its rows of blocks at the start of a row of texels. False, with nothing written, for
/// formats that it has no encoder for.
bool Encode(AbstractStagingTexture& staging, const EFBCopy& copy);
}  // namespace SW::TextureEncoder
