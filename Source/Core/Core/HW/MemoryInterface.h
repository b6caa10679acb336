#pragma once

namespace HW
{
class MemoryInterfaceUnit
{
};
}  // namespace HW
