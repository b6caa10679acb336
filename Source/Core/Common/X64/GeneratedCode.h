#pragma once

/// Marks a static function that recompiled guest code calls. Generated code speaks the Microsoft
/// x64 convention on every system. Mark only such thunks: a marked function that calls an ordinary
/// one saves ten vector registers first.
#define CALLED_BY_GENERATED_CODE __attribute__((ms_abi))
