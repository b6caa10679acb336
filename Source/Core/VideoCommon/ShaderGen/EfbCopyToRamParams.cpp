/*
 * Prints the parameters of an EFB copy as one line of named fields, through the fmt library.
 */
#include "VideoCommon/ShaderGen/EfbCopyToRamParams.h"

fmt::format_context::iterator fmt::formatter<EfbCopyToRamParams>::format(
    const EfbCopyToRamParams& params, format_context& context) const
{
  // XFB is printed as a fixed word and doesn't go through the formatter of EFBCopyFormat.
  const bool is_xfb = params.copy_format == EFBCopyFormat::XFB;
  return fmt::format_to(context.out(),
                        "format: {}, copy format: {}, depth: {}, yuv: {}, apply_gamma: {}, "
                        "all_copy_filter_coefs_needed: {}, copy_filter_can_overflow: {}",
                        params.efb_format, is_xfb ? "XFB" : fmt::format("{}", params.copy_format),
                        params.depth, params.yuv, params.apply_gamma,
                        params.all_copy_filter_coefs_needed, params.copy_filter_can_overflow);
}
