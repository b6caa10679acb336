/*
 * Turns movement and rotation input into a view matrix. One controller accumulates the matrix
 * itself; the others keep angles with a position or a distance, and compute the matrix when asked.
 * Changes set the flag in the base class that has the projection built again. `Reset` and
 * `SerializeState` call the parent's version first, which also sets that flag.
 */
#include "VideoCommon/Draw/FreeLookControllers.h"

#include <algorithm>

#include "Common/SaveStateStream.h"

using Common::Matrix44;
using Common::Quaternion;
using Common::Vec3;

namespace
{
// Applied to a point, `b` acts first and `a` second.
Matrix44 Product(const Matrix44& a, const Matrix44& b)
{
  Matrix44 result;
  Matrix44::Multiply(a, b, &result);
  return result;
}
}  // namespace

void FreeLookCameraController::SerializeState(SaveStateStream& stream)
{
  // The order of these calls is the layout of the saved state, and derived classes append to it.
  stream.Do(m_speed);
  stream.Do(m_field_of_view);
  MarkChanged();
}

void FreeLookCameraController::Reset()
{
  // The speed is kept, as it belongs to the input and not to the camera's place.
  m_field_of_view = {};
  MarkChanged();
}

void FreeLookMatrixController::SerializeState(SaveStateStream& stream)
{
  FreeLookCameraController::SerializeState(stream);
  stream.Do(m_matrix);
}

void FreeLookMatrixController::MoveAlongUp(float amount)
{
  ApplyInViewSpace(Matrix44::Translate({0, amount, 0}));
}

void FreeLookMatrixController::MoveAlongRight(float amount)
{
  ApplyInViewSpace(Matrix44::Translate({amount, 0, 0}));
}

void FreeLookMatrixController::MoveAlongForward(float amount)
{
  ApplyInViewSpace(Matrix44::Translate({0, 0, amount}));
}

void FreeLookMatrixController::RotateByQuaternion(const Quaternion& rotation)
{
  ApplyInViewSpace(Matrix44::FromQuaternion(rotation));
}

void FreeLookMatrixController::RotateByAngles(const Vec3& angles)
{
  RotateByQuaternion(Quaternion::RotateXYZ(angles));
}

void FreeLookMatrixController::Reset()
{
  FreeLookCameraController::Reset();
  m_matrix = Matrix44::Identity();
}

void FreeLookMatrixController::ApplyInViewSpace(const Matrix44& change)
{
  // The change stands on the left, so it acts after the present view and follows the camera's own
  // axes, however far it has turned. On the right it would follow the axes of the game's view.
  m_matrix = Product(change, m_matrix);
  MarkChanged();
}

void FreeLookUprightController::SerializeState(SaveStateStream& stream)
{
  FreeLookCameraController::SerializeState(stream);
  stream.Do(m_angles);
  stream.Do(m_rotation);
}

void FreeLookUprightController::RotateByQuaternion(const Quaternion& rotation)
{
  // Goes through angles, because the rotation is rebuilt from their sums and can't take in a
  // quaternion directly.
  RotateByAngles(rotation.ToEuler());
}

void FreeLookUprightController::RotateByAngles(const Vec3& angles)
{
  // Idle input must not set the changed flag, or the projection would be rebuilt for nothing.
  if (angles.x == 0 && angles.y == 0 && angles.z == 0)
    return;

  m_angles = {m_angles.x + angles.x, m_angles.y + angles.y, m_angles.z + angles.z};
  // Rebuilt from the summed angles instead of multiplied onto the last rotation, so turns in mixed
  // order bring in no roll. Yaw acts first, about the upright axis, and then pitch. The sum of the
  // rolls is kept and saved but has no part here.
  m_rotation = (Quaternion::RotateX(m_angles.x) * Quaternion::RotateY(m_angles.y)).Normalized();
  MarkChanged();
}

void FreeLookUprightController::Reset()
{
  FreeLookCameraController::Reset();
  m_angles = {};
  m_rotation = Quaternion::Identity();
}

Matrix44 FreeLookFirstPersonController::ViewMatrix() const
{
  // The scene is moved first and turned second, so the camera turns about its own position.
  return Product(Matrix44::FromQuaternion(GetRotation()), Matrix44::Translate(m_position));
}

void FreeLookFirstPersonController::SerializeState(SaveStateStream& stream)
{
  FreeLookUprightController::SerializeState(stream);
  stream.Do(m_position);
}

void FreeLookFirstPersonController::MoveAlongUp(float amount)
{
  Move({0, 1, 0}, amount);
}

void FreeLookFirstPersonController::MoveAlongRight(float amount)
{
  Move({1, 0, 0}, amount);
}

void FreeLookFirstPersonController::MoveAlongForward(float amount)
{
  Move({0, 0, 1}, amount);
}

void FreeLookFirstPersonController::Reset()
{
  FreeLookUprightController::Reset();
  m_position = {};
}

void FreeLookFirstPersonController::Move(const Vec3& view_axis, float amount)
{
  // For a unit quaternion the conjugate is the inverse, so this takes an axis of the view back to
  // the space of `m_position`. It relies on the rotation being normalized.
  const Vec3 direction = GetRotation().Conjugate().Rotate(view_axis);
  m_position.x += direction.x * amount;
  m_position.y += direction.y * amount;
  m_position.z += direction.z * amount;
  MarkChanged();
}

Matrix44 FreeLookOrbitController::ViewMatrix() const
{
  // Turns the scene about the centre first, then pushes it away along the view's z, so the
  // distance doesn't change as the camera circles.
  return Product(Matrix44::Translate({0, 0, -m_distance}), Matrix44::FromQuaternion(GetRotation()));
}

void FreeLookOrbitController::SerializeState(SaveStateStream& stream)
{
  FreeLookUprightController::SerializeState(stream);
  stream.Do(m_distance);
}

void FreeLookOrbitController::MoveAlongForward(float amount)
{
  // Stops at the centre instead of passing through it: from a distance of 5, moving 8 forward
  // gives 0, and moving 3 back gives 8.
  m_distance = std::max(0.0f, m_distance - amount);
  MarkChanged();
}

void FreeLookOrbitController::Reset()
{
  FreeLookUprightController::Reset();
  m_distance = 0;
}
