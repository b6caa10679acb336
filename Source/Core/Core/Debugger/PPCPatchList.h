#pragma once

#include "Common/Debug/MemoryPatches.h"

/// Patches of the memory that the guest's main processor sees.
class PPCPatchList final : public Common::MemoryPatchList
{
protected:
  std::vector<u32> FindPlaces(const Core::CPUThreadGuard& guard,
                              const Common::MemoryPatch& patch) override;
  std::vector<u8> WriteBytes(const Core::CPUThreadGuard& guard, const Common::MemoryPatch& patch,
                             const std::vector<u32>& places) override;
};
