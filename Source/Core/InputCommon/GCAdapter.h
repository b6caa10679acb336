#pragma once

#include "Common/Types.h"

struct libusb_device_handle;
namespace LibusbUtils
{
class Context;
}

/// The USB adapter for up to four GameCube controllers.
namespace GCAdapter
{
/// The adapter's own context, made when it is first asked for.
LibusbUtils::Context& GetContext();

/// Whoever opens the adapter says so here, and before it closes it again: with a null handle.
void SetOpenAdapter(libusb_device_handle* handle, u8 output_endpoint, bool rumble_allowed);

/// Stops the four motors. Does nothing while the adapter is being written to.
void ResetRumble();
}  // namespace GCAdapter
