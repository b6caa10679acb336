#pragma once

#include <string>

namespace Common::Profiler
{
/// A table of the registered profilers; empty, since no part of the program registers one.
std::string FormatAllStats();
}  // namespace Common::Profiler
