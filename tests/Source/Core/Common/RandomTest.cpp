/*
 * Two threads fill a buffer each; 2000 different values show that nothing repeats within a buffer
 * and that the threads do not draw the same sequence.
 */
#include <set>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "Common/Random.h"
#include "Common/Types.h"

TEST(Random, FillsLargeBuffersAndDiffersBetweenThreads)
{
  std::vector<u64> here(1000), there(1000);
  Common::Random::Generate(here.data(), here.size() * 8);
  std::thread([&] { Common::Random::Generate(there.data(), there.size() * 8); }).join();
  std::set<u64> values(here.begin(), here.end());
  values.insert(there.begin(), there.end());
  EXPECT_EQ(values.size(), 2000u);
}
