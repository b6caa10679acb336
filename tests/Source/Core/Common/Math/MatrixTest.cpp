/*
 * Checks quaternion turns, their conversion to angles, and 4x4 matrices. Transform applies a
 * matrix in plain arithmetic, so that its result can be set against Quaternion::Rotate, and
 * ExpectNear allows for rounding.
 */
#include <cmath>
#include <numbers>

#include <gmock/gmock.h>

#include "Common/Math/Matrix.h"

using namespace Common;
using testing::FloatNear;

namespace
{
constexpr float RIGHT_ANGLE = std::numbers::pi_v<float> / 2;

void ExpectNear(const Vec3& actual, const Vec3& expected)
{
  EXPECT_NEAR(actual.x, expected.x, 1e-5);
  EXPECT_NEAR(actual.y, expected.y, 1e-5);
  EXPECT_NEAR(actual.z, expected.z, 1e-5);
}

Vec3 Transform(const Matrix44& m, const Vec3& v)
{
  // Takes the matrix row by row with the shift in the fourth column, and v as a point; the bottom
  // row is not used. Translate({5, 6, 7}) thus adds 5 from data[3] to x.
  const auto row = [&](int r)
  {
    return m.data[r * 4] * v.x + m.data[r * 4 + 1] * v.y + m.data[r * 4 + 2] * v.z +
           m.data[r * 4 + 3];
  };
  return {row(0), row(1), row(2)};
}
}  // namespace

// In the last check the y turn takes (1, 0, 0) to (0, 0, -1), and the x turn takes that to (0, 1,
// 0). The other order would end at (0, 0, -1).
TEST(Quaternion, TurnsByTheRightHandRule)
{
  ExpectNear(Quaternion::RotateX(RIGHT_ANGLE).Rotate({0, 1, 0}), {0, 0, 1});
  ExpectNear(Quaternion::RotateY(RIGHT_ANGLE).Rotate({0, 0, 1}), {1, 0, 0});
  ExpectNear(Quaternion::RotateXYZ({0, 0, RIGHT_ANGLE}).Rotate({1, 0, 0}), {0, 1, 0});
  ExpectNear(Quaternion::RotateXYZ({}).Rotate({1, 2, 3}), {1, 2, 3});
  // The right factor turns first.
  ExpectNear(
      (Quaternion::RotateX(RIGHT_ANGLE) * Quaternion::RotateY(RIGHT_ANGLE)).Rotate({1, 0, 0}),
      {0, 1, 0});
}

// The last check has a sine of 2 * 0.70711 * 0.70711, about 1.000009, for which an arcsine without
// a limit would give NaN.
TEST(Quaternion, GivesBackTheAnglesThatItWasMadeOf)
{
  for (const float x : {-3.0f, 0.0f, 0.7f})
  {
    // These stay within a quarter turn either way; beyond it, other angles describe the same turn
    // and the input would not come back.
    for (const float y : {-1.5f, 0.0f, 0.4f})
    {
      for (const float z : {-2.0f, 0.0f, 1.1f})
      {
        const Quaternion turn =
            Quaternion::RotateX(x) * Quaternion::RotateY(y) * Quaternion::RotateXYZ({0, 0, z});
        ExpectNear(turn.ToEuler(), {x, y, z});
      }
    }
  }
  // Rounding carries the sine past 1.
  EXPECT_NEAR((Quaternion{0, 0.70711f, 0, 0.70711f}.ToEuler().y), RIGHT_ANGLE, 1e-5);
}

TEST(Matrix44, AgreesWithTheQuaternionAndMultipliesInPlace)
{
  const Quaternion turn = (Quaternion{0.1f, -0.7f, 0.3f, 0.5f}).Normalized();
  const Vec3 vector{1, -2, 3};
  ExpectNear(Transform(Matrix44::FromQuaternion(turn), vector), turn.Rotate(vector));

  Matrix44 matrix = Matrix44::FromQuaternion(turn);
  // The result is also the right factor here and the left one below, so no element may be
  // overwritten while it is still needed. The translation stands on the left and so acts after the
  // turn.
  Matrix44::Multiply(Matrix44::Translate({5, 6, 7}), matrix, &matrix);
  const Vec3 turned = turn.Rotate(vector);
  ExpectNear(Transform(matrix, vector), {turned.x + 5, turned.y + 6, turned.z + 7});
  Matrix44::Multiply(matrix, Matrix44::Identity(), &matrix);
  ExpectNear(Transform(matrix, vector), {turned.x + 5, turned.y + 6, turned.z + 7});
}
