#pragma once

#include <cstring>
#include <type_traits>

#include "Common/Types.h"
#include "Common/X64/x64Operand.h"

namespace X64
{
// clang-format off
/// The processor's own numbers. Flipping bit 0 gives the opposite condition.
enum class HostCondition : u8
{
  O, NO, B, NB, E, NE, BE, A, S, NS, P, NP, L, GE, LE, G,
  C = B, NC = NB, AE = NB, Z = E, NZ = NE,
};

enum class NormalOp : u8 { ADD, ADC, SUB, SBB, AND, OR, XOR, MOV, TEST, CMP, XCHG };

/// The predicates of CMPPD and its kin.
enum ComparePredicate : u8
{
  COMPARE_EQ, COMPARE_LT, COMPARE_LE, COMPARE_UNORDERED,
  COMPARE_NEQ, COMPARE_NLT, COMPARE_NLE, COMPARE_ORDERED,
};
// clang-format on

using CC = HostCondition;

constexpr HostCondition Opposite(HostCondition condition)
{
  return HostCondition(u8(condition) ^ 1);
}

enum class Jump : u8
{
  Short,  // reaches 127 bytes
  Near,
};

/// A jump or call that waits for `SetJumpTarget`.
struct PendingJump
{
  u8* end_address = nullptr;  // null when the instruction did not fit into its region
  Jump kind = Jump::Short;
};

/// What a byte-reversing access has to tell whoever rewrites it later.
struct SwapMoveRecord
{
  u8* address = nullptr;           // of the instruction that touches memory
  bool reversed_in_place = false;  // the source was swapped before the store, and stays so
  X64Reg swapped_register = INVALID_REG;
};

/// The address of a function or of generated code.
struct CallTarget
{
  CallTarget(const void* code) : address(code) {}
  template <typename Function>
  requires std::is_function_v<Function> CallTarget(Function* function)
      : address(reinterpret_cast<const void*>(function))
  {
  }

  const void* address;
};

/// Writes x86-64 instructions into a region that its owner provides. Operands stand destination
/// first; `bits` is 8, 16, 32 or 64.
///
/// Nothing is ever written past the region: the owner asks `HasOverflowed` after each unit of code
/// and throws the unit away. A writer belongs to one thread at a time.
class X64Emitter
{
  using Operand = const X64Operand&;

public:
  X64Emitter() = default;
  X64Emitter(u8* cursor, u8* limit) { SetCodeRegion(cursor, limit); }

  void SetCodeRegion(u8* cursor, u8* limit, bool overflowed = false);
  u8* GetCursor() const { return m_cursor; }
  u8* GetLimit() const { return m_limit; }
  bool HasOverflowed() const { return m_overflowed; }

  /// While they are locked, an integer instruction that changes the flags is an assertion.
  void LockFlags() { m_flags_locked = true; }
  void UnlockFlags() { m_flags_locked = false; }

  void Write8(u8 value) { Write(value); }
  void Write16(u16 value) { Write(value); }
  void Write32(u32 value) { Write(value); }
  void Write64(u64 value) { Write(value); }
  /// Fills with INT3 up to a multiple of `alignment`, and returns the cursor.
  u8* AlignCode(std::size_t alignment);

  // Integer instructions

  // clang-format off
  void ADD(int bits, Operand dst, Operand src)  { WriteArithmetic(bits, NormalOp::ADD, dst, src); }
  void ADC(int bits, Operand dst, Operand src)  { WriteArithmetic(bits, NormalOp::ADC, dst, src); }
  void SUB(int bits, Operand dst, Operand src)  { WriteArithmetic(bits, NormalOp::SUB, dst, src); }
  void SBB(int bits, Operand dst, Operand src)  { WriteArithmetic(bits, NormalOp::SBB, dst, src); }
  void AND(int bits, Operand dst, Operand src)  { WriteArithmetic(bits, NormalOp::AND, dst, src); }
  void OR(int bits, Operand dst, Operand src)   { WriteArithmetic(bits, NormalOp::OR, dst, src); }
  void XOR(int bits, Operand dst, Operand src)  { WriteArithmetic(bits, NormalOp::XOR, dst, src); }
  void CMP(int bits, Operand dst, Operand src)  { WriteArithmetic(bits, NormalOp::CMP, dst, src); }
  void XCHG(int bits, Operand dst, Operand src) { WriteNormalOp(bits, NormalOp::XCHG, dst, src); }
  void MOV(int bits, Operand dst, Operand src);
  // In parentheses, since the test framework has a macro of this name.
  void (TEST)(int bits, Operand a, Operand b)   { WriteArithmetic(bits, NormalOp::TEST, a, b); }

