/*
 * Decodes x86 instructions one at a time, in 16-, 32- or 64-bit mode, into a form, a length, a
 * mnemonic and operand text. Prefixes and opcode bytes are read first, then a chain of tables
 * leads to the form, and the form's formatters print the operands while consuming the remaining
 * bytes. These steps share one read position and the decoded fields, so they must run in the byte
 * order of the instruction. ModRM is read on first demand, by a table choice or just before the
 * operands.
 */
#include "Walker.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include <fmt/core.h>

namespace HostX86
{
namespace
{
using D = HostX86Disassembler;
constexpr std::size_t MOST_PREFIXES = 14;

// Lists the formatters that do without ModRM, with null for an empty slot. A formatter missing
// from the list counts as needing the byte.
bool NeedsModRM(D::Formatter formatter)
{
  static constexpr D::Formatter WITHOUT[] = {
      nullptr, &D::AL,  &D::CL,   &D::AX,   &D::DX,   &D::EAX,  &D::RAX,  &D::RCX, &D::ES,
      &D::CS,  &D::SS,  &D::DS,   &D::FS,   &D::GS,   &D::Zb,   &D::Zw,   &D::Zd,  &D::Zq,
      &D::Ib,  &D::Iw,  &D::Id,   &D::Iq,   &D::I1,   &D::IwIb, &D::Jb,   &D::Jw,  &D::Jd,
      &D::Apw, &D::Apd, &D::sIbw, &D::sIbd, &D::sIbq, &D::Ob,   &D::sIdq, &D::Ow,  &D::Od,
      &D::Oq,  &D::Xb,  &D::Xw,   &D::Xd,   &D::Xq,   &D::Yb,   &D::Yw,   &D::Yd,  &D::Yq};
  return std::ranges::find(WITHOUT, formatter) == std::end(WITHOUT);
}
}  // namespace

Walker::Walker(int mode_bits, bool intel) : m_mode_bits(mode_bits)
{
  intel_syntax = intel;
  names = intel ? &INTEL_NAMES : &ATT_NAMES;
  memory_printer = static_cast<MemoryPrinter>(&Walker::PrintMemory);
}

// Takes W, R, X and B as bits 3 to 0 and turns R, X and B into 0 or 8, ready to be added to a
// three-bit register number. REX byte 4D gives W, R = 8, X = 0 and B = 8. Outside 64-bit mode W
// alone is kept, for table choices, without touching the operand size.
void Walker::SetExtensionBits(u8 wrxb)
{
  m_context.w = wrxb & 8;
  if (!m_decoded.is_64bit_mode)
    return;
  m_decoded.rex_w = m_context.w;
  m_context.rex_r = wrxb << 1 & 8;
  m_context.rex_x = wrxb << 2 & 8;
  m_decoded.rex_b = wrxb << 3 & 8;
}

// Of several segment overrides, or of F2 and F3, the last one wins. F0 is consumed but leaves no
// mark.
void Walker::ReadPrefixes()
{
  constexpr u8 SEGMENT_PREFIXES[] = {0x26, 0x2E, 0x36, 0x3E, 0x64, 0x65};
  for (; position < MOST_PREFIXES; Read(1))
  {
    const u8 byte = *input;
    if (const u8* segment = std::ranges::find(SEGMENT_PREFIXES, byte);
        segment != std::end(SEGMENT_PREFIXES))
      m_decoded.segment_override = u8(segment - SEGMENT_PREFIXES);
    else if (byte == 0x66)
      m_context.has_66 = true;
    else if (byte == 0x67)
      m_context.has_67 = true;
    else if (byte == 0xF2 || byte == 0xF3)
      m_context.prefix = byte == 0xF2 ? PREFIX_F2 : PREFIX_F3;
    else if (byte != 0xF0)
      break;
  }
  if (m_context.prefix == NO_PREFIX && m_context.has_66)
    m_context.prefix = PREFIX_66;
  if (m_decoded.is_64bit_mode && (*input & 0xF0) == 0x40)
  {
    m_decoded.has_rex = true;
    SetExtensionBits(u8(Read(1)));
  }

  // 66 flips the default: 16-bit code gets 32-bit operands with it, other code without it.
  m_decoded.operand_size_32 = m_decoded.rex_w || (m_mode_bits == 16) == m_context.has_66;
  m_decoded.address_size_64 = m_decoded.is_64bit_mode && !m_context.has_67;
  m_decoded.address_size_32 = m_decoded.is_64bit_mode || (m_mode_bits == 16) == m_context.has_67;
}

/// Null, with nothing read, where C4, C5 or 8F is an ordinary opcode or absent.
const OpcodeElement* Walker::ReadVEXAndOpcode()
{
  // C4 and C5 are also LES and LDS, and 8F is also POP. Outside 64-bit mode a second byte of C0 or
  // more marks VEX, because those loads have no register form; POP has zeros in the three bits
  // tested.
  const u8 escape = input[0];
  const bool is_xop = escape == 0x8F && (input[1] & 0x38) != 0;
  const bool is_vex = (escape & 0xFE) == 0xC4 && (m_decoded.is_64bit_mode || input[1] >= 0xC0);
  if (!is_xop && !is_vex)
    return nullptr;

  Read(1);
  // The short form implies the long one's second byte, and W = 0.
  const u8 rxb_map = escape == 0xC5 ? (*input & 0x80) | 0x61 : u8(Read(1));
  const u8 w_vvvv_l_pp = Read(1) & (escape == 0xC5 ? 0x7F : 0xFF);
  // R, X, B and vvvv are stored inverted. In C5 F8 77, F8 becomes E1 and 78, which gives no
  // extension bits, vvvv = 0, L = 0 and pp = 0, with opcode 77 in the first map.
  SetExtensionBits((w_vvvv_l_pp >> 4 & 8) | (~rxb_map >> 5 & 7));
  m_decoded.vvvv = ~w_vvvv_l_pp >> 3 & (m_decoded.is_64bit_mode ? 15 : 7);
  m_decoded.vector_length = w_vvvv_l_pp >> 2 & 1;
  m_context.prefix = MandatoryPrefix(w_vvvv_l_pp & 3);
  m_decoded.opcode = u8(Read(1));

  // VEX maps count from 1 and XOP maps from 8. A smaller number wraps round to a huge unsigned one
  // and fails the same test as one that is too large.
  const unsigned map = (rxb_map & 31u) - (is_xop ? 8 : 1);
  return map < 3 ? &(is_xop ? XOP_MAPS : VEX_MAPS)[map][m_decoded.opcode] : ALL_INVALID;
}

// Gives 0, 1 or 2 for 16, 32 or 64 bits, used as an offset into maps and tables laid out in that
// order.
int Walker::OperandSize() const
{
  return m_decoded.rex_w ? 2 : m_decoded.operand_size_32;
}

const OpcodeElement* Walker::ReadOpcode()
{
  if (const OpcodeElement* const element = ReadVEXAndOpcode())
    return element;

  const int pair = (m_decoded.is_64bit_mode ? LONG_16 : LEGACY_16) + OperandSize();
  m_decoded.opcode = u8(Read(1));
  if (m_decoded.opcode != 0x0F)
    return &ONE_BYTE_MAPS[pair][m_decoded.opcode];
  m_decoded.opcode = u8(Read(1));
  return &TWO_BYTE_MAPS[pair][m_decoded.opcode];
}

void Walker::NeedModRM()
{
  if (std::exchange(m_context.has_modrm, true))
    return;
  const u8 modrm = u8(Read(1));
  m_decoded.mod = modrm >> 6;
  m_decoded.reg = (modrm >> 3 & 7) + m_context.rex_r;
  m_decoded.rm = (modrm & 7) + m_decoded.rex_b;
}

/// Of the SIB byte and the displacement.
std::size_t Walker::AddressLength() const
{
  // The copy reads ahead and prints into a scratch buffer, so the position and output of this
  // object stay put.
  Walker scout = *this;
  char text[64];
  scout.output = text;
  scout.Qq(m_decoded);
  return scout.position - position;
}

// Follows one link of the table chain. The first switch holds the choices made without ModRM;
// reading ModRM before them could take a byte that belongs to the opcode.
const OpcodeElement* Walker::Choose(const OpcodeElement& element)
{
  const OpcodeElement* const table = element.table;
  switch (element.kind)
  {
    case ElementKind::ByThirdByte:
      return table + (m_decoded.opcode = u8(Read(1)));
    case ElementKind::ByOperandSize:
      return table + OperandSize();
    case ElementKind::ByW:
      return table + m_context.w;
    case ElementKind::By66Prefix:
      return m_context.prefix <= PREFIX_66 ? table + m_context.prefix : ALL_INVALID;
    case ElementKind::ByMandatoryPrefix:
    {
      // Before MOVBE, 66 has its ordinary meaning.
      const bool sets_size = m_context.prefix == PREFIX_66 && table->IsForm() &&
                             table->form->class_bits == Extension::MOVBE;
      return sets_size ? table : table + m_context.prefix;
    }
    default:
      break;
  }

  NeedModRM();
  const unsigned reg = m_decoded.reg & 7, rm = m_decoded.rm & 7;
  switch (element.kind)
  {
    case ElementKind::ByMod:
      return table + (m_decoded.mod != 3);
    case ElementKind::ByRm:
      return table + rm;
    case ElementKind::BySuffixByte:
      // This only peeks; Disassemble consumes the byte once the operands have read the address in
      // front of it.
      return table + input[AddressLength()];
    case ElementKind::X87Escape:
      // Each escape opcode has 64 register forms: D9 C9 has reg 1 and rm 1, hence entry 64 + 8 + 1
      // = 73.
      if (m_decoded.mod == 3)
        return &X87_REGISTER_FORMS[(m_decoded.opcode - 0xD8) * 64 + reg * 8 + rm];
      [[fallthrough]];
    default:
      return table + reg;
  }
}

const HostX86OpcodeEntry* Walker::FindForm()
{
  const OpcodeElement* element = ReadOpcode();
  while (!element->IsForm())
    element = Choose(*element);

  // Kept in the order of MandatoryPrefix. A form tied to another prefix than the one present ends
  // as entry 0, the invalid form.
  constexpr ElementKind KIND_FOR_PREFIX[] = {ElementKind::FormWithoutPrefix,
                                             ElementKind::FormWith66, ElementKind::FormWithF3,
                                             ElementKind::FormWithF2};
  const bool fits =
      element->kind == ElementKind::Form || element->kind == KIND_FOR_PREFIX[m_context.prefix];
  return fits ? element->form : &ALL_FORMS[0];
}

std::string Walker::FormatOperands(const HostX86OpcodeEntry& form)
{
  // ModRM precedes immediates in the code, so it must be taken before the first formatter runs.
  if (std::ranges::any_of(form.operands, NeedsModRM))
    NeedModRM();

  // The byte that names a fourth register lies behind the address, even where it is printed first.
  const bool is_read_late = form.operands[2] == &D::Lx || form.operands[2] == &D::Ldq;
  char texts[4][96] = {};
  for (const int i : {0, 1, is_read_late ? 3 : 2, is_read_late ? 2 : 3})
  {
    output = texts[i];
    if (form.operands[i])
      (this->*form.operands[i])(m_decoded);
  }

  std::string all;
  for (const char* const text : texts)
  {
    if (*text)
      all = all.empty() ? text : intel_syntax ? all + ", " + text : text + (", " + all);
  }
  output = nullptr;
  return all;
}

Walker::Line Walker::Disassemble(std::span<const u8> code, u64 at)
{
  // A copy, so that an instruction cut short reads zeros.
  u8 bytes[32] = {};
  std::memcpy(bytes, code.data(), std::min(code.size(), sizeof(bytes)));
  input = bytes;
  position = 0;
  address = at;
  m_decoded = {.is_64bit_mode = m_mode_bits == 64};
  m_context = {};

  ReadPrefixes();
  Line line{FindForm(), 0, {}, {}};
  line.mnemonic = intel_syntax ? line.form->intel_mnemonic : line.form->att_mnemonic;
  line.operands = FormatOperands(*line.form);
  if (line.form->class_bits == Extension::AMD_3DNOW && m_decoded.opcode == 0x0F)
    Read(1);
  // The only instruction whose name depends on the vector length.
  if (line.mnemonic == "vzeroupper" && m_decoded.vector_length == 1)
    line.mnemonic = "vzeroall";
  line.length = position;
  input = nullptr;
  return line;
}

std::string Walker::List(std::span<const u8> code)
{
  std::string listing;
  while (!code.empty())
  {
    const u64 at = reinterpret_cast<u64>(code.data());
    const Line line = Disassemble(code, at);
    listing += fmt::format("{:x}  {}\n", at, line.Text());
    // The length of a truncated last instruction counts padding zeros, so without the clamp the
    // step would pass the end.
    code = code.subspan(std::min(line.length, code.size()));
  }
  return listing;
}

void Walker::PrintMemory(Decoded instruction, unsigned size)
{
  std::string base, index;
  unsigned scale = 1, displacement_bytes = instruction.mod == 2 ? 4 : instruction.mod;
  const unsigned rm = instruction.rm & 7;
  if (!instruction.address_size_32)
  {
    const bool is_absolute = instruction.mod == 0 && rm == 6;
    base = is_absolute ? "" : names->address_pairs[rm];
    displacement_bytes = is_absolute ? 2 : instruction.mod;
  }
  else if (rm == 4)
  {
    const u8 sib = u8(Read(1));
    const unsigned number = (sib >> 3 & 7) + m_context.rex_x;
    scale = 1u << (sib >> 6);
    // Index 4 means none, yet 12 is a real register once X adds 8, and vector indices have no such
    // gap.
    if (size & VECTOR_INDEXED)
      index = names->vector_prefixes[(size & 15) - DQWORD] + std::to_string(number);
    else if (number != 4)
      index = AddressRegister(instruction, number);
    // Base 5 with mod 0 stands for no base and a four-byte displacement, whatever B says.
    if (instruction.mod == 0 && (sib & 7) == 5)
      displacement_bytes = 4;
    else
      base = AddressRegister(instruction, (sib & 7) + instruction.rex_b);
  }
  else if (instruction.mod == 0 && rm == 5)
  {
    base = !instruction.is_64bit_mode ? "" : intel_syntax ? "rip" : "%rip";
    displacement_bytes = 4;
  }
  else
  {
    base = AddressRegister(instruction, instruction.rm);
  }

  const std::string displacement =
      displacement_bytes ? fmt::format("{:+#x}", ReadSigned(displacement_bytes)) : "";
  std::string text;
  if (intel_syntax)
  {
    text = base + (index.empty() ? "" : fmt::format("+{}*{}", index, scale)) + displacement;
  }
  else
  {
    const std::string registers = base + (index.empty() ? "" : fmt::format(",{},{}", index, scale));
    text = displacement + (registers.empty() ? "" : "(" + registers + ")");
  }

  AppendSizePrefix(size);
  if (instruction.segment_override != DecodedInstruction::NO_OVERRIDE)
    AppendFormatted("%s:", names->segments[instruction.segment_override]);
  // Drops a leading sign when nothing stands before it: +rcx*4+0x10 becomes [rcx*4+0x10].
  AppendFormatted(intel_syntax ? "[%s]" : "%s", text.c_str() + text.starts_with('+'));
}
}  // namespace HostX86
