/*
 * Both page-table entry points of the MMU go straight to NotBuilt().
 */
#include "Core/NotBuilt.h"
#include "Core/PowerPC/MMU.h"

namespace PowerPC
{
void MMU::ReparsePageTable()
{
  NotBuilt();
}

void MMU::RefreshPageTableMappings()
{
  NotBuilt();
}
}  // namespace PowerPC
