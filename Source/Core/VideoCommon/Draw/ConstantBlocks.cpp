/*
 * Hands out pointers into the shader managers instead of copies, so a caller sees constants
 * written later, and clearing `dirty` clears the manager's own flag.
 */
#include "VideoCommon/Draw/ConstantBlocks.h"

#include "Core/System.h"
#include "VideoCommon/Draw/GeometryShaderManager.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Draw/VertexShaderManager.h"

namespace VideoCommon
{
ConstantBlocks GetConstantBlocks()
{
  const Core::System& system = Core::System::GetInstance();
  auto& pixel = system.GetPixelShaderManager();
  auto& vertex = system.GetVertexShaderManager();
  auto& geometry = system.GetGeometryShaderManager();
  // The custom block takes its size from the container's current length, so call this again after
  // that container changes, as the pointer may no longer hold.
  return {
      .pixel = {&pixel.constants, sizeof(pixel.constants), pixel.dirty},
      .vertex = {&vertex.constants, sizeof(vertex.constants), vertex.dirty},
      .geometry = {&geometry.constants, sizeof(geometry.constants), geometry.dirty},
      .custom_pixel = {pixel.custom_constants.data(), u32(pixel.custom_constants.size()),
                       pixel.custom_constants_dirty},
  };
}
}  // namespace VideoCommon
