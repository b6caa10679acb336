// What imgui asks of a renderer: a pipeline, textures, and the drawing of its lists.

#include <algorithm>
#include <cstddef>

#include <imgui.h>

#include "Common/Alert.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractPipeline.h"
#include "VideoCommon/Gfx/AbstractShader.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"
#include "VideoCommon/Overlay/OnScreenUI.h"
#include "VideoCommon/Pipelines/ShaderCache.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaders.h"

namespace
{
using Rect = Common::Rectangle<int>;

/// The window's own alpha stays as it is.
BlendingState GetOverlayBlendState()
{
  // Imgui's colours carry their opacity in alpha. At alpha 0.25, white over black comes out as
  // 0.25, which is 1 * 0.25 + 0 * 0.75.
  BlendingState state;
  state.blend_enabled = true;
  state.color_write = true;
  state.alpha_write = true;
  state.color_src_factor = SrcBlendFactor::SrcAlpha;
  state.color_dst_factor = DstBlendFactor::InvSrcAlpha;
  // Source times zero plus target times one gives the target's alpha back, even though alpha
  // writes are on.
  state.alpha_src_factor = SrcBlendFactor::Zero;
  state.alpha_dst_factor = DstBlendFactor::One;
  return state;
}

// An imgui texture id is the address of an AbstractTexture, as UpdateImguiTexture stores it, so an
// id from elsewhere has to be one too. Id 0 becomes null.
AbstractTexture* ToTexture(ImTextureID id)
{
  return reinterpret_cast<AbstractTexture*>(id);
}

void SetScissor(const Rect& rect)
{
  // The conversion uses the framebuffer that is bound at this moment, so the target must be bound
  // before the first call.
  g_gfx->SetScissorRect(g_gfx->ConvertFramebufferRectangle(rect, g_gfx->GetCurrentFramebuffer()));
}

/// As much of a draw list as the buffers take; nearly always that is all of it.
struct UploadedPart
{
  UploadedPart() = default;
  // Constructing a part uploads it. The ranges are counted in the list, while base_vertex and
  // base_index tell where the copy lies in the shared buffers.
  UploadedPart(const ImDrawList& list, u32 first_vertex, u32 first_index)
      : vertices_begin(first_vertex),
        vertices_end(std::min(u32(list.VtxBuffer.Size), first_vertex + MAX_VERTICES)),
        indices_begin(first_index),
        indices_end(std::min(u32(list.IdxBuffer.Size), first_index + MAX_INDICES))
  {
    // Both subscripts must lie inside the list, so an empty list can't be uploaded this way.
    g_vertex_manager->UploadUtilityVertices(
        &list.VtxBuffer[int(vertices_begin)], sizeof(ImDrawVert), vertices_end - vertices_begin,
        &list.IdxBuffer[int(indices_begin)], indices_end - indices_begin, base_vertex, base_index);
  }

  /// An index has 16 bits, so a list with more vertices counts them from `first_vertex` on.
  bool Holds(const ImDrawList& list, u32 first_vertex, u32 index) const
  {
    // The indices aren't scanned. The part must hold whatever a 16-bit index could reach, up to
    // the list's end: in a list of 70,000 vertices that is 0 to 65,535 from vertex 0. A default
    // part ends at vertex 0 and fails this for a list with vertices, which brings about the first
    // upload.
    return first_vertex >= vertices_begin &&
           std::min(u32(list.VtxBuffer.Size), first_vertex + 0x10000) <= vertices_end &&
           index >= indices_begin && index < indices_end;
  }

  static constexpr u32 MAX_VERTICES = VertexManagerBase::MAXVBUFFERSIZE / sizeof(ImDrawVert);
  // Rounding down, as from 100 to 99, keeps a split from cutting a triangle in two.
  static constexpr u32 MAX_INDICES = VertexManagerBase::MAXIBUFFERSIZE / 3 * 3;  // whole triangles

