#pragma once

#include <cstddef>

/// Presents a frame that shows how far the shaders are; nothing where there is no on-screen UI.
/// Video thread.
void DrawCompileProgress(std::size_t completed, std::size_t total);
