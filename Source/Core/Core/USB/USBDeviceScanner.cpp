/*
 * Clears the worker's flag and joins its thread, at the latest on destruction.
 */
#include "Core/USB/USBDeviceScanner.h"

USBDeviceScanner::~USBDeviceScanner()
{
  StopWorker();
}

void USBDeviceScanner::StopWorker()
{
  if (m_worker_running.exchange(false))
    m_worker.join();
}
