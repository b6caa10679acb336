#pragma once

/// Makes the pending video settings active, as far as a running backend can follow them, and tells
/// all that depend on them. Between two frames, on the video thread.
void ApplyChangedSettings();
