/*
 * Maps register numbers to names by plain indexing into one constant table that covers both
 * Register and ListedRegister.
 */
#include "Core/DSP/Registers.h"

#include <iterator>

namespace DSP
{
namespace
{
struct NamedRegister
{
  const char* name;
  const char* description;
};

// The position is the number, so the order must follow the enums: entry 16 is AC0.H and entry 32
// is ACC0.
constexpr NamedRegister NAMED_REGISTERS[] = {
    {"AR0", "Addr Reg 00"},         {"AR1", "Addr Reg 01"},         {"AR2", "Addr Reg 02"},
    {"AR3", "Addr Reg 03"},         {"IX0", "Index Reg 0"},         {"IX1", "Index Reg 1"},
    {"IX2", "Index Reg 2"},         {"IX3", "Index Reg 3"},         {"WR0", "Wrapping Register 0"},
    {"WR1", "Wrapping Register 1"}, {"WR2", "Wrapping Register 2"}, {"WR3", "Wrapping Register 3"},
    {"ST0", "Call stack"},          {"ST1", "Data stack"},          {"ST2", "Loop addr stack"},
    {"ST3", "Loop counter stack"},  {"AC0.H", "Accu High 0"},       {"AC1.H", "Accu High 1"},
    {"CR", "Config Register"},      {"SR", "Special Register"},     {"PROD.L", "Prod L"},
    {"PROD.M1", "Prod M1"},         {"PROD.H", "Prod H"},           {"PROD.M2", "Prod M2"},
    {"AX0.L", "Extra Accu L 0"},    {"AX1.L", "Extra Accu L 1"},    {"AX0.H", "Extra Accu H 0"},
    {"AX1.H", "Extra Accu H 1"},    {"AC0.L", "Accu Low 0"},        {"AC1.L", "Accu Low 1"},
    {"AC0.M", "Accu Mid 0"},        {"AC1.M", "Accu Mid 1"},        {"ACC0", "Accu Full 0"},
    {"ACC1", "Accu Full 1"},        {"AX0", "Extra Accu 0"},        {"AX1", "Extra Accu 1"},
};
// This catches a missing or extra entry, though not two that are swapped.
static_assert(std::size(NAMED_REGISTERS) == LISTED_REGISTER_COUNT);
}  // namespace

const char* RegisterName(u32 number)
{
  // The number is used as it comes, so it has to be below LISTED_REGISTER_COUNT, which is 36.
  return NAMED_REGISTERS[number].name;
}
}  // namespace DSP
