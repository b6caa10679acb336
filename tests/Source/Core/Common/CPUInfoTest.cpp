/*
 * Compares the CPU features that cpu_info reports with what the compiler's runtime finds on the
 * same host, including one value that was read during static initialisation, before main.
 */
#include <gtest/gtest.h>

#include "Common/CPUInfo.h"

using namespace Common;

namespace
{
// Read before `main`, as settings do.
const bool had_avx_early = cpu_info.has_avx;
}  // namespace

TEST(CPUInfo, AgreesWithTheCompilersRuntime)
{
  struct
  {
    const char* feature;
    bool detected;
    // Nonzero means supported, but the value need not be 1, so it stays an int and is compared
    // with 0 below.
    int supported;
  } const cases[] = {
      {"sse3", cpu_info.has_sse3, __builtin_cpu_supports("sse3")},
      {"ssse3", cpu_info.has_ssse3, __builtin_cpu_supports("ssse3")},
      {"sse4.1", cpu_info.has_sse41, __builtin_cpu_supports("sse4.1")},
      {"sse4.2", cpu_info.has_sse42, __builtin_cpu_supports("sse4.2")},
      {"lzcnt", cpu_info.has_lzcnt, __builtin_cpu_supports("lzcnt")},
      {"bmi1", cpu_info.has_bmi1, __builtin_cpu_supports("bmi")},
      {"bmi2", cpu_info.has_bmi2, __builtin_cpu_supports("bmi2")},
      {"avx", cpu_info.has_avx, __builtin_cpu_supports("avx")},
      {"avx before main", had_avx_early, __builtin_cpu_supports("avx")},
      {"fma", cpu_info.has_fma, __builtin_cpu_supports("fma")},
      {"movbe", cpu_info.bMOVBE, __builtin_cpu_supports("movbe")},
      {"Intel", cpu_info.vendor == CPUVendor::Intel, __builtin_cpu_is("intel")},
      {"AMD", cpu_info.vendor == CPUVendor::AMD, __builtin_cpu_is("amd")},
  };
  for (const auto& c : cases)
    EXPECT_EQ(c.detected, c.supported != 0) << c.feature;
  EXPECT_TRUE(cpu_info.Describe().starts_with(cpu_info.brand));
}
