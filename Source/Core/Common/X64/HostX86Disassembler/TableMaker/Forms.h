#pragma once

#include <string>

#include "Row.h"

namespace TableMaker
{
/// The circumstances under which a row is turned into a form.
struct Variant
{
  bool is_64bit_mode;
  int operand_size;  // 0, 1, 2 for 16, 32, 64 bits
};

bool ExistsIn(const Row& row, Variant variant);
bool DependsOnOperandSize(const Row& row);
/// The initialiser of the row's `HostX86OpcodeEntry`.
std::string FormText(const Row& row, Variant variant);
}  // namespace TableMaker
