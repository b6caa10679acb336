#include "Common/Profiler.h"

namespace Common::Profiler
{
std::string FormatAllStats()
{
  return {};
}
}  // namespace Common::Profiler
