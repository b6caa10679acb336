// The CPU's reads and writes of single pixels. Reads come from tiles that are fetched whole; writes
// are gathered and drawn.

#include "Common/Align.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Registers/EFBSize.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
// The limit holds for each of the two lists on its own. At six vertices a poke, 5461 pokes fit,
// which makes 32766 vertices.
constexpr std::size_t MAX_POKE_VERTICES = 32768;

u32 ToHostRow(u32 y)
{
  // The result is unsigned, so y must be below EFB_HEIGHT. With a lower-left origin, row 0 becomes
  // EFB_HEIGHT - 1.
  return g_backend_info.uses_lower_left_origin ? EFB_HEIGHT - 1 - y : y;
}
}  // namespace

u32 FramebufferManager::PeekEFBColor(u32 x, u32 y)
{
  u32 color = 0;
  Peek(m_color_peek_cache, x, ToHostRow(y), &color);
  return color;
}

float FramebufferManager::PeekEFBDepth(u32 x, u32 y)
{
  float depth = 0;
  Peek(m_depth_peek_cache, x, ToHostRow(y), &depth);
  return depth;
}

// The list takes the guest's y, since AddPoke turns it into a position on the screen, while the
// cache takes the host's row. Writing to both lets a later peek of a fetched tile see the new
// colour without waiting for the draw.
void FramebufferManager::PokeEFBColor(u32 x, u32 y, u32 color)
{
  AddPoke(m_color_pokes, x, y, 0.0f, color);
  UpdatePeekCache(m_color_peek_cache, x, ToHostRow(y), &color);
}

void FramebufferManager::PokeEFBDepth(u32 x, u32 y, float depth)
{
  // The colour of 0 is a filler: the pipeline for depth pokes writes no colour.
  AddPoke(m_depth_pokes, x, y, depth, 0);
  UpdatePeekCache(m_depth_peek_cache, x, ToHostRow(y), &depth);
}

void FramebufferManager::FlushEFBPokes()
{
  if (!m_color_pokes.empty())
    DrawPokes(m_color_pokes, m_color_poke_pipeline.get());
  if (!m_depth_pokes.empty())
    DrawPokes(m_depth_pokes, m_depth_poke_pipeline.get());
}

void FramebufferManager::InvalidatePeekCachesAfterDraw()
{
  // A cache without a present tile has nothing that a draw could outdate, so its flag stays as it
  // was.
  for (EFBPeekCache* cache : {&m_color_peek_cache, &m_depth_peek_cache})
    cache->out_of_date |= cache->valid;
  // With deferral on, peeks go on reading the old tiles until InvalidatePeekCaches is called.
  if (!g_active_video_settings.efb_access_defer_invalidation)
    InvalidatePeekCaches(true);
}

void FramebufferManager::InvalidatePeekCaches(bool forced)
{
  for (EFBPeekCache* cache : {&m_color_peek_cache, &m_depth_peek_cache})
  {
    if (!cache->valid || (!forced && !cache->out_of_date))
      continue;
    // Only the presence is dropped. The access masks survive, and the old texels stay in the
    // readback texture until a fill overwrites them.
    for (EFBPeekCache::Tile& tile : cache->tiles)
      tile.present = false;
    cache->valid = cache->out_of_date = false;
  }
}

