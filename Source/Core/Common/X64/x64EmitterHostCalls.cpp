#include "Common/X64/x64Emitter.h"

namespace X64
{
namespace
{
constexpr std::size_t SHADOW_SIZE = 32;

/// From RSP upwards: shadow area, the caller's own bytes, vector registers, pushed registers.
struct FrameLayout
{
  FrameLayout(HostRegisterSet registers, std::size_t misalignment, std::size_t frame_size)
      : pushed((registers & GENERAL_REGISTERS) - HostRegisterSet::Of(RSP)),
        vectors(HostRegisterSet::FromBits(registers.Bits() >> 16))
  {
    const std::size_t after_pushes = misalignment - 8 * pushed.Count();
    const std::size_t vector_area =
        vectors.IsEmpty() ? 0 : 16 * vectors.Count() + after_pushes % 16;
    const std::size_t contents = frame_size + vector_area;
    reserve = SHADOW_SIZE + contents + (after_pushes - contents) % 16;
    first_vector = s32(reserve - vector_area);
  }

  HostRegisterSet pushed;
  Common::IndexSet vectors;
  std::size_t reserve;
  s32 first_vector;
};
}  // namespace

void X64Emitter::CallHostFunction(CallTarget target)
{
  const u64 address = reinterpret_cast<u64>(target.address);
  const s64 distance = s64(address - (reinterpret_cast<u64>(m_cursor) + 5));
  if (distance == s32(distance))
  {
    CALL(target.address);
  }
  else
  {
    MOV(64, Reg(RAX), Imm64(address));
    CALLptr(Reg(RAX));
  }
  if (m_host_call_sequel)
    CALL(m_host_call_sequel);
}

void X64Emitter::CallHostValue(CallTarget target, u64 value)
{
  MOV(64, Reg(RCX), Imm64(value));
  CallHostFunction(target);
}

void X64Emitter::CallHostValue(CallTarget target, const void* pointer)
{
  CallHostValue(target, reinterpret_cast<u64>(pointer));
}

void X64Emitter::CallHostObjImm(CallTarget target, const void* object, u32 value)
{
  MOV(64, Reg(RCX), AddressOf(object));
  MOV(32, Reg(EDX), Imm32(value));
  CallHostFunction(target);
}

void X64Emitter::CallHostObjReg(CallTarget target, const void* object, X64Reg reg)
{
  if (reg != RDX)
    MOV(64, Reg(RDX), Reg(reg));
  CallHostValue(target, object);
}

void X64Emitter::CallHostObjRegReg(CallTarget target, const void* object, X64Reg a, X64Reg b)
{
  MoveRegisterPair(64, RDX, a, 0, R8, b);
  CallHostValue(target, object);
}

void X64Emitter::CallHostObjOperandImm(int bits, CallTarget target, const void* object,
                                       Operand operand, u32 value)
{
  if (!operand.IsSimpleReg(RDX))
    MOV(bits, Reg(RDX), operand);
  MOV(32, Reg(R8), Imm32(value));
  CallHostValue(target, object);
}

void X64Emitter::CallHostPtrPtrImm(CallTarget target, const void* a, const void* b, u32 value)
{
  MOV(64, Reg(RCX), AddressOf(a));
  MOV(64, Reg(RDX), AddressOf(b));
  MOV(32, Reg(R8), Imm32(value));
  CallHostFunction(target);
}

void X64Emitter::CallHostImmImmImmValue(CallTarget target, u32 a, u32 b, u32 c, u64 value)
{
  MOV(32, Reg(ECX), Imm32(a));
  MOV(32, Reg(EDX), Imm32(b));
  MOV(32, Reg(R8), Imm32(c));
  MOV(64, Reg(R9), Imm64(value));
  CallHostFunction(target);
}

void X64Emitter::MoveRegisterPair(int bits, X64Reg dst1, X64Reg src1, s32 offset, X64Reg dst2,
                                  X64Reg src2)
{
  const auto move = [&](X64Reg dst, X64Reg src, s32 addend)
  {
    if (dst != src && addend != 0)
      LEA(bits, dst, Mem(src, addend));
    else if (dst != src)
      MOV(bits, Reg(dst), Reg(src));
    else if (addend != 0)
      ADD(bits, Reg(dst), Imm32(u32(addend)));
  };

  if (src2 != dst1)
  {
    move(dst1, src1, offset);
    move(dst2, src2, 0);
  }
  else if (src1 != dst2)
  {
    move(dst2, src2, 0);
    move(dst1, src1, offset);
  }
  else
  {
    XCHG(bits, Reg(dst2), Reg(dst1));
    move(dst1, dst1, offset);
  }
}

std::size_t X64Emitter::SaveRegistersAndReserveFrame(HostRegisterSet registers,
                                                     std::size_t misalignment,
                                                     std::size_t frame_size)
{
  const FrameLayout frame(registers, misalignment, frame_size);
  if (frame.pushed.Contains(RBP))
  {
    PUSH(RBP);
    MOV(64, Reg(RBP), Reg(RSP));
  }
  for (const u32 reg : frame.pushed - HostRegisterSet::Of(RBP))
    PUSH(X64Reg(reg));
  SUB(64, Reg(RSP), Imm32(u32(frame.reserve)));

  s32 offset = frame.first_vector;
  for (const u32 reg : frame.vectors)
  {
    MOVAPS(Mem(RSP, offset), X64Reg(reg));
    offset += 16;
  }
  return SHADOW_SIZE;
}

void X64Emitter::RestoreRegistersAndReleaseFrame(HostRegisterSet registers,
                                                 std::size_t misalignment, std::size_t frame_size)
{
  const FrameLayout frame(registers, misalignment, frame_size);
  s32 offset = frame.first_vector;
  for (const u32 reg : frame.vectors)
  {
    MOVAPS(X64Reg(reg), Mem(RSP, offset));
    offset += 16;
  }

  ADD(64, Reg(RSP), Imm32(u32(frame.reserve)));
  for (int reg = R15; reg >= int(RAX); --reg)
  {
    if (reg != RBP && frame.pushed.Contains(reg))
      POP(X64Reg(reg));
  }
  if (frame.pushed.Contains(RBP))
    POP(RBP);
}
}  // namespace X64
