#pragma once

#include "Source/Core/DiscIO/TestDisc.h"

/// An RVZ image, made independently of the reader.
struct TestRVZ
{
  static constexpr u32 DISC_RECORD = 0x48;

  /// `seeds` stand in the image for the disc's bytes at their places.
  struct PaddingSeed
  {
    u32 offset;  // within one chunk
    u32 size;
    Bytes seed;
  };

  TestRVZ(const Bytes& disc, bool compressed, u32 chunk_size,
          const std::vector<PaddingSeed>& seeds = {});

  /// Makes the checksums of the head right again after a change.
  void Seal();

  Bytes image;
};
