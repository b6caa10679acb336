/*
 * Ends the process at an operation without a body, naming it.
 */
#include "Core/NotBuilt.h"

#include <cstdio>
#include <cstdlib>

// The message goes out before the abort, which returns to nobody.
void NotBuilt(std::source_location place)
{
  std::fprintf(stderr, "%s is not built yet\n", place.function_name());
  std::abort();
}