  // The count is an 8-bit immediate or CL.
  void ROL(int bits, Operand dst, Operand count) { WriteShift(bits, dst, count, 0); }
  void ROR(int bits, Operand dst, Operand count) { WriteShift(bits, dst, count, 1); }
  void SHL(int bits, Operand dst, Operand count) { WriteShift(bits, dst, count, 4); }
  void SHR(int bits, Operand dst, Operand count) { WriteShift(bits, dst, count, 5); }
  void SAR(int bits, Operand dst, Operand count) { WriteShift(bits, dst, count, 7); }

  // The index is an 8-bit immediate or a register.
  void BT(int bits, Operand dst, Operand index)  { WriteBitTest(bits, dst, index, 4); }
  void BTS(int bits, Operand dst, Operand index) { WriteBitTest(bits, dst, index, 5); }
  void BTR(int bits, Operand dst, Operand index) { WriteBitTest(bits, dst, index, 6); }

  void NOT(int bits, Operand src)  { WriteMulDivType(bits, src, 2); }
  void NEG(int bits, Operand src)  { WriteMulDivType(bits, src, 3); }
  void MUL(int bits, Operand src)  { WriteMulDivType(bits, src, 4); }
  void IMUL(int bits, Operand src) { WriteMulDivType(bits, src, 5); }
  void DIV(int bits, Operand src)  { WriteMulDivType(bits, src, 6); }
  void IDIV(int bits, Operand src) { WriteMulDivType(bits, src, 7); }
  // clang-format on
  void IMUL(int bits, X64Reg dst, Operand src);
  void IMUL(int bits, X64Reg dst, Operand src, Operand factor);

  void BSR(int bits, X64Reg dst, Operand src);
  void LZCNT(int bits, X64Reg dst, Operand src);
  void MOVSX(int dst_bits, int src_bits, X64Reg dst, Operand src);
  void MOVZX(int dst_bits, int src_bits, X64Reg dst, Operand src);
  void LEA(int bits, X64Reg dst, Operand src);
  void CMOVcc(int bits, X64Reg dst, Operand src, HostCondition condition);
  void SETcc(HostCondition condition, Operand dest);
  void PUSH(X64Reg reg);
  void POP(X64Reg reg);
  void PUSH(int bits, Operand src);
  void POP(int bits, Operand dst);

  void BSWAP(int bits, X64Reg reg);
  /// Narrow values are extended to 32 bits.
  void LoadByteSwapped(int bits, X64Reg dst, Operand src, bool sign_extend = false,
                       SwapMoveRecord* record = nullptr);
  /// Leaves `src` byte-reversed on a processor without MOVBE.
  void StoreByteSwapped(int bits, Operand dst, X64Reg src, SwapMoveRecord* record = nullptr);

  void ANDN(int bits, X64Reg dst, X64Reg inverted, Operand src);
  void BEXTR(int bits, X64Reg dst, Operand src, X64Reg control);
  void SARX(int bits, X64Reg dst, Operand src, X64Reg count);
  void SHLX(int bits, X64Reg dst, Operand src, X64Reg count);
  void SHRX(int bits, X64Reg dst, Operand src, X64Reg count);
  void RORX(int bits, X64Reg dst, Operand src, u8 count);

  /// dst = a + b in the fewest instructions. Leaves the flags in no particular state.
  void MoveSum(int bits, X64Reg dst, Operand a, Operand b);
  /// CMP, or TEST for a register and 0.
  void CompareQuick(int bits, Operand a, Operand b);

  void CLC();
  void STC();
  void CMC();
  /// CWD, CDQ or CQO.
  void CWD(int bits);
  void LOCK() { Write8(0xF0); }
  void INT3() { Write8(0xCC); }
  void UD2();
  void RET() { Write8(0xC3); }
  void NOP(std::size_t bytes = 1);

