#pragma once

/// A DSP, emulated in one way or another.
class DSPEmulator
{
public:
  virtual ~DSPEmulator() = default;

  /// Stops and resumes its own thread, if it has one.
  virtual void Pause() = 0;
  virtual void Resume() = 0;
};
