#pragma once

#include <array>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "Common/Types.h"
#include "VideoCommon/Assets/JsonObject.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"

namespace VideoCommon
{
/// The part of a mesh that has one material. Only its sizes are checked: whoever draws it must
/// check the declaration and the indices.
struct MeshAssetChunk
{
  std::vector<u8> vertex_data;  // as many bytes as the product of the next two
  u32 vertex_stride = 0;
  u32 vertex_count = 0;
  std::vector<u16> indices;
  VertexDeclaration vertex_declaration;
  // The rest of the numbers are carried as the file has them.
  std::array<u32, 2> words{};
  std::array<std::array<float, 3>, 2> vectors{};
  std::array<float, 16> matrix{};
  std::string material_name;
};

struct MeshAssetData
{
  /// False, without a word, when a count of the file reaches past its end.
  static bool FromBinary(std::span<const u8> file, MeshAssetData* data);
  static bool FromJson(const std::string& asset_id, const JsonObject& json, MeshAssetData* data);

  std::vector<MeshAssetChunk> chunks;
  std::map<std::string, std::string> material_mapping;  // by the chunks' names for them
};
}  // namespace VideoCommon
