#pragma once

/// What executes guest code. CPU thread only.
class CPUCoreBase
{
public:
  virtual ~CPUCoreBase() = default;

  virtual void Init() = 0;
  /// Also after an `Init` that has thrown, or never came.
  virtual void Shutdown() = 0;
  virtual void ClearCache() = 0;
  /// Executes while the CPU manager's state is running.
  virtual void Run() = 0;
  /// Executes the instruction at the pc, and then delivers what is pending.
  virtual void SingleStep() = 0;
  virtual const char* GetName() const = 0;
};
