#pragma once

#include "Common/Types.h"

/// Where a program that runs parts of the guest's code itself, translated ahead of time, joins the
/// machine. Nothing here sets any of them. They are set while the CPU is paused, and read by the
/// CPU thread.
struct StaticRecompRuntime
{
  bool dump_enabled = false;  // unknown instructions are described on the error stream
};

inline StaticRecompRuntime* g_static_recomp_runtime = nullptr;

inline bool IsStaticRecompDumpEnabled(const StaticRecompRuntime& runtime)
{
  return runtime.dump_enabled;
}

/// In place of the machine's own time base.
struct TimeBaseOverride
{
  bool installed = false;
  u64 value = 0;
};

inline TimeBaseOverride g_time_base_override;

/// Serves every read of the hardware range, 0x08000000 to 0x0FFFFFFF.
struct HardwareReadHook
{
  u32 (*function)(u32 physical_address, u32 size, void* context) = nullptr;
  void* context = nullptr;
};

/// Takes every write to the hardware range.
struct HardwareWriteHook
{
  void (*function)(u32 physical_address, u32 value, u32 size, void* context) = nullptr;
  void* context = nullptr;
};

/// Sees every write of the guest to one region before it happens.
struct WriteObserver
{
  void (*function)(u32 offset, u32 size, void* context) = nullptr;
  void* context = nullptr;
};

inline HardwareReadHook g_hardware_read_hook;
inline HardwareWriteHook g_hardware_write_hook;
inline WriteObserver g_ram_write_observer, g_l1_write_observer, g_fake_vmem_write_observer;
