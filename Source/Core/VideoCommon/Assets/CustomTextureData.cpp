/*
 * Copies a loaded texture into a GPU texture, one level of one layer at a time.
 */
#include "VideoCommon/Assets/CustomTextureData.h"

#include "VideoCommon/Gfx/AbstractTexture.h"

namespace VideoCommon
{
void CustomTextureData::UploadTo(AbstractTexture& texture) const
{
  // The texture's own counts set the bounds, so surplus slices or levels in the data are ignored.
  for (u32 layer = 0; layer < texture.GetLayers(); ++layer)
  {
    for (u32 index = 0; index < texture.GetLevels(); ++index)
    {
      const Level& level = slices[layer].levels[index];
      texture.Load(index, level.width, level.height, level.row_length, level.data.data(),
                   level.data.size(), layer);
    }
  }
}
}  // namespace VideoCommon
