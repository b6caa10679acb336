/*
 * Owns the free-look controller and swaps it when the settings name another kind.
 */
#include "VideoCommon/Draw/FreeLookRig.h"

#include "Core/Config/FreeLookSettings.h"

namespace
{
constexpr int FIRST_PERSON = 1;
constexpr int ORBIT = 2;

std::unique_ptr<FreeLookCameraController> CreateController(int control_type)
{
  switch (control_type)
  {
    case FIRST_PERSON:
      return std::make_unique<FreeLookFirstPersonController>();
    case ORBIT:
      return std::make_unique<FreeLookOrbitController>();
    default:
      return std::make_unique<FreeLookMatrixController>();
  }
}
}  // namespace

FreeLookRig& FreeLookRig::GetInstance()
{
  // Allocated on first use and not deleted, so it stays usable during shutdown.
  static auto& rig = *new FreeLookRig;
  return rig;
}

void FreeLookRig::RefreshConfig()
{
  m_enabled = FreeLookSettings::Enabled.Get();
  const int control_type = FreeLookSettings::ControlType.Get();
  // Empty at first, so the constructor's call creates a controller and the getters have one to
  // use.
  if (m_control_type != control_type)
  {
    m_controller = CreateController(control_type);
    m_control_type = control_type;
  }
  m_controller->MarkChanged();
}
