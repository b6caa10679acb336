/*
 * Flies each kind of free-look camera along one fixed path and compares its view, its saved state,
 * and its view after a reset and a restore with worked values. One rig serves every kind: the
 * control type is set, the rig refreshes its settings, and only then is its controller asked for.
 * A second test drives an orbit controller directly, to find the limits of its movement.
 */
#include <numbers>
#include <vector>

#include <gmock/gmock.h>

#include "Common/SaveStateStream.h"
#include "Core/Config/FreeLookSettings.h"
#include "VideoCommon/Draw/FreeLookRig.h"
#include "video/TestVideo.h"

namespace
{
constexpr float QUARTER_TURN = std::numbers::pi_v<float> / 2;

auto IsNear(const std::vector<float>& expected)
{
  return testing::Pointwise(testing::FloatNear(1e-5f), expected);
}

std::vector<float> Save(FreeLookCameraController& controller)
{
  std::vector<float> state(32);
  SaveStateStream stream(reinterpret_cast<u8*>(state.data()), state.size() * sizeof(float),
                         SaveStateStream::Mode::Store);
  controller.SerializeState(stream);
  // The room is generous, so the position of the stream tells how many floats the controller
  // really stored.
  state.resize(stream.GetPosition() / sizeof(float));
  return state;
}

void Fly(FreeLookCameraController& camera)
{
  // For a camera that moves freely, this puts the view's z at -2, the quarter turn carries that to
  // x = -2, and the 3 to the right leave x = 1, with y = 5.
  camera.MoveAlongForward(-2);
  camera.RotateByAngles({0, QUARTER_TURN, 0});
  camera.MoveAlongRight(3);
  camera.MoveAlongUp(5);
}
}  // namespace

TEST(FreeLook, EachControllerFliesSavesAndResets)
{
  const float half_root = std::numbers::sqrt2_v<float> / 2;
  // The first two come to the same view: a move counts in the directions of the turned camera.
  const std::vector<float> flown = {0, 0, 1, 1, 0, 1, 0, 5, -1, 0, 0, 0, 0, 0, 0, 1};
  // A state holds either the whole matrix or three angles, a quaternion and then a position, or
  // for the orbit a distance. half_root is the sine and cosine of half the quarter turn. Type 5
  // must act as type 0.
  const struct
  {
    int type;
    std::vector<float> view, own_state;
  } cases[] = {
      {0, flown, flown},
      {1, flown, {0, QUARTER_TURN, 0, 0, half_root, 0, half_root, 0, 5, 1}},
      {2,
       {0, 0, 1, 0, 0, 1, 0, 0, -1, 0, 0, -2, 0, 0, 0, 1},
       {0, QUARTER_TURN, 0, 0, half_root, 0, half_root, 2}},
      {5, flown, flown},
  };

  TestVideo video;
  FreeLookRig rig;
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.type);
    TestVideo::Set(FreeLookSettings::ControlType, c.type);
    rig.RefreshConfig();
    Fly(rig.GetController());

    // Switching it on or off leaves the camera where it is.
    const bool was_active = rig.IsActive();
    TestVideo::Set(FreeLookSettings::Enabled, !was_active);
    rig.RefreshConfig();
    EXPECT_NE(rig.IsActive(), was_active);
    EXPECT_THAT(rig.GetViewMatrix().data, IsNear(c.view));

    FreeLookCameraController& camera = rig.GetController();
    // Even a move too small to alter the view must raise the flag. The plus signs turn the lambdas
    // into function pointers, which gives the list one element type.
    for (const auto move : {+[](FreeLookCameraController& c) { c.MoveAlongForward(0); },
                            +[](FreeLookCameraController& c) {
                              c.RotateByAngles({1e-9f, 0, 0});
                            }})
    {
      camera.ClearChanged();
      move(camera);
      EXPECT_TRUE(camera.HasChanged());
    }
    std::vector<float> state = {60, 1, 1};
    state.insert(state.end(), c.own_state.begin(), c.own_state.end());
    EXPECT_THAT(Save(camera), IsNear(state));

    camera.ClearChanged();
    camera.Reset();
    EXPECT_TRUE(camera.HasChanged());
    EXPECT_EQ(camera.ViewMatrix().data, Common::Matrix44::Identity().data);

    // The second shared value is the horizontal field of view scale. Changing it shows that the
    // restore reads the shared part too.
    state[1] = 0.5f;
    SaveStateStream stream(reinterpret_cast<u8*>(state.data()), state.size() * sizeof(float),
                           SaveStateStream::Mode::Restore);
    camera.SerializeState(stream);
    EXPECT_THAT(camera.ViewMatrix().data, IsNear(c.view));
    EXPECT_EQ(rig.GetFieldOfViewScale().x, 0.5f);
  }
}

TEST(FreeLook, OrbitNeitherRollsNorPassesItsCentre)
{
  FreeLookOrbitController camera;
  camera.MoveAlongForward(-2);
  // From a distance of 2, going 3 forward would end at -1, so the camera stops at the centre.
  camera.MoveAlongForward(3);
  camera.RotateByAngles({0, 0, 1});
  EXPECT_EQ(camera.ViewMatrix().data, Common::Matrix44::Identity().data);

  camera.RotateByQuaternion(Common::Quaternion::RotateX(QUARTER_TURN));
  EXPECT_THAT(camera.ViewMatrix().data, IsNear({1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1}));
}
