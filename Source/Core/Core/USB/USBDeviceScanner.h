#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <thread>

#include "Common/Threads/AutoResetEvent.h"
#include "Common/Types.h"
#include "Core/USB/LibusbUtils.h"

/// A device of the host that the emulated Wii may use.
class USBHostDevice
{
public:
  virtual ~USBHostDevice() = default;
};

/// Keeps the list of the host's USB devices.
class USBDeviceScanner
{
public:
  USBDeviceScanner() = default;
  ~USBDeviceScanner();
  USBDeviceScanner(const USBDeviceScanner&) = delete;
  USBDeviceScanner& operator=(const USBDeviceScanner&) = delete;

  /// Nothing wakes the worker: it must look at its flag by itself.
  void StopWorker();

private:
  std::mutex m_devices_mutex;
  std::map<u64, std::shared_ptr<USBHostDevice>> m_devices;
  std::mutex m_seen_mutex;
  std::set<u64> m_seen;  // what the last scan has found

  std::atomic<bool> m_worker_running = false;
  std::thread m_worker;
  Common::AutoResetEvent m_first_scan_done;

  LibusbUtils::Context m_context;  // the worker stops before it goes
};
