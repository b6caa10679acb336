/*
 * Empties both key tables; the 32 fixed slots remain, each empty.
 */
#include "Core/IOS/IOSC.h"

namespace IOS::HLE
{
void IOSC::ClearKeyEntries()
{
  m_key_entries = {};
  m_fixed_key_entries = {};
}
}  // namespace IOS::HLE
