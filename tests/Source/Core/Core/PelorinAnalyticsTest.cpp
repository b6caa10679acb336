/*
 * Checks that the analytics reporter follows its setting while it runs, keeps one identifier, and
 * builds a base report with its keys in a fixed order. Most tests start a reporter of their own,
 * while the one with a listener uses the shared Instance. The configuration layers are global, so
 * they are cleared before and after each test.
 */
#include <thread>

#include <gtest/gtest.h>

#include "Common/Config/Layers.h"
#include "Core/Config/MainSettings.h"
#include "Core/PelorinAnalytics.h"

using Config::LayerKind;

class PelorinAnalyticsTest : public testing::Test
{
protected:
  void SetUp() override { Config::ClearLayers(); }
  void TearDown() override { Config::ClearLayers(); }
};

TEST_F(PelorinAnalyticsTest, FollowsTheSwitchAndNothingElse)
{
  PelorinAnalytics analytics;
  analytics.Start();
  EXPECT_EQ(analytics.GetSender().GetBackend(), nullptr);

  Config::SetOnLayer(LayerKind::CurrentRun, MainSettings::AnalyticsEnabled, true);
  const auto backend =
      std::dynamic_pointer_cast<Common::HttpReportBackend>(analytics.GetSender().GetBackend());
  ASSERT_NE(backend, nullptr);
  EXPECT_TRUE(backend->GetURL().starts_with("https://") && backend->GetURL().ends_with("/report"));

  // A change to an unrelated setting must leave the very same backend in place, hence the
  // comparison of pointers.
  Config::SetOnLayer(LayerKind::CurrentRun, MainSettings::UpdateTrack, "beta");
  EXPECT_EQ(analytics.GetSender().GetBackend(), backend);

  Config::SetOnLayer(LayerKind::CurrentRun, MainSettings::AnalyticsEnabled, false);
  EXPECT_EQ(analytics.GetSender().GetBackend(), nullptr);
}

TEST_F(PelorinAnalyticsTest, KeepsAnIdAndDrawsAMissingOne)
{
  PelorinAnalytics first;
  first.Start();
  const std::string id = first.GetUniqueId();
  EXPECT_EQ(id.size(), 32u);
  EXPECT_EQ(id.find_first_not_of("0123456789abcdef"), std::string::npos);
  EXPECT_EQ(MainSettings::AnalyticsID.Get(), id);

  // The first reporter has stored its id in the configuration, so the second finds it there and
  // draws none.
  PelorinAnalytics second;
  second.Start();
  EXPECT_EQ(second.GetUniqueId(), id);
}

TEST_F(PelorinAnalyticsTest, StoresANewIdWhileAListenerReportsAQuirk)
{
  const u64 listener = Config::AddChangeCallback(
      []
      {
        PelorinAnalytics::Instance().ReportGameQuirk(GameQuirk::ReadsBoundingBox);
        // Another thread that asks meanwhile finds the reporter whole.
        std::string report;
        // The join would never return if the id were stored under a lock that GetBaseReport needs
        // as well.
        std::jthread([&] { report = PelorinAnalytics::Instance().GetBaseReport().GetBytes(); })
            .join();
        EXPECT_NE(report.find("os-type"), report.npos);
      });
  const std::string id = PelorinAnalytics::Instance().GetUniqueId();
  EXPECT_EQ(MainSettings::AnalyticsID.Get(), id);
  // The listener goes before TearDown clears the layers, so that no later change runs it.
  Config::RemoveChangeCallback(listener);
}

TEST_F(PelorinAnalyticsTest, DescribesTheBuildAndTheHostInOrder)
{
  PelorinAnalytics analytics;
  analytics.Start();
  const std::string report = analytics.GetBaseReport().GetBytes();
  std::size_t at = 0;
  for (const std::string key :
       {"version-desc", "version-hash", "version-branch", "version-dist", "update-track",
        "cpu-summary", "os-type", "win-ver-major", "win-ver-minor", "win-ver-build"})
  {
    // A key is preceded by its length, 12 for "version-desc", which tells it from the same text
    // inside a value. Searching on from the previous key is what checks the order.
    const std::size_t found = report.find(char(key.size()) + key, at);
    ASSERT_NE(found, std::string::npos) << key;
    at = found + key.size();
  }
}
