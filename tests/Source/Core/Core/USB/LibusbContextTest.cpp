#include <chrono>
#include <utility>

#include <gtest/gtest.h>

#include "Core/USB/LibusbUtils.h"

TEST(LibusbContext, EndsWithoutWaitingForItsTimeout)
{
  constexpr int CONTEXTS = 12;
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < CONTEXTS; ++i)
  {
    LibusbUtils::Context context;
    const LibusbUtils::Context owner = std::move(context);
  }
  // Each would wait for 5 seconds. A busy machine may take its time too, but not that long.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5 * CONTEXTS / 2));
}

TEST(LibusbContext, NamesErrors)
{
  EXPECT_EQ(LibusbUtils::FormatError(-5), "Entity not found (-5: LIBUSB_ERROR_NOT_FOUND)");
}
