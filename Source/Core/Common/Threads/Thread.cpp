#include "Common/Threads/Thread.h"

#include <pthread.h>
#include <xmmintrin.h>
#include <cstdio>

#include "Common/Math/HostFloatMode.h"

namespace Common
{
void NameCurrentThread(const char* name)
{
  // The system refuses a longer name instead of cutting it.
  char cut[16];
  std::snprintf(cut, sizeof(cut), "%s", name);
  pthread_setname_np(pthread_self(), cut);
}

void StartThreadBody(const char* name)
{
  _mm_setcsr(DEFAULT_MXCSR);
  NameCurrentThread(name);
}
}  // namespace Common
