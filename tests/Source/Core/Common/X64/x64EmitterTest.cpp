/*
 * Tests the x64 emitter by having a disassembler read back what it wrote, and by comparing exact
 * bytes, alerts and results. The X64Encodings tests walk through widths, registers and addressing
 * forms and queue the expected text beside each emitted instruction; the comparison happens in
 * TearDown, which is why their bodies hold no assertions. The X64Emitter tests cover the choice of
 * sequences, refusals, the end of the region and real calls into host code. What the emitter picks
 * depends on the processor features in force, which the fixture and two of those tests set.
 */
#include "Common/X64/x64Emitter.h"

#include <bit>
#include <functional>
#include <vector>

#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include "AlertRecorder.h"
#include "Common/CPUInfo.h"
#include "Common/Memory/ExecutableMemory.h"
#include "Common/X64/GeneratedCode.h"
#include "HostObjdump.h"

using namespace X64;
using testing::HasSubstr;

namespace
{
using E = X64Emitter;
using Op = const X64Operand&;

/// Those that REX and SIB treat specially, and one plain register of each half.
constexpr X64Reg REGISTERS[] = {RAX, RSP, RBP, R8, R12, R13};
constexpr int VECTOR = 128, WIDE_VECTOR = 256;

Common::CPUInfo ProcessorWith(bool extensions)
{
  Common::CPUInfo info;
  info.has_sse3 = info.has_ssse3 = info.has_sse41 = info.has_lzcnt = info.has_bmi1 = info.has_bmi2 =
      info.has_avx = info.has_fma = info.bMOVBE = extensions;
  return info;
}

// Spells a register as objdump does in Intel syntax. Vector names use the low four bits of the
// number, so RBP, which is 5, gives xmm5 at 128 bits; this relies on XMM0 and YMM0 being multiples
// of 16. Byte registers 4 to 7 are spl to dil, not ah to bh, which is why RSP and RBP are worth
// testing at 8 bits.
std::string Name(int bits, u32 reg)
{
  if (bits >= VECTOR)
    return fmt::format("{}mm{}", bits == VECTOR ? 'x' : 'y', reg & 15);
  if (reg >= R8)
    return fmt::format("r{}{}", reg, bits == 8 ? "b" : bits == 16 ? "w" : bits == 32 ? "d" : "");
  constexpr const char* BYTES[] = {"al", "cl", "dl", "bl", "spl", "bpl", "sil", "dil"};
  constexpr const char* WORDS[] = {"ax", "cx", "dx", "bx", "sp", "bp", "si", "di"};
  return bits == 8 ? BYTES[reg]
                   : (bits == 16   ? ""
                      : bits == 32 ? "e"
                                   : "r") +
                         std::string(WORDS[reg]);
}

// Cuts the value to its width, as objdump prints immediates: -0x81 gives 0x7f at 8 bits, 0xff7f at
// 16 and 0xffffffffffffff7f at 64. The width must be 1 to 64, or the shift is undefined.
std::string Hex(int bits, s64 value)
{
  return fmt::format("{:#x}", u64(value) & (~0ull >> (64 - bits)));
}

// 64-bit operations get 32 bits here, which the processor sign-extends; Hex shows the same value
// at full width.
X64Operand Immediate(int bits, s64 value)
{
  return bits == 8 ? Imm8(u8(value)) : bits == 16 ? Imm16(u16(value)) : Imm32(u32(value));
}

/// An operand, and how `objdump` spells it.
struct Spelt
{
  X64Operand operand;
  std::string text;
};

/// Collects instructions with the text that each should read as, and has `objdump` judge them.
class X64Encodings : public testing::Test
{
protected:
  // Queues the text for one instruction. Calls must pair one to one with emitted instructions and
  // in the same order, but a call may come just before its instruction, since nothing is compared
  // yet.
  template <typename... Args>
  void Expect(fmt::format_string<Args...> pattern, Args&&... args)
  {
    m_expected.push_back(fmt::format(pattern, std::forward<Args>(args)...));
  }

  void TearDown() override
  {
    ASSERT_FALSE(e.HasOverflowed());
    EXPECT_EQ(m_alerts.Take(), "");
    // The bytes are listed as if they began at address 0, which is why the targets expected below
    // are offsets into m_code.
    const auto listing = HostObjdump({m_code.data(), e.GetCursor()});
    auto expected = m_expected.begin();
    for (auto [offset, text] : listing)
    {
      if (text.starts_with("rex.W") && text.find(" push ") != std::string::npos)
        text.erase(0, text.find("push"));  // W says nothing new there, and is shown for that
      // The displacement to a fixed target differs with each instruction's place, so the target
      // from objdump's remark replaces it: [rip+0x3a] followed by # 0x40 becomes [0x40], the text
      // that Places expects.
      if (const std::size_t rip = text.find("rip"); rip != std::string::npos)
      {
        const std::size_t comment = text.find(" # ");
        const std::string target = text.substr(comment + 3);
        text.erase(comment).replace(rip, text.find(']') - rip, target);
      }
      // Both assertions stop at the first difference, as one missing or extra instruction would
      // shift the ones after it.
      ASSERT_NE(expected, m_expected.end()) << text;
      ASSERT_EQ(text, *expected++);
    }
    EXPECT_EQ(expected, m_expected.end());
  }

