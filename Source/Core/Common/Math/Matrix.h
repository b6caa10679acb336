#pragma once

#include <array>

namespace Common
{
struct Vec3
{
  float x = 0, y = 0, z = 0;
};

struct Quaternion
{
  float x = 0, y = 0, z = 0, w = 1;

  static Quaternion Identity() { return {}; }
  static Quaternion RotateX(float radians);
  static Quaternion RotateY(float radians);
  /// The rotation by a vector's length round its direction.
  static Quaternion RotateXYZ(const Vec3& radians);

  Quaternion operator*(const Quaternion& other) const;
  Quaternion Conjugate() const;
  Quaternion Normalized() const;
  Vec3 Rotate(const Vec3& vector) const;
  /// The angles whose turns round X, Y and Z, multiplied in this order, are this rotation.
  Vec3 ToEuler() const;
};

/// Row-major; translations stand in column 3.
struct Matrix44
{
  std::array<float, 16> data{};

  static Matrix44 Identity();
  static Matrix44 Translate(const Vec3& offset);
  static Matrix44 FromQuaternion(const Quaternion& rotation);
  /// `result` may be one of the inputs.
  static void Multiply(const Matrix44& a, const Matrix44& b, Matrix44* result);
};
}  // namespace Common
