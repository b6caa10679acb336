/*
 * Checks that waking an ENet host ends a wait on its socket by a datagram that the protocol then
 * ignores, both for a server bound to a port and for a client that was given no address of its
 * own.
 */
#include <enet/enet.h>
#include <gtest/gtest.h>

#include "Common/Net.h"

TEST(WakeENetThread, EndsAWaitOnABoundAndOnAConnectingSocket)
{
  ENetAddress any{ENET_HOST_ANY, ENET_PORT_ANY};
  ENetHost* const server = enet_host_create(&any, 1, 1, 0, 0);
  ENetHost* const client = enet_host_create(nullptr, 1, 1, 0, 0);
  ASSERT_TRUE(server && client);
  // ENet keeps the host in network byte order but the port in the machine's, so only the host is
  // swapped.
  ENetAddress target{ENET_HOST_TO_NET_32(0x7F000001), 0};
  ENetAddress bound;
  ASSERT_EQ(enet_socket_get_address(server->socket, &bound), 0);
  target.port = bound.port;
  enet_host_connect(client, &target, 1, 0);
  enet_host_flush(client);
  ENetEvent event;
  while (enet_host_service(server, &event, 100) > 0)
  {
  }

  for (ENetHost* const host : {server, client})
  {
    // What has already arrived must go first, or it would end the wait below in place of the
    // wake-up.
    while (enet_host_service(host, &event, 0) > 0)
    {
    }
    Common::WakeENetThread(host);
    enet_uint32 condition = ENET_SOCKET_WAIT_RECEIVE;
    EXPECT_EQ(enet_socket_wait(host->socket, &condition, 5000), 0);
    // The wait returns 0 after a time-out as well, but then without this flag.
    EXPECT_EQ(condition, enet_uint32(ENET_SOCKET_WAIT_RECEIVE));
    EXPECT_EQ(enet_host_service(host, &event, 0), 0) << "the protocol ignores the datagram";
  }
  enet_host_destroy(client);
  enet_host_destroy(server);
}
