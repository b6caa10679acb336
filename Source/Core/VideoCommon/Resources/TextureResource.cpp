/*
 * Turns the pixels of a texture asset into a GPU texture in steps that share m_pending: Prepare
 * makes an empty record, FetchAssetData fills in the pixels and checks their description, and
 * Build takes a texture from the pool, uploads to it and makes the record current. These steps
 * leave m_current alone until the new texture has been filled.
 */
#include "VideoCommon/Resources/TextureResource.h"

#include <algorithm>
#include <span>
#include <utility>

#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Resources/TexturePool.h"

namespace VideoCommon
{
namespace
{
constexpr u32 CUBE_FACES = 6;
constexpr u32 MAX_ARRAY_LAYERS = 256;  // all that every host promises

/// Without levels for data that has no picture.
TextureConfig Describe(const TextureAssetData& data)
{
  std::span slices = data.texture_data.slices;
  if (slices.empty() || slices[0].levels.empty())
    return {.levels = 0};
  // A 2D texture uses one slice, however many the asset holds.
  if (data.type == AbstractTextureKind::Texture2D)
    slices = slices.first(1);

  const CustomTextureData::Level& base = slices[0].levels[0];
  // The shortest chain decides, so that every slice has all the levels described: 9 and 7 levels
  // give 7. One empty slice gives 0, which FindFault reports.
  std::size_t levels = slices[0].levels.size();
  for (const CustomTextureData::Slice& slice : slices)
    levels = std::min(levels, slice.levels.size());
  return {.width = base.width,
          .height = base.height,
          .levels = u32(levels),
          .layers = u32(slices.size()),
          .format = base.format,
          .type = data.type};
}

/// Null for a texture that can be made.
const char* FindFault(const TextureConfig& config)
{
  if (config.levels == 0)
    return "the texture has no picture";
  if (std::max(config.width, config.height) > g_backend_info.max_texture_size)
    return "the texture is too large for this GPU";
  if (config.layers > MAX_ARRAY_LAYERS)
    return "the texture has too many layers";
  if (config.type == AbstractTextureKind::TextureCubemap &&
      (config.layers != CUBE_FACES || config.width != config.height))
  {
    return "a cube map needs six square faces";
  }
  return nullptr;
}

}  // namespace

bool TextureResource::ReleaseData()
{
  if (!m_current)
    return false;
  // The texture leaves the record here, so whoever still shares the record finds a null texture in
  // it.
  m_context.texture_pool->ReleaseTexture(std::move(m_current->texture));
  // Old records of materials still share this one, and must not keep the texels alive.
  std::exchange(m_current, nullptr)->data.reset();
  return true;
}

void TextureResource::Prepare()
{
  m_pending = std::make_shared<Data>();
}

Resource::TaskResult TextureResource::FetchAssetData()
{
  m_pending->data = m_asset->GetData();
  if (!m_pending->data)
    return TaskResult::Waiting;

  m_pending->config = Describe(*m_pending->data);
  const char* const fault = FindFault(m_pending->config);
  return fault ? Fail(fault) : TaskResult::Complete;
}

Resource::TaskResult TextureResource::Build()
{
  m_pending->texture = m_context.texture_pool->AllocateTexture(m_pending->config);
  if (!m_pending->texture)
    return TaskResult::Error;
  m_pending->data->texture_data.UploadTo(*m_pending->texture);

  // Comes after the upload, so that a failed allocation above leaves the old texture in use.
  ReleaseData();
  m_current = std::move(m_pending);
  return TaskResult::Complete;
}
}  // namespace VideoCommon
