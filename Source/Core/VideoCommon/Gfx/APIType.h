#pragma once

#include "Common/Types.h"

/// The graphics API that a backend talks to, and for which shader text is written.
enum class APIType : u32
{
  OpenGL = 0,
  D3D = 1,
  Vulkan = 2,
  Metal = 3,
  NoHostAPI = 4,  // the software renderer and the null backend
};
