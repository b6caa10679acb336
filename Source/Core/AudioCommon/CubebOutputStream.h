#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <span>

#include "AudioCommon/AudioOutputStream.h"
#include "Common/Types.h"

struct cubeb;
struct cubeb_stream;

/// Plays on the host's default sound device, which is opened by the first start, and anew by the
/// next one after it was lost, as when the sound server restarts.
class CubebOutputStream final : public AudioOutputStream
{
public:
  static constexpr u32 SAMPLE_RATE = 48000;

  struct Frame
  {
    s16 left = 0;
    s16 right = 0;
  };

  /// Writes the next frames, which are silent beforehand, on the sound system's thread. It must not
  /// take a `Core::CPUThreadGuard`: whoever stops the guest waits for it.
  using Source = std::function<void(std::span<Frame> frames)>;

  /// Without a source it plays silence. `sound_system` is cubeb's name of the one to try first.
  explicit CubebOutputStream(Source source = {}, const char* sound_system = nullptr);

  /// False, with a line in the log, where there is no sound device.
  bool SetRunning(bool running) override;

private:
  struct Closer
  {
    void operator()(cubeb* context) const;
    void operator()(cubeb_stream* stream) const;
  };

  bool Open();
  static long Play(cubeb_stream* stream, void* self, const void* input, void* output, long count);

  const Source m_source;
  const char* const m_sound_system;
  std::atomic<bool> m_is_lost = false;
  std::unique_ptr<cubeb, Closer> m_context;
  std::unique_ptr<cubeb_stream, Closer> m_stream;
};
