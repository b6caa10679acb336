#pragma once

#include <memory>
#include <optional>

#include "VideoCommon/Draw/FreeLookControllers.h"

/// A camera that the user moves through the game's scene. While it is active, every perspective
/// projection is multiplied by its view. Video thread only.
class FreeLookRig
{
public:
  static FreeLookRig& GetInstance();

  FreeLookRig() { RefreshConfig(); }

  /// Reads the settings. The camera stays where it is unless they name another kind of controller.
  void RefreshConfig();

  bool IsActive() const { return m_enabled; }
  FieldOfViewFactors GetFieldOfViewScale() const { return m_controller->FieldOfViewScale(); }
  Common::Matrix44 GetViewMatrix() const { return m_controller->ViewMatrix(); }
  FreeLookCameraController& GetController() const { return *m_controller; }

private:
  std::unique_ptr<FreeLookCameraController> m_controller;
  bool m_enabled = false;
  std::optional<int> m_control_type;
};
