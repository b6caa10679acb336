#pragma once

#include <string>

#include "Common/Types.h"

namespace Common
{
enum class CPUVendor : u8
{
  Intel = 0,
  AMD = 1,
  Other = 3,
};

/// What the host's processor can do.
struct CPUInfo
{
  CPUVendor vendor = CPUVendor::Other;
  std::string brand;
  u32 hardware_threads = 1;

  bool has_sse3 = false;
  bool has_ssse3 = false;
  bool has_sse41 = false;
  bool has_sse42 = false;
  bool has_lzcnt = false;
  bool has_bmi1 = false;
  bool has_bmi2 = false;
  bool has_avx = false;  // and the system saves its registers
  bool has_fma = false;
  bool bMOVBE = false;
  bool has_flush_to_zero = true;
  bool is_atom = false;

  static CPUInfo Detect();
  std::string Describe() const;
};

/// May be read before `main`.
const CPUInfo& GetCPUInfo();

/// While it lives, `cpu_info` tells of another processor: this is how code for older ones is run.
/// No other thread may read `cpu_info` while one is made or destroyed.
class ScopedCPUInfo
{
public:
  explicit ScopedCPUInfo(CPUInfo info);
  ~ScopedCPUInfo();
  ScopedCPUInfo(const ScopedCPUInfo&) = delete;
  ScopedCPUInfo& operator=(const ScopedCPUInfo&) = delete;

private:
  CPUInfo m_previous;
};
}  // namespace Common

#define cpu_info (::Common::GetCPUInfo())
