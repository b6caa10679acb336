#include <chrono>
#include <utility>

#include <gtest/gtest.h>

#include "Core/USB/LibusbUtils.h"

TEST(LibusbContext, EndsWithoutWaitingForItsTimeout)
{
  const auto start = std::chrono::steady_clock::now();
  {
    LibusbUtils::Context context;
    const LibusbUtils::Context owner = std::move(context);
  }
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
}

TEST(LibusbContext, NamesErrors)
{
  EXPECT_EQ(LibusbUtils::FormatError(-5), "Entity not found (-5: LIBUSB_ERROR_NOT_FOUND)");
}
