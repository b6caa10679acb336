/*
 * Builds the emulated machine as one heap object that holds most of its parts by value, and hands
 * out references to them. `GetInstance` creates the machine on its first call; the constructor
 * builds `Impl`, which passes the machine on to the parts that take it. From then on a part
 * reaches another through an accessor, which only looks into `m_impl`. The parts held by value
 * keep one address for the life of the process. The audio stream and the IOS kernel differ: they
 * are owned through pointers, start as null and can be replaced.
 */
#include "Core/System.h"

#include "AudioCommon/AudioOutputStream.h"
#include "Core/CoreTiming.h"
#include "Core/FifoPlayer/FifoPlayer.h"
#include "Core/FifoPlayer/FifoRecorder.h"
#include "Core/HW/AudioInterface.h"
#include "Core/HW/CPU.h"
#include "Core/HW/DSP.h"
#include "Core/HW/DVD/DVDInterface.h"
#include "Core/HW/DVD/DVDThread.h"
#include "Core/HW/EXI/ExpansionInterface.h"
#include "Core/HW/GPFifo.h"
#include "Core/HW/HighSpeedPort.h"
#include "Core/HW/Memmap.h"
#include "Core/HW/MemoryInterface.h"
#include "Core/HW/ProcessorInterface.h"
#include "Core/HW/SI/SerialInterface.h"
#include "Core/HW/TimerUnit.h"
#include "Core/HW/VideoInterface.h"
#include "Core/IOS/IpcRegisters.h"
#include "Core/IOS/Kernel.h"
#include "Core/IOS/USB/Emulated/InfinityBase.h"
#include "Core/IOS/USB/Emulated/SkylanderPortal.h"
#include "Core/Movie.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/USB/USBDeviceScanner.h"
#include "VideoCommon/Draw/GeometryShaderManager.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Draw/VertexShaderManager.h"
#include "VideoCommon/Draw/XFStateTracker.h"
#include "VideoCommon/Fifo/CommandProcessor.h"
#include "VideoCommon/Fifo/Fifo.h"
#include "VideoCommon/Fifo/PixelEngine.h"
#include "VideoCommon/Overlay/PerformanceMetrics.h"
#include "VideoCommon/Resources/CustomResourceManager.h"
#include "VideoCommon/VideoEvents.h"

namespace Core
{
// Keeps the full types of the parts out of the header, which only declares their names. A new part
// needs a member here, an initializer below if it takes the machine, and an accessor.
struct System::Impl
{
  // Members are built in the order of their declaration below, whatever the order of this list.
  // `m_impl` is not set until this constructor has returned, so a part's constructor may store
  // `system` but must not call an accessor on it. The mode flags of `System` are declared after
  // `m_impl` and have no values yet either.
  explicit Impl(System& system)
      : audio_interface(system),
        core_timing(system),
        command_processor(system),
        cpu(system),
        dsp(system),
        dvd_interface(system),
        dvd_thread(system),
        expansion_interface(system),
        fifo(system),
        gp_fifo(system),
        ipc_registers(system),
        memory(system),
        pixel_engine(system),
        power_pc(system),
        mmu(system, memory, power_pc),
        processor_interface(system),
        serial_interface(system),
        timer_unit(system),
        video_interface(system),
        interpreter(system, power_pc.GetState(), mmu, power_pc.GetBranchRecorder(),
                    power_pc.GetSymbolDatabase()),
        jit_interface(system),
        custom_resource_manager(system),
        fifo_player(system),
        fifo_recorder(system),
        movie(system)
  {
  }

