// How the texture cache makes of an EFB copy what the guest reads it as, without leaving the GPU.
#include <algorithm>

#include "Common/Log.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Pipelines/ShaderCache.h"
#include "VideoCommon/ShaderGen/Utility/DecodingShaders.h"
#include "VideoCommon/Textures/FormatRelations.h"
#include "VideoCommon/Textures/TextureCacheBase.h"

namespace
{
/// A game may run through more palettes than are worth their memory.
constexpr std::size_t MAX_CONVERSIONS = 16;

/// Ends the utility drawing that the caller has begun.
void DrawConversion(TCacheEntry& result, const AbstractPipeline* pipeline, u32 source_unit,
                    const TCacheEntry& source)
{
  // The old contents can be discarded because the pass below covers the whole of the result.
  g_gfx->SetAndDiscardFramebuffer(result.framebuffer.get());
  g_gfx->DrawTexturePass(result.texture->GetRect(), pipeline, source.texture.get(),
                         RenderState::GetPointSamplerState(), source_unit);
  g_gfx->EndUtilityDrawing();
  // The caller hands the result out as a texture, so it must be ready for sampling from here on.
  result.texture->FinishRendering();
}
}  // namespace

// A copy that already has the wanted format is returned as it is. Otherwise the list kept in the
// copy is searched, and only a miss costs a draw: with a palette through `ApplyPalette`, or
// between two formats through `ReinterpretEntry`.
TextureCacheBase::Entry TextureCacheBase::ConvertCopy(const Entry& copy, const TextureInfo& info,
                                                      const Lookup& lookup)
{
  const TextureFormat format = info.GetFormat();
  if (copy->format == format)
    return copy;
  const bool is_palette_missing = AreFormatsCompatible(copy->format, format);
  if (!is_palette_missing && !AreFormatsReinterpretable(copy->format, format))
    return nullptr;

  // Ordered by use, with the one that was idle longest at the front. A hit moves to the back and
  // eviction takes the front, so both ends matter to whoever changes this.
  std::vector<Entry>& conversions = copy->conversions;
  const auto found = std::ranges::find_if(
      conversions,
      [&](const Entry& conversion)
      {
        // In a conversion `hash` holds the hash of the palette, not of the content, as set below.
        // The palette's format is compared too, because the same palette bytes give other colours
        // in another format. Without a palette it means nothing and is left out.
        return conversion->format == format && conversion->hash == lookup.palette_hash &&
               (!info.IsPaletted() || conversion->tlut_format == info.GetPaletteFormat());
      });
  if (found != conversions.end())
  {
    // With A, B, C, D in the list, a hit on B leaves A, C, D, B.
    std::rotate(found, found + 1, conversions.end());
    return conversions.back();
  }

  // Its texture may serve the new one.
  if (conversions.size() == MAX_CONVERSIONS)
    conversions.erase(conversions.begin());
  // A failure is not remembered, so the next call tries again. The conversion evicted above is
  // gone even then.
  const Entry conversion =
      is_palette_missing ? ApplyPalette(*copy, info) : ReinterpretEntry(*copy, format);
  if (!conversion)
    return nullptr;
  // These fields are what the search above compares. Without them the conversion would be drawn
  // anew at each request.
  conversion->format = format;
  conversion->hash = lookup.palette_hash;
  conversions.push_back(conversion);
  return conversion;
}

// The result has the copy's resolution and layers, but a single level, and can be drawn to. It is
// not passed to `AddEntry`: the copy's own list is what keeps it.
TextureCacheBase::Entry TextureCacheBase::AllocateConversionOf(const TCacheEntry& copy)
{
  TextureConfig config = copy.texture->GetConfig();
  config.levels = 1;
  config.flags |= AbstractTextureFlag_RenderTarget;
  const Entry entry = AllocateEntry(config);
  if (!entry)
    return nullptr;

  // It stands for the same guest memory as the copy and has the same size in the guest's texels,
  // whatever its size on the host.
  entry->addr = copy.addr;
  entry->size_in_bytes = copy.size_in_bytes;
  entry->SetDimensions(copy.native_width, copy.native_height, 1);
  return entry;
}

