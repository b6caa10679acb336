#pragma once

#include "Common/Math/Rectangle.h"
#include "VideoBackends/D3DCommon/Platform/Direct3D.h"

namespace D3DCommon
{
/// A copy's rectangle, one slice deep.
inline D3D_BOX ToBox(const Common::Rectangle<int>& rect)
{
  return {u32(rect.left), u32(rect.top), 0, u32(rect.right), u32(rect.bottom), 1};
}
}  // namespace D3DCommon
