#include "Core/HW/DVD/DVDThread.h"

DVDThread::~DVDThread()
{
  // First of all: until it ends, the worker pushes results.
  m_worker.Shutdown();
}