  u32 vertices_begin = 0, vertices_end = 0;
  u32 indices_begin = 0, indices_end = 0;
  u32 base_vertex = 0, base_index = 0;
};

// Copies one changed rectangle to the same place in the texture: x 10, y 4, w 16, h 8 goes to {10,
// 4, 26, 12}. False means that no staging texture could be made and nothing was copied.
bool UploadRectangle(ImTextureData& source, const ImTextureRect& rect, AbstractTexture* texture)
{
  const TextureConfig config{.width = rect.w, .height = rect.h};
  const auto staging = g_gfx->CreateStagingTexture(StagingTextureType::Upload, config);
  if (!staging)
    return false;
  // The pitch is that of the whole image, since the rows of the rectangle lie that far apart in
  // it.
  staging->WriteTexels(config.GetRect(), source.GetPixelsAt(rect.x, rect.y), source.GetPitch());
  staging->CopyToTexture(config.GetRect(), texture,
                         {rect.x, rect.y, rect.x + rect.w, rect.y + rect.h}, 0, 0);
  return true;
}
}  // namespace

// Has to succeed before BuildImGuiPipeline, which hands the format to the pipeline.
bool OnScreenUI::CreateVertexFormat()
{
  // Two floats of position, two of texture coordinates and four bytes of colour make 20. Imgui can
  // be configured with other vertices or wider indices, which the declaration and the 16-bit
  // upload wouldn't fit.
  static_assert(sizeof(ImDrawVert) == 20 && sizeof(ImDrawIdx) == sizeof(u16));
  VertexDeclaration declaration;
  declaration.stride = sizeof(ImDrawVert);
  declaration.position = {ComponentFormat::Float, 2, offsetof(ImDrawVert, pos), true};
  declaration.colors[0] = {ComponentFormat::UnsignedByte, 4, offsetof(ImDrawVert, col), true};
  declaration.texcoords[0] = {ComponentFormat::Float, 2, offsetof(ImDrawVert, uv), true};

  m_vertex_format = g_gfx->CreateNativeVertexFormat(declaration);
  if (!m_vertex_format)
    Common::ShowWarning(LogType::Video, "Failed to create ImGui vertex format");
  return m_vertex_format != nullptr;
}

bool OnScreenUI::BuildImGuiPipeline()
{
  // The old one may not fit the window any more, so it doesn't outlive a failure.
  m_pipeline.reset();
  const AbstractTextureFormat format = g_presenter->GetSurfaceFormat();
  // Without a surface there is nothing to draw on, so this is no failure. RenderDrawData returns
  // early while the pipeline is null.
  if (format == AbstractTextureFormat::Undefined)
    return true;

  const auto vertex_shader = g_gfx->CreateShaderFromSource(
      ShaderStage::Vertex, GenerateImGuiVertexShader(), nullptr, "ImGui vertex shader");
  // The pixel shader depends on whether the surface is RGBA16F, so a change of surface format
  // needs a new pipeline.
  const auto pixel_shader = g_gfx->CreateShaderFromSource(
      ShaderStage::Pixel, GenerateImGuiPixelShader(format == AbstractTextureFormat::RGBA16F),
      nullptr, "ImGui pixel shader");
  if (!vertex_shader || !pixel_shader)
  {
    Common::ShowWarning(LogType::Video, "Failed to compile ImGui shaders");
    return false;
  }

  // Stays null where the backend needs none, and is declared out here so that it lives until the
  // pipeline is created.
  std::unique_ptr<AbstractShader> geometry_shader;
  if (g_gfx->UIRequiresGeometryShader())
  {
    geometry_shader = g_gfx->CreateShaderFromSource(ShaderStage::Geometry,
                                                    GeneratePassthroughGeometryShader(1, 1),
                                                    nullptr, "ImGui passthrough geometry shader");
    if (!geometry_shader)
    {
      Common::ShowWarning(LogType::Video, "Failed to compile ImGui geometry shader");
      return false;
    }
  }

  AbstractPipelineConfig config = VideoCommon::MakeUtilityPipelineConfig(
      vertex_shader.get(), geometry_shader.get(), pixel_shader.get(),
      RenderState::GetColorFramebufferState(format));
  config.vertex_format = m_vertex_format.get();
  config.blending_state = GetOverlayBlendState();
  m_pipeline = g_gfx->CreatePipeline(config);
  if (!m_pipeline)
    Common::ShowWarning(LogType::Video, "Failed to create imgui pipeline");
  return m_pipeline != nullptr;
}

