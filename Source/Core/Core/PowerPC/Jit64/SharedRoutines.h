#pragma once

#include <array>

#include "Common/Types.h"

/// Generated code that all blocks use.
struct SharedRoutines
{
  // The ways to the block at `pc`.

  /// For a return that the top fake frame does not match. EDX: the cycles still to be paid.
  const u8* return_mismatch_entry = nullptr;
  /// Needs the flags of the subtraction from `downcount`.
  const u8* dispatch_entry = nullptr;
  /// For whoever has seen that time is left.
  const u8* dispatch_entry_linked = nullptr;
  /// The slice is used up.
  const u8* timing_entry = nullptr;

  // These are called, and keep every register that the caches may hold.

  // From the low double of XMM0 to the same place. They may change RCX.
  const u8* frsqrte_routine = nullptr;
  const u8* fres_routine = nullptr;
  /// The packed CR in EAX. It may change RCX.
  const u8* mfcr_routine = nullptr;
  /// From the low double of XMM0 to EAX, as `stfs` converts.
  const u8* double_to_single = nullptr;
  // XMM1: the result of a multiply-add; XMM0 and XMM2: the errors of its two parts. They change
  // XMM1 so that it rounds to the right single.
  const u8* madd_fixup_scalar = nullptr;
  const u8* madd_fixup_paired = nullptr;

  /// By the GQR's type. A table starts at a multiple of 256. ECX: the address; EDX: the scale, in
  /// bits 8 to 13; XMM0: the singles.
  using QuantizedTable = std::array<const u8*, 8>;
  const QuantizedTable* paired_load = nullptr;
  const QuantizedTable* single_load = nullptr;
  const QuantizedTable* paired_store = nullptr;
  const QuantizedTable* single_store = nullptr;
};
