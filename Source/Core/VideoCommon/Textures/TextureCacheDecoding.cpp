// How the texture cache makes an entry of bytes in the guest's memory.
#include "Common/Align.h"
#include "Common/Log.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Pipelines/ShaderCache.h"
#include "VideoCommon/ShaderGen/Utility/DecodingShaders.h"
#include "VideoCommon/Textures/ArbitraryMipmaps.h"
#include "VideoCommon/Textures/HiresTextures.h"
#include "VideoCommon/Textures/TextureCacheBase.h"
#include "VideoCommon/Textures/TextureDecoder.h"
#include "VideoCommon/Textures/TextureGeometry.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
using EncodedLevel = TextureInfo::MipLevel;

// DecodeLevels asks this once for a whole texture. DecodeOnGPU may still turn down a single level,
// which then goes to the CPU. A texture split between banks has its texels in two places, while
// DecodeOnGPU uploads one run of bytes for each level.
bool ShouldDecodeOnGPU(const TextureInfo& info)
{
  // The detection needs the texels on the CPU.
  const VideoSettings& settings = g_active_video_settings;
  return g_backend_info.supports_gpu_texture_decoding && settings.enable_gpu_texture_decoding &&
         !settings.arbitrary_mipmap_detection && !info.IsSplitBetweenBanks();
}

/// The base level, and those after it that lie inside their memory.
std::vector<EncodedLevel> ListLevels(const TextureInfo& info)
{
  // The base level goes in without a test, so the list has at least one element, and levels[1], if
  // there is one, is the first smaller level that is present.
  std::vector<EncodedLevel> levels{{.present = true,
                                    .data = info.GetData(),
                                    .size = info.GetTextureSize(),
                                    .expanded_width = info.GetExpandedWidth(),
                                    .raw_width = info.GetRawWidth(),
                                    .expanded_height = info.GetExpandedHeight(),
                                    .raw_height = info.GetRawHeight()}};
  for (const EncodedLevel& level : info.GetMipLevels())
  {
    // An absent level is left out but the ones after it are still tried. An index in the list
    // therefore need not be the level's number, and the decoders go by level.level.
    if (level.present)
    {
      levels.push_back(level);
      continue;
    }
    LogError(LogType::Video, "Trying to use an invalid mipmap address {:#010x}", info.GetAddress());
  }
  return levels;
}

std::size_t GetDecodedSize(const EncodedLevel& level)
{
  // Four bytes for each texel, padding up to whole blocks included: a 30x30 level expanded to
  // 32x32 needs 4096 bytes. The cast comes first so that the product is not computed in 32 bits.
  return std::size_t(level.expanded_width) * level.expanded_height * 4;
}

/// For all levels, and for `HasArbitraryMipmaps` after them.
std::size_t GetDecodeBufferSize(std::span<const EncodedLevel> levels)
{
  // With levels of 64x64, 32x32 and 16x16 the pixels take 16384 + 4096 + 1024 = 21504 bytes, and
  // twice the second level adds 8192. A lone level has nothing to be compared with and gets no
  // extra room.
  std::size_t size = levels.size() > 1 ? 2 * GetDecodedSize(levels[1]) : 0;
  for (const EncodedLevel& level : levels)
    size += GetDecodedSize(level);
  return size;
}

// The result points into `out` and owns nothing, so the pixels must stay in place until
// HasArbitraryMipmaps has read them.
MipLevel DecodeOnCPU(AbstractTexture& texture, const TextureInfo& info, const EncodedLevel& level,
                     u8* out)
{
  // Only the base level is read from both banks. Smaller levels of such a texture take the
  // ordinary path.
  if (level.level == 0 && info.IsSplitBetweenBanks())
  {
    TexDecoder_DecodeImageRGBA8FromTmem(out, level.data, info.GetTmemOddData(),
                                        level.expanded_width, level.expanded_height);
  }
  else
  {
    TexDecoder_DecodeImage(out, level.data, level.expanded_width, level.expanded_height,
                           info.GetFormat(), info.GetPalette(), info.GetPaletteFormat());
  }
  // The expanded width is the row length and the raw size is what gets loaded. With 30 texels in a
  // row of 32, the last two of each row are skipped.
  texture.Load(level.level, level.raw_width, level.raw_height, level.expanded_width, out,
               GetDecodedSize(level));
  return {level.raw_width, level.raw_height, level.expanded_width, out};
}
}  // namespace

