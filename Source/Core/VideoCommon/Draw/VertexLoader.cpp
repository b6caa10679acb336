/*
 * Converts the guest's vertices into the host's layout. The constructor translates a descriptor
 * and an attribute group into a list of small reader functions, and records beside it the size of
 * a source vertex, the layout of the output and the arrays in use. `Load` runs that list once for
 * each vertex. The readers share a `ReaderContext` and simply move its cursors on, so their order
 * in the list has to match both the guest's data and the declared offsets.
 */
#include "VideoCommon/Draw/VertexLoader.h"

#include <cstring>

#include "Core/HW/Memmap.h"
#include "Core/System.h"

namespace
{
constexpr u32 MATRIX_INDEX_MASK = 0x3F;

template <typename T>
void Append(ReaderContext& context, T value)
{
  std::memcpy(context.dst, &value, sizeof(value));
  context.dst += sizeof(value);
}

// The index takes one byte in the source but four in the output, which keeps what follows aligned
// to words.
void ReadPositionMatrixIndex(ReaderContext& context)
{
  Append<u32>(context, *context.src++ & MATRIX_INDEX_MASK);
}

// The texture matrix indices stand at the front of a source vertex, but go out with their texture
// coordinates. They are passed over here, and `AppendTextureMatrixIndex` fetches them later
// through a cursor of its own.
void PassTextureMatrixIndex(ReaderContext& context)
{
  ++context.src;
}

void AppendTextureMatrixIndex(ReaderContext& context)
{
  Append(context, float(*context.texture_matrix_index++ & MATRIX_INDEX_MASK));
}

void AppendZero(ReaderContext& context)
{
  Append(context, 0.0f);
}

// An absent colour still counts as a slot, so that a reader after it finds `color_index` at its
// own channel.
void SkipColorSlot(ReaderContext& context)
{
  ++context.color_index;
}

void SkipTexCoordSlot(ReaderContext& context)
{
  ++context.texcoord_index;
}

float GetScale(CoordinateFormat format)
{
  // With 8 fraction bits the scale is 1/256, so a raw 384 stands for 1.5.
  return 1.0f / float(1u << format.fraction_bits);
}
}  // namespace

// The calls follow the order of the elements in a source vertex: matrix indices, position,
// normals, colours, texture coordinates.
VertexLoader::VertexLoader(const VertexDescriptor& descriptor, const AttributeGroup& group)
{
  AddMatrixIndices(descriptor);
  AddPosition(descriptor.Position(), group.Position());
  AddNormals(descriptor.Normal(), group);
  for (u32 i = 0; i < m_declaration.colors.size(); ++i)
    AddColor(i, descriptor.Color(i), group.ColorFormat(i));
  for (u32 i = 0; i < m_declaration.texcoords.size(); ++i)
    AddTexCoord(i, descriptor.TexCoord(i), group.TexCoord(i), descriptor.HasTextureMatrixIndex(i));

  // No reader is left to mind the slots that are skipped at the end.
  while (!m_readers.empty() &&
         (m_readers.back() == SkipColorSlot || m_readers.back() == SkipTexCoordSlot))
  {
    m_readers.pop_back();
  }
}

void VertexLoader::AddMatrixIndices(const VertexDescriptor& descriptor)
{
  if (descriptor.HasPositionMatrixIndex())
  {
    m_readers.push_back(ReadPositionMatrixIndex);
    m_source_size += 1;
    m_declaration.position_matrix = AddOutput(ComponentFormat::UnsignedByte, 4);
    m_declaration.position_matrix.integer = true;
    m_components |= VB_HAS_POSMTXIDX;
  }
  for (u32 i = 0; i < m_declaration.texcoords.size(); ++i)
  {
    if (!descriptor.HasTextureMatrixIndex(i))
      continue;
    // Adds to the source only. The output is declared by `AddTexCoord`, which makes the index the
    // third component.
    m_readers.push_back(PassTextureMatrixIndex);
    m_source_size += 1;
    m_components |= VB_HAS_TEXMTXIDX0 << i;
  }
}

void VertexLoader::AddPosition(AttributeMode mode, CoordinateFormat format)
{
  if (mode == AttributeMode::None)
  {
    // A fault is recorded, not thrown: construction goes on, without a reader for this element.
    m_fault = "they have no position";
    return;
  }
  const u32 components = format.has_last_component ? 3 : 2;
  m_readers.push_back(GetPositionReader(mode, format.format, format.has_last_component));
  AddSource(mode, CP_ARRAY_POSITION,
            components * VideoCommon::GetComponentFormatSize(format.format));
  m_declaration.position = AddOutput(ComponentFormat::Float, components);
  m_position_scale = GetScale(format);
}

void VertexLoader::AddNormals(AttributeMode mode, const AttributeGroup& group)
{
  if (mode == AttributeMode::None)
    return;
  // One reader handles all the normals of a vertex; the loop below only accounts for their sizes
  // and offsets.
  m_readers.push_back(GetNormalReader(mode, group.NormalFormat(), group.HasThreeNormals(),
                                      group.HasSeparateNormalIndices()));
  for (u32 i = 0; i < (group.HasThreeNormals() ? 3u : 1u); ++i)
  {
    // Indexed normals may share one index, which is then counted once. Three normals of signed
    // bytes take 9 source bytes if direct, 3 with separate 8-bit indices and 1 with a shared one.
    // The output is 36 bytes in each case.
    if (i == 0 || mode == AttributeMode::Direct || group.HasSeparateNormalIndices())
    {
      AddSource(mode, CP_ARRAY_NORMAL,
                3 * VideoCommon::GetComponentFormatSize(group.NormalFormat()));
    }
    m_declaration.normals[i] = AddOutput(ComponentFormat::Float, 3);
    m_components |= VB_HAS_NORMAL << i;
  }
}

