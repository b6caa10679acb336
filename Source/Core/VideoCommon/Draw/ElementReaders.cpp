/*
 * Converts the attributes of guest vertices from big-endian components to floats and colour bytes.
 * The getters pick a function from tables built at compile time, so formats are not examined again
 * for each vertex. The readers of a vertex must run in the order of its attributes, because each
 * takes up the cursors and slot counters of the context where the last one left them. Positions
 * and normals near the end of a run are also kept in `g_vertex_caches`.
 */
#include "VideoCommon/Draw/ElementReaders.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <tuple>
#include <utility>

#include "Common/Swap.h"
#include "VideoCommon/Textures/TexelEncodings.h"

// Readers overwrite single slots and nothing here clears them, so a run of two vertices leaves
// `positions[2]` from an earlier draw.
VertexCaches g_vertex_caches;

namespace
{
// Formats above `Float` are clamped to it, so the columns for those values hold float readers too.
template <u32 format>
using Component = std::tuple_element_t<std::min(format, u32(ComponentFormat::Float)),
                                       std::tuple<u8, s8, u16, s16, float>>;

/// As large as the largest element: nine floats.
constexpr std::array<u8, 36> ZERO_ELEMENT{};

// `data` points into the command, into guest memory or at `ZERO_ELEMENT`, and is still big-endian.
struct Element
{
  const u8* data;
  bool has_skip_index;
};

/// Finds the `size` bytes of an attribute: in the command, or in an array by an index there.
template <AttributeMode mode>
Element Fetch(ReaderContext& context, u32 array, u32 size)
{
  if constexpr (mode == AttributeMode::Direct)
  {
    // The exchange returns the old cursor while moving it past the element.
    return {std::exchange(context.src, context.src + size), false};
  }
  else
  {
    using Index = std::conditional_t<mode == AttributeMode::Index8, u8, u16>;
    // The cursor moves by the index's size here, not by the element's. An index of 0xFF in one
    // byte, or 0xFFFF in two, marks a vertex to skip.
    const Index index = Common::ReadBigEndian<Index>(context.src);
    context.src += sizeof(Index);

    const std::span<const u8> memory = context.arrays[array];
    // Index 3 with a stride of 12 gives offset 36. The element must fit as a whole: 12 bytes at
    // offset 28 of 40 are read, but at offset 29 zeros take their place.
    const std::size_t offset = u32(index) * g_cp_state.array_strides[array];
    return {offset + size <= memory.size() ? &memory[offset] : ZERO_ELEMENT.data(),
            index == std::numeric_limits<Index>::max()};
  }
}

/// Appends `count` components as floats, and returns them.
template <typename T, u32 count>
std::array<float, count> Convert(ReaderContext& context, const u8* element, float scale)
{
  std::array<float, count> values;
  for (u32 i = 0; i < count; ++i)
  {
    values[i] = float(Common::ReadBigEndian<T>(element + i * sizeof(T)));
    if constexpr (std::is_integral_v<T>)
      values[i] *= scale;
  }
  // Copied as bytes, since `dst` need not be aligned for floats.
  std::memcpy(context.dst, values.data(), sizeof(values));
  context.dst += sizeof(values);
  return values;
}

template <AttributeMode mode, typename T, u32 count>
void ReadPosition(ReaderContext& context)
{
  const Element element = Fetch<mode>(context, CP_ARRAY_POSITION, count * sizeof(T));
  // Set for each indexed position, so the mark of a skipped vertex doesn't carry over to the next.
  // The remaining conversion still runs and moves `dst` on.
  if constexpr (mode != AttributeMode::Direct)
    context.skip_vertex = element.has_skip_index;

  // The cache is filled from the returned values, which spares reading back from the output. The
  // last vertex has `remaining` 0 and goes to slot 0; a skipped one leaves its slot as it was.
  const auto position = Convert<T, count>(context, element.data, context.position_scale);
  if (context.remaining < 3 && !element.has_skip_index)
    std::ranges::copy(position, g_vertex_caches.positions[context.remaining].begin());
}

// Signed bytes are scaled by 1/64 and signed 16-bit values by 1/16384, so a byte of 64 becomes
// 1.0.
template <AttributeMode mode, typename T, u32 vectors, bool separate_indices>
void ReadNormals(ReaderContext& context)
{
  // One bit stands before the binary point, besides a sign.
  constexpr float scale =
      std::is_integral_v<T> ? 1.0f / (1 << (std::numeric_limits<T>::digits - 1)) : 1.0f;
  constexpr u32 vector_size = 3 * sizeof(T);

  const u8* element = nullptr;
  for (u32 i = 0; i < vectors; ++i)
  {
    // With an index of its own a vector still lies at its place within the element.
    if (separate_indices || i == 0)
    {
      // The size runs from the element's start to the end of vector i, so the bounds check covers
      // the offset added below. Three float vectors with their own indices ask for 12, 24 and 36
      // bytes, the last being all that `ZERO_ELEMENT` holds.
      const u32 size = (separate_indices ? i + 1 : vectors) * vector_size;
      element = Fetch<mode>(context, CP_ARRAY_NORMAL, size).data;
    }
    const auto vector = Convert<T, 3>(context, element + i * vector_size, scale);
    if (context.remaining == 0)
      std::ranges::copy(vector, g_vertex_caches.normals[i].begin());
  }
}

/// With red in the lowest byte.
template <VertexColorFormat format>
u32 DecodeColor(const u8* bytes)
{
  if constexpr (format == VertexColorFormat::RGB565)
  {
    return TexelEncodings::FromRGB565<u32>(Common::ReadBigEndian<u16>(bytes));
  }
  else if constexpr (format == VertexColorFormat::RGBA4444)
  {
    const u32 v = Common::ReadBigEndian<u16>(bytes);
    // Puts each nibble in the low half of its byte, then doubles it: 0x1234 becomes 0x04030201 and
    // then 0x44332211.
    const u32 nibbles = v >> 12 | (v & 0xF00) | (v & 0xF0) << 12 | (v & 0xF) << 24;
    return nibbles | nibbles << 4;
  }
  else if constexpr (format == VertexColorFormat::RGBA6666)
  {
    const u32 v = bytes[0] << 16 | bytes[1] << 8 | bytes[2];
    // Moves each six-bit channel to the top of its byte. Its two highest bits then fill the gap
    // below, so 0x3F becomes 0xFF and 0x20 becomes 0x82.
    const u32 top = (v >> 16 & 0xFC) | (v >> 2 & 0xFC00) | (v << 12 & 0xFC0000) | v << 26;
    return top | (top >> 6 & 0x03030303);
  }
  else
  {
    // Only RGBA8888 has an alpha byte to read; the other formats here are opaque.
    const u32 alpha = format == VertexColorFormat::RGBA8888 ? bytes[3] : 0xFF;
    return bytes[0] | bytes[1] << 8 | bytes[2] << 16 | alpha << 24;
  }
}

template <AttributeMode mode, VertexColorFormat format>
void ReadColor(ReaderContext& context)
{
  // The counter alone tells a reader which array is its own, so the first colour must be read
  // before the second.
  const u32 array = CP_ARRAY_COLOR0 + context.color_index++;
  const u32 color = DecodeColor<format>(Fetch<mode>(context, array, GetColorSize(format)).data);
  std::memcpy(context.dst, &color, sizeof(color));
  context.dst += sizeof(color);
}

template <AttributeMode mode, typename T, u32 count>
void ReadTexCoord(ReaderContext& context)
{
  // The slot picks both the array and the scale, so the counter must already stand at this
  // coordinate's slot.
  const u32 slot = context.texcoord_index++;
  const Element element = Fetch<mode>(context, CP_ARRAY_TEXCOORD0 + slot, count * sizeof(T));
  Convert<T, count>(context, element.data, context.texcoord_scales[slot]);
}

/// A table with `columns` readers for each of the three modes.
template <u32 columns>
struct ReaderTable
{
  /// `pick<mode, column>()` gives a reader.
  template <typename Pick>
  constexpr explicit ReaderTable(Pick pick)
  {
    [&]<u32... i>(std::integer_sequence<u32, i...>)
    {
      // Rows are modes, counted from 1. With 16 columns, entry 37 is mode 3, column 5.
      readers = {pick.template operator()<AttributeMode(i / columns + 1), i % columns>()...};
    }
    (std::make_integer_sequence<u32, 3 * columns>());
  }

