#pragma once

#include <array>

#include "Common/Types.h"

namespace HostX86
{
/// The names of one syntax.
struct RegisterNames
{
  std::array<const char*, 16> words, dwords, qwords, bytes_with_rex;
  std::array<const char*, 8> legacy_bytes, segments, address_pairs;
  std::array<const char*, 4> vector_prefixes;  // by vector length
};

extern const RegisterNames INTEL_NAMES;
extern const RegisterNames ATT_NAMES;

/// What a walker has read from the prefixes, the opcode and the ModRM byte.
struct DecodedInstruction
{
  static constexpr u8 NO_OVERRIDE = 255;

  bool is_64bit_mode = false;
  bool address_size_32 = false;
  bool address_size_64 = false;
  bool operand_size_32 = false;
  bool rex_w = false;
  bool has_rex = false;
  u8 rex_b = 0;  // 0 or 8
  u8 segment_override = NO_OVERRIDE;
  u8 opcode = 0;
  u8 vvvv = 0;
  u8 vector_length = 0;  // 0: 128 bits, 1: 256 bits
  u8 mod = 0;
  u8 reg = 0;  // with REX.R
  u8 rm = 0;   // with REX.B
};

/// The size of a memory operand. A vector's is `DQWORD` plus its length.
enum MemorySize : u8
{
  UNSIZED = 0,
  BYTE = 1,
  WORD = 2,
  DWORD = 3,
  QWORD = 4,
  TBYTE = 6,
  DQWORD = 7,
  QQWORD = 8,
  VECTOR_INDEXED = 0x80,  // a flag: the address of a gather
};

/// Prints the operands of x86 instructions. Whoever walks the tables of `OpcodeTables.h` sets up
/// the fields, brings the printer of ModRM addresses, and calls a form's formatters in order.
class HostX86Disassembler
{
public:
  using Decoded = const DecodedInstruction&;
  using Formatter = void (HostX86Disassembler::*)(Decoded);
  using MemoryPrinter = void (HostX86Disassembler::*)(Decoded, unsigned size);
  static constexpr u64 UNKNOWN_ADDRESS = ~u64{0};

  bool intel_syntax = true;
  bool hex_relative = false;  // branch displacements in hexadecimal
  bool show_size = true;      // "dword ptr ", in Intel syntax
  const RegisterNames* names = &INTEL_NAMES;
  u64 position = 0;  // bytes of the instruction read so far
  u64 address = UNKNOWN_ADDRESS;
  const u8* input = nullptr;
  char* output = nullptr;  // kept terminated; the owner provides room for the longest line
  MemoryPrinter memory_printer = nullptr;

  void Append(char character);
  [[gnu::format(printf, 2, 3)]] void AppendFormatted(const char* pattern, ...);
  void AppendSizePrefix(unsigned size);
  /// The next 1 to 8 bytes of the instruction, as a number.
  u64 Read(unsigned bytes);

  // The formatters, named by the operand codes of the opcode maps.
  // clang-format off

  // Fixed registers
  void AL(Decoded)  { AppendName(names->legacy_bytes[0]); }
  void CL(Decoded)  { AppendName(names->legacy_bytes[1]); }
  void AX(Decoded)  { AppendName(names->words[0]); }
  void DX(Decoded)  { AppendName(names->words[2]); }
  void EAX(Decoded) { AppendName(names->dwords[0]); }
  void RAX(Decoded) { AppendName(names->qwords[0]); }
  void RCX(Decoded) { AppendName(names->qwords[1]); }
  void ES(Decoded)  { AppendName(names->segments[0]); }
  void CS(Decoded)  { AppendName(names->segments[1]); }
  void SS(Decoded)  { AppendName(names->segments[2]); }
  void DS(Decoded)  { AppendName(names->segments[3]); }
  void FS(Decoded)  { AppendName(names->segments[4]); }
  void GS(Decoded)  { AppendName(names->segments[5]); }
  void ST0(Decoded) { AppendStackRegister(0); }

  // From ModRM.reg
  void Gb(Decoded i)  { AppendGeneral(i, BYTE, i.reg); }
  void Gw(Decoded i)  { AppendGeneral(i, WORD, i.reg); }
  void Gd(Decoded i)  { AppendGeneral(i, DWORD, i.reg); }
  void Gq(Decoded i)  { AppendGeneral(i, QWORD, i.reg); }
  void Gy(Decoded i)  { AppendGeneral(i, SizeByW(i), i.reg); }
  void Sw(Decoded i)  { AppendName(names->segments[i.reg & 7]); }
  void Cd(Decoded i)  { AppendNumbered("cr", i.reg); }
  void Dd(Decoded i)  { AppendNumbered("dr", i.reg); }
  void Pq(Decoded i)  { AppendNumbered("mm", i.reg & 7); }
  void Vx(Decoded i)  { AppendVector(i.vector_length, i.reg); }
  void Vdq(Decoded i) { AppendVector(0, i.reg); }