void VertexLoader::AddColor(u32 channel, AttributeMode mode, VertexColorFormat format)
{
  if (mode == AttributeMode::None)
  {
    m_readers.push_back(SkipColorSlot);
    return;
  }
  if (format > VertexColorFormat::RGBA8888)
  {
    m_fault = "a colour has an unknown format";
    return;
  }
  m_readers.push_back(GetColorReader(mode, format));
  AddSource(mode, CP_ARRAY_COLOR0 + channel, GetColorSize(format));
  // Whatever the source format, the output is four bytes.
  m_declaration.colors[channel] = AddOutput(ComponentFormat::UnsignedByte, 4);
  m_components |= VB_HAS_COL0 << channel;
}

void VertexLoader::AddTexCoord(u32 slot, AttributeMode mode, CoordinateFormat format,
                               bool has_matrix_index)
{
  u32 components = 0;
  if (mode == AttributeMode::None)
  {
    m_readers.push_back(SkipTexCoordSlot);
  }
  else
  {
    components = format.has_last_component ? 2 : 1;
    m_readers.push_back(GetTexCoordReader(mode, format.format, format.has_last_component));
    AddSource(mode, CP_ARRAY_TEXCOORD0 + slot,
              components * VideoCommon::GetComponentFormatSize(format.format));
    m_texcoord_scales[slot] = GetScale(format);
  }

  if (has_matrix_index)
  {
    // The matrix index must be the third component, so zeros fill the gap: one after a lone first
    // coordinate, two if the vertex has no coordinates for this slot.
    m_readers.insert(m_readers.end(), 2 - components, AppendZero);
    m_readers.push_back(AppendTextureMatrixIndex);
    components = 3;
  }
  // Still 0 only if the slot has neither coordinates nor a matrix index. It then takes no room in
  // the output.
  if (components != 0)
  {
    m_declaration.texcoords[slot] = AddOutput(ComponentFormat::Float, components);
    m_components |= VB_HAS_UV0 << slot;
  }
}

void VertexLoader::AddSource(AttributeMode mode, u32 array, u32 size)
{
  if (mode == AttributeMode::Direct)
  {
    m_source_size += size;
    return;
  }
  // An indexed element takes only its index from the vertex, and its data from the array, which is
  // marked so that `Load` looks up its address.
  m_source_size += mode == AttributeMode::Index8 ? 1 : 2;
  m_used_arrays.set(array);
}

// The offset is the stride so far. The readers write one after another without knowing offsets, so
// outputs must be declared in the order in which their readers run.
AttributeLayout VertexLoader::AddOutput(ComponentFormat type, u32 components)
{
  const s32 offset = m_declaration.stride;
  m_declaration.stride += components * VideoCommon::GetComponentFormatSize(type);
  return {.type = type, .components = s32(components), .offset = offset, .enable = true};
}

// Returns how many vertices were kept, which may be fewer than `count`. `src` must hold `count`
// whole source vertices, and `dst` needs room for as many output ones. A count of 0 does nothing
// and returns 0.
u32 VertexLoader::Load(const u8* src, u32 count, u8* dst) const
{
  ReaderContext context;
  context.src = src;
  context.dst = dst;
  context.position_scale = m_position_scale;
  context.texcoord_scales = m_texcoord_scales;
  for (u32 i = 0; i < NUM_CP_ARRAYS; ++i)
  {
    if (!m_used_arrays[i])
      continue;
    // Looked up at each call, since the guest can move its arrays between runs. The size goes
    // along with the pointer for the readers' use.
    const auto memory =
        Core::System::GetInstance().GetMemory().GetHostSpanForAddress(g_cp_state.array_bases[i]);
    context.arrays[i] = {memory.data, memory.size};
  }

  const bool has_position_matrix = m_declaration.position_matrix.enable;
  u32 kept = count;
  for (context.remaining = s32(count) - 1; context.remaining >= 0; --context.remaining)
  {
    const u8* const vertex = context.src;
    // The position matrix index, if there is one, is the first byte, and the texture matrix
    // indices follow it.
    context.texture_matrix_index = vertex + has_position_matrix;
    context.texcoord_index = context.color_index = 0;
    for (const ElementReader read : m_readers)
      read(context);

    if (context.skip_vertex)
    {
      // Relies on the readers having written a whole vertex even though it is to be skipped. The
      // next vertex then overwrites it.
      context.dst -= m_declaration.stride;
      --kept;
    }
    else if (has_position_matrix && context.remaining < 3)
    {
      // Keeps the indices of the last three vertices by their distance from the end: in a run of
      // five, vertices 2, 3 and 4 go to entries 2, 1 and 0. A shorter run, or a skipped vertex,
      // leaves the older entry in place.
      g_vertex_caches.position_matrix_indices[context.remaining] = *vertex & MATRIX_INDEX_MASK;
    }
  }
  return kept;
}
