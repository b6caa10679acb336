/*
 * Keeps what is needed to write to the open adapter and uses it to switch all rumble off.
 * SetOpenAdapter stores the handle, endpoint and permission under s_write_mutex, and ResetRumble
 * uses them under the same mutex. Without a handle, or when rumble isn't allowed, a reset sends
 * nothing.
 */
#include "InputCommon/GCAdapter.h"

#include <array>
#include <mutex>

#include <libusb.h>

#include "Common/Log.h"
#include "Core/USB/LibusbUtils.h"

namespace GCAdapter
{
static std::mutex s_write_mutex;  // held while the adapter is written to; guards what follows
static libusb_device_handle* s_handle = nullptr;
static u8 s_output_endpoint = 0;
static bool s_rumble_allowed = false;
static std::array<u8, 4> s_rumble{};  // by port

LibusbUtils::Context& GetContext()
{
  // Not before `main`: it starts a thread.
  static auto& context = *new LibusbUtils::Context;
  return context;
}

void SetOpenAdapter(libusb_device_handle* handle, u8 output_endpoint, bool rumble_allowed)
{
  // Waits for a transfer in progress, so once a null handle is stored no reset can still be using
  // the old one.
  std::lock_guard lock(s_write_mutex);
  s_handle = handle;
  s_output_endpoint = output_endpoint;
  s_rumble_allowed = rumble_allowed;
}

static void ResetRumbleLockNeeded()
{
  if (!s_handle || !s_rumble_allowed)
    return;
  s_rumble = {};

  constexpr u8 RUMBLE_COMMAND = 0x11;
  // Bounds how long the mutex stays held; libusb would take 0 as no limit.
  constexpr unsigned int TIMEOUT_MS = 100;
  std::array<u8, 5> command{RUMBLE_COMMAND, s_rumble[0], s_rumble[1], s_rumble[2], s_rumble[3]};
  int transferred = 0;
  const int error = libusb_interrupt_transfer(s_handle, s_output_endpoint, command.data(),
                                              int(command.size()), &transferred, TIMEOUT_MS);
  if (error != LIBUSB_SUCCESS)
  {
    Common::LogWarning(LogType::ControllerAdapter,
                       "ResetRumbleLockNeeded: libusb_interrupt_transfer failed: {}",
                       LibusbUtils::FormatError(error));
  }
  Common::LogInfo(LogType::ControllerAdapter, "Rumble state reset");
}

void ResetRumble()
{
  const std::unique_lock lock(s_write_mutex, std::try_to_lock);
  if (lock.owns_lock())
    ResetRumbleLockNeeded();
}
}  // namespace GCAdapter
