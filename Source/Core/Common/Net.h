#pragma once

struct _ENetHost;

namespace Common
{
/// Wakes a thread that waits on the host's socket, by a datagram of one byte that the protocol
/// ignores. Any thread may call it.
void WakeENetThread(const _ENetHost* host);
}  // namespace Common
