#pragma once

#include "Common/Math/Matrix.h"

class SaveStateStream;

/// What a perspective projection's x and y are multiplied by.
struct FieldOfViewFactors
{
  float x = 1;
  float y = 1;
};

/// Keeps where the free-look camera is, relative to the game's own.
class FreeLookCameraController
{
public:
  virtual ~FreeLookCameraController() = default;

  virtual Common::Matrix44 ViewMatrix() const = 0;
  FieldOfViewFactors FieldOfViewScale() const { return m_field_of_view; }
  virtual void SerializeState(SaveStateStream& stream);

  /// Whether the projection must be built again although the game has left it alone.
  bool HasChanged() const { return m_changed; }
  void MarkChanged() { m_changed = true; }
  void ClearChanged() { m_changed = false; }

  bool AcceptsInput() const { return true; }
  virtual void MoveAlongUp(float amount) = 0;
  virtual void MoveAlongRight(float amount) = 0;
  virtual void MoveAlongForward(float amount) = 0;
  virtual void RotateByQuaternion(const Common::Quaternion& rotation) = 0;
  /// Pitch, yaw and roll in radians.
  virtual void RotateByAngles(const Common::Vec3& angles) = 0;
  virtual void Reset();

private:
  FieldOfViewFactors m_field_of_view;
  float m_speed = 60;  // for the input; part of the saved state
  bool m_changed = false;
};

/// Moves and turns along all six axes of the view.
class FreeLookMatrixController final : public FreeLookCameraController
{
public:
  Common::Matrix44 ViewMatrix() const override { return m_matrix; }
  void SerializeState(SaveStateStream& stream) override;
  void MoveAlongUp(float amount) override;
  void MoveAlongRight(float amount) override;
  void MoveAlongForward(float amount) override;
  void RotateByQuaternion(const Common::Quaternion& rotation) override;
  void RotateByAngles(const Common::Vec3& angles) override;
  void Reset() override;

private:
  void ApplyInViewSpace(const Common::Matrix44& change);

  Common::Matrix44 m_matrix = Common::Matrix44::Identity();
};

/// A camera that pitches and yaws, and keeps the horizon level.
class FreeLookUprightController : public FreeLookCameraController
{
public:
  void SerializeState(SaveStateStream& stream) override;
  void RotateByQuaternion(const Common::Quaternion& rotation) override;
  void RotateByAngles(const Common::Vec3& angles) override;
  void Reset() override;

protected:
  const Common::Quaternion& GetRotation() const { return m_rotation; }

private:
  Common::Vec3 m_angles;
  Common::Quaternion m_rotation;
};

class FreeLookFirstPersonController final : public FreeLookUprightController
{
public:
  Common::Matrix44 ViewMatrix() const override;
  void SerializeState(SaveStateStream& stream) override;
  void MoveAlongUp(float amount) override;
  void MoveAlongRight(float amount) override;
  void MoveAlongForward(float amount) override;
  void Reset() override;

private:
  void Move(const Common::Vec3& view_axis, float amount);

  Common::Vec3 m_position;
};

/// Circles round the place of the game's camera, and looks at it.
class FreeLookOrbitController final : public FreeLookUprightController
{
public:
  Common::Matrix44 ViewMatrix() const override;
  void SerializeState(SaveStateStream& stream) override;
  void MoveAlongUp(float) override {}
  void MoveAlongRight(float) override {}
  void MoveAlongForward(float amount) override;
  void Reset() override;

private:
  float m_distance = 0;
};
