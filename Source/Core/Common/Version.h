#pragma once

#include <string>

#include "Common/Types.h"

namespace Common
{
/// 40 hexadecimal characters; zeros when the build knows no revision.
const std::string& GetBuildRevision();
const std::string& GetBuildShortRevision();
const std::string& GetBuildBranch();
const std::string& GetBuildDistributor();
const std::string& GetBuildVersionString();

struct SystemVersion
{
  u32 major, minor, build;
};
/// The version of the system underneath.
SystemVersion QueryWindowsVersion();
}  // namespace Common
