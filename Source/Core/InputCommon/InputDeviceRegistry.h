#pragma once

#include <atomic>

namespace InputCommon
{
/// The host's input devices, for the whole process.
class InputDeviceRegistry
{
public:
  /// Corrects pointer input for the shape of the picture. The video thread sets it.
  void SetAspectRatioAdjustment(float ratio) { m_aspect_ratio_adjustment = ratio; }
  float GetAspectRatioAdjustment() const { return m_aspect_ratio_adjustment; }

private:
  std::atomic<float> m_aspect_ratio_adjustment = 1;
};

inline constinit InputDeviceRegistry g_input_devices;
}  // namespace InputCommon
