#pragma once

#include <string>

#include "Common/Types.h"

namespace Common
{
/// 40 hexadecimal characters; zeros when the build knows no revision.
const std::string& GetBuildRevision();
const std::string& GetBuildShortRevision();
/// 40 characters too. Another one with each commit and each change of what makes shaders.
const std::string& GetShaderRevision();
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
