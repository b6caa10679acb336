/*
 * Checks that a family of controllers refuses an index without a controller, and that resetting
 * the rumble of all four pads reaches those that exist and passes over the rest.
 */
#include "InputCommon/ControllerFamilyConfig.h"

#include <stdexcept>

#include <gtest/gtest.h>

#include "InputCommon/Pad.h"

using namespace InputCommon;

namespace
{
// The family takes ownership of the controller, so the strength goes to a variable of the test,
// where it can still be read.
struct TestController final : EmulatedController
{
  explicit TestController(double* rumble_) : rumble(rumble_) {}
  void SetRumble(double strength) override { *rumble = strength; }

  double* rumble;
};
}  // namespace

TEST(ControllerFamilies, RefuseAPortWithoutAController)
{
  double rumble = 1;
  ControllerFamilyConfig family("A", "B", "C", "D");
  EXPECT_TRUE(family.IsControllerListEmpty());
  family.AddController(std::make_unique<TestController>(&rumble));
  family.GetController(0).SetRumble(0);
  EXPECT_EQ(rumble, 0);
  // These are the neighbours of 0, the one valid index.
  for (const int index : {-1, 1})
  {
    try
    {
      family.GetController(index);
      ADD_FAILURE() << index;
    }
    catch (const std::out_of_range& error)
    {
      EXPECT_STREQ(error.what(), "invalid vector subscript");
    }
  }
}

TEST(Pads, StopTheirMotors)
{
  EXPECT_FALSE(Pad::IsInitialized());
  // Both start at 1, so a 0 can only come from the reset.
  double rumble[2] = {1, 1};
  for (double& strength : rumble)
    g_gamecube_pads.AddController(std::make_unique<TestController>(&strength));
  EXPECT_TRUE(Pad::IsInitialized());
  for (int pad = 0; pad < 4; ++pad)  // two of them have no controller
    Pad::ResetRumble(pad);
  EXPECT_EQ(rumble[0], 0);
  EXPECT_EQ(rumble[1], 0);
}
