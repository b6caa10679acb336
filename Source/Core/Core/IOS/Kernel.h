#pragma once

#include <array>
#include <map>
#include <memory>
#include <string>

#include "Core/IOS/IOSC.h"

namespace Core
{
class System;
}
namespace CoreTiming
{
struct EventType;
}

namespace IOS::HLE
{
/// A numbered service of the Wii's system software.
class Device
{
public:
  virtual ~Device() = default;
};

/// The Wii's system software, as far as it works without a machine.
class Kernel
{
public:
  /// With `owns_wii_root` the temporary NAND folders go with the kernel.
  explicit Kernel(bool owns_wii_root) : m_owns_wii_root(owns_wii_root) {}
  virtual ~Kernel();
  Kernel(const Kernel&) = delete;
  Kernel& operator=(const Kernel&) = delete;

  IOSC& GetIOSC() { return m_iosc; }

private:
  const bool m_owns_wii_root;
  IOSC m_iosc;
};

/// The one that serves a running machine. It must go while the machine's event timing stands and no
/// thread runs the guest.
class EmulationKernel final : public Kernel
{
public:
  static constexpr int DESCRIPTOR_COUNT = 24;

  /// `event_type` is that of all the events which the kernel schedules.
  EmulationKernel(Core::System& system, CoreTiming::EventType* event_type, bool owns_wii_root);
  ~EmulationKernel() override;

  void AddDevice(const std::string& name, std::shared_ptr<Device> device);
  /// Returns the descriptor, or -1 without such a device or a free descriptor.
  int OpenDevice(const std::string& name);
  void CloseDevice(int descriptor);

private:
  Core::System& m_system;
  CoreTiming::EventType* const m_event_type;
  std::map<std::string, std::shared_ptr<Device>> m_devices;
  // An open device lives on after it has left the map.
  std::array<std::shared_ptr<Device>, DESCRIPTOR_COUNT> m_descriptors;
};
}  // namespace IOS::HLE
