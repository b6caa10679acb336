#pragma once

#include <atomic>

/// `backend_validation` of the active settings, for code that compiler workers run: the video
/// thread rewrites the record itself while they work.
inline std::atomic<bool> g_backend_validation = false;
