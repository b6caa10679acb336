#pragma once

#include <memory>

class AudioOutputStream;
class DVDThread;
class FifoPlayer;
class FifoRecorder;
class GeometryShaderManager;
class InfinityBase;
class Interpreter;
class JitInterface;
class PerformanceMetrics;
class PixelShaderManager;
class PPCSymbolDatabase;
class SkylanderPortal;
class USBDeviceScanner;
class VertexShaderManager;
struct VideoEvents;
struct XFStateTracker;
namespace CommandProcessor
{
class CommandProcessorManager;
}
namespace CoreTiming
{
class CoreTimingManager;
}
namespace CPU
{
class CPUManager;
}
namespace DSP
{
class DSPManager;
}
namespace Fifo
{
class FifoManager;
}
namespace GPFifo
{
class GPFifoManager;
}
namespace HW
{
class AudioInterfaceUnit;
class DVDInterfaceUnit;
class ExpansionInterfaceUnit;
class HighSpeedPortUnit;
class MemoryInterfaceUnit;
class PixelEngineUnit;
class ProcessorInterfaceUnit;
class SerialInterfaceUnit;
class TimerUnit;
class VideoInterfaceUnit;
}  // namespace HW
namespace IOS
{
class IpcRegisters;
namespace HLE
{
class Kernel;
}
}  // namespace IOS
namespace Memory
{
class MemoryManager;
}
namespace Movie
{
class MovieManager;
}
namespace PowerPC
{
class MMU;
class PowerPCManager;
}  // namespace PowerPC
namespace VideoCommon
{
class CustomResourceManager;
}

namespace Core
{
/// The emulated machine. It owns every part; the parts keep a reference to it and reach each other
/// through it. There is one in the process, and it is never destroyed: its threads may run on while
/// the process exits. Any thread may use the accessors; each part says which thread may touch it.
class System
{
public:
  /// A part's constructor must not call this: it would wait for itself. It gets its reference.
  static System& GetInstance();

  ~System() = delete;
  System(const System&) = delete;
  System& operator=(const System&) = delete;

  // What kind of machine runs; set by its start.
  bool IsDualCoreMode() const { return m_dual_core; }
  bool IsMMUMode() const { return m_mmu; }
  bool IsPauseOnPanicMode() const { return m_pause_on_panic; }
  bool IsWii() const { return m_wii; }
  /// A separate thread runs the graphics processor.
  void SetDualCoreMode(bool enabled) { m_dual_core = enabled; }
  /// A translation fault raises the guest's exception in place of an alert.
  void SetMMUMode(bool enabled) { m_mmu = enabled; }
  /// An invalid access breaks the CPU after its alert.
  void SetPauseOnPanicMode(bool enabled) { m_pause_on_panic = enabled; }
  void SetIsWii(bool wii) { m_wii = wii; }

  /// Null until one is attached.
  AudioOutputStream* GetAudioOutputStream() const;
  void SetAudioOutputStream(std::unique_ptr<AudioOutputStream> stream);
  bool IsAudioStreamRunning() const;
  void SetAudioStreamRunningFlag(bool running);

  /// Null until a Wii's system software runs.
  IOS::HLE::Kernel* GetIOS() const;
  void SetIOS(std::unique_ptr<IOS::HLE::Kernel> kernel);

  HW::AudioInterfaceUnit& GetAudioInterface() const;
  CommandProcessor::CommandProcessorManager& GetCommandProcessor() const;
  CoreTiming::CoreTimingManager& GetCoreTiming() const;
  CPU::CPUManager& GetCPU() const;
  VideoCommon::CustomResourceManager& GetCustomResourceManager() const;
  DSP::DSPManager& GetDSP() const;
  HW::DVDInterfaceUnit& GetDVDInterface() const;
  DVDThread& GetDVDThread() const;
  HW::ExpansionInterfaceUnit& GetExpansionInterface() const;
  Fifo::FifoManager& GetFifo() const;
  FifoPlayer& GetFifoPlayer() const;
  FifoRecorder& GetFifoRecorder() const;
  GeometryShaderManager& GetGeometryShaderManager() const;
  GPFifo::GPFifoManager& GetGPFifo() const;
  HW::HighSpeedPortUnit& GetHighSpeedPort() const;
  InfinityBase& GetInfinityBase() const;
  Interpreter& GetInterpreter() const;
  IOS::IpcRegisters& GetIpcRegisters() const;
  JitInterface& GetJitInterface() const;
  Memory::MemoryManager& GetMemory() const;
  HW::MemoryInterfaceUnit& GetMemoryInterface() const;
  PowerPC::MMU& GetMMU() const;
  Movie::MovieManager& GetMovie() const;
  PerformanceMetrics& GetPerformanceMetrics() const;
  HW::PixelEngineUnit& GetPixelEngine() const;
  PixelShaderManager& GetPixelShaderManager() const;
  PowerPC::PowerPCManager& GetPowerPC() const;
  PPCSymbolDatabase& GetPPCSymbolDatabase() const;
  HW::ProcessorInterfaceUnit& GetProcessorInterface() const;
  HW::SerialInterfaceUnit& GetSerialInterface() const;
  SkylanderPortal& GetSkylanderPortal() const;
  HW::TimerUnit& GetTimerUnit() const;
  USBDeviceScanner& GetUSBDeviceScanner() const;
  VertexShaderManager& GetVertexShaderManager() const;
  VideoEvents& GetVideoEvents() const;
  HW::VideoInterfaceUnit& GetVideoInterface() const;
  XFStateTracker& GetXFStateTracker() const;

private:
  struct Impl;

  System();

  std::unique_ptr<Impl> m_impl;
  bool m_dual_core = false;
  bool m_mmu = false;
  bool m_pause_on_panic = false;
  bool m_wii = false;
};
}  // namespace Core
