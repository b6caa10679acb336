#pragma once

#include "Common/Debug/MemoryPatches.h"

/// Patches of the memory that the guest's main processor sees.
class PPCPatchList final : public Common::MemoryPatchList
{
protected:
  bool WriteBytes(const Core::CPUThreadGuard& guard, u32 address, std::vector<u8>& bytes,
                  bool exchange) override;
};
