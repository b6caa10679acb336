#pragma once

#include <span>
#include <string>
#include <vector>

#include "Common/Types.h"

namespace Guest
{
constexpr u32 RAM_SIZE = 0x01800000;

/// A static 32-bit big-endian program, as a compiler for PowerPC Linux makes it.
struct Program
{
  struct Segment
  {
    u32 address;
    std::vector<u8> data;  // with the zeros that the file leaves out
  };

  struct Symbol
  {
    std::string name;
    u32 address;
    u32 size;
    bool is_function;
  };

  u32 entry;
  u32 end;  // of the highest segment
  std::vector<Segment> segments;
  std::vector<Symbol> symbols;  // functions and data; empty in a stripped file
};

/// Throws std::runtime_error, whose text says what the file is not.
Program ReadProgram(std::span<const u8> elf);
Program ReadProgramFile(const std::string& path);
}  // namespace Guest
