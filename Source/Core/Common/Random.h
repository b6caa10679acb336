#pragma once

#include <cstddef>

namespace Common::Random
{
/// Random bytes from the calling thread's own generator.
void Generate(void* buffer, std::size_t size);
}  // namespace Common::Random
