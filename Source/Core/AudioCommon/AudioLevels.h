#pragma once

/// Amplitudes in decibels: 20 x log10(amplitude).
namespace AudioCommon
{
constexpr float FULL_SCALE_DECIBELS = 0.0f;
/// 1/32767, the smallest amplitude of a 16-bit sample that is not silence.
constexpr float SMALLEST_STEP_DECIBELS = -90.30873f;
}  // namespace AudioCommon
