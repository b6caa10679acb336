/*
 * Describes where the graphics settings live and what they are when unset: an entry joins the
 * system, section and key to a typed default. The constants hold no current value, as they are
 * const. A changed value therefore has to be kept elsewhere and looked up by that location. Being
 * constinit, they are ready before any dynamic initializer runs, so static objects in other source
 * files may use them; inline makes them one object across the whole program. The section and key
 * strings name the stored value, so altering one cuts the setting off from what users have saved.
 */
#pragma once

#include "Common/Config/Setting.h"

/// The settings of the graphics file, each named after its key.
namespace GraphicsSettings
{
using Config::Setting;
using enum Config::SettingSystem;

// [Settings]
inline constinit const Setting<int> MaxInternalResolution{
    {Graphics, "Settings", "MaxInternalResolution"}, 12};
// The DumpFrames switch is not among these settings: it sits under [Movie] in the main file.
inline constinit const Setting<bool> DumpFramesAsImages{
    {Graphics, "Settings", "DumpFramesAsImages"}, false};
// 6 is also the level that zlib itself picks by default, on its scale from 0 (stored) to 9
// (smallest).
inline constinit const Setting<int> PNGCompressionLevel{
    {Graphics, "Settings", "PNGCompressionLevel"}, 6};
// Has a key of its own, so changing PNGCompressionLevel leaves this one at 6.
inline constinit const Setting<int> TexturePNGCompressionLevel{
    {Graphics, "Settings", "TexturePNGCompressionLevel"}, 6};
inline constinit const Setting<bool> ShowNetPlayMessages{
    {Graphics, "Settings", "ShowNetPlayMessages"}, false};
inline constinit const Setting<bool> MovablePerformanceMetrics{
    {Graphics, "Settings", "MovablePerformanceMetrics"}, false};
inline constinit const Setting<bool> PreferGLES{{Graphics, "Settings", "PreferGLES"}, false};
inline constinit const Setting<bool> CPUCull{{Graphics, "Settings", "CPUCull"}, false};
inline constinit const Setting<bool> TexFmtOverlayEnable{
    {Graphics, "Settings", "TexFmtOverlayEnable"}, false};
inline constinit const Setting<bool> TexFmtOverlayCenter{
    {Graphics, "Settings", "TexFmtOverlayCenter"}, false};
inline constinit const Setting<bool> EnableMods{{Graphics, "Settings", "EnableMods"}, false};
inline constinit const Setting<bool> OverlayStats{{Graphics, "Settings", "OverlayStats"}, false};
inline constinit const Setting<bool> OverlayProjStats{{Graphics, "Settings", "OverlayProjStats"},
                                                      false};
inline constinit const Setting<bool> OverlayScissorStats{
    {Graphics, "Settings", "OverlayScissorStats"}, false};
inline constinit const Setting<bool> ShowFPS{{Graphics, "Settings", "ShowFPS"}, false};
inline constinit const Setting<bool> ShowFTimes{{Graphics, "Settings", "ShowFTimes"}, false};
inline constinit const Setting<bool> ShowVPS{{Graphics, "Settings", "ShowVPS"}, false};
inline constinit const Setting<bool> ShowVTimes{{Graphics, "Settings", "ShowVTimes"}, false};
inline constinit const Setting<bool> ShowGraphs{{Graphics, "Settings", "ShowGraphs"}, false};
inline constinit const Setting<bool> ShowSpeed{{Graphics, "Settings", "ShowSpeed"}, false};
// Starts true while ShowSpeed starts false, the one Show switch in this namespace that does.
inline constinit const Setting<bool> ShowSpeedColors{{Graphics, "Settings", "ShowSpeedColors"},
                                                     true};
inline constinit const Setting<bool> ShowInternalResolution{
    {Graphics, "Settings", "ShowInternalResolution"}, false};
// Going by the suffix of the key the unit is milliseconds, which makes the default one second.
inline constinit const Setting<int> PerfSampWindowMS{{Graphics, "Settings", "PerfSampWindowMS"},
                                                     1000};
inline constinit const Setting<bool> LogRenderTimeToFile{
    {Graphics, "Settings", "LogRenderTimeToFile"}, false};
// A plain int, like the other mode settings here: the compiler checks neither the range nor the
// meaning. Saved values are numbers too, so renumbering the modes would change what existing files
// select.
inline constinit const Setting<int> SuggestedAspectRatio{
    {Graphics, "Settings", "SuggestedAspectRatio"}, 0};
inline constinit const Setting<int> AspectRatio{{Graphics, "Settings", "AspectRatio"}, 0};
// The key begins with a small w, unlike the constant. Keep that spelling in the string when
// renaming anything here.
inline constinit const Setting<bool> WidescreenHack{{Graphics, "Settings", "wideScreenHack"},
                                                    false};
inline constinit const Setting<int> WidescreenHeuristicTransitionThreshold{
    {Graphics, "Settings", "WidescreenHeuristicTransitionThreshold"}, 3};
inline constinit const Setting<float> WidescreenHeuristicAspectRatioSlop{
    {Graphics, "Settings", "WidescreenHeuristicAspectRatioSlop"}, 0.11f};
inline constinit const Setting<float> WidescreenHeuristicStandardRatio{
    {Graphics, "Settings", "WidescreenHeuristicStandardRatio"}, 1.0f};
// The division has to stay in floating point. It gives about 1.3333, whereas 4 / 3 in integers
// would give 1, the same as the standard ratio above.
inline constinit const Setting<float> WidescreenHeuristicWidescreenRatio{
    {Graphics, "Settings", "WidescreenHeuristicWidescreenRatio"}, 4.0f / 3.0f};
inline constinit const Setting<int> Adapter{{Graphics, "Settings", "Adapter"}, 0};
inline constinit const Setting<bool> EnableValidationLayer{
    {Graphics, "Settings", "EnableValidationLayer"}, false};
inline constinit const Setting<bool> BackendMultithreading{
    {Graphics, "Settings", "BackendMultithreading"}, false};
inline constinit const Setting<int> CommandBufferExecuteInterval{
    {Graphics, "Settings", "CommandBufferExecuteInterval"}, 100};
inline constinit const Setting<bool> HDROutput{{Graphics, "Settings", "HDROutput"}, false};
// Nothing in the type ties this to MaxInternalResolution: a stored number above 12 is still a
// valid int, so a limit has to be applied where the value is used.
inline constinit const Setting<int> InternalResolution{{Graphics, "Settings", "InternalResolution"},
                                                       1};
// Counted in samples per pixel, so the neutral value is 1, not 0.
inline constinit const Setting<u32> MSAA{{Graphics, "Settings", "MSAA"}, 1};
inline constinit const Setting<bool> EFBScaledCopy{{Graphics, "Settings", "EFBScaledCopy"}, true};
inline constinit const Setting<bool> DeferEFBCopies{{Graphics, "Settings", "DeferEFBCopies"},
                                                    false};
inline constinit const Setting<bool> PerfQueriesEnable{{Graphics, "Settings", "PerfQueriesEnable"},
                                                       false};
inline constinit const Setting<bool> BBoxEnable{{Graphics, "Settings", "BBoxEnable"}, false};
inline constinit const Setting<bool> DisableFog{{Graphics, "Settings", "DisableFog"}, false};
inline constinit const Setting<bool> FastDepthCalc{{Graphics, "Settings", "FastDepthCalc"}, true};
inline constinit const Setting<bool> ForceTrueColor{{Graphics, "Settings", "ForceTrueColor"},
                                                    false};
inline constinit const Setting<bool> EnablePixelLighting{
    {Graphics, "Settings", "EnablePixelLighting"}, false};
inline constinit const Setting<bool> VertexRounding{{Graphics, "Settings", "VertexRounding"},
                                                    false};
inline constinit const Setting<bool> PreferVSForLinePointExpansion{
    {Graphics, "Settings", "PreferVSForLinePointExpansion"}, false};
// Needs u32: 0xFFFFFFFF is 4294967295, which a 32-bit int cannot hold, and the braces would reject
// the narrowing.
inline constinit const Setting<u32> MissingColorValue{{Graphics, "Settings", "MissingColorValue"},
                                                      0xFFFFFFFF};
inline constinit const Setting<bool> ShaderCache{{Graphics, "Settings", "ShaderCache"}, true};
inline constinit const Setting<int> ShaderCompilationMode{
    {Graphics, "Settings", "ShaderCompilationMode"}, 0};
inline constinit const Setting<int> ForceTextureFiltering{
    {Graphics, "Settings", "ForceTextureFiltering"}, 0};
// The default is negative, so the type must stay signed, and the number cannot be taken directly
// as a sample count.
inline constinit const Setting<int> MaxAnisotropy{{Graphics, "Settings", "MaxAnisotropy"}, -1};
inline constinit const Setting<int> SafeTextureCacheColorSamples{
    {Graphics, "Settings", "SafeTextureCacheColorSamples"}, 0};
inline constinit const Setting<bool> ArbitraryMipmapDetection{
    {Graphics, "Settings", "ArbitraryMipmapDetection"}, false};
// Has a usable default even though the detection above starts off, so switching that on does not
// require setting this as well.
inline constinit const Setting<float> ArbitraryMipmapDetectionThreshold{
    {Graphics, "Settings", "ArbitraryMipmapDetectionThreshold"}, 14.0f};
inline constinit const Setting<bool> EnableGPUTextureDecoding{
    {Graphics, "Settings", "EnableGPUTextureDecoding"}, false};
inline constinit const Setting<bool> DumpTextures{{Graphics, "Settings", "DumpTextures"}, false};
// This and DumpMipTextures start true but DumpTextures starts false. Reading this one alone
// therefore says nothing about whether dumping was asked for.
inline constinit const Setting<bool> DumpBaseTextures{{Graphics, "Settings", "DumpBaseTextures"},
                                                      true};
inline constinit const Setting<bool> DumpMipTextures{{Graphics, "Settings", "DumpMipTextures"},
                                                     true};
inline constinit const Setting<bool> HiresTextures{{Graphics, "Settings", "HiresTextures"}, false};
// Separate from HiresTextures: setting either one leaves the other at its own default.
inline constinit const Setting<bool> CacheHiresTextures{
    {Graphics, "Settings", "CacheHiresTextures"}, false};
inline constinit const Setting<int> StereoMode{{Graphics, "Settings", "StereoMode"}, 0};
inline constinit const Setting<bool> StereoEFBMonoDepth{
    {Graphics, "Settings", "StereoEFBMonoDepth"}, false};

// [Enhancements]
inline constinit const Setting<bool> DisableCopyFilter{
    {Graphics, "Enhancements", "DisableCopyFilter"}, true};
}  // namespace GraphicsSettings
