/*
 * Works out which known driver bugs the running system has, and answers queries about them. `Init`
 * stores the details of the driver, tests every row of the table against them and gathers the hits
 * in a mask with one bit for each bug. `HasBug` combines that mask with two more that `Force`
 * fills, so an override wins over the table. Before `Init` and after `Reset`, only forced bugs are
 * reported. Overrides outlive both calls.
 */
#include "VideoCommon/Gfx/DriverBugTable.h"

#include <atomic>
#include <utility>

namespace DriverBugTable
{
namespace
{
using enum Bug;

// `EverySystem` is a bit of its own and not the others joined: 1 & 4 is 0, so it must be tested
// for separately.
enum System : u8
{
  EverySystem = 1 << 0,
  Windows = 1 << 1,
  Linux = 1 << 2,
  MacOS = 1 << 3,
  Android = 1 << 4,
};

// Marks an open end of a version range. It is compared for equality, which is exact here because
// rows hold this very constant and never a computed value.
constexpr double NO_BOUND = -1.0;

// One bug under one set of conditions; several rows may name the same bug. The rows fill the
// fields by position, so the order here must not change. As `family` comes last, a row that names
// one must spell out both versions, with `NO_BOUND` where there is no limit.
struct Row
{
  API api;
  System system;
  Vendor vendor;
  Driver driver;
  Bug bug;
  // This version already has the bug. With 900 and 916 as bounds, 900 and 915 are affected and 916
  // is not.
  double first_version = NO_BOUND;
  double end_version = NO_BOUND;  // the first one without the bug
  Family family = Family::Any;
};

// clang-format off
constexpr Row ROWS[] = {
  {API::OpenGL, EverySystem, Vendor::Qualcomm,    Driver::Qualcomm,    BrokenBufferStreaming},
  {API::OpenGL, EverySystem, Vendor::Qualcomm,    Driver::Qualcomm,    BrokenNegatedBoolean},
  {API::OpenGL, EverySystem, Vendor::ARM,         Driver::ARM,         BrokenBufferStreaming},
  {API::OpenGL, EverySystem, Vendor::ARM,         Driver::ARM,         BrokenVSync},
  {API::OpenGL, EverySystem, Vendor::Imagination, Driver::Imagination, BrokenBufferStreaming},
  {API::OpenGL, EverySystem, Vendor::Mesa,        Driver::Nouveau,     BrokenUniformBuffers, 900, 916},
  {API::OpenGL, EverySystem, Vendor::Mesa,        Driver::MesaRadeon,  BrokenUniformBuffers, 900, 913},
  {API::OpenGL, EverySystem, Vendor::Mesa,        Driver::MesaRadeon,  BrokenGeometryShaders, NO_BOUND, 1112},
  {API::OpenGL, EverySystem, Vendor::Mesa,        Driver::MesaIntel,   BrokenGeometryShaders, NO_BOUND, 1120, Family::IntelSandybridge},
  {API::OpenGL, EverySystem, Vendor::Mesa,        Driver::MesaIntel,   BrokenUniformBuffers, 900, 920},
  {API::OpenGL, EverySystem, Vendor::Mesa,        Driver::Any,         BrokenCopyImage, NO_BOUND, 1064},
  {API::OpenGL, Linux,       Vendor::ATI,         Driver::ATI,         BrokenPinnedMemory},
  {API::OpenGL, EverySystem, Vendor::Mesa,        Driver::MesaRadeon,  BrokenPinnedMemory},
  {API::OpenGL, Linux,       Vendor::NVIDIA,      Driver::NVIDIA,      BrokenBufferStorage, NO_BOUND, 33138},
  {API::OpenGL, MacOS,       Vendor::Intel,       Driver::Intel,       BrokenPrimitiveRestart, NO_BOUND, NO_BOUND, Family::IntelSandybridge},
  {API::OpenGL, Windows,     Vendor::NVIDIA,      Driver::NVIDIA,      BrokenUnsynchronizedMapping},
  {API::OpenGL, Linux,       Vendor::NVIDIA,      Driver::NVIDIA,      BrokenUnsynchronizedMapping},
  {API::OpenGL, EverySystem, Vendor::ARM,         Driver::ARM,         BrokenUnsynchronizedMapping},
  {API::OpenGL, Windows,     Vendor::Intel,       Driver::Intel,       BrokenPersistentMapping, 101810.3907, 101810.396},
  {API::OpenGL, EverySystem, Vendor::ATI,         Driver::ATI,         SlowGetBufferSubData},
  {API::OpenGL, EverySystem, Vendor::Mesa,        Driver::MesaIntel,   BrokenClipDistance},
  {API::OpenGL, Windows,     Vendor::ATI,         Driver::ATI,         BrokenDualSourceBlending},
  {API::OpenGL, MacOS,       Vendor::Intel,       Driver::Intel,       BrokenDualSourceBlending},
  {API::Vulkan, MacOS,       Vendor::Intel,       Driver::Portability, BrokenDualSourceBlending},
  {API::Metal,  MacOS,       Vendor::Intel,       Driver::Apple,       BrokenDualSourceBlending},
  {API::OpenGL, EverySystem, Vendor::Imagination, Driver::Imagination, BrokenBitwiseNegation, NO_BOUND, 108.4693462},
  {API::Vulkan, Windows,     Vendor::ATI,         Driver::ATI,         BrokenPrimitiveRestart},
  {API::Vulkan, EverySystem, Vendor::ARM,         Driver::ARM,         BrokenPrimitiveRestart},
  {API::OpenGL, Linux,       Vendor::Mesa,        Driver::MesaIntel,   BrokenSharedContextCompiling},
  {API::OpenGL, Linux,       Vendor::Mesa,        Driver::Nouveau,     BrokenSharedContextCompiling},
  {API::Vulkan, EverySystem, Vendor::NVIDIA,      Driver::NVIDIA,      BrokenMultisampledClear},
  {API::Vulkan, EverySystem, Vendor::Imagination, Driver::Imagination, BrokenClearRenderPass},
  {API::Vulkan, EverySystem, Vendor::Qualcomm,    Driver::Qualcomm,    BrokenD32FClear},
  {API::Vulkan, EverySystem, Vendor::Mesa,        Driver::MesaIntel,   BrokenReversedDepthRange},
  {API::Vulkan, EverySystem, Vendor::Qualcomm,    Driver::Qualcomm,    BrokenReversedDepthRange},
  {API::Vulkan, MacOS,       Vendor::Any,         Driver::Portability, BrokenReversedDepthRange},
  {API::Metal,  MacOS,       Vendor::Any,         Driver::Apple,       BrokenReversedDepthRange},
  {API::Vulkan, EverySystem, Vendor::ARM,         Driver::ARM,         SlowCachedReadbackMemory},
  {API::Vulkan, EverySystem, Vendor::Qualcomm,    Driver::Qualcomm,    SlowCachedReadbackMemory},
  {API::OpenGL, EverySystem, Vendor::ARM,         Driver::ARM,         BrokenVectorBitwiseAnd},
  {API::Vulkan, EverySystem, Vendor::ARM,         Driver::ARM,         BrokenVectorBitwiseAnd},
  {API::Vulkan, MacOS,       Vendor::ATI,         Driver::Portability, InvertedHelperInvocation},
  {API::Metal,  MacOS,       Vendor::ATI,         Driver::Apple,       InvertedHelperInvocation},
  {API::Vulkan, MacOS,       Vendor::Intel,       Driver::Portability, BrokenSubgroupsWithDiscard},
  {API::Metal,  MacOS,       Vendor::Intel,       Driver::Apple,       BrokenSubgroupsWithDiscard},
  {API::OpenGL, Android,     Vendor::Any,         Driver::Any,         BrokenParallelPrecompiling},
  {API::Vulkan, Android,     Vendor::Any,         Driver::Any,         BrokenParallelPrecompiling},
  {API::OpenGL, EverySystem, Vendor::Qualcomm,    Driver::Qualcomm,    BrokenPrimitiveRestart},
  {API::Vulkan, EverySystem, Vendor::Qualcomm,    Driver::Qualcomm,    BrokenPrimitiveRestart},
  {API::Vulkan, MacOS,       Vendor::Apple,       Driver::Portability, BrokenDiscardWithEarlyDepth, 1100, 1400},
  {API::Metal,  MacOS,       Vendor::Apple,       Driver::Apple,       BrokenDiscardWithEarlyDepth, 1100, 1400},
  {API::Vulkan, MacOS,       Vendor::Intel,       Driver::Portability, BrokenDynamicSamplerIndexing},
  {API::Metal,  MacOS,       Vendor::Intel,       Driver::Apple,       BrokenDynamicSamplerIndexing},
  {API::Vulkan, Android,     Vendor::Qualcomm,    Driver::Qualcomm,    SlowImageToBufferCopy},
  {API::Vulkan, EverySystem, Vendor::ATI,         Driver::ATI,         BrokenDepthClampControl},
};
// clang-format on

DriverDetails& s_details = *new DriverDetails;
// One bit for each bug.
std::atomic<u32> s_found = 0;
// What `Force` has set, kept apart from the table's result so that a new `Init` doesn't lose it. A
// bug is left in at most one of these two masks.
std::atomic<u32> s_forced_on = 0;
std::atomic<u32> s_forced_off = 0;

// Works for bugs numbered 0 to 31, as a shift by 32 or more is undefined for a `u32`. More bugs
// than that need a wider type here and in all three masks.
constexpr u32 BitOf(Bug bug)
{
  return 1u << u32(bug);
}

// The driver to assume when the caller knows only the vendor. Vendors not listed stay `Unknown`,
// and then match only rows that take any driver. The vendor itself isn't changed: a Tegra device
// gets the NVIDIA driver, but still doesn't match rows for `Vendor::NVIDIA`.
Driver OwnDriverOf(Vendor vendor)
{
  switch (vendor)
  {
    case Vendor::NVIDIA:
    case Vendor::Tegra:
      return Driver::NVIDIA;
    case Vendor::ATI:
      return Driver::ATI;
    case Vendor::Intel:
      return Driver::Intel;
    case Vendor::Imagination:
      return Driver::Imagination;
    case Vendor::Vivante:
      return Driver::Vivante;
    default:
      return Driver::Unknown;
  }
}

bool Applies(const Row& row, const DriverDetails& details)
{
  // All conditions must hold together, and `Any` or `NO_BOUND` switches its own one off. Versions
  // are compared as plain decimal numbers: between the bounds 101810.3907 and 101810.396 lies
  // 101810.395, but not 101810.4.
  return row.api == details.api && (row.system == EverySystem || row.system == Linux) &&
         (row.vendor == Vendor::Any || row.vendor == details.vendor) &&
         (row.driver == Driver::Any || row.driver == details.driver) &&
         (row.family == Family::Any || row.family == details.family) &&
         (row.first_version == NO_BOUND || details.version >= row.first_version) &&
         (row.end_version == NO_BOUND || details.version < row.end_version);
}
}  // namespace

void Init(API api, Vendor vendor, Driver driver, double version, Family family,
          std::string device_name)
{
  // Must come before the details are stored, since the rows are matched against those. A Vulkan
  // device of `Vendor::NVIDIA` with an unknown driver thus still gets `BrokenMultisampledClear`.
  if (driver == Driver::Unknown)
    driver = OwnDriverOf(vendor);
  s_details = {api, vendor, driver, version, family, std::move(device_name)};

  // Gathered in a local and stored in one go, so that a `HasBug` on another thread sees the old
  // set or the new one, but no half-filled mask. Rows that name the same bug just set its bit
  // again.
  u32 found = 0;
  for (const Row& row : ROWS)
  {
    if (Applies(row, s_details))
      found |= BitOf(row.bug);
  }
  s_found = found;
}

void Reset()
{
  // Back to default details. The forced masks are left alone on purpose of the override: only
  // `Force` changes them.
  s_details = {};
  s_found = 0;
}

const DriverDetails& GetDetails()
{
  // The reference stays valid for the whole run, but what it refers to changes with the next
  // `Init` or `Reset`.
  return s_details;
}

bool HasBug(Bug bug)
{
  // Forced off beats found: if the bug's bit is 0x8 and both masks hold it, 0x8 & ~0x8 leaves 0.
  // Forced on adds a bit that the table didn't find. Any bit left over converts to true.
  return (s_found | s_forced_on) & ~s_forced_off & BitOf(bug);
}

void Force(Bug bug, std::optional<bool> has_bug)
{
  // Both old overrides go first. Otherwise a bug forced off and later forced on would keep its off
  // bit, which wins in `HasBug`. With no value given, clearing is all that happens, and the table
  // decides again.
  s_forced_on &= ~BitOf(bug);
  s_forced_off &= ~BitOf(bug);
  if (has_bug)
    (*has_bug ? s_forced_on : s_forced_off) |= BitOf(bug);
}
}  // namespace DriverBugTable