  VideoEvents video_events;
  std::unique_ptr<AudioOutputStream> audio_stream;
  bool audio_stream_running = false;
  std::unique_ptr<IOS::HLE::Kernel> ios;
  HW::AudioInterfaceUnit audio_interface;
  CoreTiming::CoreTimingManager core_timing;
  CommandProcessor::CommandProcessorManager command_processor;
  CPU::CPUManager cpu;
  DSP::DSPManager dsp;
  HW::DVDInterfaceUnit dvd_interface;
  DVDThread dvd_thread;
  HW::ExpansionInterfaceUnit expansion_interface;
  Fifo::FifoManager fifo;
  GeometryShaderManager geometry_shader_manager;
  GPFifo::GPFifoManager gp_fifo;
  HW::HighSpeedPortUnit high_speed_port;
  InfinityBase infinity_base;
  SkylanderPortal skylander_portal;
  IOS::IpcRegisters ipc_registers;
  // `mmu` is built from this part and `power_pc`, so both must stay declared above it.
  Memory::MemoryManager memory;
  HW::MemoryInterfaceUnit memory_interface;
  PerformanceMetrics performance_metrics;
  HW::PixelEngineUnit pixel_engine;
  PixelShaderManager pixel_shader_manager;
  PowerPC::PowerPCManager power_pc;
  PowerPC::MMU mmu;
  HW::ProcessorInterfaceUnit processor_interface;
  HW::SerialInterfaceUnit serial_interface;
  HW::TimerUnit timer_unit;
  USBDeviceScanner usb_device_scanner;
  VertexShaderManager vertex_shader_manager;
  XFStateTracker xf_state_tracker;
  HW::VideoInterfaceUnit video_interface;
  // Its constructor arguments come from calls on `power_pc` and from `mmu`, so it must stay
  // declared after both: calling a method of a part that is not built yet is undefined behaviour.
  Interpreter interpreter;
  JitInterface jit_interface;
  VideoCommon::CustomResourceManager custom_resource_manager;
  FifoPlayer fifo_player;
  FifoRecorder fifo_recorder;
  Movie::MovieManager movie;
};

System& System::GetInstance()
{
  // The language runs this initialization once even when several threads arrive together; the
  // others wait for it. The static is a reference and not an object, so nothing is destroyed at
  // exit.
  static System& instance = *new System;
  return instance;
}

// `make_unique` needs the complete `Impl`, which exists only in this file.
System::System() : m_impl(std::make_unique<Impl>(*this)) {}

// The pointer is borrowed: the next `SetAudioOutputStream` destroys the stream behind it.
AudioOutputStream* System::GetAudioOutputStream() const
{
  return m_impl->audio_stream.get();
}

// Takes ownership and destroys the stream held before; null just detaches it. There is no lock, so
// the caller must make sure that no other thread still uses the old stream.
void System::SetAudioOutputStream(std::unique_ptr<AudioOutputStream> stream)
{
  m_impl->audio_stream = std::move(stream);
}

bool System::IsAudioStreamRunning() const
{
  return m_impl->audio_stream_running;
}

// Only records what the caller says. It neither starts nor stops a stream, and
// `SetAudioOutputStream` does not reset it, so whoever replaces the stream must keep the two in
// step.
void System::SetAudioStreamRunningFlag(bool running)
{
  m_impl->audio_stream_running = running;
}

IOS::HLE::Kernel* System::GetIOS() const
{
  return m_impl->ios.get();
}

// Ownership works as for the audio stream. The new pointer is stored before the old kernel is
// deleted, so when null is passed, `GetIOS` already returns null while the old kernel's destructor
// runs.
void System::SetIOS(std::unique_ptr<IOS::HLE::Kernel> kernel)
{
  m_impl->ios = std::move(kernel);
}

// The database has no member of its own in `Impl`: `power_pc` supplies it, by the same call that
// feeds the interpreter's constructor.
PPCSymbolDatabase& System::GetPPCSymbolDatabase() const
{
  return m_impl->power_pc.GetSymbolDatabase();
}

// Const covers the pointer `m_impl` but not what it points to, which is why this and the accessors
// below can give mutable references from a const machine.
VideoEvents& System::GetVideoEvents() const
{
  return m_impl->video_events;
}

HW::AudioInterfaceUnit& System::GetAudioInterface() const
{
  return m_impl->audio_interface;
}

CoreTiming::CoreTimingManager& System::GetCoreTiming() const
{
  return m_impl->core_timing;
}

CommandProcessor::CommandProcessorManager& System::GetCommandProcessor() const
{
  return m_impl->command_processor;
}

CPU::CPUManager& System::GetCPU() const
{
  return m_impl->cpu;
}

DSP::DSPManager& System::GetDSP() const
{
  return m_impl->dsp;
}

HW::DVDInterfaceUnit& System::GetDVDInterface() const
{
  return m_impl->dvd_interface;
}

DVDThread& System::GetDVDThread() const
{
  return m_impl->dvd_thread;
}

HW::ExpansionInterfaceUnit& System::GetExpansionInterface() const
{
  return m_impl->expansion_interface;
}

Fifo::FifoManager& System::GetFifo() const
{
  return m_impl->fifo;
}

GeometryShaderManager& System::GetGeometryShaderManager() const
{
  return m_impl->geometry_shader_manager;
}

GPFifo::GPFifoManager& System::GetGPFifo() const
{
  return m_impl->gp_fifo;
}

HW::HighSpeedPortUnit& System::GetHighSpeedPort() const
{
  return m_impl->high_speed_port;
}

InfinityBase& System::GetInfinityBase() const
{
  return m_impl->infinity_base;
}

SkylanderPortal& System::GetSkylanderPortal() const
{
  return m_impl->skylander_portal;
}

IOS::IpcRegisters& System::GetIpcRegisters() const
{
  return m_impl->ipc_registers;
}

Memory::MemoryManager& System::GetMemory() const
{
  return m_impl->memory;
}

HW::MemoryInterfaceUnit& System::GetMemoryInterface() const
{
  return m_impl->memory_interface;
}

PerformanceMetrics& System::GetPerformanceMetrics() const
{
  return m_impl->performance_metrics;
}

HW::PixelEngineUnit& System::GetPixelEngine() const
{
  return m_impl->pixel_engine;
}

PixelShaderManager& System::GetPixelShaderManager() const
{
  return m_impl->pixel_shader_manager;
}

PowerPC::PowerPCManager& System::GetPowerPC() const
{
  return m_impl->power_pc;
}

// The same object that was passed to the interpreter's constructor.
PowerPC::MMU& System::GetMMU() const
{
  return m_impl->mmu;
}

HW::ProcessorInterfaceUnit& System::GetProcessorInterface() const
{
  return m_impl->processor_interface;
}

HW::SerialInterfaceUnit& System::GetSerialInterface() const
{
  return m_impl->serial_interface;
}

HW::TimerUnit& System::GetTimerUnit() const
{
  return m_impl->timer_unit;
}

USBDeviceScanner& System::GetUSBDeviceScanner() const
{
  return m_impl->usb_device_scanner;
}

VertexShaderManager& System::GetVertexShaderManager() const
{
  return m_impl->vertex_shader_manager;
}

XFStateTracker& System::GetXFStateTracker() const
{
  return m_impl->xf_state_tracker;
}

HW::VideoInterfaceUnit& System::GetVideoInterface() const
{
  return m_impl->video_interface;
}

Interpreter& System::GetInterpreter() const
{
  return m_impl->interpreter;
}

JitInterface& System::GetJitInterface() const
{
  return m_impl->jit_interface;
}

VideoCommon::CustomResourceManager& System::GetCustomResourceManager() const
{
  return m_impl->custom_resource_manager;
}

FifoPlayer& System::GetFifoPlayer() const
{
  return m_impl->fifo_player;
}

FifoRecorder& System::GetFifoRecorder() const
{
  return m_impl->fifo_recorder;
}

Movie::MovieManager& System::GetMovie() const
{
  return m_impl->movie;
}
}  // namespace Core
