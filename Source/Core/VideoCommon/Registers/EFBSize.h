#pragma once

#include "Common/Types.h"

// The embedded frame buffer as the guest sees it, in pixels.
constexpr u32 EFB_WIDTH = 640;
constexpr u32 EFB_HEIGHT = 528;