// All that can fail without drawing is tried before `BeginUtilityDrawing`. After that call each
// way out has to end the utility drawing, which `DrawConversion` does on success.
TextureCacheBase::Entry TextureCacheBase::ApplyPalette(const TCacheEntry& copy,
                                                       const TextureInfo& info)
{
  if (!g_backend_info.supports_texel_buffers)
    return nullptr;
  const TLUTFormat palette_format = info.GetPaletteFormat();
  const AbstractPipeline* const pipeline =
      g_shader_cache->GetPaletteConversionPipeline(palette_format);
  if (!pipeline)
  {
    LogError(LogType::Video, "Failed to get conversion pipeline for format {}", palette_format);
    return nullptr;
  }
  const Entry entry = AllocateConversionOf(copy);
  if (!entry)
    return nullptr;
  entry->tlut_format = palette_format;

  g_gfx->BeginUtilityDrawing();
  // An I4 copy takes 16 colours, which are 32 bytes of palette; the other formats take 256, which
  // are 512 bytes.
  const u32 colors = copy.format == TextureFormat::I4 ? 16 : 256;
  const u32 palette_bytes = colors * sizeof(u16);
  u32 offset = 0;
  // The upload chooses where in the texel buffer the palette goes and reports it in `offset`,
  // which the shader needs to find it.
  if (!g_vertex_manager->UploadTexelBuffer(info.GetPalette(), palette_bytes, TexelBufferFormat::R16,
                                           offset))
  {
    LogError(LogType::Video, "Texel buffer upload of {} bytes failed", palette_bytes);
    g_gfx->EndUtilityDrawing();
    return nullptr;
  }
  // The multiplier is the highest index of the palette, 15 or 255, so that a texel sampled as 1.0
  // leads to the last colour and one sampled as 0 to the first.
  const PaletteConversionUniforms uniforms{.multiplier = float(colors - 1),
                                           .texel_buffer_offset = s32(offset)};
  g_vertex_manager->UploadUtilityUniforms(&uniforms, sizeof(uniforms));
  DrawConversion(*entry, pipeline, 1, copy);
  return entry;
}

// There is one pipeline for each pair of formats, so the shader needs no uniforms. Without a
// pipeline for the pair the result is null, and no texture has been allocated.
TextureCacheBase::Entry TextureCacheBase::ReinterpretEntry(const TCacheEntry& copy,
                                                           TextureFormat new_format)
{
  const AbstractPipeline* const pipeline =
      g_shader_cache->GetTextureReinterpretPipeline(copy.format, new_format);
  if (!pipeline)
  {
    LogError(LogType::Video,
             "Failed to obtain texture reinterpreting pipeline from format {} to {}", copy.format,
             new_format);
    return nullptr;
  }
  const Entry entry = AllocateConversionOf(copy);
  if (!entry)
    return nullptr;

  g_gfx->BeginUtilityDrawing();
  DrawConversion(*entry, pipeline, 0, copy);
  return entry;
}

// Changes the texture inside the entry, so that whoever holds the entry sees the new size. On
// failure the entry keeps its old texture, and a caller that needs the size has to check it.
void TextureCacheBase::ScaleEntryTo(TCacheEntry& entry, u32 width, u32 height)
{
  if (entry.texture->GetWidth() == width && entry.texture->GetHeight() == height)
    return;
  if (width > g_backend_info.max_texture_size || height > g_backend_info.max_texture_size)
  {
    LogError(LogType::Video, "Texture too big, width = {}, height = {}", width, height);
    return;
  }
  std::optional<HostTexture> scaled = AllocateTexture({.width = width,
                                                       .height = height,
                                                       .layers = entry.texture->GetLayers(),
                                                       .flags = AbstractTextureFlag_RenderTarget});
  if (!scaled)
  {
    LogError(LogType::Video, "Scaling failed due to texture allocation failure");
    return;
  }

  // An upload or an earlier paste may have left it unfit for sampling.
  entry.texture->FinishRendering();
  // The old texture is the source here, so it can't be released before this.
  g_gfx->ScaleTexture(scaled->framebuffer.get(), scaled->texture->GetRect(), entry.texture.get(),
                      entry.texture->GetRect());
  // This has to come before the two assignments: it gives away the texture that the entry holds at
  // the moment, which afterwards would be the new one.
  ReleaseToPool(entry);
  entry.texture = std::move(scaled->texture);
  entry.framebuffer = std::move(scaled->framebuffer);
}
