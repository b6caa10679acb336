#pragma once

#include "Core/PowerPC/CPUCoreBase.h"

/// A CPU core that recompiles guest code.
class JitCoreBase : public CPUCoreBase
{
};
