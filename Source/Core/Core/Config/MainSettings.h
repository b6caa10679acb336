/*
 * Gives the rest of the program typed handles to the values of the main file, each made of a
 * location and a default. Most defaults are constants, but two entries hand over a function
 * instead, because their answer depends on the machine the program runs on. The section comments
 * are only for reading: the section string inside an entry decides where its value is found. The
 * four remote slots share one key in four sections, so they are reached through a function that
 * takes the slot number.
 */
#pragma once

#include "AudioCommon/AudioCommon.h"
#include "Common/Config/Setting.h"

/// The settings of the main file, each named after its key. `Interface/DebugModeEnabled` is in
/// `Common/Config/Layers.h`.
namespace MainSettings
{
using Config::Setting;
using enum Config::SettingSystem;

namespace Detail
{
// Serves as the default of UseFMA. It reads cpu_info when called, so the result is only as good as
// what cpu_info holds by then.
bool HostHasFMA();
}

// [Core]
inline constinit const Setting<int> CPUCore{{Main, "Core", "CPUCore"}, 0};
// A float whose neutral value is 1.0, as for SyncGpuOverclock below, and not a percentage such as
// 100.
inline constinit const Setting<float> EmulationSpeed{{Main, "Core", "EmulationSpeed"}, 1.0f};
inline constinit const Setting<bool> SyncGPU{{Main, "Core", "SyncGPU"}, false};
inline constinit const Setting<int> SyncGpuMaxDistance{{Main, "Core", "SyncGpuMaxDistance"},
                                                       200000};
// Negative on purpose of the range: with SyncGpuMaxDistance it spans -200000 to 200000, so both
// need a signed type.
inline constinit const Setting<int> SyncGpuMinDistance{{Main, "Core", "SyncGpuMinDistance"},
                                                       -200000};
inline constinit const Setting<float> SyncGpuOverclock{{Main, "Core", "SyncGpuOverclock"}, 1.0f};
inline constinit const Setting<bool> SmoothEarlyPresentation{
    {Main, "Core", "SmoothEarlyPresentation"}, false};
inline constinit const Setting<bool> RushFramePresentation{{Main, "Core", "RushFramePresentation"},
                                                           false};
inline constinit const Setting<bool> LowDCBZHack{{Main, "Core", "LowDCBZHack"}, false};
// Takes the address of the function, not its result. constinit demands a constant, which the
// address is, while the processor's abilities are known only at run time. Writing HostHasFMA()
// here would not compile.
inline constinit const Setting<bool> UseFMA{{Main, "Core", "UseFMA"}, &Detail::HostHasFMA};
inline constinit const Setting<bool> Fastmem{{Main, "Core", "Fastmem"}, true};
// Stored apart from Fastmem: turning that one off leaves this one true.
inline constinit const Setting<bool> FastmemArena{{Main, "Core", "FastmemArena"}, true};
inline constinit const Setting<bool> FPRF{{Main, "Core", "FPRF"}, false};
inline constinit const Setting<bool> AccurateNaNs{{Main, "Core", "AccurateNaNs"}, false};
// Independent of UseFMA, whose default may be true on the same machine.
inline constinit const Setting<bool> AccurateFmadds{{Main, "Core", "AccurateFmadds"}, false};
inline constinit const Setting<bool> AccurateCPUCache{{Main, "Core", "AccurateCPUCache"}, false};
inline constinit const Setting<bool> FloatExceptions{{Main, "Core", "FloatExceptions"}, false};
inline constinit const Setting<bool> DivByZeroExceptions{{Main, "Core", "DivByZeroExceptions"},
                                                         false};

// [Interface]
inline constinit const Setting<bool> OnScreenDisplayMessages{
    {Main, "Interface", "OnScreenDisplayMessages"}, true};

// [Analytics]
inline constinit const Setting<bool> AnalyticsEnabled{{Main, "Analytics", "Enabled"}, false};
// The constant carries the section name because the bare key, ID, would say too little in this
// namespace. Search for the key, not the constant, when looking in a settings file.
inline constinit const Setting<std::string> AnalyticsID{{Main, "Analytics", "ID"}, ""};
// A separate flag, since AnalyticsEnabled being false cannot tell a refusal from a question never
// put.
inline constinit const Setting<bool> AnalyticsPermissionAsked{
    {Main, "Analytics", "PermissionAsked"}, false};

// [AutoUpdate]
inline constinit const Setting<std::string> UpdateTrack{{Main, "AutoUpdate", "UpdateTrack"}, ""};

// [DSP]
inline constinit const Setting<std::string> AudioBackend{{Main, "DSP", "Backend"},
                                                         &AudioCommon::DefaultAudioBackendName};
// Shares the [DSP] section with AudioBackend, whose key is just "Backend" and whose default comes
// from a function, as with UseFMA.
inline constinit const Setting<bool> DumpUCode{{Main, "DSP", "DumpUCode"}, false};

// [FifoPlayer]
inline constinit const Setting<bool> LoopReplay{{Main, "FifoPlayer", "LoopReplay"}, true};
inline constinit const Setting<bool> EarlyMemoryUpdates{{Main, "FifoPlayer", "EarlyMemoryUpdates"},
                                                        false};

// [Movie]
inline constinit const Setting<bool> DumpFrames{{Main, "Movie", "DumpFrames"}, false};
// Does not imply DumpFrames: each has its own key and both start false.
inline constinit const Setting<bool> DumpFramesSilent{{Main, "Movie", "DumpFramesSilent"}, false};
inline constinit const Setting<bool> ShowInputDisplay{{Main, "Movie", "ShowInputDisplay"}, false};
inline constinit const Setting<bool> ShowMovieWindow{{Main, "Movie", "ShowMovieWindow"}, false};
inline constinit const Setting<bool> ShowRTC{{Main, "Movie", "ShowRTC"}, false};
inline constinit const Setting<bool> ShowRerecord{{Main, "Movie", "ShowRerecord"}, false};

// [General]
inline constinit const Setting<bool> ShowFrameCount{{Main, "General", "ShowFrameCount"}, false};
// Lives under [General] with ShowFrameCount, although the similar ShowRTC and ShowRerecord are
// under [Movie].
inline constinit const Setting<bool> ShowLag{{Main, "General", "ShowLag"}, false};

// [Settings]
inline constinit const Setting<int> OSDFontSize{{Main, "Settings", "OSDFontSize"}, 13};

// [NetPlay]
inline constinit const Setting<bool> GolfModeOverlay{{Main, "NetPlay", "GolfModeOverlay"}, true};

// [Display]
inline constinit const Setting<int> RenderWindowWidth{{Main, "Display", "RenderWindowWidth"}, 640};
// With the default width this gives 640 by 480, a 4:3 window. The two are stored separately, so
// changing one does not keep the shape.
inline constinit const Setting<int> RenderWindowHeight{{Main, "Display", "RenderWindowHeight"},
                                                       480};

// [Debug]
inline constinit const Setting<bool> JitOff{{Main, "Debug", "JitOff"}, false};
// The Off flags are negative: false, the default, leaves a part in use. They are also stored one
// by one, so setting this flag does not make the narrower load and store flags below read as true.
inline constinit const Setting<bool> JitLoadStoreOff{{Main, "Debug", "JitLoadStoreOff"}, false};
// The capital X is in the key as well as in the constant, so correcting only one of them would
// make the two differ.
inline constinit const Setting<bool> JitLoadStorelXzOff{{Main, "Debug", "JitLoadStorelXzOff"},
                                                        false};
inline constinit const Setting<bool> JitLoadStorelwzOff{{Main, "Debug", "JitLoadStorelwzOff"},
                                                        false};
inline constinit const Setting<bool> JitLoadStorelbzxOff{{Main, "Debug", "JitLoadStorelbzxOff"},
                                                         false};
inline constinit const Setting<bool> JitLoadStoreFloatingOff{
    {Main, "Debug", "JitLoadStoreFloatingOff"}, false};
inline constinit const Setting<bool> JitLoadStorePairedOff{{Main, "Debug", "JitLoadStorePairedOff"},
                                                           false};
inline constinit const Setting<bool> JitFloatingPointOff{{Main, "Debug", "JitFloatingPointOff"},
                                                         false};
inline constinit const Setting<bool> JitIntegerOff{{Main, "Debug", "JitIntegerOff"}, false};
inline constinit const Setting<bool> JitPairedOff{{Main, "Debug", "JitPairedOff"}, false};
inline constinit const Setting<bool> JitSystemRegistersOff{{Main, "Debug", "JitSystemRegistersOff"},
                                                           false};
inline constinit const Setting<bool> JitBranchOff{{Main, "Debug", "JitBranchOff"}, false};
inline constinit const Setting<bool> JitRegisterCacheOff{{Main, "Debug", "JitRegisterCacheOff"},
                                                         false};
// Runs the other way from the Off flags above: here true switches something on.
inline constinit const Setting<bool> JitEnableProfiling{{Main, "Debug", "JitEnableProfiling"},
                                                        false};
}  // namespace MainSettings

namespace Config
{
/// Where remote slot `index` (0 to 3) gets its input from; 0 is none.
const Setting<int>& WiimoteSourceSetting(int index);
}  // namespace Config
