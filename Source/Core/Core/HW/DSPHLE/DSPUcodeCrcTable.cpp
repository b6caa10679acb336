/*
 * Defines a constant table from microcode checksums to flag words. Its rows stand in ascending
 * order of key, and several keys share a flag word.
 */
#include "Core/HW/DSPHLE/DSPUcodeCrcTable.h"

namespace DSP::HLE
{
namespace
{
// 0x86840740 is listed with flags of 0, so a value of 0 does not mean that a checksum is unlisted.
constexpr Common::ConstantMap<u32, u32>::Row FLAGS[] = {
    {0x24B22038, 0x2BC}, {0x267FD05A, 0x0C0}, {0x2FCDF1EC, 0x002}, {0x42F64AC4, 0x284},
    {0x4BE6A5CB, 0x184}, {0x56D36052, 0x0C0}, {0x6BA3B3EA, 0x08C}, {0x6C3F6F94, 0x403},
    {0x6CA33A6D, 0x402}, {0x86840740, 0x000}, {0xB7EB9A9C, 0x403}, {0xD643001F, 0x403},
    {0xDF059F68, 0x184}, {0xEAEB38CC, 0x403},
};
}  // namespace

constinit const Common::ConstantMap<u32, u32> DSPUcodeCrcTable{FLAGS};
}  // namespace DSP::HLE
