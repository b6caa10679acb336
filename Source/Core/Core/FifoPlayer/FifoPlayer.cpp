/*
 * Holds the recording to play and copies of two settings, which a callback refreshes when the
 * configuration changes.
 */
#include "Core/FifoPlayer/FifoPlayer.h"

#include "Common/Config/Layers.h"
#include "Core/Config/MainSettings.h"
#include "Core/FifoPlayer/FifoLogFile.h"

FifoPlayer::FifoPlayer(Core::System& system) : m_system(system)
{
  m_config_callback = Config::AddChangeCallback([this] { RefreshConfig(); });
  // The callback only reports later changes, so the first values are read here.
  RefreshConfig();
}

FifoPlayer::~FifoPlayer()
{
  // The callback captures this object and must not outlive it.
  Config::RemoveChangeCallback(m_config_callback);
}

void FifoPlayer::SetFile(std::unique_ptr<FifoLogFile> file)
{
  m_file = std::move(file);
}

bool FifoPlayer::IsPlaying() const
{
  return m_file && !m_file->frames.empty();
}

void FifoPlayer::RefreshConfig()
{
  m_loop = MainSettings::LoopReplay.Get();
  m_early_memory_updates = MainSettings::EarlyMemoryUpdates.Get();
}
