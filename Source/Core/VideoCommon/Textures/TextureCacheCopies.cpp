// The texture cache's side of an EFB copy: its entry, and its way to guest memory.
#include <algorithm>

#include "Common/Log.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Pipelines/ShaderCache.h"
#include "VideoCommon/Registers/EFBSize.h"
#include "VideoCommon/ShaderGen/Utility/EncodingShader.h"
#include "VideoCommon/Textures/EFBCopy.h"
#include "VideoCommon/Textures/TextureCacheBase.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
using Rectangle = Common::Rectangle<int>;

/// In a texel of the encoding texture.
constexpr u32 ENCODED_BYTES = 4;

Rectangle GetEncodedRect(const GuestRows& rows)
{
  return {0, 0, int(rows.bytes_per_row / ENCODED_BYTES), int(rows.count)};
}

/// The part of the host's EFB that a copy reads.
struct CopySource
{
  explicit CopySource(const EFBCopy& copy)
  {
    FramebufferManager& efb = *g_framebuffer_manager;
    const Rectangle rect = g_gfx->ConvertFramebufferRectangle(efb.ScaleEFBRectangle(copy.source),
                                                              efb.GetEFBFramebuffer());
    const float efb_width = float(efb.GetEFBWidth()), efb_height = float(efb.GetEFBHeight());
    offset = {float(rect.left) / efb_width, float(rect.top) / efb_height};
    size = {float(rect.GetWidth()) / efb_width, float(rect.GetHeight()) / efb_height};
    // Depths are not averaged, and at half size a texel's centre is where four of them meet.
    if (copy.params.depth && copy.scale_by_half)
    {
      offset[0] += 0.5f / efb_width;
      offset[1] += (g_backend_info.uses_lower_left_origin ? -0.5f : 0.5f) / efb_height;
    }

    // Without its clamp the filter reaches past an edge, so those rows must be resolved too.
    Rectangle reach = copy.source;
    if (!copy.clamp_top)
      reach.top = 0;
    if (!copy.clamp_bottom)
      reach.bottom = EFB_HEIGHT;
    reach =
        g_gfx->ConvertFramebufferRectangle(efb.ScaleEFBRectangle(reach), efb.GetEFBFramebuffer());
    clamp = {(float(reach.top) + 0.5f) / efb_height, (float(reach.bottom) - 0.5f) / efb_height};

    const Rectangle& resolved = copy.filter.NeedsAdjacentRows() ? reach : rect;
    texture = copy.params.depth ? efb.ResolveEFBDepthTexture(resolved)
                                : efb.ResolveEFBColorTexture(resolved);
  }

  AbstractTexture* texture;
  // Normalised, with the API's own origin.
  float2 offset, size;
  float2 clamp;  // the centres of the first and the last row that may be read
};

template <typename Uniforms>
void DrawCopy(AbstractFramebuffer& target, const Rectangle& rect, const AbstractPipeline* pipeline,
              const Uniforms& uniforms, AbstractTexture& source, bool linear_filter)
{
  source.FinishRendering();
  g_vertex_manager->UploadUtilityUniforms(&uniforms, sizeof(uniforms));
  g_gfx->SetAndDiscardFramebuffer(&target);
  g_gfx->DrawTexturePass(
      rect, pipeline, &source,
      linear_filter ? RenderState::GetLinearSamplerState() : RenderState::GetPointSamplerState());
}
}  // namespace

TextureCacheBase::Entry TextureCacheBase::TakeEFBCopy(const EFBCopy& copy)
{
  StagingTexture staging = EncodeCopy(copy);
  if (!staging)
    return nullptr;
  MakeRoomForCopy(copy);

  // A renderer that runs no shaders samples guest memory itself.
  const Entry entry = g_gfx->SupportsUtilityDrawing() ? CreateCopyEntry(copy) : nullptr;
  if (!entry)
  {
    FlushPendingEFBCopies();
    WriteEFBCopyToMemory(copy.destination, std::move(staging));
    return nullptr;
  }

  CopyEFBToTexture(*entry, copy);
  entry->pending_copy = std::move(staging);
  entry->pending_copy_width = copy.destination.bytes_per_row / ENCODED_BYTES;
  entry->pending_copy_height = copy.destination.count;
  m_pending_efb_copies.push_back(entry);
  if (g_active_video_settings.defer_efb_copies)
    entry->SetHashes(entry->ComputeHash());
  else
    FlushPendingEFBCopies();
  return entry;
}

TextureCacheBase::StagingTexture TextureCacheBase::EncodeCopy(const EFBCopy& copy)
{
  StagingTexture staging;
  if (m_free_staging_textures.empty())
  {
    staging = g_gfx->CreateStagingTexture(StagingTextureType::Readback,
                                          m_efb_encoding_texture->GetConfig());
  }
  else
  {
    staging = std::move(m_free_staging_textures.back());
    m_free_staging_textures.pop_back();
  }

  if (!staging)
    LogWarning(LogType::Video, "Skipping EFB copy due to missing staging texture.");
  else if (CopyEFBToRAM(*staging, copy))
    return staging;
  else
    ReleaseStagingTexture(std::move(staging));
  return nullptr;
}

void TextureCacheBase::MakeRoomForCopy(const EFBCopy& copy)
{
  const GuestRows& rows = copy.destination;
  const u32 size = u32(rows.GetExtent());
  auto [position, last] = EntriesNear(rows.address, size);
  while (position != last)
  {
    TCacheEntry& entry = *position->second;
    if (entry.Overlaps(rows.address, size))
    {
      if (entry.IsCopy() && rows.Contains(entry.GetRows()))
      {
        position = InvalidateEntry(position, true);
        continue;
      }
      // With the copy pasted in, it won't be what its hash stands for elsewhere.
      entry.may_have_overlapping_copies = true;
      RemoveFromHashIndex(entry);
    }
    ++position;
  }
}

