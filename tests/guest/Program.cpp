/*
 * Turns a statically linked 32-bit big-endian PowerPC ELF file into a Program: its entry point,
 * its loadable segments as they should lie in memory, and its symbols. ReadProgramFile loads the
 * bytes and ReadProgram checks the header before it follows any offset in it. The fields are read
 * through ReadAt, which checks bounds and swaps bytes. Whatever can't be used ends in a
 * std::runtime_error whose text tells the user why, so no half-read Program is returned.
 */
#include "guest/Program.h"

#include <algorithm>
#include <stdexcept>

#include <fmt/format.h>

#include "Common/Files/FileUtil.h"
#include "Common/Swap.h"

namespace Guest
{
namespace
{
constexpr u8 MAGIC[] = {0x7F, 'E', 'L', 'F'};
constexpr u8 CLASS_32_BITS = 1;
constexpr u8 BIG_ENDIAN_DATA = 2;
constexpr u16 TYPE_EXECUTABLE = 2;
constexpr u16 MACHINE_POWERPC = 20;
constexpr u32 SEGMENT_LOAD = 1;
constexpr u32 SEGMENT_INTERPRETER = 3;

template <typename T>
T ReadAt(std::span<const u8> file, u64 offset)
{
  // The offset has 64 bits, so sums of 32-bit fields from the file can't wrap around and pass this
  // check.
  if (offset + sizeof(T) > file.size())
    throw std::runtime_error("the ELF file is cut short");
  return Common::ReadBigEndian<T>(&file[offset]);
}

std::string ReadName(std::span<const u8> file, u64 offset)
{
  std::string name;
  // A name without a closing zero runs to the end of the file, where ReadAt throws.
  while (const char c = char(ReadAt<u8>(file, offset++)))
    name += c;
  return name;
}

std::vector<Program::Symbol> ReadSymbols(std::span<const u8> elf)
{
  constexpr u32 SECTION_SYMBOLS = 2;
  constexpr u32 SYMBOL_SIZE = 16;
  constexpr u8 DATA = 1, FUNCTION = 2;

  std::vector<Program::Symbol> symbols;
  const u32 headers = ReadAt<u32>(elf, 32);
  const u32 header_size = ReadAt<u16>(elf, 46);
  const u32 header_count = ReadAt<u16>(elf, 48);
  for (u32 i = 0; i < header_count; ++i)
  {
    const u64 header = headers + u64(i) * header_size;
    if (ReadAt<u32>(elf, header + 4) != SECTION_SYMBOLS)
      continue;
    // The field at 24 is the index of the section with the names, and the field at 16 of that
    // section's header is its offset in the file. Each symbol then holds an offset into those
    // names.
    const u64 names_header = headers + u64(ReadAt<u32>(elf, header + 24)) * header_size;
    const u64 names = ReadAt<u32>(elf, names_header + 16);
    const u64 first = ReadAt<u32>(elf, header + 16);
    const u64 end = first + ReadAt<u32>(elf, header + 20);
    // An incomplete entry at the end is ignored: 40 bytes give two symbols.
    for (u64 symbol = first; symbol + SYMBOL_SIZE <= end; symbol += SYMBOL_SIZE)
    {
      // The low four bits are the type; the upper ones hold the binding, so local and global
      // symbols are treated alike.
      const u8 type = ReadAt<u8>(elf, symbol + 12) & 15;
      if (type != DATA && type != FUNCTION)
        continue;
      symbols.push_back({.name = ReadName(elf, names + ReadAt<u32>(elf, symbol)),
                         .address = ReadAt<u32>(elf, symbol + 4),
                         .size = ReadAt<u32>(elf, symbol + 8),
                         .is_function = type == FUNCTION});
    }
  }
  return symbols;
}
}  // namespace

Program ReadProgram(std::span<const u8> elf)
{
  // 52 bytes is the size of the 32-bit header, so elf[4] and elf[5] can be read directly below.
  if (elf.size() < 52 || !std::equal(std::begin(MAGIC), std::end(MAGIC), elf.begin()))
    throw std::runtime_error("not an ELF file");
  if (elf[4] != CLASS_32_BITS || elf[5] != BIG_ENDIAN_DATA ||
      ReadAt<u16>(elf, 18) != MACHINE_POWERPC)
  {
    throw std::runtime_error("not a program for a 32-bit big-endian PowerPC");
  }
  if (ReadAt<u16>(elf, 16) != TYPE_EXECUTABLE)
    throw std::runtime_error("not a statically linked program with fixed addresses");

  Program program{
      .entry = ReadAt<u32>(elf, 24), .end = 0, .segments = {}, .symbols = ReadSymbols(elf)};
  const u32 headers = ReadAt<u32>(elf, 28);
  const u32 header_size = ReadAt<u16>(elf, 42);
  const u32 header_count = ReadAt<u16>(elf, 44);
  for (u32 i = 0; i < header_count; ++i)
  {
    const u64 header = headers + u64(i) * header_size;
    const u32 type = ReadAt<u32>(elf, header);
    if (type == SEGMENT_INTERPRETER)
      throw std::runtime_error("the program needs a dynamic linker; link it with -static");
    if (type != SEGMENT_LOAD)
      continue;
    const u32 offset = ReadAt<u32>(elf, header + 4);
    const u32 address = ReadAt<u32>(elf, header + 8);
    const u32 file_size = ReadAt<u32>(elf, header + 16);
    const u32 memory_size = ReadAt<u32>(elf, header + 20);
    // The second condition also keeps the resize below from cutting off bytes that were read from
    // the file.
    if (u64(offset) + file_size > elf.size() || file_size > memory_size)
      throw std::runtime_error("the ELF file is cut short");
    // Added in 64 bits, as an address near the top would wrap around to a small sum. A segment may
    // end exactly at RAM_SIZE.
    if (u64(address) + memory_size > RAM_SIZE)
    {
      throw std::runtime_error(fmt::format(
          "the program wants memory at {:#010x}; link it below {:#010x}", address, RAM_SIZE));
    }
    Program::Segment segment{address, {elf.begin() + offset, elf.begin() + offset + file_size}};
    // Fills the part that isn't in the file with zeros, as variables without an initial value
    // need: 0x100 bytes in the file and 0x180 in memory add 0x80 zeros.
    segment.data.resize(memory_size);
    // One past the highest byte of any segment, in whatever order they are listed.
    program.end = std::max(program.end, address + memory_size);
    program.segments.push_back(std::move(segment));
  }
  if (program.segments.empty())
    throw std::runtime_error("the program has nothing to load");
  return program;
}

Program ReadProgramFile(const std::string& path)
{
  std::string contents;
  if (!FileUtil::LoadFileContents(path, &contents))
    throw std::runtime_error("can't read " + path);
  // The segments and names are copied out of the view, so the Program outlives `contents`.
  return ReadProgram({reinterpret_cast<const u8*>(contents.data()), contents.size()});
}
}  // namespace Guest