// Needs the EFB's depth texture, scale and tile size to be set already. For an EFB of 640 by 528
// and tiles of 64, it makes 10 tiles a row and 9 rows, so 90 tiles, the last row being cut short.
bool FramebufferManager::CreatePeekCaches()
{
  const u32 tile_width = GetTileWidth(), tile_height = GetTileHeight();
  m_efb_access_tiles_per_row = Common::DivideRoundingUp(EFB_WIDTH, tile_width);
  const u32 tile_count =
      m_efb_access_tiles_per_row * Common::DivideRoundingUp(EFB_HEIGHT, tile_height);

  const auto create = [&](EFBPeekCache& cache, AbstractTextureFormat format, bool through_a_draw,
                          std::string_view name)
  {
    cache.tiles.assign(tile_count, {});
    // This covers the whole EFB at its emulated size, whatever the tile size, so a pixel's own x
    // and row are its place in here. It is writable because pokes update it too.
    cache.readback_texture =
        g_gfx->CreateStagingTexture(StagingTextureType::ReadWrite,
                                    {.width = EFB_WIDTH, .height = EFB_HEIGHT, .format = format});
    if (!through_a_draw)
      return cache.readback_texture != nullptr;

    cache.texture = g_gfx->CreateTexture({.width = tile_width,
                                          .height = tile_height,
                                          .format = format,
                                          .flags = AbstractTextureFlag_RenderTarget},
                                         name);
    if (cache.texture)
      cache.framebuffer = g_gfx->CreateFramebuffer(cache.texture.get(), nullptr);
    return cache.readback_texture && cache.framebuffer;
  };

  // A plain copy can't change the size, so at any scale but 1 both caches go through a draw. Depth
  // does so at scale 1 as well, unless the host can copy it, in part if there are tiles, into an
  // R32F texture.
  const bool scaled = m_efb_scale != 1;
  const bool can_copy_depth =
      g_backend_info.supports_depth_readback &&
      (m_efb_access_tile_size == 0 || g_backend_info.supports_partial_depth_copies) &&
      AbstractTexture::IsCompatibleDepthAndColorFormats(m_efb_depth_texture->GetFormat(),
                                                        AbstractTextureFormat::R32F);
  return create(m_color_peek_cache, GetEFBColorFormat(), scaled, "EFB color cache") &&
         create(m_depth_peek_cache, AbstractTextureFormat::R32F, scaled || !can_copy_depth,
                "EFB depth cache");
}

void FramebufferManager::AgePeekCacheTiles()
{
  for (EFBPeekCache* cache : {&m_color_peek_cache, &m_depth_peek_cache})
  {
    // The mask has eight bits, so a peek is forgotten after eight calls: 0b10000001 becomes
    // 0b00000010.
    for (EFBPeekCache::Tile& tile : cache->tiles)
      tile.frame_access_mask <<= 1;
  }
}

u32 FramebufferManager::GetTileWidth() const
{
  return m_efb_access_tile_size == 0 ? EFB_WIDTH : std::min(m_efb_access_tile_size, EFB_WIDTH);
}

u32 FramebufferManager::GetTileHeight() const
{
  return m_efb_access_tile_size == 0 ? EFB_HEIGHT : std::min(m_efb_access_tile_size, EFB_HEIGHT);
}

u32 FramebufferManager::GetTileIndex(u32 x, u32 row) const
{
  // Tiles are numbered along each row, then downwards. With tiles of 64 and 10 a row, x = 100 and
  // row = 70 give 1 * 10 + 1 = 11.
  return row / GetTileHeight() * m_efb_access_tiles_per_row + x / GetTileWidth();
}

// The position must lie within the EFB, as the tile's index isn't checked. `value` needs room for
// one texel, four bytes in either cache.
void FramebufferManager::Peek(EFBPeekCache& cache, u32 x, u32 row, void* value)
{
  const u32 tile = GetTileIndex(x, row);
  if (!cache.tiles[tile].present)
    FillPeekCacheTile(cache, tile);
  cache.tiles[tile].frame_access_mask |= 1;
  cache.readback_texture->ReadTexel(x, row, value);
}

