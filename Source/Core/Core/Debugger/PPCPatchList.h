#pragma once

#include "Common/Debug/MemoryPatches.h"

class PPCPatchList : public Common::MemoryPatchList
{
};
