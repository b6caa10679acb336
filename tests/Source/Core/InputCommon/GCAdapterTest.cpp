/*
 * Checks when the adapter code sends its command to stop the motors, and what it logs. A
 * replacement for libusb's transfer function keeps the endpoint and the bytes in static variables
 * and returns the result that the current case has put into `s_result`. Each case therefore sets
 * that result before it calls ResetRumble.
 */
#include "InputCommon/GCAdapter.h"

#include <string>
#include <vector>

#include <libusb.h>

#include <gtest/gtest.h>

#include "Common/Log.h"

static std::vector<u8> s_sent;
static int s_endpoint = 0;
static int s_result = LIBUSB_SUCCESS;

// In place of the library's: there is no adapter here.
int libusb_interrupt_transfer(libusb_device_handle*, unsigned char endpoint, unsigned char* data,
                              int length, int* transferred, unsigned int)
{
  s_endpoint = endpoint;
  s_sent.assign(data, data + length);
  *transferred = length;
  return s_result;
}

TEST(ControllerAdapter, StopsItsMotors)
{
  std::string log;
  Common::Log::LogDispatcher::Create();
  Common::Log::LogDispatcher::AddListener([&log](auto, std::string_view line) { log += line; });

  // The handle only has to be non-null: the replacement ignores it, so any address will do.
  int device = 0;
  auto* const handle = reinterpret_cast<libusb_device_handle*>(&device);
  const std::vector<u8> command{0x11, 0, 0, 0, 0};
  struct
  {
    const char* what;
    libusb_device_handle* handle;
    bool allowed;
    int result;
    bool sends;
  } const cases[] = {
      {"no adapter", nullptr, true, LIBUSB_SUCCESS, false},
      {"switched off", handle, false, LIBUSB_SUCCESS, false},
      {"works", handle, true, LIBUSB_SUCCESS, true},
      {"unplugged", handle, true, LIBUSB_ERROR_NO_DEVICE, true},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.what);
    log.clear();
    // Without this, a case that sends nothing would still see the bytes of the case before.
    s_sent.clear();
    s_result = c.result;
    GCAdapter::SetOpenAdapter(c.handle, 2, c.allowed);
    GCAdapter::ResetRumble();
    EXPECT_EQ(s_sent, c.sends ? command : std::vector<u8>{});
    // The reset is logged even if the transfer fails, so "unplugged" expects both messages.
    EXPECT_EQ(log.find("Rumble state reset") != log.npos, c.sends) << log;
    EXPECT_EQ(log.find("ResetRumbleLockNeeded: libusb_interrupt_transfer failed: ") != log.npos,
              c.result != LIBUSB_SUCCESS)
        << log;
  }
  EXPECT_EQ(s_endpoint, 2);
  // The handle points to a local variable, so it is withdrawn before the test ends.
  GCAdapter::SetOpenAdapter(nullptr, 0, false);
  Common::Log::LogDispatcher::Destroy();
}
