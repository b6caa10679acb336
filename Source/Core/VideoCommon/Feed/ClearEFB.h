#pragma once

/// Fills the copy rectangle with the clear colour and depth of the registers, as far as their
/// update enables allow. Video thread.
void ClearEFB();
