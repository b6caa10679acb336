#pragma once

#include "Common/Memory/GlobalOwner.h"

namespace NetPlay
{
class NetPlayClient;
}

/// Who has control in an online game of golf mode, and buttons to pass it on.
class NetplayGolfWindow
{
public:
  explicit NetplayGolfWindow(std::weak_ptr<NetPlay::NetPlayClient> client)
      : m_client(std::move(client))
  {
  }

  /// In the open frame of the on-screen UI. Nothing once the client is gone.
  void Draw();

private:
  const std::weak_ptr<NetPlay::NetPlayClient> m_client;
};

/// Null outside golf mode. Set on the video thread, or while no video backend runs.
inline Common::GlobalOwner<NetplayGolfWindow> g_netplay_golf_window;
