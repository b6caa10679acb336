#include <fstream>
#include <map>
#include <set>
#include <sstream>
#include <string>

#include <gtest/gtest.h>

#include "Common/CPUInfo.h"

using namespace Common;

namespace
{
/// The first processor's lines of /proc/cpuinfo.
std::map<std::string, std::string> ReadSystemsView()
{
  std::map<std::string, std::string> fields;
  std::ifstream file("/proc/cpuinfo");
  for (std::string line; std::getline(file, line) && !line.empty();)
  {
    const std::size_t colon = line.find(':');
    fields[line.substr(0, line.find_first_of("\t:"))] =
        colon + 2 < line.size() ? line.substr(colon + 2) : "";
  }
  return fields;
}

// Read before `main`, as settings do.
const bool had_avx_early = cpu_info.has_avx;
}  // namespace

TEST(CPUInfo, AgreesWithTheSystem)
{
  std::map<std::string, std::string> system = ReadSystemsView();
  std::istringstream words(system["flags"]);
  const std::set<std::string> flags{std::istream_iterator<std::string>(words), {}};

  struct
  {
    const char* flag;
    bool detected;
  } const cases[] = {
      {"pni", cpu_info.has_sse3},     {"ssse3", cpu_info.has_ssse3}, {"sse4_1", cpu_info.has_sse41},
      {"sse4_2", cpu_info.has_sse42}, {"abm", cpu_info.has_lzcnt},   {"bmi1", cpu_info.has_bmi1},
      {"bmi2", cpu_info.has_bmi2},    {"avx", cpu_info.has_avx},     {"fma", cpu_info.has_fma},
      {"movbe", cpu_info.bMOVBE},     {"avx", had_avx_early},
  };
  for (const auto& c : cases)
    EXPECT_EQ(c.detected, flags.contains(c.flag)) << c.flag;

  EXPECT_EQ(cpu_info.brand,
            system["model name"].substr(0, system["model name"].find_last_not_of(' ') + 1));
  EXPECT_EQ(cpu_info.vendor == CPUVendor::Intel, system["vendor_id"] == "GenuineIntel");
  EXPECT_EQ(cpu_info.vendor == CPUVendor::AMD, system["vendor_id"] == "AuthenticAMD");
  EXPECT_TRUE(cpu_info.Describe().starts_with(cpu_info.brand));
}
