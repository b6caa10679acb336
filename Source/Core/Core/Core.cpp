#include "Core/Core.h"

namespace Core
{
static thread_local bool t_is_cpu_thread = false;

bool IsCPUThread()
{
  return t_is_cpu_thread;
}

void SetCPUThreadFlag()
{
  t_is_cpu_thread = true;
}

void ClearCPUThreadFlag()
{
  t_is_cpu_thread = false;
}
}  // namespace Core
