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
inline constinit const Setting<bool> DumpFramesAsImages{
    {Graphics, "Settings", "DumpFramesAsImages"}, false};
inline constinit const Setting<int> PNGCompressionLevel{
    {Graphics, "Settings", "PNGCompressionLevel"}, 6};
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
inline constinit const Setting<bool> ShowSpeedColors{{Graphics, "Settings", "ShowSpeedColors"},
                                                     true};
inline constinit const Setting<bool> ShowInternalResolution{
    {Graphics, "Settings", "ShowInternalResolution"}, false};
inline constinit const Setting<int> PerfSampWindowMS{{Graphics, "Settings", "PerfSampWindowMS"},
                                                     1000};
inline constinit const Setting<bool> LogRenderTimeToFile{
    {Graphics, "Settings", "LogRenderTimeToFile"}, false};
inline constinit const Setting<int> SuggestedAspectRatio{
    {Graphics, "Settings", "SuggestedAspectRatio"}, 0};
inline constinit const Setting<int> AspectRatio{{Graphics, "Settings", "AspectRatio"}, 0};
inline constinit const Setting<bool> WidescreenHack{{Graphics, "Settings", "wideScreenHack"},
                                                    false};
inline constinit const Setting<int> WidescreenHeuristicTransitionThreshold{
    {Graphics, "Settings", "WidescreenHeuristicTransitionThreshold"}, 3};
inline constinit const Setting<float> WidescreenHeuristicAspectRatioSlop{
    {Graphics, "Settings", "WidescreenHeuristicAspectRatioSlop"}, 0.11f};
inline constinit const Setting<float> WidescreenHeuristicStandardRatio{
    {Graphics, "Settings", "WidescreenHeuristicStandardRatio"}, 1.0f};
inline constinit const Setting<float> WidescreenHeuristicWidescreenRatio{
    {Graphics, "Settings", "WidescreenHeuristicWidescreenRatio"}, 4.0f / 3.0f};

// [Enhancements]
inline constinit const Setting<bool> DisableCopyFilter{
    {Graphics, "Enhancements", "DisableCopyFilter"}, true};
}  // namespace GraphicsSettings
