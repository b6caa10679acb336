/*
 * Checks a list of watched addresses: how adding, moving and removing treat an address that is
 * already listed, and how the list is saved as text lines and loaded again.
 */
#include "Common/Debug/Watches.h"

#include <gtest/gtest.h>

TEST(Watches, AreOneForEachAddress)
{
  Common::WatchList watches;
  EXPECT_EQ(watches.Add(0x1000, "lives"), 0u);
  EXPECT_EQ(watches.Add(0x2000, "time"), 1u);
  watches.Disable(0);
  // The address is listed, so its entry gets the new name and keeps its index, but stays disabled.
  EXPECT_EQ(watches.Add(0x1000, "score"), 0u);
  EXPECT_EQ(watches.At(0).name, "score");
  EXPECT_FALSE(watches.HasEnabledAt(0x1000));
  EXPECT_TRUE(watches.HasEnabledAt(0x2000));
  EXPECT_THROW(watches.At(2), std::out_of_range);

  // Nothing is left at 0x2000 after this, so removing one address empties the list.
  watches.SetAddress(1, 0x1000);
  watches.RemoveAddress(0x1000);
  EXPECT_TRUE(watches.All().empty());
}

TEST(Watches, SurviveAsLines)
{
  Common::WatchList watches;
  watches.Add(0x80001234, "the score");
  watches.Add(0x10, "");
  watches.Disable(0);
  const std::vector<std::string> lines = watches.SaveLines();
  EXPECT_EQ(lines, (std::vector<std::string>{"80001234 the score", "10 "}));

  watches.Update(0, 0x80001234, "renamed");
  watches.RemoveAt(1);
  // The first three lines have no address that fits 32 bits and are skipped. The others replace
  // the list, and with it the new name.
  watches.LoadLines({"no address", "", "fffffffff too long", lines[0], lines[1]});
  ASSERT_EQ(watches.All().size(), 2u);
  EXPECT_EQ(watches.At(0).name, "the score");
  EXPECT_FALSE(watches.At(0).is_enabled);
  EXPECT_EQ(watches.At(1).address, 0x10u);
}
