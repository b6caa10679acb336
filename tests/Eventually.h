#pragma once

#include <chrono>
#include <thread>

#include <gtest/gtest.h>

/// Repeats a step that waits for other threads or programs, until it holds or the test has failed.
/// Returns its last result. The deadline is one that only a fault reaches, however busy the
/// machine.
template <typename Step>
[[nodiscard]] auto Eventually(Step step)
{
  constexpr int LEAST_TRIES = 10;
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(4);
  for (int tries = 1;; ++tries)
  {
    auto result = step();
    if (result || testing::Test::HasFailure() ||
        (tries >= LEAST_TRIES && std::chrono::steady_clock::now() > deadline))
    {
      return result;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}