void FramebufferManager::FillPeekCacheTile(EFBPeekCache& cache, u32 tile)
{
  // Pokes to a tile that isn't present are only in the lists, so they must reach the EFB before it
  // is read.
  FlushEFBPokes();
  g_vertex_manager->RecordCPUAccess();

  // The reverse of GetTileIndex: with 10 tiles of 64 a row, tile 11 starts at 64, 64. Tiles at the
  // right and bottom edges are cut off where the EFB ends.
  const int left = tile % m_efb_access_tiles_per_row * GetTileWidth();
  const int top = tile / m_efb_access_tiles_per_row * GetTileHeight();
  const Rect native{left, top, std::min<int>(left + GetTileWidth(), EFB_WIDTH),
                    std::min<int>(top + GetTileHeight(), EFB_HEIGHT)};
  const Rect scaled = ScaleEFBRectangle(native);
  const bool depth = &cache == &m_depth_peek_cache;
  AbstractTexture* const source =
      depth ? ResolveEFBDepthTexture(scaled) : ResolveEFBColorTexture(scaled);

  if (cache.framebuffer)
  {
    const Rect corner{0, 0, native.GetWidth(), native.GetHeight()};
    // An average of depths would be no surface's.
    DrawRegion(source, scaled, cache.framebuffer.get(), corner, cache.copy_pipeline.get(),
               depth ? RenderState::GetPointSamplerState() : RenderState::GetLinearSamplerState());
    cache.readback_texture->CopyFromTexture(cache.texture.get(), corner, 0, 0, native);
  }
  else
  {
    // There is no framebuffer only at scale 1, where `native` and `scaled` are the same, so
    // `native` fits the source as well.
    cache.readback_texture->CopyFromTexture(source, native, 0, 0, native);
  }
  cache.readback_texture->Flush();

  cache.out_of_date = false;
  cache.valid = true;
  cache.tiles[tile].present = true;
}

void FramebufferManager::UpdatePeekCache(EFBPeekCache& cache, u32 x, u32 row, const void* value)
{
  // A tile that isn't present needs no update, since filling it draws the waiting pokes first.
  if (cache.tiles[GetTileIndex(x, row)].present)
    cache.readback_texture->WriteTexel(x, row, value);
}

// Decides both what AddPoke puts in the lists and which primitive CompilePokePipelines chooses.
// The two must agree, so a change in the number of layers calls for new pipelines.
bool FramebufferManager::PokesArePoints() const
{
  // The geometry shader that draws for both eyes takes triangles only.
  return g_backend_info.supports_large_points && GetEFBLayers() == 1;
}

void FramebufferManager::AddPoke(std::vector<EFBPokeVertex>& pokes, u32 x, u32 y, float depth,
                                 u32 color)
{
  // Six is the most that one poke adds. The flush empties both lists, not just this one.
  if (pokes.size() + 6 > MAX_POKE_VERTICES)
    FlushEFBPokes();

  constexpr float width = 2.0f / EFB_WIDTH, height = 2.0f / EFB_HEIGHT;
  if (PokesArePoints())
  {
    // A point is placed by its centre, hence the half pixel, and is as many host pixels wide as
    // the scale, so it covers the whole emulated pixel.
    pokes.push_back(
        {(x + 0.5f) * width - 1, 1 - (y + 0.5f) * height, depth, float(m_efb_scale), color});
    return;
  }
  const float x0 = x * width - 1, y0 = 1 - y * height, x1 = x0 + width, y1 = y0 - height;
  // Two triangles that share the diagonal from the top right to the bottom left. In an EFB 640
  // wide, x = 320 spans 0 to 0.003125.
  for (const auto& [corner_x, corner_y] :
       {std::pair{x0, y0}, {x1, y0}, {x0, y1}, {x0, y1}, {x1, y0}, {x1, y1}})
  {
    pokes.push_back({corner_x, corner_y, depth, 1.0f, color});
  }
}

void FramebufferManager::DrawPokes(std::vector<EFBPokeVertex>& pokes,
                                   const AbstractPipeline* pipeline)
{
  g_gfx->BeginUtilityDrawing();
  u32 base_vertex, base_index;
  // There are no indices, so the draw below counts vertices from `base_vertex`.
  g_vertex_manager->UploadUtilityVertices(pokes.data(), sizeof(EFBPokeVertex), u32(pokes.size()),
                                          nullptr, 0, base_vertex, base_index);
  BindEFBFramebuffer();
  // AddPoke's positions run from -1 to 1 across the whole EFB, so the viewport must cover all of
  // it.
  g_gfx->SetViewportAndScissor(m_efb_framebuffer->GetRect());
  g_gfx->SetPipeline(pipeline);
  g_gfx->Draw(base_vertex, u32(pokes.size()));
  g_gfx->EndUtilityDrawing();
  // Without this, the next flush would draw the same pokes again, over whatever had been drawn
  // since.
  pokes.clear();
}