// What fails keeps its status, and so is asked for again with the next frame.
void OnScreenUI::UpdateImguiTexture(ImTextureData* tex)
{
  AbstractTexture* const existing = ToTexture(tex->TexID);
  if (tex->Status == ImTextureStatus_WantCreate)
  {
    ASSERT(LogType::Video, tex->TexID == ((ImTextureID)0));
    ASSERT(LogType::Video, tex->Format == ImTextureFormat_RGBA32);
    const TextureConfig config{.width = u32(tex->Width), .height = u32(tex->Height)};
    auto texture = g_gfx->CreateTexture(config, "ImGui font texture");
    if (!texture)
    {
      Common::ShowWarning(LogType::Video, "Failed to create ImGui texture");
      return;
    }
    texture->Load(0, config.width, config.height, config.width, tex->Pixels, tex->GetSizeInBytes());
    // The id is taken before the move, which would leave `texture` null. The object itself stays
    // at its address when m_textures grows.
    tex->SetTexID(reinterpret_cast<ImTextureID>(texture.get()));
    m_textures.push_back(std::move(texture));
    tex->SetStatus(ImTextureStatus_OK);
  }
  else if (tex->Status == ImTextureStatus_WantUpdates)
  {
    if (!existing)
    {
      Common::ShowWarning(LogType::Video, "ImGui texture not created before update");
      return;
    }
    for (const ImTextureRect& rect : tex->Updates)
    {
      // After a failure the status still asks for updates, so the next attempt sends the whole
      // list of rectangles again, including those that got through.
      if (!UploadRectangle(*tex, rect, existing))
        return;
    }
    tex->SetStatus(ImTextureStatus_OK);
  }
  else if (tex->Status == ImTextureStatus_WantDestroy && tex->UnusedFrames > 0)
  {
    // A texture still used in the latest frame is kept, since draw commands may hold its id; hence
    // the wait for an unused frame. The address finds the owner in m_textures.
    std::erase_if(m_textures, [&](const auto& texture) { return texture.get() == existing; });
    tex->SetTexID(ImTextureID_Invalid);
    tex->SetStatus(ImTextureStatus_Destroyed);
  }
}

void OnScreenUI::RenderDrawData()
{
  // GetDrawData reads the current context, so the overlay's must be current first. It gives null
  // unless a frame has been ended and no new one begun.
  const ContextScope scope(*this);
  const ImDrawData* const draw_data = ImGui::GetDrawData();
  if (!draw_data || !m_pipeline)
    return;

  g_gfx->SetViewport(0, 0, float(m_width), float(m_height), 0, 1);
  g_gfx->SetPipeline(m_pipeline.get());
  g_gfx->SetSamplerState(0, RenderState::GetPointSamplerState());
  // Clip space is 2 units wide. With a width of 1280 the factor is 0.0015625, and pixel 640 comes
  // to 1, half of that.
  const ImGuiUniforms uniforms{{2.0f / float(m_width), 2.0f / float(m_height)}};
  g_vertex_manager->UploadUtilityUniforms(&uniforms, sizeof(uniforms));

  for (const ImDrawList* const list : draw_data->CmdLists)
  {
    if (list->VtxBuffer.empty() || list->IdxBuffer.empty())
      return;
    RenderDrawList(*list);
  }
  SetScissor({0, 0, int(m_width), int(m_height)});
}

void OnScreenUI::RenderDrawList(const ImDrawList& list)
{
  // Shared by the commands of this list, so one upload usually serves them all.
  UploadedPart part;
  for (const ImDrawCmd& command : list.CmdBuffer)
  {
    if (command.UserCallback)
    {
      command.UserCallback(&list, &command);
      continue;
    }
    const ImVec4& clip = command.ClipRect;
    SetScissor({int(clip.x), int(clip.y), int(clip.z), int(clip.w)});
    g_gfx->SetTexture(0, ToTexture(command.GetTexID()));
    // A command larger than the part is drawn in pieces. If 9000 indices meet a part of 6000, the
    // first pass draws 6000, and the second uploads from index 6000 and draws 3000.
    for (u32 index = command.IdxOffset, end = index + command.ElemCount; index < end;)
    {
      if (!part.Holds(list, command.VtxOffset, index))
        part = UploadedPart(list, command.VtxOffset, index);
      const u32 count = std::min(end, part.indices_end) - index;
      // Offsets in the list become offsets in the shared buffers: with a part that begins at index
      // 6000 and lies at base_index 300, index 6600 is found at 900.
      g_gfx->DrawIndexed(part.base_index + (index - part.indices_begin), count,
                         part.base_vertex + (command.VtxOffset - part.vertices_begin));
      index += count;
    }
  }
}
