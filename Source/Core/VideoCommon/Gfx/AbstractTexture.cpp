/*
 * Answers questions about texture formats and saves a texture level as a picture. Saving goes
 * through a temporary readback texture, as the CPU can't read the texture directly: copy, wait,
 * map, encode. The size helpers count in blocks for compressed formats and in texels for the
 * others.
 */
#include "VideoCommon/Gfx/AbstractTexture.h"

#include "Common/Alert.h"
#include "Common/Formats/PNG.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"

using enum AbstractTextureFormat;

bool AbstractTexture::Save(const std::string& file_name, u32 level, int compression_level) const
{
  if (!VERIFY(LogType::Video, !IsCompressedFormat(m_config.format)) ||
      !VERIFY(LogType::Video, level < m_config.levels) ||
      !VERIFY(LogType::Video, m_config.format != AbstractTextureFormat::RGBA16F))
  {
    return false;
  }

  const Common::Rectangle<int> rect = m_config.GetMipRect(level);
  // No format is given, so the staging texture has the default one of `TextureConfig`, whatever
  // the format of this texture.
  const TextureConfig config{.width = u32(rect.right), .height = u32(rect.bottom)};
  const auto staging = g_gfx->CreateStagingTexture(StagingTextureType::Readback, config);
  if (!staging)
    return false;

  staging->CopyFromTexture(this, 0, level);
  // The copy is only queued, so without this wait the mapped memory might not hold the texels yet.
  staging->Flush();
  // If mapping fails, no file is written. The stride is passed on because mapped rows may be
  // padded.
  return staging->Map() && Common::SavePNG(file_name, staging->GetMappedPointer(),
                                           Common::PNGFormat::RGBA, config.width, config.height,
                                           u32(staging->GetMappedStride()), compression_level);
}

bool AbstractTexture::IsCompressedFormat(AbstractTextureFormat format)
{
  return format == DXT1 || format == DXT3 || format == DXT5 || format == BPTC;
}

bool AbstractTexture::IsDepthFormat(AbstractTextureFormat format)
{
  return format == D16 || format == D32F || IsStencilFormat(format);
}

bool AbstractTexture::IsStencilFormat(AbstractTextureFormat format)
{
  return format == D24_S8 || format == D32F_S8;
}

bool AbstractTexture::IsCompatibleDepthAndColorFormats(AbstractTextureFormat depth_format,
                                                       AbstractTextureFormat color_format)
{
  // Each pair has texels of one size, 2 or 4 bytes. The order of the arguments counts, and formats
  // with stencil have no partner.
  return (depth_format == D16 && color_format == R16) ||
         (depth_format == D32F && color_format == R32F);
}

u32 AbstractTexture::GetBlockSizeForFormat(AbstractTextureFormat format)
{
  return IsCompressedFormat(format) ? 4 : 1;
}

u32 AbstractTexture::GetTexelSizeForFormat(AbstractTextureFormat format)
{
  switch (format)
  {
    case R16:
    case D16:
      return 2;
    case RGBA8:
    case BGRA8:
    case RGB10_A2:
    case D24_S8:
    case R32F:
    case D32F:
      return 4;
    case RGBA16F:
    case DXT1:
    case D32F_S8:
      return 8;
    case DXT3:
    case DXT5:
    case BPTC:
      return 16;
    // `Undefined` ends here too; a stride worked out from this is 0.
    default:
      Common::ShowWarning(LogType::Video, "Unhandled texture format.");
      return 0;
  }
}

u32 AbstractTexture::GetStrideForFormat(AbstractTextureFormat format, u32 row_length)
{
  // A `DXT1` row of 256 texels has 64 blocks of 8 bytes, so 512. A row of 2 texels, as in the
  // smallest levels, still takes one block.
  const u32 units = IsCompressedFormat(format) ? std::max(row_length / 4, 1u) : row_length;
  return units * GetTexelSizeForFormat(format);
}
