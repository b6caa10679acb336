#include "VideoCommon/Pipelines/PipelineUidRecord.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "VideoCommon/Draw/VertexFormatCache.h"
#include "VideoCommon/Registers/XFMemory.h"

namespace
{
/// What every graphics API allows.
constexpr s32 MAX_STRIDE = 2048;

bool IsSound(const AttributeLayout& attribute, s32 stride)
{
  // As bytes, since a bool that is neither 0 nor 1 must not even be read.
  const auto bytes = std::bit_cast<std::array<u8, sizeof(attribute)>>(attribute);
  if (bytes[offsetof(AttributeLayout, enable)] > 1 || bytes[offsetof(AttributeLayout, integer)] > 1)
    return false;
  if (!attribute.enable)
    return true;
  return attribute.type <= (attribute.integer ? ComponentFormat::Short : ComponentFormat::Float) &&
         attribute.components >= 1 && attribute.components <= 4 && attribute.offset >= 0 &&
         attribute.offset < stride;
}

bool IsSound(const VertexDeclaration& declaration)
{
  const auto is_sound = [&](const AttributeLayout& a) { return IsSound(a, declaration.stride); };
  return declaration.stride <= MAX_STRIDE && is_sound(declaration.position) &&
         declaration.position.enable && is_sound(declaration.position_matrix) &&
         std::ranges::all_of(declaration.normals, is_sound) &&
         std::ranges::all_of(declaration.colors, is_sound) &&
         std::ranges::all_of(declaration.texcoords, is_sound);
}

/// The generators trust these.
template <typename Record>
bool HasSoundCounts(const Record& record)
{
  if constexpr (std::is_same_v<Record, PipelineUidRecord>)
  {
    if (record.vs_uid->color_channel_count > MAX_COLOR_CHANNELS ||
        record.ps_uid->lit_channel_count > MAX_COLOR_CHANNELS)
    {
      return false;
    }
  }
  return record.vs_uid->texgen_count <= MAX_TEXGENS && record.gs_uid->texgen_count <= MAX_TEXGENS &&
         record.ps_uid->texgen_count <= MAX_TEXGENS;
}

template <typename To, typename From>
void CopyShadersAndState(To& to, const From& from)
{
  to.vs_uid = from.vs_uid;
  to.gs_uid = from.gs_uid;
  to.ps_uid = from.ps_uid;
  to.rasterization_state = from.rasterization_state;
  to.depth_state = from.depth_state;
  to.blending_state = from.blending_state;
}
}  // namespace

template <typename Uid>
BasicPipelineUidRecord<Uid> BasicPipelineUidRecord<Uid>::FromUid(const Uid& uid)
{
  BasicPipelineUidRecord record;
  record.declaration = uid.vertex_format->GetVertexDeclaration();
  CopyShadersAndState(record, uid);
  return record;
}

template <typename Uid>
std::optional<Uid> BasicPipelineUidRecord<Uid>::ToUid(std::span<const u8> bytes)
{
  BasicPipelineUidRecord record;
  std::memcpy(static_cast<void*>(&record), bytes.data(), sizeof(record));
  if (!IsSound(record.declaration) || !HasSoundCounts(record))
    return std::nullopt;

  Uid uid;
  uid.vertex_format = VertexFormatCache::FindOrCreate(record.declaration);
  if (!uid.vertex_format)
    return std::nullopt;
  CopyShadersAndState(uid, record);
  return uid;
}

template struct BasicPipelineUidRecord<PipelineUid>;
template struct BasicPipelineUidRecord<UberPipelineUid>;