  // From the opcode, from VEX.vvvv, from the top of an immediate byte
  void Zb(Decoded i)  { AppendGeneral(i, BYTE, (i.opcode & 7) + i.rex_b); }
  void Zw(Decoded i)  { AppendGeneral(i, WORD, (i.opcode & 7) + i.rex_b); }
  void Zd(Decoded i)  { AppendGeneral(i, DWORD, (i.opcode & 7) + i.rex_b); }
  void Zq(Decoded i)  { AppendGeneral(i, QWORD, (i.opcode & 7) + i.rex_b); }
  void By(Decoded i)  { AppendGeneral(i, SizeByW(i), i.vvvv); }
  void Hx(Decoded i)  { AppendVector(i.vector_length, i.vvvv); }
  void Hdq(Decoded i) { AppendVector(0, i.vvvv); }
  void Lx(Decoded i)  { AppendVector(i.vector_length, ReadRegisterByte(i)); }
  void Ldq(Decoded i) { AppendVector(0, ReadRegisterByte(i)); }

  // From ModRM.rm, whatever mod says
  void Rd(Decoded i)  { AppendGeneral(i, DWORD, i.rm); }
  void Rq(Decoded i)  { AppendGeneral(i, QWORD, i.rm); }
  void Ry(Decoded i)  { AppendGeneral(i, SizeByW(i), i.rm); }
  void Nq(Decoded i)  { AppendNumbered("mm", i.rm & 7); }
  void Ux(Decoded i)  { AppendVector(i.vector_length, i.rm); }
  void STi(Decoded i) { AppendStackRegister(i.rm & 7); }

  // A register or memory
  void Eb(Decoded i)   { AppendGeneralOrMemory(i, BYTE, BYTE); }
  void Ew(Decoded i)   { AppendGeneralOrMemory(i, WORD, WORD); }
  void Ed(Decoded i)   { AppendGeneralOrMemory(i, DWORD, DWORD); }
  void Eq(Decoded i)   { AppendGeneralOrMemory(i, QWORD, QWORD); }
  void Ey(Decoded i)   { AppendGeneralOrMemory(i, SizeByW(i), SizeByW(i)); }
  void RdMb(Decoded i) { AppendGeneralOrMemory(i, DWORD, BYTE); }
  void RdMw(Decoded i) { AppendGeneralOrMemory(i, DWORD, WORD); }
  void Qd(Decoded i)   { i.mod == 3 ? Nq(i) : AppendMemory(i, DWORD); }
  void Qq(Decoded i)   { i.mod == 3 ? Nq(i) : AppendMemory(i, QWORD); }
  void UxMb(Decoded i) { AppendVectorOrMemory(i, BYTE); }
  void UxMw(Decoded i) { AppendVectorOrMemory(i, WORD); }
  void UxMd(Decoded i) { AppendVectorOrMemory(i, DWORD); }
  void UxMq(Decoded i) { AppendVectorOrMemory(i, QWORD); }
  void Wdq(Decoded i)  { AppendVectorOrMemory(i, DQWORD); }
  void Wx(Decoded i)   { AppendVectorOrMemory(i, DQWORD + i.vector_length); }

  // The same for instructions that widen or narrow a part of a vector
  void WHalf(Decoded i)       { AppendVectorOrMemory(i, i.vector_length ? DQWORD : QWORD); }
  void WQuarter(Decoded i)    { AppendVectorOrMemory(i, i.vector_length ? QWORD : DWORD); }
  void WEighth(Decoded i)     { AppendVectorOrMemory(i, i.vector_length ? DWORD : WORD); }
  void WDuplicated(Decoded i) { AppendVectorOrMemory(i, i.vector_length ? QQWORD : QWORD); }

  // Memory only
  void M(Decoded i)      { AppendMemory(i, UNSIZED); }
  void Mb(Decoded i)     { AppendMemory(i, BYTE); }
  void Mw(Decoded i)     { AppendMemory(i, WORD); }
  void Md(Decoded i)     { AppendMemory(i, DWORD); }
  void Mq(Decoded i)     { AppendMemory(i, QWORD); }
  void Mt(Decoded i)     { AppendMemory(i, TBYTE); }
  void Mdq(Decoded i)    { AppendMemory(i, DQWORD); }
  void Mx(Decoded i)     { AppendMemory(i, DQWORD + i.vector_length); }
  void VSIBx(Decoded i)  { AppendMemory(i, VECTOR_INDEXED + DQWORD + i.vector_length); }
  void VSIBdq(Decoded i) { AppendMemory(i, VECTOR_INDEXED + DQWORD); }

