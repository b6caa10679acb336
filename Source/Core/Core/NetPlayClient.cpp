/*
 * Runs this peer's side of an online game: who plays, who is the golfer, and which messages wait
 * to be sent. Messages are built as packets that start with an id byte, queued by SendAsync and
 * picked up by the network thread after a wake-up. The free functions reach the process's one
 * client under a lock, which keeps it from being replaced during the call.
 */
#include "Core/NetPlayClient.h"

#include <algorithm>
#include <atomic>

#include "Common/Net.h"
#include "Core/HW/TimerUnit.h"
#include "Core/System.h"

namespace NetPlay
{
namespace
{
enum class MessageId : u8
{
  GolfRequest = 0x90,
  TimeBase = 0xB0,
};

constexpr u32 FRAMES_PER_TIME_BASE = 60;

std::mutex s_client_mutex;  // guards the client; its queue may be locked inside
auto& s_client = *new std::shared_ptr<NetPlayClient>;
// Lets IsNetPlayRunning answer without taking the client's lock.
std::atomic<bool> s_is_running = false;

sf::Packet Message(MessageId id)
{
  sf::Packet packet;
  packet << u8(id);
  return packet;
}
}  // namespace

NetPlayClient::NetPlayClient(std::shared_ptr<const _ENetHost> host, PlayerId local_player,
                             const GameSettings& settings)
    : m_host(std::move(host)), m_local_player(local_player), m_settings(settings)
{
}

std::vector<Player> NetPlayClient::GetPlayers() const
{
  std::lock_guard lock(m_players_mutex);
  std::vector<Player> players;
  for (const auto& [id, player] : m_players)
    players.push_back(player);
  return players;
}

void NetPlayClient::SetPlayer(const Player& player)
{
  std::lock_guard lock(m_players_mutex);
  m_players.insert_or_assign(player.id, player);
}

void NetPlayClient::RemovePlayer(PlayerId id)
{
  std::lock_guard lock(m_players_mutex);
  m_players.erase(id);
}

std::string NetPlayClient::GetCurrentGolferName() const
{
  std::lock_guard lock(m_players_mutex);
  const auto golfer = m_players.find(m_golfer);
  // The name is copied while the lock is held; a golfer who has left the map gives an empty one.
  return golfer != m_players.end() ? golfer->second.name : "";
}

void NetPlayClient::SetCurrentGolfer(PlayerId id)
{
  std::lock_guard lock(m_players_mutex);
  m_golfer = id;
}

void NetPlayClient::RequestGolfControlFor(PlayerId id)
{
  // Both modes must be on; golf mode without relaying sends nothing.
  if (!m_settings.relay_mode || !m_settings.golf_mode)
    return;
  sf::Packet packet = Message(MessageId::GolfRequest);
  packet << id;
  SendAsync(std::move(packet));
}

bool NetPlayClient::PlayerHasController(PlayerId id) const
{
  // The settings are const after construction, so this needs no lock.
  return std::ranges::count(m_settings.pad_map, id) != 0 ||
         std::ranges::count(m_settings.remote_map, id) != 0;
}

void NetPlayClient::SendTimeBase(u64 time_base)
{
  // The counter starts at 0, so the first call sends, then the 61st and the 121st.
  if (m_time_base_frame % FRAMES_PER_TIME_BASE == 0)
  {
    sf::Packet packet = Message(MessageId::TimeBase);
    // The high half goes first: 0x100000002 is sent as 1, then 2, followed by the frame number.
    packet << u32(time_base >> 32) << u32(time_base) << m_time_base_frame;
    SendAsync(std::move(packet));
  }
  ++m_time_base_frame;
}

void NetPlayClient::SendAsync(sf::Packet&& packet, u8 channel)
{
  {
    std::lock_guard lock(m_queue_mutex);
    m_queue.Push({packet, channel});
  }
  // A packet has no move constructor.
  packet.clear();
  // The packet is queued before the wake-up, so the woken thread can find it.
  Common::WakeENetThread(m_host.get());
}

void SetClient(std::shared_ptr<NetPlayClient> client)
{
  // The old client goes after the lock has been released.
  std::lock_guard lock(s_client_mutex);
  // After the swap the parameter holds the old client, and parameters outlive the function's local
  // lock.
  s_client.swap(client);
  s_is_running = s_client != nullptr;
}

bool IsNetPlayRunning()
{
  return s_is_running;
}

u64 GetNetPlayInitialTime()
{
  std::lock_guard lock(s_client_mutex);
  return s_client ? s_client->GetInitialTime() : 0;
}

void SendTimeBase()
{
  std::lock_guard lock(s_client_mutex);
  if (s_client)
    s_client->SendTimeBase(Core::System::GetInstance().GetTimerUnit().ComputeTimeBase());
}
}  // namespace NetPlay
