#pragma once

#include "Core/PowerPC/Jit64/Jit64.h"

namespace Jit64OpTable
{
/// The interpreter's fallback for what has no emitter of its own.
Jit64::Emitter Jit64::*GetEmitter(const PowerPC::OpInfo& op);
}  // namespace Jit64OpTable
