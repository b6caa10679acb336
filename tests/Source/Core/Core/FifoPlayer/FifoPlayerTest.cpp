/*
 * Checks that a FIFO player follows changes to its looping and early update settings without being
 * created again.
 */
#include "Core/FifoPlayer/FifoPlayer.h"

#include <gtest/gtest.h>

#include "Common/Config/Layers.h"
#include "Core/Config/MainSettings.h"
#include "Core/System.h"

TEST(FifoPlayer, FollowsItsSettingsWhileItLives)
{
  using Config::LayerKind;
  {
    const FifoPlayer player(Core::System::GetInstance());
    EXPECT_TRUE(player.IsLooping());
    EXPECT_FALSE(player.HasEarlyMemoryUpdates());
    Config::SetOnLayer(LayerKind::CurrentRun, MainSettings::LoopReplay, false);
    Config::SetOnLayer(LayerKind::CurrentRun, MainSettings::EarlyMemoryUpdates, true);
    EXPECT_FALSE(player.IsLooping());
    EXPECT_TRUE(player.HasEarlyMemoryUpdates());
  }
  // The overrides are global and would otherwise carry over into later tests.
  Config::ClearLayers();
}
