/*
 * Translates between the abstract texture formats and DXGI formats, with one table as the source
 * for both directions. Each row holds the forms that a format takes as a resource, a shader view,
 * a render target and a depth target. The forward functions pick a column through `LookUp` and
 * alert when it has nothing; the reverse function searches the rows for a match. Texel buffer
 * formats and shader view dimensions have small mappings of their own at the end.
 */
#include "VideoBackends/D3DCommon/Formats.h"

#include "Common/Alert.h"
#include "Common/EnumMap.h"

namespace D3DCommon
{
namespace
{
using enum AbstractTextureFormat;

/// What is not named is unknown: the format has no such use.
struct FormatRow
{
  AbstractTextureFormat format;
  // `typed` and `typeless` are for the resource, the others for views of it. A row with a `dsv` is
  // treated as a depth format, so a colour format must leave that out.
  DXGI_FORMAT typed, typeless, srv, rtv, integer_rtv, dsv;
};

// Compressed formats repeat their typed form as `typeless`, so asking for either gives the same.
// Depth formats do the reverse and are typeless in both columns. `integer_rtv` repeats `rtv` where
// there is no separate integer form, which `HasIntegerView` relies on.
constexpr FormatRow FORMATS[] = {
    {.format = RGBA8,
     .typed = DXGI_FORMAT_R8G8B8A8_UNORM,
     .typeless = DXGI_FORMAT_R8G8B8A8_TYPELESS,
     .srv = DXGI_FORMAT_R8G8B8A8_UNORM,
     .rtv = DXGI_FORMAT_R8G8B8A8_UNORM,
     .integer_rtv = DXGI_FORMAT_R8G8B8A8_UINT},
    {.format = BGRA8,
     .typed = DXGI_FORMAT_B8G8R8A8_UNORM,
     .typeless = DXGI_FORMAT_B8G8R8A8_TYPELESS,
     .srv = DXGI_FORMAT_B8G8R8A8_UNORM,
     .rtv = DXGI_FORMAT_B8G8R8A8_UNORM,
     .integer_rtv = DXGI_FORMAT_B8G8R8A8_UNORM},
    {.format = RGB10_A2,
     .typed = DXGI_FORMAT_R10G10B10A2_UNORM,
     .typeless = DXGI_FORMAT_R10G10B10A2_TYPELESS,
     .srv = DXGI_FORMAT_R10G10B10A2_UNORM,
     .rtv = DXGI_FORMAT_R10G10B10A2_UNORM,
     .integer_rtv = DXGI_FORMAT_R10G10B10A2_UNORM},
    {.format = RGBA16F,
     .typed = DXGI_FORMAT_R16G16B16A16_FLOAT,
     .typeless = DXGI_FORMAT_R16G16B16A16_TYPELESS,
     .srv = DXGI_FORMAT_R16G16B16A16_FLOAT,
     .rtv = DXGI_FORMAT_R16G16B16A16_FLOAT,
     .integer_rtv = DXGI_FORMAT_R16G16B16A16_FLOAT},
    {.format = DXT1,
     .typed = DXGI_FORMAT_BC1_UNORM,
     .typeless = DXGI_FORMAT_BC1_UNORM,
     .srv = DXGI_FORMAT_BC1_UNORM},
    {.format = DXT3,
     .typed = DXGI_FORMAT_BC2_UNORM,
     .typeless = DXGI_FORMAT_BC2_UNORM,
     .srv = DXGI_FORMAT_BC2_UNORM},
    {.format = DXT5,
     .typed = DXGI_FORMAT_BC3_UNORM,
     .typeless = DXGI_FORMAT_BC3_UNORM,
     .srv = DXGI_FORMAT_BC3_UNORM},
    {.format = BPTC,
     .typed = DXGI_FORMAT_BC7_UNORM,
     .typeless = DXGI_FORMAT_BC7_UNORM,
     .srv = DXGI_FORMAT_BC7_UNORM},
    {.format = R16,
     .typed = DXGI_FORMAT_R16_UNORM,
     .typeless = DXGI_FORMAT_R16_TYPELESS,
     .srv = DXGI_FORMAT_R16_UNORM,
     .rtv = DXGI_FORMAT_R16_UNORM,
     .integer_rtv = DXGI_FORMAT_R16_UINT},
    {.format = D16,
     .typed = DXGI_FORMAT_R16_TYPELESS,
     .typeless = DXGI_FORMAT_R16_TYPELESS,
     .srv = DXGI_FORMAT_R16_UNORM,
     .dsv = DXGI_FORMAT_D16_UNORM},
    {.format = D24_S8,
     .typed = DXGI_FORMAT_R24G8_TYPELESS,
     .typeless = DXGI_FORMAT_R24G8_TYPELESS,
     .srv = DXGI_FORMAT_R24_UNORM_X8_TYPELESS,
     .dsv = DXGI_FORMAT_D24_UNORM_S8_UINT},
    {.format = R32F,
     .typed = DXGI_FORMAT_R32_FLOAT,
     .typeless = DXGI_FORMAT_R32_TYPELESS,
     .srv = DXGI_FORMAT_R32_FLOAT,
     .rtv = DXGI_FORMAT_R32_FLOAT,
     .integer_rtv = DXGI_FORMAT_R32_FLOAT},
    {.format = D32F,
     .typed = DXGI_FORMAT_R32_TYPELESS,
     .typeless = DXGI_FORMAT_R32_TYPELESS,
     .srv = DXGI_FORMAT_R32_FLOAT,
     .dsv = DXGI_FORMAT_D32_FLOAT},
    {.format = D32F_S8,
     .typed = DXGI_FORMAT_R32_FLOAT_X8X24_TYPELESS,
     .typeless = DXGI_FORMAT_R32_FLOAT_X8X24_TYPELESS,
     .srv = DXGI_FORMAT_R32_FLOAT_X8X24_TYPELESS,
     .dsv = DXGI_FORMAT_D32_FLOAT_S8X24_UINT},
};

// `use` selects the column. The result is unknown both for a format without a row and for a row
// without that use, so callers cannot tell the two apart.
DXGI_FORMAT LookUp(AbstractTextureFormat format, DXGI_FORMAT FormatRow::*use)
{
  for (const FormatRow& row : FORMATS)
  {
    if (row.format == format)
      return row.*use;
  }
  return DXGI_FORMAT_UNKNOWN;
}
}  // namespace

DXGI_FORMAT GetDXGIFormatForAbstractFormat(AbstractTextureFormat format, bool typeless)
{
  const DXGI_FORMAT found = LookUp(format, typeless ? &FormatRow::typeless : &FormatRow::typed);
  if (found != DXGI_FORMAT_UNKNOWN)
    return found;
  // Falls back to a real format, unlike the view functions, so the caller still has something to
  // create a resource with.
  Common::ShowWarning(LogType::Video, "Unhandled texture format.");
  return DXGI_FORMAT_R8G8B8A8_UNORM;
}

DXGI_FORMAT GetSRVFormatForAbstractFormat(AbstractTextureFormat format)
{
  const DXGI_FORMAT found = LookUp(format, &FormatRow::srv);
  if (found == DXGI_FORMAT_UNKNOWN)
    Common::ShowWarning(LogType::Video, "Unhandled SRV format");
  return found;
}

DXGI_FORMAT GetRTVFormatForAbstractFormat(AbstractTextureFormat format, bool integer)
{
  // For BGRA8 both columns hold the same format, so asking for the integer form is no error. A
  // depth or compressed format has neither and raises the alert.
  const DXGI_FORMAT found = LookUp(format, integer ? &FormatRow::integer_rtv : &FormatRow::rtv);
  if (found == DXGI_FORMAT_UNKNOWN)
    Common::ShowWarning(LogType::Video, "Unhandled RTV format");
  return found;
}

DXGI_FORMAT GetDSVFormatForAbstractFormat(AbstractTextureFormat format)
{
  const DXGI_FORMAT found = LookUp(format, &FormatRow::dsv);
  if (found == DXGI_FORMAT_UNKNOWN)
    Common::ShowWarning(LogType::Video, "Unhandled DSV format");
  return found;
}

bool HasIntegerView(AbstractTextureFormat format)
{
  // Goes through `LookUp` directly, so no alert appears for formats that cannot be drawn to. Those
  // have unknown in both columns, which compares equal and gives false. RGBA8 and R16 have a UINT
  // form that differs from their UNORM one and give true.
  return LookUp(format, &FormatRow::integer_rtv) != LookUp(format, &FormatRow::rtv);
}

AbstractTextureFormat GetAbstractFormatForDXGIFormat(DXGI_FORMAT format)
{
  // Must be ruled out first: unnamed columns are unknown too, so the DXT1 row would match through
  // its missing `integer_rtv`.
  if (format == DXGI_FORMAT_UNKNOWN)
    return Undefined;
  for (const FormatRow& row : FORMATS)
  {
    // A depth format shares its other forms with colour formats, so only its view tells it.
    const bool is_depth = row.dsv != DXGI_FORMAT_UNKNOWN;
    // R16_TYPELESS therefore gives R16 and not D16, while D16_UNORM gives D16. R24G8_TYPELESS
    // appears only in a depth row and gives `Undefined`. `srv` needs no test, as it equals `typed`
    // in every colour row.
    if (is_depth ? format == row.dsv
                 : format == row.typed || format == row.typeless || format == row.integer_rtv)
      return row.format;
  }
  return Undefined;
}

DXGI_FORMAT GetDXGIFormatForTexelBufferFormat(TexelBufferFormat format)
{
  // Entries are matched by position, so they must stay in the order of the enumerators, up to
  // `R32G32`.
  constexpr Common::EnumMap<DXGI_FORMAT, TexelBufferFormat::R32G32> TEXEL_FORMATS{
      DXGI_FORMAT_R8_UINT, DXGI_FORMAT_R16_UINT, DXGI_FORMAT_R8G8B8A8_UINT,
      DXGI_FORMAT_R32G32_UINT};
  return TEXEL_FORMATS[format];
}

std::optional<D3D_SRV_DIMENSION> GetSRVDimension(const TextureConfig& config)
{
  const bool multisampled = config.IsMultisampled();
  // Multisampling changes only the two 2D kinds; a cubemap gives the same answer with or without
  // it. There is no default case, and a value outside the enumerators falls through to the empty
  // result.
  switch (config.type)
  {
    case AbstractTextureKind::Texture2DArray:
      return multisampled ? D3D_SRV_DIMENSION_TEXTURE2DMSARRAY : D3D_SRV_DIMENSION_TEXTURE2DARRAY;
    case AbstractTextureKind::Texture2D:
      return multisampled ? D3D_SRV_DIMENSION_TEXTURE2DMS : D3D_SRV_DIMENSION_TEXTURE2D;
    case AbstractTextureKind::TextureCubemap:
      return D3D_SRV_DIMENSION_TEXTURECUBE;
  }
  return std::nullopt;
}
}  // namespace D3DCommon