TextureCacheBase::Entry TextureCacheBase::CreateEntryFromMemory(const TextureInfo& info,
                                                                const Lookup& lookup)
{
  const std::shared_ptr<HiresTextureHandle> replacement =
      g_active_video_settings.hires_textures ? HiresTextures::Lookup(info) : nullptr;
  const Entry entry = replacement ? CreateReplacedEntry(info, replacement) : DecodeLevels(info);
  if (!entry)
    return nullptr;
  // DecodeLevels has already set arbitrary_mipmaps, which becomes part of the file names. Replaced
  // textures are not dumped, as their pixels don't come from the guest.
  if (g_active_video_settings.dump_textures && !replacement)
    DumpLevels(*entry, info);

  // These fields describe the guest's texture even when a replacement has another size, because
  // HasShapeOf and PlaceCopy compare and place entries in the guest's texels.
  entry->addr = info.GetAddress();
  entry->size_in_bytes = info.GetTextureSize();
  entry->format = info.GetFormat();
  entry->tlut_format = info.GetPaletteFormat();
  entry->SetDimensions(info.GetRawWidth(), info.GetRawHeight(), info.GetLevelCount());
  entry->memory_stride = entry->BytesPerRow();
  entry->base_hash = lookup.base_hash;
  entry->hash = lookup.full_hash;

  AddEntry(entry);
  // A hash that samples only some of the bytes may be shared by different textures. Such an entry
  // stays out of this index and can be found only at its own address.
  if (lookup.hash_suffices)
    entry->hash_position = m_entries_by_hash.emplace(entry->hash, entry);
  ++g_video_statistics.textures_uploaded;
  g_video_statistics.textures_alive = s32(m_entries_by_address.size());

  // EFB copies may already lie over this memory, so a new entry goes through the same pasting step
  // as one that was found.
  return PrepareForSampling(entry, info, lookup);
}

TextureCacheBase::Entry TextureCacheBase::DecodeLevels(const TextureInfo& info)
{
  const Entry entry = AllocateEntry(
      {.width = info.GetRawWidth(), .height = info.GetRawHeight(), .levels = info.GetLevelCount()});
  if (!entry)
    return nullptr;

  const std::vector<EncodedLevel> levels = ListLevels(info);
  const bool try_gpu = ShouldDecodeOnGPU(info);
  std::vector<MipLevel> decoded;
  // One reservation serves all levels, since `decoded` keeps pointers into the buffer until the
  // loop is over.
  u8* out = ReserveDecodeBuffer(GetDecodeBufferSize(levels));
  for (const EncodedLevel& level : levels)
  {
    if (try_gpu && DecodeOnGPU(*entry, info, level))
      continue;
    decoded.push_back(DecodeOnCPU(*entry->texture, info, level, out));
    // Only levels decoded on the CPU use up the buffer. After the loop `out` points behind the
    // last of them, at the room that HasArbitraryMipmaps is given.
    out += GetDecodedSize(level);
  }
  entry->arbitrary_mipmaps = HasArbitraryMipmaps(decoded, out);
  return entry;
}

// Each return of false comes before the entry's texture is touched, so the caller can decode the
// same level on the CPU instead.
bool TextureCacheBase::DecodeOnGPU(TCacheEntry& entry, const TextureInfo& info,
                                   const EncodedLevel& level)
{
  const TextureFormat format = info.GetFormat();
  const TextureDecodingShaderInfo* const decoder = GetTextureDecodingShaderInfo(format);
  if (!decoder)
    return false;
  const bool has_palette = decoder->palette_bytes != 0;
  const AbstractShader* const shader = g_shader_cache->GetTextureDecodingShader(
      format, has_palette ? std::optional(info.GetPaletteFormat()) : std::nullopt);
  if (!shader)
    return false;

  const TexelBufferFormat element = decoder->texel_buffer_format;
  // The stride is first counted in bytes and then handed to the shader in buffer elements. Eight
  // blocks of 32 bytes make 256 bytes, or 128 elements of two bytes.
  const u32 row_stride = GetBlocksPerRow(format, level.expanded_width) * GetBytesPerBlock(format);
  TextureDecodingUniforms uniforms{};
  uniforms.u_dst_size = {level.raw_width, level.raw_height};
  uniforms.u_src_size = {level.expanded_width, level.expanded_height};
  uniforms.u_src_row_stride = row_stride / GetTexelBufferElementSize(element);
  // The uploads fill in the offsets at which the data has landed, so the uniforms can only be sent
  // after them.
  const bool uploaded =
      has_palette ? g_vertex_manager->UploadTexelBufferWithPalette(
                        level.data, level.size, element, uniforms.u_src_offset, info.GetPalette(),
                        decoder->palette_bytes, TexelBufferFormat::R16, uniforms.u_palette_offset)
                  : g_vertex_manager->UploadTexelBuffer(level.data, level.size, element,
                                                        uniforms.u_src_offset);
  if (!uploaded)
    return false;
  g_vertex_manager->UploadUtilityUniforms(&uniforms, sizeof(uniforms));

  const auto [groups_x, groups_y] =
      GetDecodingDispatchGroups(*decoder, level.expanded_width, level.expanded_height);
  g_gfx->SetComputeImageTexture(0, m_gpu_decoding_texture.get(), false, true);
  g_gfx->DispatchComputeShader(shader, decoder->group_width, decoder->group_height, 1, groups_x,
                               groups_y, 1);

  const Common::Rectangle<int> rect = entry.texture->GetConfig().GetMipRect(level.level);
  // The decoding texture is shared by all levels and textures, so the result has to be copied out
  // before the next dispatch overwrites it.
  entry.texture->CopyRectangleFromTexture(m_gpu_decoding_texture.get(), rect, 0, 0, rect, 0,
                                          level.level);
  entry.texture->FinishRendering();
  return true;
}

