#pragma once

#include <source_location>

/// The body of an operation that nothing reaches yet: says which one, and aborts.
[[noreturn]] void NotBuilt(std::source_location place = std::source_location::current());