  // Jumps and calls

  [[nodiscard]] PendingJump J(Jump kind = Jump::Short);
  [[nodiscard]] PendingJump J_CC(HostCondition condition, Jump kind = Jump::Short);
  [[nodiscard]] PendingJump CALLPending();
  /// Makes the jump land at the cursor.
  void SetJumpTarget(const PendingJump& jump);

  /// With `pad_to_five` the jump can later be overwritten by any other.
  void JMP(const void* target, bool pad_to_five = false);
  void J_CC(HostCondition condition, const void* target);
  void CALL(const void* target);
  void JMPptr(Operand target);
  void CALLptr(Operand target);

  // Calls of the host, by the Microsoft convention. They may change RAX before the call, and need
  // a reserved frame.

  /// Code nearby that is called after each of them; null for none.
  void SetHostCallSequel(const u8* routine) { m_host_call_sequel = routine; }
  void CallHostFunction(CallTarget target);
  void CallHostValue(CallTarget target, u64 value);
  void CallHostValue(CallTarget target, const void* pointer);
  void CallHostObjImm(CallTarget target, const void* object, u32 value);
  void CallHostObjReg(CallTarget target, const void* object, X64Reg reg);
  void CallHostObjRegReg(CallTarget target, const void* object, X64Reg a, X64Reg b);
  void CallHostObjOperandImm(int bits, CallTarget target, const void* object, Operand operand,
                             u32 value);
  void CallHostPtrPtrImm(CallTarget target, const void* a, const void* b, u32 value);
  void CallHostImmImmImmValue(CallTarget target, u32 a, u32 b, u32 c, u64 value);
  /// dst1 = src1 + offset and dst2 = src2, however the four overlap.
  void MoveRegisterPair(int bits, X64Reg dst1, X64Reg src1, s32 offset, X64Reg dst2, X64Reg src2);

  /// Saves the registers, aligns RSP and reserves the shadow area and `frame_size` bytes above it.
  /// `misalignment` is RSP modulo 16 here: 8 right after a call. Returns the offset of those bytes.
  std::size_t SaveRegistersAndReserveFrame(HostRegisterSet registers, std::size_t misalignment,
                                           std::size_t frame_size = 0);
  void RestoreRegistersAndReleaseFrame(HostRegisterSet registers, std::size_t misalignment,
                                       std::size_t frame_size = 0);

  // SSE

  // clang-format off
  void ADDPD(X64Reg dst, Operand src)       { EncodeLegacySSE(0x66, 0x58, dst, src); }
  void ADDSD(X64Reg dst, Operand src)       { EncodeLegacySSE(0xF2, 0x58, dst, src); }
  void SUBPD(X64Reg dst, Operand src)       { EncodeLegacySSE(0x66, 0x5C, dst, src); }
  void SUBSD(X64Reg dst, Operand src)       { EncodeLegacySSE(0xF2, 0x5C, dst, src); }
  void MULPD(X64Reg dst, Operand src)       { EncodeLegacySSE(0x66, 0x59, dst, src); }
  void MULSD(X64Reg dst, Operand src)       { EncodeLegacySSE(0xF2, 0x59, dst, src); }
  void DIVPD(X64Reg dst, Operand src)       { EncodeLegacySSE(0x66, 0x5E, dst, src); }
  void DIVSD(X64Reg dst, Operand src)       { EncodeLegacySSE(0xF2, 0x5E, dst, src); }
  void MINSD(X64Reg dst, Operand src)       { EncodeLegacySSE(0xF2, 0x5D, dst, src); }
  void MULPS(X64Reg dst, Operand src)       { EncodeLegacySSE(0x00, 0x59, dst, src); }
  void MULSS(X64Reg dst, Operand src)       { EncodeLegacySSE(0xF3, 0x59, dst, src); }
  void MAXPS(X64Reg dst, Operand src)       { EncodeLegacySSE(0x00, 0x5F, dst, src); }
  void MAXSS(X64Reg dst, Operand src)       { EncodeLegacySSE(0xF3, 0x5F, dst, src); }
  void MINPS(X64Reg dst, Operand src)       { EncodeLegacySSE(0x00, 0x5D, dst, src); }
  void MINSS(X64Reg dst, Operand src)       { EncodeLegacySSE(0xF3, 0x5D, dst, src); }

