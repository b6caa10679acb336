/*
 * Drives a client that is connected to nobody: the packets it would send are taken from its queue
 * and compared byte by byte, and its players, pads and golfer are asked for directly. MakeClient
 * gives the client the player number 3, so a 3 in the expected values means the client itself. The
 * last test uses the free functions of NetPlay, which work on the client that SetClient has
 * installed; TearDown takes it away again so that it does not reach the next test.
 */
#include "Core/NetPlayClient.h"

#include <thread>

#include <enet/enet.h>
#include <gtest/gtest.h>

using NetPlay::NetPlayClient;

class NetPlayClientTest : public testing::Test
{
protected:
  void TearDown() override { NetPlay::SetClient(nullptr); }

  std::shared_ptr<NetPlayClient> MakeClient(const NetPlay::GameSettings& settings)
  {
    ENetAddress any{ENET_HOST_ANY, ENET_PORT_ANY};
    const std::shared_ptr<ENetHost> host(enet_host_create(&any, 1, 1, 0, 0), enet_host_destroy);
    return std::make_shared<NetPlayClient>(host, 3, settings);
  }

  /// The bytes of the next packet, empty when none is queued.
  static std::vector<u8> Take(NetPlayClient& client)
  {
    NetPlayClient::QueuedPacket queued;
    if (!client.TakeQueuedPacket(&queued))
      return {};
    const auto* const bytes = static_cast<const u8*>(queued.packet.getData());
    return {bytes, bytes + queued.packet.getDataSize()};
  }
};

TEST_F(NetPlayClientTest, AsksForControlInGolfModeOnly)
{
  for (const bool relay : {false, true})
  {
    for (const bool golf : {false, true})
    {
      const auto client = MakeClient({.golf_mode = golf, .relay_mode = relay});
      client->RequestGolfControl();
      client->RequestGolfControlFor(7);
      // Of the four combinations only relay and golf mode together queue the two requests, each
      // naming the player it is for. In the others the queue must stay empty.
      const bool asks = relay && golf;
      EXPECT_EQ(Take(*client), asks ? (std::vector<u8>{0x90, 3}) : std::vector<u8>());
      EXPECT_EQ(Take(*client), asks ? (std::vector<u8>{0x90, 7}) : std::vector<u8>());
    }
  }
}

TEST_F(NetPlayClientTest, TellsTheTimeBaseEverySixtiethFrame)
{
  const auto client = MakeClient({});
  // Calls 0 and 60 queue a packet, the 59 between them none. The time base ends in 8 + 60 = 68,
  // which carries into no other byte, and the frame follows in four bytes, highest first.
  for (u64 frame = 0; frame < 61; ++frame)
    client->SendTimeBase(0x0102030405060708 + frame);
  EXPECT_EQ(Take(*client), (std::vector<u8>{0xB0, 1, 2, 3, 4, 5, 6, 7, 8, 0, 0, 0, 0}));
  EXPECT_EQ(Take(*client), (std::vector<u8>{0xB0, 1, 2, 3, 4, 5, 6, 7, 8 + 60, 0, 0, 0, 60}));
  EXPECT_EQ(Take(*client), std::vector<u8>());
}

TEST_F(NetPlayClientTest, KnowsWhoPlaysWithWhat)
{
  const auto client = MakeClient({.pad_map = {3, 0, 0, 0}, .remote_map = {0, 0, 0, 9}});
  EXPECT_TRUE(client->LocalPlayerHasController());
  EXPECT_TRUE(client->PlayerHasController(9));
  EXPECT_FALSE(client->PlayerHasController(8));

  client->SetPlayer({9, "Nine"});
  client->SetPlayer({3, "Three"});
  client->SetCurrentGolfer(9);
  EXPECT_EQ(client->GetCurrentGolferName(), "Nine");
  // Player 9 was set first but stands at index 1, behind player 3.
  const std::vector<NetPlay::Player> players = client->GetPlayers();
  client->RemovePlayer(9);
  EXPECT_EQ(client->GetCurrentGolferName(), "");
  ASSERT_EQ(players.size(), 2u);
  EXPECT_EQ(players[1].name, "Nine") << "a copy outlives the player";
}

TEST_F(NetPlayClientTest, MayGoWhileOthersUseIt)
{
  EXPECT_EQ(NetPlay::GetNetPlayInitialTime(), 0u);
  std::jthread cpu(
      [](const std::stop_token& stop)
      {
        while (!stop.stop_requested())
        {
          // The client may go between these two calls, so SendTimeBase has to cope with finding
          // none. The thread is stopped and joined when cpu leaves scope, before TearDown.
          if (NetPlay::IsNetPlayRunning())
            NetPlay::SendTimeBase();
        }
      });
  for (int i = 0; i < 100; ++i)
  {
    NetPlay::SetClient(MakeClient({.initial_time = 5}));
    EXPECT_EQ(NetPlay::GetNetPlayInitialTime(), 5u);
    NetPlay::SetClient(nullptr);
  }
}