  ElementReader Get(AttributeMode mode, u32 column) const
  {
    return readers[(u32(mode) - 1) * columns + column];
  }

  std::array<ElementReader, 3 * columns> readers{};
};

// The low bit of the column adds z and the rest is the format: column 7 is format 3 with three
// components.
constexpr ReaderTable<16> PositionReaderTable(
    []<AttributeMode mode, u32 column>() -> ElementReader
    { return ReadPosition<mode, Component<column / 2>, 2 + column % 2>; });

constexpr ReaderTable<32> NormalReaderTable(
    []<AttributeMode mode, u32 column>() -> ElementReader
    {
      // Bits 0 to 2 are the format, bit 3 asks for three vectors and bit 4 for separate indices.
      // Bit 4 has no effect on a single vector or on direct data, which has no indices.
      constexpr bool three_vectors = column & 8;
      constexpr bool separate = column & 16 && three_vectors && mode != AttributeMode::Direct;
      return ReadNormals < mode, Component<column % 8>, three_vectors ? 3 : 1, separate > ;
    });

constexpr ReaderTable<6> ColorReaderTable(
    []<AttributeMode mode, u32 column>() -> ElementReader
    {
      // In an array the stride steps over the unused byte.
      constexpr auto format = VertexColorFormat(column);
      // Asking for three bytes also lets a colour that ends exactly at the end of memory be read
      // instead of zeros.
      constexpr bool unpadded =
          format == VertexColorFormat::RGB888x && mode != AttributeMode::Direct;
      return ReadColor < mode, unpadded ? VertexColorFormat::RGB888 : format > ;
    });

constexpr ReaderTable<16> TexCoordReaderTable(
    []<AttributeMode mode, u32 column>() -> ElementReader
    { return ReadTexCoord<mode, Component<column / 2>, 1 + column % 2>; });
}  // namespace

ElementReader GetPositionReader(AttributeMode mode, ComponentFormat format, bool has_z)
{
  return PositionReaderTable.Get(mode, u32(format) * 2 + has_z);
}

ElementReader GetNormalReader(AttributeMode mode, ComponentFormat format, bool three_vectors,
                              bool separate_indices)
{
  return NormalReaderTable.Get(mode, separate_indices * 16 + three_vectors * 8 + u32(format));
}

ElementReader GetColorReader(AttributeMode mode, VertexColorFormat format)
{
  // There are six columns to a mode, so a format of 6 would land in the next mode's row.
  return ColorReaderTable.Get(mode, u32(format));
}

ElementReader GetTexCoordReader(AttributeMode mode, ComponentFormat format, bool has_t)
{
  return TexCoordReaderTable.Get(mode, u32(format) * 2 + has_t);
}