  void ANDPD(X64Reg dst, Operand src)       { EncodeLegacySSE(0x66, 0x54, dst, src); }
  void ANDNPD(X64Reg dst, Operand src)      { EncodeLegacySSE(0x66, 0x55, dst, src); }
  void ORPD(X64Reg dst, Operand src)        { EncodeLegacySSE(0x66, 0x56, dst, src); }
  void XORPD(X64Reg dst, Operand src)       { EncodeLegacySSE(0x66, 0x57, dst, src); }
  void XORPS(X64Reg dst, Operand src)       { EncodeLegacySSE(0x00, 0x57, dst, src); }
  void UCOMISD(X64Reg dst, Operand src)     { EncodeLegacySSE(0x66, 0x2E, dst, src); }
  void UCOMISS(X64Reg dst, Operand src)     { EncodeLegacySSE(0x00, 0x2E, dst, src); }
  void UNPCKHPD(X64Reg dst, Operand src)    { EncodeLegacySSE(0x66, 0x15, dst, src); }
  void UNPCKLPD(X64Reg dst, Operand src)    { EncodeLegacySSE(0x66, 0x14, dst, src); }
  void UNPCKLPS(X64Reg dst, Operand src)    { EncodeLegacySSE(0x00, 0x14, dst, src); }

  void CVTDQ2PS(X64Reg dst, Operand src)    { EncodeLegacySSE(0x00, 0x5B, dst, src); }
  void CVTPD2DQ(X64Reg dst, Operand src)    { EncodeLegacySSE(0xF2, 0xE6, dst, src); }
  void CVTPD2PS(X64Reg dst, Operand src)    { EncodeLegacySSE(0x66, 0x5A, dst, src); }
  void CVTPS2PD(X64Reg dst, Operand src)    { EncodeLegacySSE(0x00, 0x5A, dst, src); }
  void CVTSD2SS(X64Reg dst, Operand src)    { EncodeLegacySSE(0xF2, 0x5A, dst, src); }
  void CVTSS2SD(X64Reg dst, Operand src)    { EncodeLegacySSE(0xF3, 0x5A, dst, src); }
  void CVTTPD2DQ(X64Reg dst, Operand src)   { EncodeLegacySSE(0x66, 0xE6, dst, src); }
  void CVTTPS2DQ(X64Reg dst, Operand src)   { EncodeLegacySSE(0xF3, 0x5B, dst, src); }
  void CVTSI2SS(X64Reg dst, Operand src)    { EncodeLegacySSE(0xF3, 0x2A, dst, src); }
  void CVTSS2SI(X64Reg dst, Operand src)    { EncodeLegacySSE(0xF3, 0x2D, dst, src); }
  void CVTTSS2SI(X64Reg dst, Operand src)   { EncodeLegacySSE(0xF3, 0x2C, dst, src); }

  void MOVAPS(X64Reg dst, Operand src)      { EncodeLegacySSE(0x00, 0x28, dst, src); }
  void MOVSD(X64Reg dst, Operand src)       { EncodeLegacySSE(0xF2, 0x10, dst, src); }
  void MOVD(X64Reg dst, Operand src)        { EncodeLegacySSE(0x66, 0x6E, dst, src); }
  void MOVLPD(X64Reg dst, Operand src)      { EncodeLegacySSE(0x66, 0x12, dst, src); }
  void MOVMSKPD(X64Reg dst, Operand src)    { EncodeLegacySSE(0x66, 0x50, dst, src); }
  void MOVAPS(Operand dst, X64Reg src)      { EncodeLegacySSE(0x00, 0x29, src, dst); }
  void MOVSD(Operand dst, X64Reg src)       { EncodeLegacySSE(0xF2, 0x11, src, dst); }
  void MOVD(Operand dst, X64Reg src)        { EncodeLegacySSE(0x66, 0x7E, src, dst); }
  void MOVHLPS(X64Reg dst, X64Reg src)      { EncodeLegacySSE(0x00, 0x12, dst, Reg(src)); }
  void MOVLHPS(X64Reg dst, X64Reg src)      { EncodeLegacySSE(0x00, 0x16, dst, Reg(src)); }

