/*
 * Checks which bugs the table reports for a given API, vendor, driver, version and family, and
 * that a forced answer wins over it. The table is global: Init() selects the bugs, Force()
 * overrides single ones and HasBug() gives the result. Overrides outlast Init(), so a test has to
 * take back its own.
 */
#include "VideoCommon/Gfx/DriverBugTable.h"

#include <set>

#include <gtest/gtest.h>

using namespace DriverBugTable;

namespace
{
std::set<int> Bugs()
{
  std::set<int> bugs;
  for (int bug = 0; bug <= int(Bug::BrokenDepthClampControl); bug++)
  {
    if (HasBug(Bug(bug)))
      bugs.insert(bug);
  }
  return bugs;
}
}  // namespace

TEST(DriverBugTable, FindsTheBugsOfADriverOnLinux)
{
  // A version bound is exclusive: bug 10 is there at 1111.9 and gone at 1112.
  struct
  {
    API api;
    Vendor vendor;
    Driver driver;
    double version;
    Family family;
    std::set<int> bugs;
  } const cases[] = {
      {API::OpenGL, Vendor::Mesa, Driver::MesaRadeon, 900, Family::Any, {0, 1, 8, 10}},
      {API::OpenGL, Vendor::Mesa, Driver::MesaRadeon, 1111.9, Family::Any, {1, 10}},
      {API::OpenGL, Vendor::Mesa, Driver::MesaRadeon, 1112, Family::Any, {1}},
      {API::OpenGL, Vendor::Mesa, Driver::MesaIntel, 1100, Family::IntelSandybridge, {10, 12, 15}},
      {API::OpenGL, Vendor::Mesa, Driver::MesaIntel, 1100, Family::IntelIvybridge, {12, 15}},
      {API::OpenGL, Vendor::ATI, Driver::Unknown, 0, Family::Any, {1, 11}},
      {API::Vulkan, Vendor::ATI, Driver::Unknown, 0, Family::Any, {28}},
      {API::Vulkan, Vendor::Mesa, Driver::Unknown, 2200, Family::Any, {}},
  };
  for (const auto& c : cases)
  {
    Init(c.api, c.vendor, c.driver, c.version, c.family, "");
    EXPECT_EQ(Bugs(), c.bugs) << "case " << &c - cases;
  }
}

TEST(DriverBugTable, KeepsWhatIsForcedUntilItIsTakenBack)
{
  Force(Bug(7), true);
  Force(Bug(28), false);
  Init(API::Vulkan, Vendor::ATI, Driver::ATI, 0, Family::Any, "");
  EXPECT_EQ(Bugs(), std::set{7});
  // An empty value removes the override, and the table's own answer returns without another
  // Init().
  Force(Bug(7), {});
  Force(Bug(28), {});
  EXPECT_EQ(Bugs(), std::set{28});
  Reset();
}
