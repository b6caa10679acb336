#pragma once

#include <array>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include <SFML/Network/Packet.hpp>

#include "Common/Threads/WaitableQueue.h"
#include "Common/Types.h"

struct _ENetHost;

namespace NetPlay
{
using PlayerId = u8;

struct Player
{
  PlayerId id;
  std::string name;
};

/// What all peers agreed on before the online game started.
struct GameSettings
{
  u64 initial_time = 0;  // of the emulated clock, in seconds
  /// Only one player at a time, the golfer, has control.
  bool golf_mode = false;
  /// The server relays the golfer's input, so that the golfer plays without delay.
  bool relay_mode = false;
  std::array<PlayerId, 4> pad_map{};     // owner of each controller port
  std::array<PlayerId, 4> remote_map{};  // owner of each Wii remote slot
};

/// This peer's side of an online game. The network thread, which waits on `host`'s socket, keeps
/// the players up to date and sends what is queued here; any thread may ask and queue.
class NetPlayClient
{
public:
  struct QueuedPacket
  {
    sf::Packet packet;
    u8 channel = 0;
  };

  NetPlayClient(std::shared_ptr<const _ENetHost> host, PlayerId local_player,
                const GameSettings& settings);

  std::vector<Player> GetPlayers() const;
  void SetPlayer(const Player& player);
  void RemovePlayer(PlayerId id);

  /// Empty while nobody plays.
  std::string GetCurrentGolferName() const;
  void SetCurrentGolfer(PlayerId id);
  /// Asks for control; does nothing outside golf mode.
  void RequestGolfControlFor(PlayerId id);
  void RequestGolfControl() { RequestGolfControlFor(m_local_player); }

  bool IsLocalPlayer(PlayerId id) const { return id == m_local_player; }
  bool PlayerHasController(PlayerId id) const;
  bool LocalPlayerHasController() const { return PlayerHasController(m_local_player); }

  u64 GetInitialTime() const { return m_settings.initial_time; }
  /// To be called once a frame: tells the others the time base every 60th frame.
  void SendTimeBase(u64 time_base);

  /// Queues the packet, which is left empty, and wakes the network thread.
  void SendAsync(sf::Packet&& packet, u8 channel = 0);
  /// Network thread only. False when nothing is queued.
  bool TakeQueuedPacket(QueuedPacket* packet) { return m_queue.Pop(packet); }

private:
  const std::shared_ptr<const _ENetHost> m_host;
  const PlayerId m_local_player;
  const GameSettings m_settings;

  mutable std::mutex m_players_mutex;  // guards the players and who is the golfer
  std::map<PlayerId, Player> m_players;
  PlayerId m_golfer = 0;

  std::mutex m_queue_mutex;  // orders those who queue; the network thread needs no lock
  Common::WaitableQueue<QueuedPacket> m_queue;

  u32 m_time_base_frame = 0;  // guarded by the lock of the process's client
};

/// Sets the client of this process, null when the online game ends.
void SetClient(std::shared_ptr<NetPlayClient> client);

// Of the process's client; without one they do nothing.
bool IsNetPlayRunning();
u64 GetNetPlayInitialTime();
void SendTimeBase();
}  // namespace NetPlay
