/*
 * Applies a chain of materials to a texture in place. For each material, `DrawPass` copies the
 * target into the scratch texture, uploads the uniforms and draws over the target while sampling
 * the copy, so a later material works on the result of those before it. What the scratch texture
 * held is lost, and it needs the target's size and at least its layers.
 */
#include "VideoCommon/Resources/MaterialPass.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "Core/System.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/Resources/MaterialResource.h"
#include "VideoCommon/ShaderGen/Utility/MaterialPassShaders.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaders.h"

namespace VideoCommon
{
namespace
{
void UploadUniforms(const MaterialResource::Data& material, const AbstractTexture& texture)
{
  // Source and target share this value because a pass draws the whole texture onto itself.
  const float4 resolution = ToResolution(texture.GetWidth(), texture.GetHeight());
  const MaterialPassUniforms pass{
      .source_resolution = resolution,
      .target_resolution = resolution,
      .window_resolution =
          ToResolution(g_presenter->GetSurfaceWidth(), g_presenter->GetSurfaceHeight()),
      .source_region = {0, 0, 1, 1},
      .source_layer = 0,
      .time = Core::System::GetInstance().GetPixelShaderManager().constants.time_ms,
      .graphics_api = s32(g_backend_info.api_type),
      .efb_scale = u32(g_framebuffer_manager->GetEFBScale()),
  };

  // The fixed uniforms come first and the material's own follow directly, so the shader's block
  // has to declare them in that order. Three properties of one 16-byte slot each would add 48
  // bytes.
  std::vector<u8> block(sizeof(pass) + material.uniform_data.size());
  std::memcpy(block.data(), &pass, sizeof(pass));
  std::ranges::copy(material.uniform_data, block.begin() + sizeof(pass));
  g_vertex_manager->UploadUtilityUniforms(block.data(), u32(block.size()));
}

void DrawPass(const MaterialResource::Data& material, AbstractFramebuffer& target,
              AbstractTexture& scratch)
{
  AbstractTexture& texture = *target.GetColorTexture();
  const Common::Rectangle<int> rect = texture.GetRect();

  g_gfx->BeginUtilityDrawing();
  // A draw can't sample the texture it renders to, so it reads from a copy of every layer.
  for (u32 layer = 0; layer < texture.GetLayers(); ++layer)
    scratch.CopyRectangleFromTexture(&texture, rect, layer, 0, rect, layer, 0);
  scratch.FinishRendering();

  UploadUniforms(material, texture);
  // The material's samplers start at unit 1, which leaves unit 0 to the copy.
  material.BindSamplers();
  // Not discarded: the material may blend, or leave pixels out.
  g_gfx->SetFramebuffer(&target);
  g_gfx->DrawTexturePass(rect, material.pipeline.get(), &scratch,
                         RenderState::GetLinearSamplerState());

  // Nothing stays bound as an input, since the next pass writes to the scratch texture again.
  material.UnbindSamplers();
  g_gfx->UnbindTexture(&scratch);
  g_gfx->EndUtilityDrawing();
  texture.FinishRendering();
}
}  // namespace

// Each material of the chain needs its pipeline before the call, and the last one has a null
// `next_material`, which ends the loop.
void DrawMaterialPasses(const MaterialResource& material, AbstractFramebuffer& target,
                        AbstractTexture& scratch)
{
  for (const MaterialResource* next = &material; next; next = next->GetData().next_material)
    DrawPass(next->GetData(), target, scratch);
}
}  // namespace VideoCommon