  void PACKSSDW(X64Reg dst, Operand src)    { EncodeLegacySSE(0x66, 0x6B, dst, src); }
  void PACKSSWB(X64Reg dst, Operand src)    { EncodeLegacySSE(0x66, 0x63, dst, src); }
  void PACKUSWB(X64Reg dst, Operand src)    { EncodeLegacySSE(0x66, 0x67, dst, src); }
  void PADDQ(X64Reg dst, Operand src)       { EncodeLegacySSE(0x66, 0xD4, dst, src); }
  void PAND(X64Reg dst, Operand src)        { EncodeLegacySSE(0x66, 0xDB, dst, src); }
  void PXOR(X64Reg dst, Operand src)        { EncodeLegacySSE(0x66, 0xEF, dst, src); }
  void PUNPCKLBW(X64Reg dst, Operand src)   { EncodeLegacySSE(0x66, 0x60, dst, src); }
  void PUNPCKLWD(X64Reg dst, Operand src)   { EncodeLegacySSE(0x66, 0x61, dst, src); }

  void BLENDVPD(X64Reg dst, Operand src)    { EncodeSSE41(0x3815, dst, src); }
  void PACKUSDW(X64Reg dst, Operand src)    { EncodeSSE41(0x382B, dst, src); }
  void PMOVSXBD(X64Reg dst, Operand src)    { EncodeSSE41(0x3821, dst, src); }
  void PMOVSXWD(X64Reg dst, Operand src)    { EncodeSSE41(0x3823, dst, src); }
  void PMOVZXBD(X64Reg dst, Operand src)    { EncodeSSE41(0x3831, dst, src); }
  void PMOVZXWD(X64Reg dst, Operand src)    { EncodeSSE41(0x3833, dst, src); }
  void PTEST(X64Reg dst, Operand src)       { EncodeSSE41(0x3817, dst, src); }
  // clang-format on

  void CMPPD(X64Reg dst, Operand src, u8 predicate);
  void CMPSD(X64Reg dst, Operand src, u8 predicate);
  void SHUFPD(X64Reg dst, Operand src, u8 selector);
  void PSHUFLW(X64Reg dst, Operand src, u8 selector);
  void PSHUFB(X64Reg dst, Operand src);
  /// XMM0 to XMM7 only.
  void PSRAD(X64Reg reg, u8 count);
  void MOVQ(X64Reg dst, Operand src);
  void MOVQ(Operand dst, X64Reg src);
  /// Also on a processor without SSE3.
  void MOVDDUP(X64Reg dst, Operand src);
  void LDMXCSR(Operand src) { WriteMXCSR(src, 2); }

  // AVX and FMA3

  // clang-format off
  void VADDPD(X64Reg dst, X64Reg a, Operand b)        { EncodeAVX(0x66, 0x58, dst, a, b); }
  void VADDSD(X64Reg dst, X64Reg a, Operand b)        { EncodeAVX(0xF2, 0x58, dst, a, b); }
  void VSUBPD(X64Reg dst, X64Reg a, Operand b)        { EncodeAVX(0x66, 0x5C, dst, a, b); }
  void VSUBSD(X64Reg dst, X64Reg a, Operand b)        { EncodeAVX(0xF2, 0x5C, dst, a, b); }
  void VMULPD(X64Reg dst, X64Reg a, Operand b)        { EncodeAVX(0x66, 0x59, dst, a, b); }
  void VMULSD(X64Reg dst, X64Reg a, Operand b)        { EncodeAVX(0xF2, 0x59, dst, a, b); }
  void VDIVPD(X64Reg dst, X64Reg a, Operand b)        { EncodeAVX(0x66, 0x5E, dst, a, b); }
  void VDIVSD(X64Reg dst, X64Reg a, Operand b)        { EncodeAVX(0xF2, 0x5E, dst, a, b); }
  void VANDPD(X64Reg dst, X64Reg a, Operand b)        { EncodeAVX(0x66, 0x54, dst, a, b); }
  void VORPD(X64Reg dst, X64Reg a, Operand b)         { EncodeAVX(0x66, 0x56, dst, a, b); }
  void VXORPD(X64Reg dst, X64Reg a, Operand b)        { EncodeAVX(0x66, 0x57, dst, a, b); }
  void VXORPS(X64Reg dst, X64Reg a, Operand b)        { EncodeAVX(0x00, 0x57, dst, a, b); }
  void VPAND(X64Reg dst, X64Reg a, Operand b)         { EncodeAVX(0x66, 0xDB, dst, a, b); }
  void VUNPCKHPD(X64Reg dst, X64Reg a, Operand b)     { EncodeAVX(0x66, 0x15, dst, a, b); }
  void VUNPCKLPD(X64Reg dst, X64Reg a, Operand b)     { EncodeAVX(0x66, 0x14, dst, a, b); }

