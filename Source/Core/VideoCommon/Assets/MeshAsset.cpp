/*
 * Reads a mesh from two sources: chunks of vertices, indices and other numbers from a binary file,
 * and a mapping of material names from JSON. `FromBinary` lets a `ByteReader` walk the bytes once
 * from front to back, and each read fails if too few are left. `FromJson` fills only the mapping,
 * so the two can run in either order.
 */
#include "VideoCommon/Assets/MeshAsset.h"

#include <bit>
#include <cstring>
#include <type_traits>
#include <utility>

#include "VideoCommon/Assets/JsonFields.h"

namespace VideoCommon
{
namespace
{
static_assert(std::endian::native == std::endian::little, "A mesh file is read as it lies");

/// Takes values from the front of a file's bytes. False when too few are left.
class ByteReader
{
public:
  explicit ByteReader(std::span<const u8> bytes) : m_left(bytes) {}

  template <typename T>
  bool Read(T* value)
  {
    static_assert(std::is_trivially_copyable_v<T>);
    return Take(value, sizeof(T));
  }

  /// The count comes from the file, so it is checked before anything is allocated.
  template <typename Container>
  bool ReadMany(Container* values, u64 count)
  {
    constexpr std::size_t ELEMENT_SIZE = sizeof(typename Container::value_type);
    // Dividing avoids a product that could overflow. With 10 bytes left, at most 5 indices of 2
    // bytes pass.
    if (count > m_left.size() / ELEMENT_SIZE)
      return false;
    values->resize(count);
    // An empty container may give a null `data()`, which `memcpy` must not get even for size 0.
    return count == 0 || Take(values->data(), count * ELEMENT_SIZE);
  }

private:
  bool Take(void* out, std::size_t size)
  {
    if (size > m_left.size())
      return false;
    std::memcpy(out, m_left.data(), size);
    m_left = m_left.subspan(size);
    return true;
  }

  std::span<const u8> m_left;
};

bool ReadChunk(ByteReader& file, MeshAssetChunk* chunk)
{
  u32 index_count = 0;
  u64 name_length = 0;
  // The order of these reads is the file's layout. The product is taken in 64 bits, as 65536 times
  // 65536 would wrap to 0 in 32.
  return file.Read(&chunk->vertex_count) && file.Read(&chunk->vertex_stride) &&
         file.ReadMany(&chunk->vertex_data, u64(chunk->vertex_count) * chunk->vertex_stride) &&
         file.Read(&index_count) && file.ReadMany(&chunk->indices, index_count) &&
         file.Read(&chunk->vertex_declaration) && file.Read(&chunk->words) &&
         file.Read(&chunk->vectors) && file.Read(&chunk->matrix) && file.Read(&name_length) &&
         file.ReadMany(&chunk->material_name, name_length);
}
}  // namespace

bool MeshAssetData::FromBinary(std::span<const u8> bytes, MeshAssetData* data)
{
  ByteReader file(bytes);
  u64 chunk_count = 0;
  if (!file.Read(&chunk_count))
    return false;
  // Nothing is reserved for the count. If it is too high, the loop ends at the first chunk that
  // does not fit, and that chunk stays in `data`, partly filled. Bytes after the last chunk are
  // ignored.
  for (u64 i = 0; i < chunk_count; ++i)
  {
    if (!ReadChunk(file, &data->chunks.emplace_back()))
      return false;
  }
  return true;
}

bool MeshAssetData::FromJson(const std::string& asset_id, const JsonObject& json,
                             MeshAssetData* data)
{
  // The mapping is optional, but one of the wrong type fails.
  if (!json.contains("material_mapping"))
    return true;
  const JsonObject* const mapping = Common::FindJsonMember<JsonObject>(json, "material_mapping");
  if (!mapping)
  {
    LogError(LogType::Video,
             "Asset '{}' failed to parse json, expected 'material_mapping' to be of type object",
             asset_id);
    return false;
  }

  for (const auto& [name, material] : *mapping)
  {
    if (!material.is<std::string>())
    {
      LogError(LogType::Video,
               "Asset '{}' failed to parse json, material name '{}' linked to a non-string value",
               asset_id, name);
      return false;
    }
    data->material_mapping[name] = material.get<std::string>();
  }
  return true;
}
}  // namespace VideoCommon
