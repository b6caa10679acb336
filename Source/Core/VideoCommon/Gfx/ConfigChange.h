#pragma once

#include "Common/Types.h"

/// The bits of `VideoEvents::config_changed`: which settings have just become active.
namespace ConfigChange
{
/// By which shaders and pipelines are cached. Nothing raises it: the settings behind it wait for
/// the next start.
constexpr u32 HostFlags = 0x1;
constexpr u32 ShaderSettings = 0x2;
constexpr u32 Stereo = 0x4;
constexpr u32 Anisotropy = 0x10;
constexpr u32 TextureFiltering = 0x20;
constexpr u32 VSync = 0x40;
constexpr u32 Aspect = 0x100;
constexpr u32 PostProcessing = 0x200;
constexpr u32 HDR = 0x400;
}  // namespace ConfigChange
