/*
 * Manages devices by name and the descriptors under which they are open. OpenDevice copies a
 * device's shared pointer into the first free slot, so a device stays alive there after its name
 * has been replaced.
 */
#include "Core/IOS/Kernel.h"

#include <algorithm>

#include "Core/CoreTiming.h"
#include "Core/IOS/WiiRoot.h"
#include "Core/System.h"

namespace IOS::HLE
{
Kernel::~Kernel()
{
  if (m_owns_wii_root)
    CleanUpWiiRoot();
  m_iosc.ClearKeyEntries();
}

EmulationKernel::EmulationKernel(Core::System& system, CoreTiming::EventType* event_type,
                                 bool owns_wii_root)
    : Kernel(owns_wii_root), m_system(system), m_event_type(event_type)
{
}

EmulationKernel::~EmulationKernel()
{
  // No event of this type may come due once the kernel is gone.
  m_system.GetCoreTiming().RemoveAllEvents(m_event_type);
  // What nobody has open goes first.
  m_devices.clear();
}

void EmulationKernel::AddDevice(const std::string& name, std::shared_ptr<Device> device)
{
  m_devices.insert_or_assign(name, std::move(device));
}

int EmulationKernel::OpenDevice(const std::string& name)
{
  const auto device = m_devices.find(name);
  const auto free_slot = std::ranges::find(m_descriptors, nullptr);
  if (device == m_devices.end() || free_slot == m_descriptors.end())
    return -1;
  *free_slot = device->second;
  // The slot's index is the descriptor; closing frees it for reuse.
  return int(free_slot - m_descriptors.begin());
}

void EmulationKernel::CloseDevice(int descriptor)
{
  if (descriptor >= 0 && descriptor < DESCRIPTOR_COUNT)
    m_descriptors[descriptor] = nullptr;
}
}  // namespace IOS::HLE
