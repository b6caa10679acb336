/*
 * Tests the list of connected controllers and the detection of wheel axes. The first test plugs
 * virtual joysticks into SDL, sets their inputs and reads them back through the list, so it needs
 * no hardware. The second feeds plain axis values to the detection and checks that the binding it
 * returns also reads those values properly.
 */
#include "launcher/controllers/GamepadList.h"

#include <algorithm>

#include <SDL3/SDL.h>
#include <gmock/gmock.h>

#include "launcher/controllers/WheelAxes.h"

using namespace Launcher;
using testing::ElementsAre;

namespace
{
SDL_JoystickID PlugIn(const char* name, SDL_JoystickType type)
{
  SDL_VirtualJoystickDesc description;
  // Initializes the whole description, so it has to come before the fields are set.
  SDL_INIT_INTERFACE(&description);
  description.type = Uint16(type);
  description.naxes = SDL_GAMEPAD_AXIS_COUNT;
  description.nbuttons = SDL_GAMEPAD_BUTTON_COUNT;
  description.name = name;
  return SDL_AttachVirtualJoystick(&description);
}

// Keeps only names that start with "Test ", so controllers really connected to the machine don't
// disturb the comparison.
std::vector<std::string> GetDevices(const GamepadList& list)
{
  std::vector<std::string> devices;
  for (const GamepadList::Entry& entry : list.GetEntries())
  {
    if (entry.name.starts_with("Test "))
      devices.push_back(entry.device);
  }
  return devices;
}

// The device must be in the list: the search result is dereferenced without a check.
const GamepadList::Entry& FindDevice(const GamepadList& list, std::string_view device)
{
  return *std::ranges::find(list.GetEntries(), device, &GamepadList::Entry::device);
}
}  // namespace

TEST(GamepadList, FollowsWhatIsPluggedIn)
{
  ASSERT_TRUE(SDL_Init(SDL_INIT_GAMEPAD)) << SDL_GetError();
  {
    // Lives in a block of its own so that it is destroyed before SDL_Quit.
    GamepadList list;
    const SDL_JoystickID first = PlugIn("Test pad  ", SDL_JOYSTICK_TYPE_GAMEPAD);
    PlugIn("Test pad", SDL_JOYSTICK_TYPE_GAMEPAD);
    PlugIn("Test wheel", SDL_JOYSTICK_TYPE_WHEEL);
    list.Update();
    // Numbers count devices of the same name. The trailing spaces of the first pad are dropped, so
    // the two pads share a name and get 0 and 1, while the wheel starts at 0 again.
    ASSERT_THAT(GetDevices(list),
                ElementsAre("SDL/0/Test pad", "SDL/1/Test pad", "SDL/0/Test wheel"));

    const GamepadList::Entry& wheel = FindDevice(list, "SDL/0/Test wheel");
    EXPECT_FALSE(wheel.gamepad);
    SDL_SetJoystickVirtualButton(wheel.joystick, 12, true);
    // Values set on a virtual joystick show up only after an update.
    SDL_UpdateJoysticks();
    EXPECT_THAT(wheel.GetHeldInputs(), ElementsAre("Button 12"));

    const GamepadList::Entry& pad = FindDevice(list, "SDL/1/Test pad");
    EXPECT_THAT(pad.GetHeldInputs(), ElementsAre());
    SDL_SetJoystickVirtualButton(pad.joystick, SDL_GAMEPAD_BUTTON_LEFT_SHOULDER, true);
    SDL_SetJoystickVirtualAxis(pad.joystick, SDL_GAMEPAD_AXIS_RIGHT_TRIGGER, SDL_JOYSTICK_AXIS_MAX);
    SDL_SetJoystickVirtualAxis(pad.joystick, SDL_GAMEPAD_AXIS_LEFTX, SDL_JOYSTICK_AXIS_MIN);
    SDL_UpdateJoysticks();
    // The stick pushed fully left is not among the held inputs, though its axis reads -1.
    EXPECT_THAT(pad.GetHeldInputs(), ElementsAre("Shoulder L", "Trigger R"));
    EXPECT_EQ(pad.GetAxes()[0], -1);

    SDL_DetachVirtualJoystick(first);
    list.Update();
    // With the first pad gone the second moves up to number 0. Its inputs, still held, show that
    // it is the same device.
    EXPECT_THAT(GetDevices(list), ElementsAre("SDL/0/Test pad", "SDL/0/Test wheel"));
    EXPECT_THAT(FindDevice(list, "SDL/0/Test pad").GetHeldInputs(),
                ElementsAre("Shoulder L", "Trigger R"));
  }
  SDL_Quit();
}

TEST(WheelAxes, AreFoundByMovingThem)
{
  using Axes = std::vector<float>;
  // The axis that travels furthest wins: in the third case axis 2 moves by 1 and axis 0 only by
  // 0.3. "Full" marks an axis that rests at one end, and the sign gives the direction of travel.
  const struct
  {
    Axes rest, moved;
    const char* binding;
  } cases[] = {
      {{0, 1, 1}, {0.7f, 1, 1}, "Axis 0+"},      {{0.1f, 0, 1}, {-0.6f, 0, 1}, "Axis 0-"},
      {{0, 1, 1}, {0.3f, 1, 0}, "Full Axis 2-"}, {{0, 0, 0}, {0, -1, 0}, "Axis 1-"},
      {{0, -1}, {0.5f, 1}, "Full Axis 1+"},
  };
  for (const auto& c : cases)
  {
    AxisDetection detection;
    detection.Start(c.rest, {});
    // Values equal to the resting ones must not count as a movement.
    EXPECT_FALSE(detection.Poll(c.rest, {}));
    EXPECT_EQ(detection.Poll(c.moved, {}), c.binding);
    EXPECT_LT(GetAxisPosition(c.binding, c.rest), 0.2f);
    // For "Full Axis 2-" the moved value 0 is halfway from 1 to -1, which just meets this bound.
    EXPECT_GE(GetAxisPosition(c.binding, c.moved), 0.5f);
  }
  // An axis that the device doesn't have reads as not moved.
  EXPECT_EQ(GetAxisPosition("Axis 7+", Axes{1}), 0);
}
