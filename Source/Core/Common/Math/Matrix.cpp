/*
 * Builds rotations as quaternions and turns them, or offsets, into row-major matrices that act on
 * column vectors. In a product, of quaternions or matrices, the right-hand factor acts first.
 * Rotate, ToEuler and FromQuaternion do not normalise, so they need a quaternion of length 1;
 * Normalized restores that length where rounding has worn it away.
 */
#include "Common/Math/Matrix.h"

#include <algorithm>
#include <cmath>

namespace Common
{
Quaternion Quaternion::RotateX(float radians)
{
  // Half the angle, because Rotate applies the quaternion on both sides of the vector and each
  // side adds its half.
  return {std::sin(radians / 2), 0, 0, std::cos(radians / 2)};
}

Quaternion Quaternion::RotateY(float radians)
{
  return {0, std::sin(radians / 2), 0, std::cos(radians / 2)};
}

Quaternion Quaternion::RotateXYZ(const Vec3& radians)
{
  const float length = std::hypot(radians.x, radians.y, radians.z);
  // Without a length there is no axis, and the division below would be 0 / 0.
  if (length == 0)
    return Identity();
  // Makes the axis a unit vector and weighs it by the sine in one step: {0, pi, 0} has length pi
  // and scale 1 / pi, which gives y = 1 and w = 0.
  const float scale = std::sin(length / 2) / length;
  return {radians.x * scale, radians.y * scale, radians.z * scale, std::cos(length / 2)};
}

Quaternion Quaternion::operator*(const Quaternion& b) const
{
  return {w * b.x + x * b.w + y * b.z - z * b.y, w * b.y - x * b.z + y * b.w + z * b.x,
          w * b.z + x * b.y - y * b.x + z * b.w, w * b.w - x * b.x - y * b.y - z * b.z};
}

Quaternion Quaternion::Conjugate() const
{
  return {-x, -y, -z, w};
}

Quaternion Quaternion::Normalized() const
{
  const float length = std::sqrt(x * x + y * y + z * z + w * w);
  // At least one part must be nonzero, or each becomes NaN.
  return {x / length, y / length, z / length, w / length};
}

Vec3 Quaternion::Rotate(const Vec3& vector) const
{
  const Quaternion result = *this * Quaternion{vector.x, vector.y, vector.z, 0} * Conjugate();
  return {result.x, result.y, result.z};
}

Vec3 Quaternion::ToEuler() const
{
  // Rounding can carry the sine past 1, where it has no angle.
  const float sine = std::clamp(2 * (w * y + x * z), -1.0f, 1.0f);
  return {std::atan2(2 * (w * x - y * z), 1 - 2 * (x * x + y * y)), std::asin(sine),
          std::atan2(2 * (w * z - x * y), 1 - 2 * (y * y + z * z))};
}

Matrix44 Matrix44::Identity()
{
  return Translate({});
}

Matrix44 Matrix44::Translate(const Vec3& offset)
{
  return {{1, 0, 0, offset.x,  //
           0, 1, 0, offset.y,  //
           0, 0, 1, offset.z,  //
           0, 0, 0, 1}};
}

Matrix44 Matrix44::FromQuaternion(const Quaternion& q)
{
  // The columns are the turned axes. A quarter turn round X has x = w = sqrt(1/2), so column 1 is
  // {0, 0, 1}: Y goes to Z.
  return {{1 - 2 * (q.y * q.y + q.z * q.z), 2 * (q.x * q.y - q.w * q.z),
           2 * (q.x * q.z + q.w * q.y), 0,  //
           2 * (q.x * q.y + q.w * q.z), 1 - 2 * (q.x * q.x + q.z * q.z),
           2 * (q.y * q.z - q.w * q.x), 0,  //
           2 * (q.x * q.z - q.w * q.y), 2 * (q.y * q.z + q.w * q.x),
           1 - 2 * (q.x * q.x + q.y * q.y), 0,  //
           0, 0, 0, 1}};
}

void Matrix44::Multiply(const Matrix44& a, const Matrix44& b, Matrix44* result)
{
  // Summed up aside from zeros, since writing straight to an input would spoil elements that later
  // sums still read.
  Matrix44 product;
  for (int row = 0; row < 4; ++row)
  {
    for (int column = 0; column < 4; ++column)
    {
      for (int k = 0; k < 4; ++k)
        product.data[row * 4 + column] += a.data[row * 4 + k] * b.data[k * 4 + column];
    }
  }
  *result = product;
}
}  // namespace Common
