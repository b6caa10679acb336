#pragma once

#include <span>
#include <string>

#include "Common/Types.h"

namespace Guest
{
/// Runs an ELF image under qemu-ppc and returns what it wrote. Throws std::runtime_error when
/// qemu-ppc is missing or the program fails.
std::string RunUnderQemu(std::span<const u8> elf);
}  // namespace Guest
