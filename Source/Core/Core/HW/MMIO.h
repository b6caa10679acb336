#pragma once

namespace MMIO
{
/// The handlers of the memory-mapped registers.
class Mapping
{
};
}  // namespace MMIO
