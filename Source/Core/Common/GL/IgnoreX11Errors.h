#pragma once

#include <functional>

/// Xlib's own answer to a request that the X server refuses is to end the process. During `call`
/// such a request has no effect, and no more. The handler belongs to the whole process, so this is
/// only for a program of our own, and for one thread at a time.
void IgnoreX11Errors(const std::function<void()>& call);