  // Immediates; those with an s are extended from their first size to their second
  void Ib(Decoded)   { AppendImmediate(1, 1); }
  void Iw(Decoded)   { AppendImmediate(2, 2); }
  void Id(Decoded)   { AppendImmediate(4, 4); }
  void Iq(Decoded)   { AppendImmediate(8, 8); }
  void sIbw(Decoded) { AppendImmediate(1, 2); }
  void sIbd(Decoded) { AppendImmediate(1, 4); }
  void sIbq(Decoded) { AppendImmediate(1, 8); }
  void sIdq(Decoded) { AppendImmediate(4, 8); }
  void I1(Decoded)   { AppendName(intel_syntax ? "1" : "$1"); }
  void IwIb(Decoded);

  // Branch targets and far pointers
  void Jb(Decoded i) { AppendRelative(1, i.is_64bit_mode ? 8 : i.operand_size_32 ? 4 : 2); }
  void Jw(Decoded)   { AppendRelative(2, 2); }
  void Jd(Decoded i) { AppendRelative(4, i.is_64bit_mode ? 8 : 4); }
  void Apw(Decoded)  { AppendFarPointer(2); }
  void Apd(Decoded)  { AppendFarPointer(4); }

  // Absolute offsets
  void Ob(Decoded i) { AppendOffset(i, BYTE); }
  void Ow(Decoded i) { AppendOffset(i, WORD); }
  void Od(Decoded i) { AppendOffset(i, DWORD); }
  void Oq(Decoded i) { AppendOffset(i, QWORD); }

  // String operands: DS:[rSI], ES:[rDI], DS:[rDI]
  void Xb(Decoded i)  { AppendString(i, BYTE, DataSegment(i), SOURCE_INDEX); }
  void Xw(Decoded i)  { AppendString(i, WORD, DataSegment(i), SOURCE_INDEX); }
  void Xd(Decoded i)  { AppendString(i, DWORD, DataSegment(i), SOURCE_INDEX); }
  void Xq(Decoded i)  { AppendString(i, QWORD, DataSegment(i), SOURCE_INDEX); }
  void Yb(Decoded i)  { AppendString(i, BYTE, EXTRA_SEGMENT, DESTINATION_INDEX); }
  void Yw(Decoded i)  { AppendString(i, WORD, EXTRA_SEGMENT, DESTINATION_INDEX); }
  void Yd(Decoded i)  { AppendString(i, DWORD, EXTRA_SEGMENT, DESTINATION_INDEX); }
  void Yq(Decoded i)  { AppendString(i, QWORD, EXTRA_SEGMENT, DESTINATION_INDEX); }
  void DIq(Decoded i) { AppendString(i, QWORD, DataSegment(i), DESTINATION_INDEX); }
  void DIx(Decoded i) { AppendString(i, DQWORD + i.vector_length, DataSegment(i), DESTINATION_INDEX); }
  // clang-format on

protected:
  /// The next bytes as a signed number.
  s64 ReadSigned(unsigned bytes);
  /// The name of a register in an address.
  const char* AddressRegister(Decoded instruction, unsigned number) const;

private:
  static constexpr unsigned EXTRA_SEGMENT = 0, DATA_SEGMENT = 3;
  static constexpr unsigned SOURCE_INDEX = 6, DESTINATION_INDEX = 7;

  static unsigned SizeByW(Decoded i) { return i.rex_w ? QWORD : DWORD; }
  static unsigned DataSegment(Decoded instruction);
  unsigned ReadRegisterByte(Decoded instruction);

  void AppendName(const char* name);
  void AppendHex(u64 value, unsigned bytes);
  void AppendNumbered(const char* file, unsigned number);
  void AppendStackRegister(unsigned number);
  void AppendGeneral(Decoded instruction, unsigned size, unsigned number);
  void AppendVector(unsigned length, unsigned number);
  void AppendMemory(Decoded instruction, unsigned size);
  void AppendGeneralOrMemory(Decoded instruction, unsigned register_size, unsigned memory_size);
  void AppendVectorOrMemory(Decoded instruction, unsigned size);
  void AppendImmediate(unsigned bytes, unsigned extended_bytes);
  void AppendRelative(unsigned bytes, unsigned pointer_bytes);
  void AppendFarPointer(unsigned offset_bytes);
  void AppendOffset(Decoded instruction, unsigned size);
  void AppendString(Decoded instruction, unsigned size, unsigned segment, unsigned index);
};
}  // namespace HostX86