  void VFMADD132PD(X64Reg dst, X64Reg a, Operand b)   { EncodeFMA3(0x98, dst, a, b); }
  void VFMADD132SD(X64Reg dst, X64Reg a, Operand b)   { EncodeFMA3(0x99, dst, a, b); }
  void VFMSUB132PD(X64Reg dst, X64Reg a, Operand b)   { EncodeFMA3(0x9A, dst, a, b); }
  void VFMSUB132SD(X64Reg dst, X64Reg a, Operand b)   { EncodeFMA3(0x9B, dst, a, b); }
  void VFMSUB231PD(X64Reg dst, X64Reg a, Operand b)   { EncodeFMA3(0xBA, dst, a, b); }
  void VFMSUB231SD(X64Reg dst, X64Reg a, Operand b)   { EncodeFMA3(0xBB, dst, a, b); }
  // clang-format on

  void VCMPPD(X64Reg dst, X64Reg a, Operand b, u8 predicate);
  void VSHUFPD(X64Reg dst, X64Reg a, Operand b, u8 selector);
  void VBLENDVPD(X64Reg dst, X64Reg a, Operand b, X64Reg mask);
  void VMOVAPS(Operand dst, X64Reg src) { EncodeAVX(0x00, 0x29, src, INVALID_REG, dst); }
  void VZEROUPPER();

private:
  template <typename T>
  void Write(T value)
  {
    if (std::size_t(m_limit - m_cursor) < sizeof(T)) [[unlikely]]
    {
      m_cursor = m_limit;
      m_overflowed = true;
      return;
    }
    std::memcpy(m_cursor, &value, sizeof(T));
    m_cursor += sizeof(T);
  }

  void CheckFlags();
  /// The alert for an instruction that this processor lacks.
  static void CheckExtension(bool present, const char* name);
  void WriteSizePrefixes(int bits, Operand rm, X64Reg reg);
  PendingJump FinishPendingJump(Jump kind);

  void WriteArithmetic(int bits, NormalOp op, Operand a1, Operand a2);
  void WriteNormalOp(int bits, NormalOp op, Operand a1, Operand a2);
  void WriteShift(int bits, Operand dest, Operand shift, u8 extension);
  void WriteBitTest(int bits, Operand dest, Operand index, u8 extension);
  void WriteBitSearchType(int bits, X64Reg dest, Operand src, u8 opcode, bool with_f3);
  void WriteMulDivType(int bits, Operand src, u8 extension);
  void WriteMOVBE(int bits, u8 opcode, X64Reg reg, Operand arg);
  void WriteMXCSR(Operand arg, u8 extension);

  // An opcode of the maps 0F 38 and 0F 3A has the 38 or 3A as its high byte.
  void EncodeLegacySSE(u8 prefix, u16 opcode, X64Reg reg, Operand rm, int extra_bytes = 0);
  void EncodeSSE41(u16 opcode, X64Reg reg, Operand rm);
  void EncodeVEX(u8 prefix, u16 opcode, X64Reg first, X64Reg second, Operand rm, bool w,
                 int extra_bytes);
  void EncodeAVX(u8 prefix, u16 opcode, X64Reg first, X64Reg second, Operand rm,
                 int extra_bytes = 0);
  void EncodeFMA3(u8 opcode, X64Reg first, X64Reg second, Operand rm);
  void EncodeBMI(int bits, u8 prefix, u16 opcode, X64Reg first, X64Reg second, Operand rm,
                 int extra_bytes = 0);

  u8* m_cursor = nullptr;
  u8* m_limit = nullptr;
  const u8* m_host_call_sequel = nullptr;
  bool m_flags_locked = false;
  bool m_overflowed = false;
};
}  // namespace X64
