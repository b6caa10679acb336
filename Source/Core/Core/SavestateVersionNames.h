#pragma once

#include <string_view>

#include "Common/ConstantMap.h"
#include "Common/Types.h"

struct SavestateReleases
{
  std::string_view first;
  std::string_view last;
};

/// Which releases wrote an old version of the save-state format.
extern const Common::ConstantMap<u32, SavestateReleases> SavestateVersionNames;
