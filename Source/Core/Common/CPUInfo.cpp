/*
 * Asks the host's processor through cpuid for its maker, name and instruction sets, and keeps the
 * result in one object for the whole process. The first access runs Detect, and later ones return
 * the same object. ScopedCPUInfo swaps the content of that object and puts it back, so references
 * obtained earlier show the change too.
 */
#include "Common/CPUInfo.h"

#include <cpuid.h>
#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>
#include <thread>
#include <utility>

namespace Common
{
namespace
{
struct Registers
{
  // ReadBrand copies these 16 bytes as text, so the order must stay.
  u32 eax = 0, ebx = 0, ecx = 0, edx = 0;
};

/// Zeros when the processor does not have the leaf.
Registers ReadLeaf(u32 leaf)
{
  Registers r;
  __get_cpuid_count(leaf, 0, &r.eax, &r.ebx, &r.ecx, &r.edx);
  return r;
}

bool Bit(u32 value, int index)
{
  return (value >> index & 1) != 0;
}

/// Which register sets the system saves when it switches threads.
u32 ReadXCR0()
{
  u32 low, high;
  // This instruction faults unless the system has enabled it, so bit 27 of leaf 1 must be tested
  // first.
  __asm__("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
  return low;
}

CPUVendor ReadVendor()
{
  const Registers r = ReadLeaf(0);
  // The name is spread over the registers in this order: "Genu", "ineI", "ntel".
  const std::array<u32, 3> words{r.ebx, r.edx, r.ecx};
  const std::string_view name(reinterpret_cast<const char*>(words.data()), sizeof(words));
  if (name == "GenuineIntel")
    return CPUVendor::Intel;
  if (name == "AuthenticAMD")
    return CPUVendor::AMD;
  return CPUVendor::Other;
}

std::string ReadBrand()
{
  // Three leaves of 16 bytes each can fill it without a final zero, hence the bounded length
  // below.
  std::array<char, 48> text{};
  for (u32 i = 0; i < 3; ++i)
  {
    const Registers r = ReadLeaf(0x80000002 + i);
    std::memcpy(text.data() + 16 * i, &r, 16);
  }
  // Filled with zeros behind and, on some models, with blanks before.
  std::string brand(text.data(), strnlen(text.data(), text.size()));
  // With nothing but blanks, or no text at all, both searches find nothing and the brand ends up
  // empty.
  brand.erase(0, brand.find_first_not_of(' '));
  brand.erase(brand.find_last_not_of(' ') + 1);
  return brand;
}

bool IsAtomModel(u32 signature)
{
  constexpr std::array<u32, 10> MODELS{0x1C, 0x26, 0x27, 0x35, 0x36, 0x37, 0x4A, 0x4D, 0x5A, 0x5D};
  const u32 family = signature >> 8 & 0xF;
  // The upper half of the model lies in bits 16 to 19. A signature of 0x30678 gives family 6 and
  // model 0x30 | 7 = 0x37, which is in the list.
  const u32 model = (signature >> 4 & 0xF) | (signature >> 12 & 0xF0);
  return family == 6 && std::ranges::find(MODELS, model) != MODELS.end();
}

CPUInfo& CurrentCPUInfo()
{
  // Never destroyed: static objects may read it until the very end.
  static CPUInfo& info = *new CPUInfo(CPUInfo::Detect());
  return info;
}
}  // namespace

CPUInfo CPUInfo::Detect()
{
  CPUInfo info;
  info.vendor = ReadVendor();
  info.brand = ReadBrand();
  // The library returns 0 when it can't tell the number.
  info.hardware_threads = std::max(std::thread::hardware_concurrency(), 1u);

  const Registers basic = ReadLeaf(1);
  info.has_sse3 = Bit(basic.ecx, 0);
  info.has_ssse3 = Bit(basic.ecx, 9);
  info.has_sse41 = Bit(basic.ecx, 19);
  info.has_sse42 = Bit(basic.ecx, 20);
  info.bMOVBE = Bit(basic.ecx, 22);
  // Both bits of the 6 are needed, the SSE and the AVX state; otherwise a thread switch could lose
  // the upper halves of the registers.
  const bool system_saves_avx = Bit(basic.ecx, 27) && (ReadXCR0() & 6) == 6;
  info.has_avx = Bit(basic.ecx, 28) && system_saves_avx;
  // FMA works on the AVX registers and so depends on the same support from the system.
  info.has_fma = Bit(basic.ecx, 12) && info.has_avx;
  // Model numbers mean something only within one maker's processors.
  info.is_atom = info.vendor == CPUVendor::Intel && IsAtomModel(basic.eax);

  const Registers structured = ReadLeaf(7);
  info.has_bmi1 = Bit(structured.ebx, 3);
  info.has_bmi2 = Bit(structured.ebx, 8);
  // Processors without this bit run the instruction as `bsr`, which gives different results and no
  // fault.
  info.has_lzcnt = Bit(ReadLeaf(0x80000001).ecx, 5);
  return info;
}

std::string CPUInfo::Describe() const
{
  // Indexed by the value of CPUVendor, which has no 2; the empty entry keeps "Other" at 3.
  constexpr std::array VENDORS{"Intel", "AMD", "", "Other"};
  std::string text = brand + ", " + VENDORS[std::size_t(vendor)];
  const struct
  {
    bool present;
    const char* name;
  } features[] = {
      {has_sse3, "SSE3"},   {has_ssse3, "SSSE3"}, {has_sse41, "SSE4.1"}, {has_sse42, "SSE4.2"},
      {has_lzcnt, "LZCNT"}, {has_bmi1, "BMI1"},   {has_bmi2, "BMI2"},    {has_avx, "AVX"},
      {has_fma, "FMA"},     {bMOVBE, "MOVBE"},
  };
  for (const auto& feature : features)
  {
    if (feature.present)
      text.append(", ").append(feature.name);
  }
  return text;
}

const CPUInfo& GetCPUInfo()
{
  return CurrentCPUInfo();
}

// If nothing has asked before, this first access detects the real processor, which is then what
// gets saved. Nested scopes must end in reverse order, as each one restores what it found.
ScopedCPUInfo::ScopedCPUInfo(CPUInfo info)
    : m_previous(std::exchange(CurrentCPUInfo(), std::move(info)))
{
}

ScopedCPUInfo::~ScopedCPUInfo()
{
  CurrentCPUInfo() = std::move(m_previous);
}
}  // namespace Common
