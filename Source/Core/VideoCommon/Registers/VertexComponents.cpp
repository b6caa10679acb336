/*
 * Defines the batch's component bits and looks up format sizes, where the raw values 5 to 7 take 4
 * bytes like `Float`.
 */
#include "VideoCommon/Registers/VertexComponents.h"

#include "Common/Alert.h"

u32 g_vertex_components;

u32 VideoCommon::GetComponentFormatSize(ComponentFormat format)
{
  constexpr std::array<u32, 8> sizes = {1, 1, 2, 2, 4, 4, 4, 4};
  if (u32(format) < sizes.size())
    return sizes[u32(format)];
  Common::ShowWarning(LogType::Video, "Unknown format {}", u32(format));
  return 0;
}
