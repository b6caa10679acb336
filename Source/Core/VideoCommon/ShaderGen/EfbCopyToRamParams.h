#pragma once

#include <compare>

#include <fmt/core.h>

#include "VideoCommon/Registers/BPEnums.h"
#include "VideoCommon/Registers/TextureFormats.h"

/// How an EFB copy to the guest's memory is encoded: the key of its shader. It has padding, so it
/// is compared by fields, never as bytes.
struct EfbCopyToRamParams
{
  auto operator<=>(const EfbCopyToRamParams&) const = default;

  PixelFormat efb_format = PixelFormat::RGB8_Z24;
  EFBCopyFormat copy_format = EFBCopyFormat::R4;
  /// The source is the depth buffer.
  bool depth = false;
  /// Intensity takes the place of red.
  bool yuv = false;
  /// The rows above and below have a weight.
  bool all_copy_filter_coefs_needed = false;
  bool copy_filter_can_overflow = false;
  bool apply_gamma = false;
};

template <>
struct fmt::formatter<EfbCopyToRamParams>
{
  constexpr auto parse(format_parse_context& context) { return context.begin(); }
  format_context::iterator format(const EfbCopyToRamParams& params, format_context& context) const;
};
