#pragma once

/// The host's sound output.
class AudioOutputStream
{
public:
  virtual ~AudioOutputStream() = default;

  /// Returns whether it has worked.
  virtual bool SetRunning(bool running) = 0;
};
