/*
 * Counts vertex and pixel shaders as both created and alive, and ignores other stages; ClearCaches
 * sets the counters back to zero.
 */
#include "VideoCommon/Pipelines/ShaderStore.h"

#include "VideoCommon/Overlay/Statistics.h"

namespace VideoCommon
{
void CountCreatedShader(ShaderStage stage)
{
  if (stage == ShaderStage::Vertex)
  {
    g_video_statistics.vertex_shaders_created++;
    g_video_statistics.vertex_shaders_alive++;
  }
  else if (stage == ShaderStage::Pixel)
  {
    g_video_statistics.pixel_shaders_created++;
    g_video_statistics.pixel_shaders_alive++;
  }
}
}  // namespace VideoCommon
