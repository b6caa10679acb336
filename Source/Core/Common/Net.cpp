#include "Common/Net.h"

#include <enet/enet.h>

namespace Common
{
void WakeENetThread(const _ENetHost* host)
{
  ENetAddress address = host->address;
  // A client's port is chosen by the system when it connects.
  if (address.port == 0 && enet_socket_get_address(host->socket, &address) != 0)
    return;
  address.host = ENET_HOST_TO_NET_32(0x7F000001);

  char byte = 0;
  ENetBuffer buffer{&byte, sizeof(byte)};
  enet_socket_send(host->socket, &address, &buffer, 1);
}
}  // namespace Common
