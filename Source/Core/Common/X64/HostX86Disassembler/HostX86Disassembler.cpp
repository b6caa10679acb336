/*
 * Turns decoded x86 operands into text, in Intel or AT&T syntax. The formatters in the header pass
 * a DecodedInstruction to the Append functions here, which write at `output` and move it forward.
 * Immediates, displacements and offsets are not decoded beforehand: they are taken from `input`
 * while printing, so formatters have to run in the order in which those bytes are encoded.
 * `position` advances with `input`, and branch targets are computed from it.
 */
#include "Common/X64/HostX86Disassembler/HostX86Disassembler.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace HostX86
{
// Each array is indexed by the register's encoded number, so the order is fixed. Question marks
// fill the numbers that have no register here.
const RegisterNames INTEL_NAMES{
    .words = {"ax", "cx", "dx", "bx", "sp", "bp", "si", "di", "r8w", "r9w", "r10w", "r11w", "r12w",
              "r13w", "r14w", "r15w"},
    .dwords = {"eax", "ecx", "edx", "ebx", "esp", "ebp", "esi", "edi", "r8d", "r9d", "r10d", "r11d",
               "r12d", "r13d", "r14d", "r15d"},
    .qwords = {"rax", "rcx", "rdx", "rbx", "rsp", "rbp", "rsi", "rdi", "r8", "r9", "r10", "r11",
               "r12", "r13", "r14", "r15"},
    .bytes_with_rex = {"al", "cl", "dl", "bl", "spl", "bpl", "sil", "dil", "r8b", "r9b", "r10b",
                       "r11b", "r12b", "r13b", "r14b", "r15b"},
    .legacy_bytes = {"al", "cl", "dl", "bl", "ah", "ch", "dh", "bh"},
    .segments = {"es", "cs", "ss", "ds", "fs", "gs", "??", "??"},
    .address_pairs = {"bx+si", "bx+di", "bp+si", "bp+di", "si", "di", "bp", "bx"},
    .vector_prefixes = {"xmm", "ymm", "???", "zmm"},
};

// The percent signs belong to the names, so a name must reach AppendFormatted as an argument, not
// as the pattern.
const RegisterNames ATT_NAMES{
    .words = {"%ax", "%cx", "%dx", "%bx", "%sp", "%bp", "%si", "%di", "%r8w", "%r9w", "%r10w",
              "%r11w", "%r12w", "%r13w", "%r14w", "%r15w"},
    .dwords = {"%eax", "%ecx", "%edx", "%ebx", "%esp", "%ebp", "%esi", "%edi", "%r8d", "%r9d",
               "%r10d", "%r11d", "%r12d", "%r13d", "%r14d", "%r15d"},
    .qwords = {"%rax", "%rcx", "%rdx", "%rbx", "%rsp", "%rbp", "%rsi", "%rdi", "%r8", "%r9", "%r10",
               "%r11", "%r12", "%r13", "%r14", "%r15"},
    .bytes_with_rex = {"%al", "%cl", "%dl", "%bl", "%spl", "%bpl", "%sil", "%dil", "%r8b", "%r9b",
                       "%r10b", "%r11b", "%r12b", "%r13b", "%r14b", "%r15b"},
    .legacy_bytes = {"%al", "%cl", "%dl", "%bl", "%ah", "%ch", "%dh", "%bh"},
    .segments = {"%es", "%cs", "%ss", "%ds", "%fs", "%gs", "%??", "%??"},
    .address_pairs = {"%bx,%si", "%bx,%di", "%bp,%si", "%bp,%di", "%si", "%di", "%bp", "%bx"},
    .vector_prefixes = {"%xmm", "%ymm", "%???", "%zmm"},
};

void HostX86Disassembler::Append(char character)
{
  *output++ = character;
  *output = '\0';
}

void HostX86Disassembler::AppendFormatted(const char* pattern, ...)
{
  std::va_list arguments;
  va_start(arguments, pattern);
  // The returned count leaves out the terminator, so `output` ends up on it and the next text
  // overwrites it.
  output += std::vsprintf(output, pattern, arguments);
  va_end(arguments);
}

void HostX86Disassembler::AppendSizePrefix(unsigned size)
{
  static constexpr const char* PREFIXES[16] = {nullptr,      "byte ptr ",   "word ptr ",
                                               "dword ptr ", "qword ptr ",  nullptr,
                                               "tbyte ptr ", "dqword ptr ", "qqword ptr "};
  // The mask drops the VECTOR_INDEXED flag: 0x87 becomes 7, "dqword ptr ". Sizes without a name
  // print nothing.
  if (intel_syntax && show_size && PREFIXES[size & 15])
    AppendName(PREFIXES[size & 15]);
}

u64 HostX86Disassembler::Read(unsigned bytes)
{
  // Starting from zero extends short reads with zeros, as the bytes land at the low end.
  u64 value = 0;
  std::memcpy(&value, input, bytes);
  input += bytes;
  position += bytes;
  return value;
}

s64 HostX86Disassembler::ReadSigned(unsigned bytes)
{
  // Moves the sign bit to the top, then shifts it back down arithmetically. The byte 0xFE becomes
  // 0xFE00000000000000 and then -2. `bytes` must be 1 to 8, since a shift by 64 is undefined.
  const unsigned unused = 64 - 8 * bytes;
  return s64(Read(bytes) << unused) >> unused;
}

unsigned HostX86Disassembler::ReadRegisterByte(Decoded instruction)
{
  // The register is in the top four bits; outside 64-bit mode only eight exist. 0xC0 gives 12 in
  // 64-bit mode and 4 elsewhere.
  return Read(1) >> 4 & (instruction.is_64bit_mode ? 15 : 7);
}

const char* HostX86Disassembler::AddressRegister(Decoded instruction, unsigned number) const
{
  if (instruction.address_size_64)
    return names->qwords[number];
  return instruction.address_size_32 ? names->dwords[number] : names->words[number];
}

unsigned HostX86Disassembler::DataSegment(Decoded instruction)
{
  const bool is_overridden = instruction.segment_override != DecodedInstruction::NO_OVERRIDE;
  return is_overridden ? instruction.segment_override : DATA_SEGMENT;
}

void HostX86Disassembler::AppendName(const char* name)
{
  AppendFormatted("%s", name);
}

void HostX86Disassembler::AppendHex(u64 value, unsigned bytes)
{
  // Cuts off the sign extension above the wanted width: -1 in 1 byte prints as 0xff, in 4 bytes as
  // 0xffffffff.
  AppendFormatted("0x%0*llx", int(2 * bytes), value & (~0ull >> (64 - 8 * bytes)));
}

void HostX86Disassembler::AppendNumbered(const char* file, unsigned number)
{
  AppendFormatted(intel_syntax ? "%s%u" : "%%%s%u", file, number);
}

void HostX86Disassembler::AppendStackRegister(unsigned number)
{
  AppendFormatted(intel_syntax ? "st(%d)" : "%%st(%d)", int(number));
}

void HostX86Disassembler::AppendGeneral(Decoded instruction, unsigned size, unsigned number)
{
  // Byte registers 4 to 7 are ah to bh without a REX prefix, but spl to dil with one, even if none
  // of its bits are set. Numbers 0 to 3 are the same in both lists.
  if (size == BYTE && (number < 4 || instruction.has_rex))
    AppendName(names->bytes_with_rex[number]);
  else if (size == BYTE)
    AppendName(names->legacy_bytes[number & 7]);
  else
    AppendName((size == WORD    ? names->words
                : size == DWORD ? names->dwords
                                : names->qwords)[number]);
}

void HostX86Disassembler::AppendVector(unsigned length, unsigned number)
{
  AppendFormatted("%s%u", names->vector_prefixes[length], number);
}

void HostX86Disassembler::AppendMemory(Decoded instruction, unsigned size)
{
  // With mod 3 the rm field names a register, so a form that needs memory has no address to print.
  if (instruction.mod == 3)
    AppendName("(bad)");
  else
    (this->*memory_printer)(instruction, size);
}

// The two sizes differ for forms such as RdMb, which name a 32-bit register but access one byte of
// memory.
void HostX86Disassembler::AppendGeneralOrMemory(Decoded instruction, unsigned register_size,
                                                unsigned memory_size)
{
  if (instruction.mod == 3)
    AppendGeneral(instruction, register_size, instruction.rm);
  else
    AppendMemory(instruction, memory_size);
}

// QQWORD minus DQWORD is 1, the index of the ymm prefix.
void HostX86Disassembler::AppendVectorOrMemory(Decoded instruction, unsigned size)
{
  // An operand of up to 128 bits lies in an XMM register, however long the others are.
  if (instruction.mod == 3)
    AppendVector(size > DQWORD ? size - DQWORD : 0, instruction.rm);
  else
    AppendMemory(instruction, size);
}

void HostX86Disassembler::AppendImmediate(unsigned bytes, unsigned extended_bytes)
{
  if (!intel_syntax)
    Append('$');
  // Extends the sign first, then cuts to the printed width: the byte 0x80 prints as 0xffffff80 for
  // sIbd but as 0x80 for Ib.
  AppendHex(u64(ReadSigned(bytes)), extended_bytes);
}

void HostX86Disassembler::IwIb(Decoded)
{
  // The bytes are read in encoded order for both syntaxes; only the printing order differs.
  // Separate statements matter, because the evaluation order of function arguments is unspecified.
  const unsigned frame_size = unsigned(Read(2));
  const unsigned nesting = unsigned(Read(1));
  if (intel_syntax)
    AppendFormatted("0x%04x, 0x%02x", frame_size, nesting);
  else
    AppendFormatted("$0x%02x, $0x%04x", nesting, frame_size);
}

void HostX86Disassembler::AppendRelative(unsigned bytes, unsigned pointer_bytes)
{
  const s64 displacement = ReadSigned(bytes);
  if (hex_relative)
  {
    // The plus sign is fixed here, so -2 with 4-byte pointers prints as ".+0xfffffffe", while the
    // decimal form prints ".-2".
    AppendName(".+");
    AppendHex(u64(displacement), pointer_bytes);
  }
  else
  {
    AppendFormatted(".%+d", int(displacement));
  }

  if (address == UNKNOWN_ADDRESS)
    return;
  // The displacement has been read by now, so `position` is the length of the instruction up to
  // its end. For the bytes EB FE it is 2, and 2 - 2 = 0 leads back to the instruction itself.
  const u64 distance = position + u64(displacement);
  AppendName(" (");
  AppendHex(address + (pointer_bytes == 2 ? u16(distance) : distance), pointer_bytes == 8 ? 8 : 4);
  Append(')');
}

void HostX86Disassembler::AppendFarPointer(unsigned offset_bytes)
{
  // The offset is encoded before the selector but printed after it: 34 12 78 56 gives
  // "0x5678:1234".
  const unsigned offset = unsigned(Read(offset_bytes));
  const unsigned selector = unsigned(Read(2));
  AppendFormatted(offset_bytes == 2 ? "0x%04x:%04x" : "0x%04x:%08x", selector, offset);
}

void HostX86Disassembler::AppendOffset(Decoded instruction, unsigned size)
{
  // The address size sets how many bytes are read; the operand size only affects the prefix.
  const unsigned bytes = instruction.address_size_64 ? 8 : instruction.address_size_32 ? 4 : 2;
  AppendSizePrefix(size);
  AppendFormatted("%s:", names->segments[DataSegment(instruction)]);
  AppendHex(Read(bytes), bytes);
}

// The caller chooses the segment, because an override applies to the operands that use DataSegment
// but not to those in ES.
void HostX86Disassembler::AppendString(Decoded instruction, unsigned size, unsigned segment,
                                       unsigned index)
{
  AppendSizePrefix(size);
  AppendFormatted(intel_syntax ? "%s:[%s]" : "%s:(%s)", names->segments[segment],
                  AddressRegister(instruction, index));
}
}  // namespace HostX86
