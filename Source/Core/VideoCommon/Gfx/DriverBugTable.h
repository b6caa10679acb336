#pragma once

#include <optional>
#include <string>

#include "Common/Types.h"

/// What is known to be wrong with graphics drivers. The video thread writes while a backend starts;
/// any thread may ask.
namespace DriverBugTable
{
enum class API : u8
{
  OpenGL = 1 << 0,
  Vulkan = 1 << 1,
  Metal = 1 << 2,
};

enum class Vendor : u8
{
  Any = 0,
  NVIDIA = 1,
  ATI = 2,
  Intel = 3,
  ARM = 4,
  Qualcomm = 5,
  Imagination = 6,
  Tegra = 7,
  Vivante = 8,
  Mesa = 9,
  Apple = 10,
  Unknown = 11,
};

enum class Driver : u8
{
  Any = 0,
  NVIDIA = 1,
  Nouveau = 2,
  ATI = 3,
  MesaRadeon = 4,
  Intel = 5,
  MesaIntel = 6,
  ARM = 7,
  Lima = 8,
  Qualcomm = 9,
  Freedreno = 10,
  Imagination = 11,
  Vivante = 12,
  Portability = 13,
  Apple = 14,
  Unknown = 15,
};

enum class Family : u8
{
  Any = 0,
  IntelSandybridge = 1,
  IntelIvybridge = 2,
};

enum class Bug : u8
{
  BrokenUniformBuffers = 0,
  BrokenPinnedMemory = 1,
  BrokenBufferStreaming = 2,
  BrokenBufferStorage = 3,
  BrokenPrimitiveRestart = 4,
  BrokenUnsynchronizedMapping = 5,
  BrokenPersistentMapping = 6,
  BrokenNegatedBoolean = 7,
  BrokenCopyImage = 8,
  BrokenVSync = 9,
  BrokenGeometryShaders = 10,
  SlowGetBufferSubData = 11,
  BrokenClipDistance = 12,
  BrokenDualSourceBlending = 13,
  BrokenBitwiseNegation = 14,
  BrokenSharedContextCompiling = 15,
  BrokenMultisampledClear = 16,
  BrokenClearRenderPass = 17,
  BrokenD32FClear = 18,
  BrokenReversedDepthRange = 19,
  SlowCachedReadbackMemory = 20,
  BrokenVectorBitwiseAnd = 21,
  BrokenSubgroupsWithDiscard = 22,
  InvertedHelperInvocation = 23,
  BrokenParallelPrecompiling = 24,
  BrokenDiscardWithEarlyDepth = 25,
  BrokenDynamicSamplerIndexing = 26,
  SlowImageToBufferCopy = 27,
  BrokenDepthClampControl = 28,
};

/// The driver as `Init` was told of it.
struct DriverDetails
{
  API api = API::OpenGL;
  Vendor vendor = Vendor::Unknown;
  Driver driver = Driver::Unknown;
  double version = 0;
  Family family = Family::Any;
  std::string device_name;
};

/// Finds the bugs of this driver. An unknown driver is taken to be its vendor's own.
void Init(API api, Vendor vendor, Driver driver, double version, Family family,
          std::string device_name);
/// No driver and no bugs, but for the forced ones.
void Reset();
const DriverDetails& GetDetails();

bool HasBug(Bug bug);
/// Overrules the table, also across `Init` and `Reset`, until it is called with `std::nullopt`.
void Force(Bug bug, std::optional<bool> has_bug);
}  // namespace DriverBugTable