TextureCacheBase::Entry TextureCacheBase::GetXFBTexture(u32 address, u32 width, u32 height,
                                                        u32 stride)
{
  // Two pixels share their colour, so an XFB has whole pairs.
  const GuestRows rows{ToPhysicalAddress(address), width * 2, height, stride};
  const auto is_side = [](u32 side)
  { return side != 0 && side <= g_backend_info.max_texture_size; };
  if (!is_side(width) || !is_side(height) || width % 2 != 0 || !rows.Find())
  {
    LogError(LogType::Video, "Can't show an XFB of {}x{} at {:#010x} with a stride of {}", width,
             height, address, stride);
    return nullptr;
  }

  const auto [first, last] = m_entries_by_address.equal_range(rows.address);
  for (const auto& [key, entry] : std::ranges::subrange(first, last))
  {
    // A copy that matches in size and stride and whose memory is unchanged is the whole picture,
    // and is shown without decoding anything.
    if (entry->xfb_copy && entry->HasNativeSize(width, height) && entry->memory_stride == stride &&
        entry->hash == entry->ComputeHash())
    {
      entry->frame_count = 0;
      return entry;
    }
  }

  // Both the decoder and the hash checks in FindXFBCopies read guest memory, so copies that are
  // still pending must be written first.
  WritePendingCopiesTo({rows.Find(), rows.GetExtent()});
  return DecodeXFB(rows);
}

// A row of 640 pixels takes 1280 bytes, so a stride of 2560 gives an empty list and the picture
// comes from memory alone. Copies whose memory has changed since are passed over.
std::vector<TextureCacheBase::Entry> TextureCacheBase::FindXFBCopies(const GuestRows& rows)
{
  // Between rows with gaps lies another picture.
  if (rows.stride != Common::AlignUp(rows.bytes_per_row, GetBytesPerBlock(TextureFormat::XFB)))
    return {};

  std::vector<Entry> copies;
  for (const auto& [address, entry] : EntriesNear(rows.address, u32(rows.GetExtent())))
  {
    if (entry->xfb_copy && entry->memory_stride == rows.stride && rows.Overlaps(entry->GetRows()) &&
        entry->hash == entry->ComputeHash())
    {
      entry->frame_count = 0;
      copies.push_back(entry);
    }
  }
  return copies;
}

TextureCacheBase::Entry TextureCacheBase::DecodeXFB(const GuestRows& rows)
{
  const std::vector<Entry> copies = FindXFBCopies(rows);
  const u32 width = rows.bytes_per_row / 2, height = rows.count;
  // Memory holds one picture for all layers. Only pasted copies can differ between them.
  const u32 layers = copies.empty() ? 1 : g_framebuffer_manager->GetEFBLayers();
  const Entry entry = AllocateEntry({.width = width, .height = height, .layers = layers});
  if (!entry)
    return nullptr;
  entry->addr = rows.address;
  entry->size_in_bytes = u32(rows.GetExtent());
  entry->format = TextureFormat::XFB;
  entry->SetDimensions(width, height, 1);
  entry->memory_stride = rows.stride;
  entry->xfb_container = true;

  const std::size_t size = std::size_t(width) * height * 4;
  u8* const pixels = ReserveDecodeBuffer(size);
  TexDecoder_DecodeXFBImage(pixels, rows.Find(), width, height, rows.stride);
  // Every layer starts with the picture from memory, which shows wherever no copy is pasted. The
  // copies must come afterwards or this would cover them.
  for (u32 layer = 0; layer < layers; ++layer)
    entry->texture->Load(0, width, height, width, pixels, size, layer);
  for (const Entry& copy : copies)
    PasteCopy(*entry, *copy);
  entry->texture->FinishRendering();
  return entry;
}
