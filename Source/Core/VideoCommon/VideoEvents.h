#pragma once

#include "Common/HookableEvent.h"
#include "Common/Types.h"

struct PresentInfo;

/// What the parts of the video core tell each other. Raised on the video thread.
struct VideoEvents
{
  Common::HookableEvent<u32> config_changed;  // the changed settings' bits
  Common::HookableEvent<> first_draw;         // of a frame
  Common::HookableEvent<> frame_end;
  Common::HookableEvent<const PresentInfo&> after_present;
  Common::HookableEvent<> frame_flag_cleared;  // the presenter forgets its frame
};
