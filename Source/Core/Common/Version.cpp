/*
 * Hands out one fixed version string, built on first use.
 */
#include "Common/Version.h"

namespace Common
{
const std::string& GetBuildVersionString()
{
  static const std::string text = "Pelorin [HEAD] ";
  return text;
}
}  // namespace Common
