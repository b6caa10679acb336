#pragma once

class AbstractFramebuffer;
class AbstractTexture;

namespace VideoCommon
{
class MaterialResource;

/// Draws a material that is `Ready` and has no pipeline key over all of `target`, and then those
/// that follow it. Each reads what was there before it, out of `scratch`, which is a texture like
/// the target's. Video thread.
void DrawMaterialPasses(const MaterialResource& material, AbstractFramebuffer& target,
                        AbstractTexture& scratch);
}  // namespace VideoCommon
