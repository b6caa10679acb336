/*
 * Gives USB devices readable names, looked up by vendor and product number together. The rows form
 * a compile-time array, and the exported map is built over that array by constant initialization.
 * It is therefore ready before any dynamic initializer runs, and lookups from other static objects
 * need no start-up order.
 */
#include "Core/IOS/USB/KnownUSBDeviceNames.h"

namespace IOS::HLE::USB
{
namespace
{
// The rows ascend by vendor and then by product, as DeviceKey's comparison orders them: {0x12BA,
// 0x2538} stands before {0x1430, 0x0100}, since the vendor decides first.
constexpr Common::ConstantMap<DeviceKey, std::string_view>::Row NAMES[] = {
    {{0x046D, 0x0A03}, "Logitech Microphone"},
    {{0x057E, 0x0308}, "Wii Speak"},
    {{0x057E, 0x0309}, "Nintendo USB Microphone"},
    {{0x057E, 0x030A}, "Ubisoft Motion Tracking Camera"},
    {{0x0E6F, 0x0129}, "Disney Infinity Reader (Portal Device)"},
    {{0x12BA, 0x0200}, "Harmonix Guitar for PlayStation 3"},
    {{0x12BA, 0x0210}, "Harmonix Drum Kit for PlayStation 3"},
    {{0x12BA, 0x0218}, "Harmonix Drum Kit for PlayStation 3"},
    {{0x12BA, 0x2330}, "Harmonix RB3 Keyboard for PlayStation 3"},
    {{0x12BA, 0x2338}, "Harmonix RB3 MIDI Keyboard Interface for PlayStation 3"},
    {{0x12BA, 0x2430}, "Harmonix RB3 Mustang Guitar for PlayStation 3"},
    {{0x12BA, 0x2438}, "Harmonix RB3 MIDI Guitar Interface for PlayStation 3"},
    {{0x12BA, 0x2530}, "Harmonix RB3 Squier Guitar for PlayStation 3"},
    {{0x12BA, 0x2538}, "Harmonix RB3 MIDI Guitar Interface for PlayStation 3"},
    {{0x1430, 0x0100}, "Tony Hawk Ride Skateboard"},
    {{0x1430, 0x0150}, "Skylanders Portal"},
    {{0x1BAD, 0x0004}, "Harmonix Guitar Controller for Nintendo Wii"},
    {{0x1BAD, 0x0005}, "Harmonix Drum Controller for Nintendo Wii"},
    {{0x1BAD, 0x3010}, "Harmonix Guitar Controller for Nintendo Wii"},
    {{0x1BAD, 0x3110}, "Harmonix Drum Controller for Nintendo Wii"},
    {{0x1BAD, 0x3138}, "Harmonix Drum Controller for Nintendo Wii"},
    {{0x1BAD, 0x3330}, "Harmonix RB3 Keyboard for Nintendo Wii"},
    {{0x1BAD, 0x3338}, "Harmonix RB3 MIDI Keyboard Interface for Nintendo Wii"},
    {{0x1BAD, 0x3430}, "Harmonix RB3 Mustang Guitar for Nintendo Wii"},
    {{0x1BAD, 0x3438}, "Harmonix RB3 MIDI Guitar Interface for Nintendo Wii"},
    {{0x1BAD, 0x3530}, "Harmonix RB3 Squier Guitar for Nintendo Wii"},
    {{0x1BAD, 0x3538}, "Harmonix RB3 MIDI Guitar Interface for Nintendo Wii"},
    {{0x21A4, 0xAC40}, "EA Active NFL"},
};
}  // namespace

// The header's extern declaration gives this constant external linkage, which a const at namespace
// scope would otherwise lack. With constinit, a row that can't be evaluated at compile time stops
// the build.
constinit const Common::ConstantMap<DeviceKey, std::string_view> KnownUSBDeviceNames{NAMES};
}  // namespace IOS::HLE::USB
