#pragma once

#include "Common/Types.h"

namespace Core
{
class System;
}

/// The guest's clock: seconds since `epoch`, which is given in seconds since 1970. A movie or an
/// online game fixes where it starts, so that it shows the same each time and on every peer.
u32 GetEmulatedTime(Core::System& system, u32 epoch);