TextureCacheBase::Entry TextureCacheBase::CreateCopyEntry(const EFBCopy& copy)
{
  const Entry entry = AllocateEntry({.width = copy.scaled_width,
                                     .height = copy.scaled_height,
                                     .layers = g_framebuffer_manager->GetEFBLayers(),
                                     .flags = AbstractTextureFlag_RenderTarget});
  if (!entry)
    return nullptr;

  entry->addr = copy.destination.address;
  entry->size_in_bytes = u32(copy.destination.GetExtent());
  entry->format = copy.texture_format;
  entry->SetDimensions(copy.native_width, copy.native_height, 1);
  entry->memory_stride = copy.destination.stride;
  entry->xfb_copy = copy.texture_format == TextureFormat::XFB;
  entry->efb_copy = !entry->xfb_copy;
  entry->may_have_overlapping_copies = false;
  NameCopy(*entry);
  m_entries_by_address.emplace(entry->addr, entry);
  return entry;
}

bool TextureCacheBase::CopyEFBToRAM(AbstractStagingTexture& staging, const EFBCopy& copy)
{
  g_framebuffer_manager->FlushEFBPokes();
  const AbstractPipeline* const pipeline = g_shader_cache->GetEFBCopyToRAMPipeline(copy.params);
  if (!pipeline)
  {
    LogWarning(LogType::Video, "Skipping EFB copy to RAM due to missing pipeline.");
    return false;
  }

  const CopySource source(copy);
  const EfbCopyToRamUniforms uniforms{
      .position = {copy.source.left, copy.source.top, s32(copy.native_width),
                   copy.scale_by_half ? 2 : 1},
      .y_scale = copy.y_scale,
      .gamma_rcp = 1 / copy.gamma,
      .clamp_tb = source.clamp,
      .filter_coefficients = copy.filter,
  };
  const Rectangle rect = GetEncodedRect(copy.destination);
  g_gfx->BeginUtilityDrawing();
  DrawCopy(*m_efb_encoding_framebuffer, rect, pipeline, uniforms, *source.texture,
           copy.linear_filter);
  staging.CopyFromTexture(m_efb_encoding_texture.get(), rect, 0, 0, rect);
  g_gfx->EndUtilityDrawing();
  g_vertex_manager->OnEFBCopyToMemory();
  return true;
}

void TextureCacheBase::CopyEFBToTexture(TCacheEntry& entry, const EFBCopy& copy)
{
  g_framebuffer_manager->FlushEFBPokes();
  const AbstractPipeline* const pipeline = g_shader_cache->GetEFBCopyToVRAMPipeline(
      GetEfbCopyToVramShaderUid(copy.params.copy_format, copy.params.depth, copy.params.yuv,
                                copy.scale_by_half, 1 / copy.gamma, copy.filter));
  if (!pipeline)
  {
    LogWarning(LogType::Video, "Skipping EFB copy to VRAM due to missing pipeline.");
    return;
  }

  const CopySource source(copy);
  const u32 rows =
      g_active_video_settings.efb_scaled_copy ? g_framebuffer_manager->GetEFBHeight() : EFB_HEIGHT;
  const EfbCopyToVramUniforms uniforms{
      .src_offset = source.offset,
      .src_size = source.size,
      .filter_coefficients = copy.filter,
      .gamma_rcp = 1 / copy.gamma,
      .clamp_tb = source.clamp,
      .pixel_height = 1 / float(rows),
  };
  g_gfx->BeginUtilityDrawing();
  DrawCopy(*entry.framebuffer, entry.framebuffer->GetRect(), pipeline, uniforms, *source.texture,
           copy.linear_filter);
  g_gfx->EndUtilityDrawing();
  entry.texture->FinishRendering();
}

bool TextureCacheBase::HasPendingCopyIn(u32 address, u32 size) const
{
  return std::ranges::any_of(m_pending_efb_copies,
                             [&](const Entry& copy) { return copy->Overlaps(address, size); });
}

void TextureCacheBase::FlushPendingEFBCopies()
{
  for (const Entry& entry : m_pending_efb_copies)
    FlushEFBCopy(*entry);
  m_pending_efb_copies.clear();
}

void TextureCacheBase::FlushEFBCopy(TCacheEntry& entry)
{
  WriteEFBCopyToMemory({entry.addr, entry.pending_copy_width * ENCODED_BYTES,
                        entry.pending_copy_height, entry.memory_stride},
                       std::move(entry.pending_copy));
  if (entry.pending_copy_invalidated)
    return;
  entry.SetHashes(entry.ComputeHash());
  if (!entry.xfb_copy)
    return;

  // Pieces of an XFB may overlap. That is no reason to take the earlier ones for overwritten.
  for (const auto& [address, other] : EntriesNear(entry.addr, entry.size_in_bytes))
  {
    if (other->may_have_overlapping_copies && other->xfb_copy &&
        other->Overlaps(entry.addr, entry.size_in_bytes))
    {
      other->SetHashes(other->ComputeHash());
    }
  }
}

void TextureCacheBase::WriteEFBCopyToMemory(const GuestRows& destination, StagingTexture staging)
{
  if (u8* const memory = destination.Find())
    staging->ReadTexels(GetEncodedRect(destination), memory, destination.stride);
  ReleaseStagingTexture(std::move(staging));
}

void TextureCacheBase::ReleaseStagingTexture(StagingTexture staging)
{
  m_free_staging_textures.push_back(std::move(staging));
}