  /// Every way to address `bits` of memory; 0 has no size.
  std::vector<Spelt> Places(int bits) const
  {
    constexpr const char* SIZES[] = {"BYTE", "WORD", "DWORD", "QWORD", "XMMWORD", "YMMWORD"};
    const std::string size =
        bits ? SIZES[std::countr_zero(u32(bits)) - 3] + std::string(" PTR ") : "";
    std::vector<Spelt> places{{X64Operand::RipRelative(m_code.data() + 0x40), size + "[0x40]"}};
    // Carried across the bases, so the twelve base and index pairs use each of 2, 4, 8 and 1 three
    // times without multiplying the cases.
    int scale = 1;
    for (const X64Reg base : REGISTERS)
    {
      const std::string name = Name(64, base);
      // RBP and R13 share the low bits 101, which without a displacement mean no base or a
      // RIP-relative address. Such a base therefore gets a zero displacement, and objdump shows
      // it.
      const char* const zero = (base & 7) == RBP ? "+0x0" : "";
      places.push_back({X64Operand::AtRegister(base), size + "[" + name + zero + "]"});
      // -0x80 is the lowest displacement that fits a signed byte; 0x80 is the first that needs
      // four bytes.
      places.push_back({Mem(base, -0x80), size + "[" + name + "-0x80]"});
      places.push_back({Mem(base, 0x80), size + "[" + name + "+0x80]"});
      for (const X64Reg index : {RBP, R12})
      {
        scale = scale == 8 ? 1 : 2 * scale;
        places.push_back({Mem(base, index, scale),
                          fmt::format("{}[{}+{}*{}{}]", size, name, Name(64, index), scale, zero)});
      }
    }
    // Without a base the encoding has a four-byte displacement, so even 0 is printed.
    places.push_back({X64Operand::IndexOnly(RCX, 4, 0x10), size + "[rcx*4+0x10]"});
    places.push_back({X64Operand::IndexOnly(R13, 8, 0), size + "[r13*8+0x0]"});
    return places;
  }

  // Scalar vector instructions read less memory than a register holds, hence the second width.
  // There 0 means the same width as the register, not the sizeless memory of Places(0).
  std::vector<Spelt> RegistersAndPlaces(int register_bits, int memory_bits = 0) const
  {
    std::vector<Spelt> operands = Places(memory_bits ? memory_bits : register_bits);
    for (const X64Reg reg : REGISTERS)
      operands.push_back({Reg(reg), Name(register_bits, reg)});
    return operands;
  }

  std::size_t Offset() const { return e.GetCursor() - m_code.data(); }

