#pragma once

// What the video core must know of recordings of the command stream. Both belong to the thread that
// decodes the commands.

/// A recording runs: guest memory that the graphics processor reads is to be noted.
inline bool FifoCaptureFlag = false;
/// The recording that plays has not kept what its EFB copies wrote, so memory can't confirm them.
inline bool FifoBrokenEFBCopiesFlag = false;
