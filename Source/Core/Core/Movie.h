#pragma once

#include <array>
#include <mutex>
#include <string>

#include "Common/Types.h"

namespace Core
{
class System;
}

namespace Movie
{
enum class PlayMode : u32
{
  None = 0,
  Recording = 1,
  Playing = 2,
};

enum class PadKind : u32
{
  None = 0,
  Controller = 1,
  GBA = 2,
};

/// Records and replays controller input.
class MovieManager
{
public:
  explicit MovieManager(Core::System& system) : m_system(system) {}

  /// What recording and replaying begin and end with.
  void Begin(PlayMode mode, u64 recording_start_time, u32 rerecords = 0);
  void End() { m_play_mode = PlayMode::None; }

  bool IsMovieActive() const { return m_play_mode != PlayMode::None; }
  bool IsRecordingInput() const { return m_play_mode == PlayMode::Recording; }
  bool IsPlayingInput() const { return m_play_mode == PlayMode::Playing; }
  u64 GetCurrentFrame() const { return m_current_frame; }
  u64 GetTotalFrames() const { return m_total_frames; }
  u64 GetCurrentInputCount() const { return m_current_input_count; }
  u64 GetTotalInputCount() const { return m_total_input_count; }
  u64 GetCurrentLagCount() const { return m_current_lag_count; }
  u64 GetRecordingStartTime() const { return m_recording_start_time; }

  // For the on-screen display.
  /// What a controller does: ports are 0 to 3, remotes 4 to 7. Any thread.
  void SetInputDisplay(std::size_t controller, std::string text);
  std::string GetRerecords() const;
  std::string GetInputDisplay();
  std::string GetDateTimeDisplay() const;

private:
  u32 m_rerecords = 0;
  PlayMode m_play_mode = PlayMode::None;
  std::array<PadKind, 4> m_pads{};
  std::array<bool, 4> m_wiimotes{};
  u64 m_current_frame = 0;
  u64 m_total_frames = 0;
  u64 m_current_lag_count = 0;
  u64 m_current_input_count = 0;
  u64 m_total_input_count = 0;
  u64 m_recording_start_time = 0;  // seconds since 1970

  std::mutex m_input_display_mutex;            // guards the texts
  std::array<std::string, 8> m_input_display;  // four pads, four remotes

  Core::System& m_system;
};
}  // namespace Movie
