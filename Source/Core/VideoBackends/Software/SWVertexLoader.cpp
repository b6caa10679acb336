/*
 * Turns a batch that is already in host vertex format into drawn primitives. For each index it
 * reads the vertex back from the batch's memory, fills the gaps from registers and constants, and
 * runs it through the transform unit into a slot of the setup unit. The setup unit passes a
 * primitive to the clipper as soon as its last vertex arrives, so state for the whole batch must
 * be loaded before the first vertex.
 */
#include "VideoBackends/Software/SWVertexLoader.h"

#include <bit>
#include <cstring>
#include <limits>

#include "Common/Alert.h"
#include "Common/Math/SaturatingCast.h"
#include "Core/System.h"
#include "VideoBackends/Software/Rasterizer.h"
#include "VideoBackends/Software/TextureSampler.h"
#include "VideoBackends/Software/TransformUnit.h"
#include "VideoCommon/Draw/VertexFormatCache.h"
#include "VideoCommon/Draw/VertexShaderManager.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Registers/CPMemory.h"
#include "VideoCommon/VideoSettings.h"

namespace SW
{
namespace
{
// The entries stand in the order of PrimitiveKind, which indexes them.
constexpr Common::EnumMap<GXPrimitive, PrimitiveKind::TriangleStrip> PRIMITIVES{
    GXPrimitive::Points, GXPrimitive::Lines, GXPrimitive::Triangles, GXPrimitive::TriangleStrip};

/// As a float an integer counts from 0 to 1; as a byte anything keeps its low eight bits.
template <typename To, typename From>
To ReadComponent(const u8* attribute, s32 index)
{
  From value;
  // Copied out byte by byte, because an attribute need not be aligned for its type.
  std::memcpy(&value, attribute + index * sizeof(From), sizeof(From));
  // As a float, the byte 255 becomes 1.0 and the signed byte -128 about -1.008. As a byte, 300.0
  // becomes 300 and then 44. It is saturated on the way, since a plain cast of a float beyond the
  // integer's range is undefined.
  if constexpr (std::is_same_v<To, From>)
    return value;
  else if constexpr (std::is_same_v<To, float>)
    return value * (1.0f / std::numeric_limits<From>::max());
  else if constexpr (std::is_same_v<From, float>)
    return u8(Common::SaturatingCast<s32>(value));
  else
    return u8(value);
}

template <typename To>
To ReadComponent(ComponentFormat type, const u8* attribute, s32 index)
{
  // Picks the stored type at run time; whatever is not one of the four integer types is read as a
  // float.
  switch (type)
  {
    case ComponentFormat::UnsignedByte:
      return ReadComponent<To, u8>(attribute, index);
    case ComponentFormat::Byte:
      return ReadComponent<To, s8>(attribute, index);
    case ComponentFormat::UnsignedShort:
      return ReadComponent<To, u16>(attribute, index);
    case ComponentFormat::Short:
      return ReadComponent<To, s16>(attribute, index);
    default:
      return ReadComponent<To, float>(attribute, index);
  }
}

/// `count` components from number `first` on. What the attribute lacks is taken from 0, 0, 0, 1.
template <typename T, s32 count>
std::array<T, count> ReadVertexAttribute(const u8* vertex, const AttributeLayout& format,
                                         s32 first = 0)
{
  ASSERT_MSG(LogType::Video, !format.integer || (format.type < ComponentFormat::Float),
             "only non-float values are allowed to be streamed as integer");
  std::array<T, count> values;
  for (s32 i = 0; i < count; ++i)
  {
    // A position with two components gets its x and y from the vertex, and 0 for z.
    const bool present = first + i < format.components;
    values[i] = present ? ReadComponent<T>(format.type, vertex + format.offset, first + i) : i == 3;
  }
  return values;
}

Vec3 ReadVector(const u8* vertex, const AttributeLayout& format, const float4& if_absent)
{
  if (!format.enable)
    return {if_absent[0], if_absent[1], if_absent[2]};
  // The cast needs Vec3 to be exactly three floats in a row.
  return std::bit_cast<Vec3>(ReadVertexAttribute<float, 3>(vertex, format));
}

/// A vertex's only colour is its first, whichever it was given as.
std::array<u32, MAX_COLOR_CHANNELS> ReadColors(const u8* vertex,
                                               const VertexDeclaration& declaration)
{
  std::array<u32, MAX_COLOR_CHANNELS> colors;
  // Channels that the loop does not reach keep this colour.
  colors.fill(g_active_video_settings.missing_color_value);
  u32 channel = 0;
  for (const AttributeLayout& format : declaration.colors)
  {
    if (!format.enable)
      continue;
    const auto [r, g, b, a] = ReadVertexAttribute<u8, 4>(vertex, format);
    // Red goes to the top byte: 0x11, 0x22, 0x33, 0x44 make 0x11223344. The channel advances only
    // here, so a disabled first colour leaves no gap.
    colors[channel++] = r << 24 | g << 16 | b << 8 | a;
  }
  return colors;
}
}  // namespace

std::span<u8> SWVertexLoader::PrepareForAdditionalData(GXPrimitive primitive, u32 count, u32 stride,
                                                       bool)
{
  // Passes false for the last argument whatever the caller asked, so that the vertices are kept.
  return VertexManagerBase::PrepareForAdditionalData(primitive, count, stride, false);
}

void SWVertexLoader::AddCulledRun(GXPrimitive primitive, u32 count, u32 stride)
{
  // A culled run joins the batch like any other, and the clipper gets to see its triangles.
  AddRun(primitive, count, stride);
}

void SWVertexLoader::DrawCurrentBatch(u32, u32, u32)
{
  // Begin resets the vertex count, without which leftovers of the last batch would shift how
  // vertices are grouped.
  m_setup_unit.Begin(PRIMITIVES[m_current_primitive]);
  Rasterizer::LoadTevKonstColors();
  TextureSampler::ForgetTextures();

  const VertexDeclaration& declaration =
      VertexFormatCache::GetCurrentFormat()->GetVertexDeclaration();
  // The arguments go unused: the indices come straight from the generator. A vertex that is named
  // twice is read and transformed twice.
  for (const u16 index :
       std::span(m_index_generator.GetIndices(), m_index_generator.GetIndexCount()))
  {
    const LoadedVertex in = ReadVertex(declaration, index);
    // The slot arrives cleared, the transform unit fills it, and AddVertex comes last, because
    // that call may already draw with it.
    TransformedVertex& out = m_setup_unit.NextVertex();
    TransformUnit::TransformPosition(in, out);
    TransformUnit::TransformNormals(in, out);
    TransformUnit::LightVertexColors(in, out);
    TransformUnit::TransformTexCoord(in, out);
    m_setup_unit.AddVertex();
    ++g_video_statistics.vertices_loaded;
  }
  ++g_video_statistics.objects_drawn;
}

LoadedVertex SWVertexLoader::ReadVertex(const VertexDeclaration& declaration, u32 index) const
{
  // Indices count from the start of this batch, not of the whole buffer.
  const u8* const bytes = m_batch_base_pointer + index * declaration.stride;
  const VSBlock& constants = Core::System::GetInstance().GetVertexShaderManager().constants;

  LoadedVertex vertex;
  // A vertex without a matrix index of its own uses the one in the register.
  vertex.position_matrix = declaration.position_matrix.enable
                               ? ReadVertexAttribute<u8, 1>(bytes, declaration.position_matrix)[0]
                               : u8(g_cp_state.PositionMatrixIndex());
  vertex.position = ReadVector(bytes, declaration.position, {});
  // Normals that the format lacks come from the shader constants, so lighting still has vectors to
  // work with.
  vertex.normals = {ReadVector(bytes, declaration.normals[0], constants.cnormal),
                    ReadVector(bytes, declaration.normals[1], constants.ctangent),
                    ReadVector(bytes, declaration.normals[2], constants.cbinormal)};
  vertex.colors = ReadColors(bytes, declaration);
  for (u32 i = 0; i < MAX_TEXGENS; ++i)
  {
    const AttributeLayout& format = declaration.texcoords[i];
    if (format.enable)
      vertex.tex_coords[i] = ReadVertexAttribute<float, 2>(bytes, format);
    // A third component is no coordinate but the number of the texture matrix: a stored 30.0
    // selects 30. With fewer components the register decides.
    vertex.texture_matrices[i] = format.enable && format.components >= 3
                                     ? ReadVertexAttribute<u8, 1>(bytes, format, 2)[0]
                                     : u8(g_cp_state.TextureMatrixIndex(i));
  }
  return vertex;
}
}  // namespace SW