  // Must be declared before the emitter, which takes pointers into it when it is constructed.
  // Resizing it later would leave those dangling.
  std::vector<u8> m_code = std::vector<u8>(1 << 20);
  X64Emitter e{m_code.data(), m_code.data() + m_code.size()};

private:
  Common::ScopedCPUInfo m_processor{ProcessorWith(true)};
  AlertRecorder m_alerts;
  std::vector<std::string> m_expected;
};

// Pairs a mnemonic with a member function. The argument types also pick the overload where a name
// has several: IMUL appears with one operand in singles and with two in plain.
template <typename... Args>
struct Method
{
  const char* name;
  void (X64Emitter::*emit)(Args...);
  int memory_bits = VECTOR;
};

TEST_F(X64Encodings, TwoOperands)
{
  const Method<int, Op, Op> methods[] = {{"add", &E::ADD},   {"adc", &E::ADC},  {"sub", &E::SUB},
                                         {"sbb", &E::SBB},   {"and", &E::AND},  {"or", &E::OR},
                                         {"xor", &E::XOR},   {"cmp", &E::CMP},  {"mov", &E::MOV},
                                         {"test", &E::TEST}, {"xchg", &E::XCHG}};
  for (const auto& [name, emit, unused] : methods)
  {
    // TEST and XCHG have a single direction in machine code, with the rm operand printed first, so
    // swapping the arguments does not change the text.
    const bool is_symmetric = emit == &E::TEST || emit == &E::XCHG;
    for (const int bits : {8, 16, 32, 64})
    {
      for (const auto& [rm, text] : RegistersAndPlaces(bits))
      {
        for (const X64Reg reg : REGISTERS)
        {
          (e.*emit)(bits, Reg(reg), rm);
          is_symmetric ? Expect("{} {},{}", name, text, Name(bits, reg))
                       : Expect("{} {},{}", name, Name(bits, reg), text);
          if (rm.IsMemory())
          {
            (e.*emit)(bits, rm, Reg(reg));
            Expect("{} {},{}", name, text, Name(bits, reg));
          }
        }
        if (emit == &E::XCHG)
          continue;
        // At 16 to 64 bits, -1 and -0x80 fit the sign-extended byte form that the arithmetic
        // operations have, while -0x81 needs the long one.
        for (const s64 value : {-1, -0x80, -0x81})
        {
          (e.*emit)(bits, rm, Immediate(bits, value));
          Expect("{} {},{}", name, text, Hex(bits, value));
        }
      }
    }
  }
}

TEST_F(X64Encodings, ShiftsBitTestsAndSingleOperands)
{
  const Method<int, Op, Op> shifts[] = {
      {"rol", &E::ROL}, {"ror", &E::ROR}, {"shl", &E::SHL}, {"shr", &E::SHR}, {"sar", &E::SAR}};
  const Method<int, Op, Op> bit_tests[] = {{"bt", &E::BT}, {"bts", &E::BTS}, {"btr", &E::BTR}};
  const Method<int, Op> singles[] = {{"not", &E::NOT},   {"neg", &E::NEG}, {"mul", &E::MUL},
                                     {"imul", &E::IMUL}, {"div", &E::DIV}, {"idiv", &E::IDIV}};
  for (const int bits : {8, 16, 32, 64})
  {
    for (const auto& [rm, text] : RegistersAndPlaces(bits))
    {
      for (const auto& m : singles)
      {
        (e.*m.emit)(bits, rm);
        Expect("{} {}", m.name, text);
      }
      for (const auto& m : shifts)
      {
        // A shift by 1 has an opcode of its own, which objdump prints with a plain 1. Other
        // constants carry a byte, and a variable count has to be in CL.
        for (const Spelt& count : {Spelt{Imm8(1), "1"}, {Imm8(3), "0x3"}, {Reg(CL), "cl"}})
        {
          (e.*m.emit)(bits, rm, count.operand);
          Expect("{} {},{}", m.name, text, count.text);
        }
      }
      // SETcc writes a single byte, and BT, BTS and BTR have no byte form.
      if (bits == 8)
      {
        e.SETcc(CC::NE, rm);
        Expect("setne {}", text);
        continue;
      }
      for (const auto& m : bit_tests)
      {
        for (const Spelt& index :
             {Spelt{Imm8(5), "0x5"}, {Reg(RBP), Name(bits, RBP)}, {Reg(R12), Name(bits, R12)}})
        {
          (e.*m.emit)(bits, rm, index.operand);
          Expect("{} {},{}", m.name, text, index.text);
        }
      }
    }
  }
}

TEST_F(X64Encodings, RegisterDestinations)
{
  const Method<int, X64Reg, Op> plain[] = {
      {"bsr", &E::BSR}, {"lzcnt", &E::LZCNT}, {"imul", &E::IMUL}};
  const Method<int, X64Reg, Op, X64Reg> bmi[] = {
      {"bextr", &E::BEXTR}, {"sarx", &E::SARX}, {"shlx", &E::SHLX}, {"shrx", &E::SHRX}};
  for (const int bits : {16, 32, 64})
  {
    for (const X64Reg reg : REGISTERS)
    {
      const std::string dst = Name(bits, reg);
      for (const auto& [rm, text] : RegistersAndPlaces(bits))
      {
        for (const auto& m : plain)
        {
          (e.*m.emit)(bits, reg, rm);
          Expect("{} {},{}", m.name, dst, text);
        }
        for (const s64 factor : {-3, 500})
        {
          e.IMUL(bits, reg, rm, Immediate(bits, factor));
          Expect("imul {},{},{}", dst, text, Hex(bits, factor));
        }
        e.CMOVcc(bits, reg, rm, CC::LE);
        Expect("cmovle {},{}", dst, text);
        if (bits == 16)
          continue;
        for (const auto& m : bmi)
        {
          (e.*m.emit)(bits, reg, rm, R9);
          Expect("{} {},{},{}", m.name, dst, text, Name(bits, R9));
        }
        e.ANDN(bits, reg, RCX, rm);
        Expect("andn {},{},{}", dst, Name(bits, RCX), text);
        e.RORX(bits, reg, rm, 7);
        Expect("rorx {},{},0x7", dst, text);
      }

      for (int from = 8; from < bits; from *= 2)
      {
        for (const auto& [rm, text] : RegistersAndPlaces(from))
        {
          e.MOVSX(bits, from, reg, rm);
          Expect("{} {},{}", from == 32 ? "movsxd" : "movsx", dst, text);
          // Writing a 32-bit register clears its upper half, so zero extension to 64 bits names
          // the 32-bit register, and from 32 bits a plain mov does the job.
          e.MOVZX(bits, from, reg, rm);
          Expect("{} {},{}", from == 32 ? "mov" : "movzx", Name(std::min(bits, 32), reg), text);
        }
      }
      for (const auto& [place, text] : Places(0))
      {
        e.LEA(bits, reg, place);
        Expect("lea {},{}", dst, text);
      }
      for (const auto& [place, text] : Places(bits))
      {
        e.StoreByteSwapped(bits, place, reg);
        Expect("movbe {},{}", text, dst);
        if (bits == 16)
          continue;
        e.LoadByteSwapped(bits, reg, place);
        Expect("movbe {},{}", dst, text);
      }
      // BSWAP has no defined 16-bit result; rotating by 8 swaps the two bytes instead, as in
      // 0x1234 to 0x3412.
      e.BSWAP(bits, reg);
      bits == 16 ? Expect("rol {},0x8", dst) : Expect("bswap {}", dst);
    }
  }
}

TEST_F(X64Encodings, StackAndJumps)
{
  for (const auto& [rm, text] : RegistersAndPlaces(64))
  {
    e.CALLptr(rm);
    Expect("call {}", text);
    e.JMPptr(rm);
    Expect("jmp {}", text);
    e.PUSH(64, rm);
    Expect("push {}", text);
    if (rm.IsSimpleReg())
    {
      e.POP(64, rm);
      Expect("pop {}", text);
    }
  }
  // The width here is that of the immediate: 8 and 32 bits are extended to a 64-bit push, while
  // pushw stores two bytes.
  for (const int bits : {8, 16, 32})
  {
    e.PUSH(bits, Immediate(bits, 0x12));
    Expect("{} 0x12", bits == 16 ? "pushw" : "push");
  }

  // Indexed by the condition's four-bit code in the opcode, in which the lowest bit negates: 4 is
  // e and 5 is ne.
  constexpr const char* CONDITIONS[] = {"o", "no", "b", "ae", "e", "ne", "be", "a",
                                        "s", "ns", "p", "np", "l", "ge", "le", "g"};
  // Measured from the start of the jump. A short one is 2 bytes long, so 0x81 leaves a
  // displacement of 0x7F and -0x7E leaves -0x80, the limits of a signed byte; 0x82 and -0x7F lie
  // one beyond and need the near form.
  for (const int distance : {0x81, 0x82, -0x7E, -0x7F})
  {
    // Queued before the jump is written, because Offset has to be that of its first byte.
    Expect("jmp {:#x}", Offset() + distance);
    e.JMP(e.GetCursor() + distance);
    Expect("call {:#x}", Offset() + distance);
    e.CALL(e.GetCursor() + distance);
    for (u8 condition = 0; condition < 16; ++condition)
    {
      Expect("j{} {:#x}", CONDITIONS[condition], Offset() + distance);
      e.J_CC(HostCondition(condition), e.GetCursor() + distance);
    }
  }

  // Braces evaluate their elements from left to right, so the jumps lie in the listed order and
  // the names below can follow it.
  const PendingJump jumps[] = {e.J(), e.J(Jump::Near), e.J_CC(CC::S), e.J_CC(CC::S, Jump::Near),
                               e.CALLPending()};
  for (const PendingJump& jump : jumps)
    e.SetJumpTarget(jump);
  for (const char* name : {"jmp", "jmp", "js", "js", "call"})
    Expect("{} {:#x}", name, Offset());
}

// The numbers in REGISTERS double as vector registers 0, 4, 5, 8, 12 and 13, so the same operand
// lists serve here with other names.
TEST_F(X64Encodings, Vectors)
{
  // The third field narrows the memory operand where the instruction reads fewer than 128 bits:
  // ADDSD loads 64 and CVTSS2SD loads 32.
  const Method<X64Reg, Op> legacy[] = {{"addpd", &E::ADDPD},
                                       {"addsd", &E::ADDSD, 64},
                                       {"subpd", &E::SUBPD},
                                       {"subsd", &E::SUBSD, 64},
                                       {"mulpd", &E::MULPD},
                                       {"mulsd", &E::MULSD, 64},
                                       {"divpd", &E::DIVPD},
                                       {"divsd", &E::DIVSD, 64},
                                       {"minsd", &E::MINSD, 64},
                                       {"mulps", &E::MULPS},
                                       {"mulss", &E::MULSS, 32},
                                       {"maxps", &E::MAXPS},
                                       {"maxss", &E::MAXSS, 32},
                                       {"minps", &E::MINPS},
                                       {"minss", &E::MINSS, 32},
                                       {"andpd", &E::ANDPD},
                                       {"andnpd", &E::ANDNPD},
                                       {"orpd", &E::ORPD},
                                       {"xorpd", &E::XORPD},
                                       {"xorps", &E::XORPS},
                                       {"ucomisd", &E::UCOMISD, 64},
                                       {"ucomiss", &E::UCOMISS, 32},
                                       {"unpckhpd", &E::UNPCKHPD},
                                       {"unpcklpd", &E::UNPCKLPD},
                                       {"unpcklps", &E::UNPCKLPS},
                                       {"cvtdq2ps", &E::CVTDQ2PS},
                                       {"cvtpd2dq", &E::CVTPD2DQ},
                                       {"cvtpd2ps", &E::CVTPD2PS},
                                       {"cvtps2pd", &E::CVTPS2PD, 64},
                                       {"cvtsd2ss", &E::CVTSD2SS, 64},
                                       {"cvtss2sd", &E::CVTSS2SD, 32},
                                       {"cvttpd2dq", &E::CVTTPD2DQ},
                                       {"cvttps2dq", &E::CVTTPS2DQ},
                                       {"movaps", &E::MOVAPS},
                                       {"movsd", &E::MOVSD, 64},
                                       {"movddup", &E::MOVDDUP, 64},
                                       {"packssdw", &E::PACKSSDW},
                                       {"packsswb", &E::PACKSSWB},
                                       {"packuswb", &E::PACKUSWB},
                                       {"paddq", &E::PADDQ},
                                       {"pand", &E::PAND},
                                       {"pxor", &E::PXOR},
                                       {"punpcklbw", &E::PUNPCKLBW},
                                       {"punpcklwd", &E::PUNPCKLWD},
                                       {"pshufb", &E::PSHUFB},
                                       {"blendvpd", &E::BLENDVPD},
                                       {"packusdw", &E::PACKUSDW},
                                       {"pmovsxbd", &E::PMOVSXBD, 32},
                                       {"pmovsxwd", &E::PMOVSXWD, 64},
                                       {"pmovzxbd", &E::PMOVZXBD, 32},
                                       {"pmovzxwd", &E::PMOVZXWD, 64},
                                       {"ptest", &E::PTEST}};
  const Method<X64Reg, Op, u8> with_byte[] = {{"cmppd", &E::CMPPD},
                                              {"cmpsd", &E::CMPSD, 64},
                                              {"shufpd", &E::SHUFPD},
                                              {"pshuflw", &E::PSHUFLW}};
  const Method<X64Reg, Op> from_general[] = {
      {"cvtsi2ss", &E::CVTSI2SS, 32}, {"movd", &E::MOVD, 32}, {"movq", &E::MOVQ, 64}};
  const Method<Op, X64Reg> to_general[] = {{"movd", &E::MOVD, 32}, {"movq", &E::MOVQ, 64}};
  const Method<X64Reg, Op> to_integer[] = {{"cvtss2si", &E::CVTSS2SI},
                                           {"cvttss2si", &E::CVTTSS2SI}};
  // movaps and movsd also stand in the loading table, but the argument types here choose the
  // overload that writes to the rm operand, which may itself be a register.
  const Method<Op, X64Reg> stores[] = {
      {"movaps", &E::MOVAPS}, {"movsd", &E::MOVSD, 64}, {"vmovaps", &E::VMOVAPS}};

  for (const X64Reg reg : REGISTERS)
  {
    const std::string xmm = Name(VECTOR, reg);
    for (const auto& m : legacy)
    {
      for (const auto& [rm, text] : RegistersAndPlaces(VECTOR, m.memory_bits))
      {
        (e.*m.emit)(reg, rm);
        // BLENDVPD takes its mask from xmm0 implicitly, and objdump prints it.
        Expect("{} {},{}{}", m.name, xmm, text, m.emit == &E::BLENDVPD ? ",xmm0" : "");
      }
    }
    for (const auto& m : with_byte)
    {
      for (const auto& [rm, text] : RegistersAndPlaces(VECTOR, m.memory_bits))
      {
        (e.*m.emit)(reg, rm, 0x55);
        Expect("{} {},{},0x55", m.name, xmm, text);
      }
    }
    for (const auto& m : from_general)
    {
      for (const auto& [rm, text] : RegistersAndPlaces(m.memory_bits))
      {
        (e.*m.emit)(reg, rm);
        Expect("{} {},{}", m.name, xmm, text);
      }
    }
    for (const auto& m : to_general)
    {
      for (const auto& [rm, text] : RegistersAndPlaces(m.memory_bits))
      {
        (e.*m.emit)(rm, reg);
        Expect("{} {},{}", m.name, text, xmm);
      }
    }
    for (const auto& m : to_integer)
    {
      for (const auto& [rm, text] : RegistersAndPlaces(VECTOR, 32))
      {
        (e.*m.emit)(reg, rm);
        Expect("{} {},{}", m.name, Name(32, reg), text);
      }
    }
    for (const auto& m : stores)
    {
      for (const auto& [rm, text] : RegistersAndPlaces(VECTOR, m.memory_bits))
      {
        (e.*m.emit)(rm, reg);
        Expect("{} {},{}", m.name, text, xmm);
      }
    }
    for (const auto& [place, text] : Places(64))
    {
      e.MOVLPD(reg, place);
      Expect("movlpd {},{}", xmm, text);
    }
    // MOVHLPS and MOVLHPS take registers alone, as their opcodes with memory mean other moves.
    // MOVMSKPD has a general destination, so the two loop variables swap roles.
    for (const X64Reg other : REGISTERS)
    {
      e.MOVHLPS(reg, other);
      Expect("movhlps {},{}", xmm, Name(VECTOR, other));
      e.MOVLHPS(reg, other);
      Expect("movlhps {},{}", xmm, Name(VECTOR, other));
      e.MOVMSKPD(other, Reg(reg));
      Expect("movmskpd {},{}", Name(32, other), xmm);
    }
  }
  for (const auto& [place, text] : Places(32))
  {
    e.LDMXCSR(place);
    Expect("ldmxcsr {}", text);
  }
}

TEST_F(X64Encodings, ThreeOperandVectors)
{
  const Method<X64Reg, X64Reg, Op> methods[] = {{"vaddpd", &E::VADDPD},
                                                {"vaddsd", &E::VADDSD, 64},
                                                {"vsubpd", &E::VSUBPD},
                                                {"vsubsd", &E::VSUBSD, 64},
                                                {"vmulpd", &E::VMULPD},
                                                {"vmulsd", &E::VMULSD, 64},
                                                {"vdivpd", &E::VDIVPD},
                                                {"vdivsd", &E::VDIVSD, 64},
                                                {"vandpd", &E::VANDPD},
                                                {"vorpd", &E::VORPD},
                                                {"vxorpd", &E::VXORPD},
                                                {"vxorps", &E::VXORPS},
                                                {"vpand", &E::VPAND},
                                                {"vunpckhpd", &E::VUNPCKHPD},
                                                {"vunpcklpd", &E::VUNPCKLPD},
                                                {"vfmadd132pd", &E::VFMADD132PD},
                                                {"vfmadd132sd", &E::VFMADD132SD, 64},
                                                {"vfmsub132pd", &E::VFMSUB132PD},
                                                {"vfmsub132sd", &E::VFMSUB132SD, 64},
                                                {"vfmsub231pd", &E::VFMSUB231PD},
                                                {"vfmsub231sd", &E::VFMSUB231SD, 64}};
  for (const int bits : {VECTOR, WIDE_VECTOR})
  {
    // The emitter learns the vector length from the register number, not from an argument.
    const u32 first = bits == VECTOR ? XMM0 : YMM0;
    // Destination and first source each take one number below 8 and one above, in opposite halves:
    // 0 with 13, then 12 with 5.
    for (const auto& [dst_number, a_number] : {std::pair{0, 13}, {12, 5}})
    {
      const X64Reg dst = X64Reg(first + dst_number), a = X64Reg(first + a_number);
      const std::string both = Name(bits, dst) + "," + Name(bits, a);
      for (const auto& m : methods)
      {
        const bool is_scalar = m.memory_bits == 64;
        if (is_scalar && bits == WIDE_VECTOR)
          continue;
        for (const auto& [rm, text] : RegistersAndPlaces(bits, is_scalar ? 64 : bits))
        {
          (e.*m.emit)(dst, a, rm);
          Expect("{} {},{}", m.name, both, text);
        }
      }
      for (const auto& [rm, text] : RegistersAndPlaces(bits))
      {
        e.VCMPPD(dst, a, rm, COMPARE_UNORDERED);
        Expect("vcmpunordpd {},{}", both, text);
        e.VSHUFPD(dst, a, rm, 1);
        Expect("vshufpd {},{},0x1", both, text);
        // The mask goes in by number, so XMM9 serves for ymm9 as well.
        e.VBLENDVPD(dst, a, rm, XMM9);
        Expect("vblendvpd {},{},{}", both, text, Name(bits, 9));
      }
    }
  }
}

// Runs the calls on a small buffer and returns the bytes as hex pairs with spaces, or an empty
// string when nothing was emitted. The code is not executed, and a sequence must fit in 64 bytes.
std::string Bytes(const std::function<void(X64Emitter&)>& emit)
{
  u8 code[64];
  X64Emitter e(code, std::end(code));
  emit(e);
  return fmt::format("{:02X}", fmt::join(code, e.GetCursor(), " "));
}

// Yields two initialisers, the source text for failure messages and a function that runs it. It
// puts e. in front of the first call alone, so further calls in a case are joined by commas and
// spell it themselves: CLC(), e.STC().
#define EMIT(...) #__VA_ARGS__, [](X64Emitter & e) { e.__VA_ARGS__; }
struct Case
{
  const char* call;
  void (*emit)(X64Emitter&);
  const char* expected;
};

// Pins the exact bytes where the emitter has a choice, since different encodings can read the same
// in a listing.
TEST(X64Emitter, ChoosesItsSequences)
{
  const Common::ScopedCPUInfo plain(ProcessorWith(false));
  static constexpr auto FRAME =
      HostRegisterSet::Of(RBX, RBP, RSI, VectorMember(XMM6), VectorMember(XMM7));
  // MOV of 0x87654321 is a five-byte 32-bit move, which clears the upper half, whereas all ones
  // use a sign-extended immediate. JMP to 0x10 stores 0x0E, the distance from the end of its 2
  // bytes, and is padded to 5 with CC. Where RDX and R8 each want the other, XCHG comes first and
  // the 4 is added afterwards. The frame of 0x70 bytes without registers grows by 0x20 and then 8,
  // to 0x98, so that rsp, off by 8 on entry, ends on a multiple of 16.
  const Case cases[] = {
      {EMIT(ADD(32, Reg(EAX), Imm32(1))), "83 C0 01"},
      {EMIT(ADD(16, Reg(AX), Imm16(0x1234))), "66 05 34 12"},
      {EMIT(ADD(8, Reg(DH), Imm8(5))), "80 C6 05"},
      {EMIT(ADD(64, Reg(RCX), Imm8(0xFF))), "48 83 C1 FF"},
      {EMIT(MOV(64, Reg(RAX), Imm64(0x87654321))), "B8 21 43 65 87"},
      {EMIT(MOV(64, Reg(R8), Imm64(~0ull))), "49 C7 C0 FF FF FF FF"},
      {EMIT(MOV(64, Reg(RCX), Imm64(0x123456789))), "48 B9 89 67 45 23 01 00 00 00"},
      {EMIT(IMUL(32, EAX, Imm32(7))), "6B C0 07"},
      {EMIT(CompareQuick(32, Reg(EAX), Imm32(0))), "85 C0"},
      {EMIT(CompareQuick(32, Mem(RBP, 8), Imm32(0))), "83 7D 08 00"},
      {EMIT(MoveSum(32, EAX, Imm32(0), Reg(EAX))), ""},
      {EMIT(MoveSum(32, EAX, Reg(ECX), Reg(EAX))), "03 C1"},
      {EMIT(MoveSum(32, EAX, Reg(ECX), Reg(EDX))), "8D 04 11"},
      {EMIT(MoveSum(32, EAX, Imm32(-4), Reg(EDX))), "8D 42 FC"},
      {EMIT(MoveSum(32, EAX, Imm32(-4), Imm32(5))), "B8 01 00 00 00"},
      {EMIT(MoveSum(32, EAX, Mem(RBP, 8), Reg(EDX))), "8B 45 08 03 C2"},
      {EMIT(LoadByteSwapped(16, EAX, Mem(RBP, 8), true)), "0F B7 45 08 0F C8 C1 F8 10"},
      {EMIT(StoreByteSwapped(32, Mem(RBP, 8), ECX)), "0F C9 89 4D 08"},
      {EMIT(MOVDDUP(XMM1, Reg(XMM2))), "0F 28 CA 66 0F 14 C9"},
      {EMIT(MOVDDUP(XMM1, Mem(RBP, 8))), "F2 0F 10 4D 08 66 0F 14 C9"},
      {EMIT(PSRAD(XMM3, 5)), "66 0F 72 E3 05"},
      {EMIT(CLC(), e.STC(), e.CMC(), e.LOCK(), e.UD2(), e.RET()), "F8 F9 F5 F0 0F 0B C3"},
      {EMIT(CWD(16), e.CWD(32), e.CWD(64)), "66 99 99 48 99"},
      {EMIT(NOP(16)), "66 66 66 0F 1F 84 00 00 00 00 00 0F 1F 44 00 00"},
      {EMIT(JMP(e.GetCursor() + 0x10, true)), "EB 0E CC CC CC"},
      {EMIT(MoveRegisterPair(64, RDX, RCX, 0, R8, RDX)), "4C 8B C2 48 8B D1"},
      {EMIT(MoveRegisterPair(64, RDX, R8, 4, R8, RDX)), "4C 87 C2 48 83 C2 04"},
      {EMIT(MoveRegisterPair(32, RDX, RAX, 4, R8, RCX)), "8D 50 04 44 8B C1"},
      {EMIT(SaveRegistersAndReserveFrame(FRAME, 8)),
       "55 48 8B EC 53 56 48 83 EC 40 0F 29 74 24 20 0F 29 7C 24 30"},
      {EMIT(RestoreRegistersAndReleaseFrame(FRAME, 8)),
       "0F 28 74 24 20 0F 28 7C 24 30 48 83 C4 40 5E 5B 5D"},
      {EMIT(SaveRegistersAndReserveFrame({}, 8, 0x70)), "48 81 EC 98 00 00 00"},
  };
  AlertRecorder alerts;
  for (const Case& c : cases)
    EXPECT_EQ(Bytes(c.emit), c.expected) << c.call;
  EXPECT_EQ(alerts.Take(), "");
}

TEST(X64Emitter, AlertsOnWhatCannotBeEncoded)
{
  const Common::ScopedCPUInfo plain(ProcessorWith(false));
  const Case cases[] = {
      {EMIT(ADD(32, Imm32(1), Reg(EAX))), "a1 cannot be imm"},
      {EMIT(ADD(32, Mem(RAX), Mem(RCX))), "cannot both be memory"},
      {EMIT(ADD(64, Reg(RAX), Imm64(1))), "Only MOV can take 64-bit imm"},
      {EMIT(MOV(32, Reg(EAX), Imm8(1))), "Unhandled case 240 32"},
      {EMIT(SHL(32, Reg(EAX), Reg(EDX))), "WriteShift - illegal argument"},
      {EMIT(LockFlags(), e.NEG(32, Reg(EAX))), "flags locked"},
      {EMIT(MOVAPS(XMM0, X64Operand::RipRelative(nullptr))), "op out of range"},
      {EMIT(CALL(nullptr)), "CALL out of range"},
      {EMIT(VZEROUPPER()), "Trying to use AVX"},
      {EMIT(PTEST(XMM0, Reg(XMM0))), "Trying to use SSE4.1"},
  };
  AlertRecorder alerts;
  for (const Case& c : cases)
  {
    Bytes(c.emit);
    EXPECT_THAT(alerts.Take(), HasSubstr(c.expected)) << c.call;
  }

  u8 code[256];
  X64Emitter e(code, std::end(code));
  // A short jump reaches 127 bytes past its end. After 127 bytes of NOP the target still fits, and
  // one more makes the distance 128.
  const PendingJump jump = e.J();
  e.NOP(127);
  e.SetJumpTarget(jump);
  EXPECT_EQ(alerts.Take(), "");
  e.NOP();
  e.SetJumpTarget(jump);
  EXPECT_THAT(alerts.Take(), HasSubstr("too far away (128)"));
}

// Tries each region size from nothing to a perfect fit, so that space runs out at every byte of
// the sequence once.
TEST(X64Emitter, NeverWritesPastItsRegion)
{
  constexpr std::size_t NEEDED = 5 + 10 + 5;
  for (std::size_t room = 0; room <= NEEDED; ++room)
  {
    std::vector<u8> code(32, 0xAA);
    X64Emitter e(code.data(), code.data() + room);
    const PendingJump before = e.J(Jump::Near);
    e.MOV(64, Reg(RAX), Imm64(0x1122334455667788));
    const PendingJump after = e.J(Jump::Near);
    // A jump that found no room must not be patched either, or the patch would land outside the
    // region.
    e.SetJumpTarget(before);
    e.SetJumpTarget(after);

    EXPECT_EQ(e.HasOverflowed(), room < NEEDED);
    // Holds in both outcomes: 20 bytes fill the region exactly, and an overflow moves the cursor
    // to the limit, as with room 7, where the jump takes 5 and the MOV does not fit in the other
    // 2.
    EXPECT_EQ(e.GetCursor(), e.GetLimit());
    EXPECT_THAT(std::span(code).subspan(room), testing::Each(0xAA)) << room;
  }
}

// Gives each argument its own decimal place, so a mix-up shows in the result: 1, 2 and 3 make 123,
// and swapping the last two makes 132.
CALLED_BY_GENERATED_CODE u64 Digits(const u64* first, u64 second, u64 third)
{
  return 100 * *first + 10 * second + third;
}

// Generates and runs one small function for each of 25 register pairs. The pairs mix argument
// registers with others, so moving one value into place could overwrite the other unless the moves
// are ordered or swapped.
TEST(X64Emitter, CallsTheHostWithArgumentsFromAnyRegisters)
{
  Common::ExecutableMemory memory;
  ASSERT_TRUE(memory.Allocate(0x10000));
  X64Emitter e(memory.GetData(), memory.GetEnd());
  const u64 one = 1;
  for (const X64Reg a : {RAX, RCX, RDX, R8, RBX})
  {
    for (const X64Reg b : {RAX, RCX, RDX, R8, R12})
    {
      using Entry = u64(CALLED_BY_GENERATED_CODE*)();
      const Entry entry = reinterpret_cast<Entry>(e.AlignCode(16));
      // RBX and R12 belong to the caller and are overwritten in some of the pairs, so they are
      // saved. The release must be given the same three values as the reservation.
      e.SaveRegistersAndReserveFrame(CALLEE_SAVED_REGISTERS, 8, 4);
      e.MOV(32, Reg(a), Imm32(2));
      e.MOV(32, Reg(b), Imm32(3));
      e.CallHostObjRegReg(Digits, &one, a, b);
      e.RestoreRegistersAndReleaseFrame(CALLEE_SAVED_REGISTERS, 8, 4);
      e.RET();
      // With one register for both, the second MOV replaces the 2, and the call sees 1, 3 and 3.
      EXPECT_EQ(entry(), a == b ? 133 : 123) << a << " " << b;
    }
  }
}
}  // namespace
