/*
 * Writes jumps and calls at the cursor and keeps the state of the code region. Targets already
 * known get their displacement at once, in the short form where a jump reaches. Targets still
 * unknown get a zero displacement and a PendingJump, which SetJumpTarget fills in once the cursor
 * stands at the target. Displacements count from the end of the instruction, so its size has to be
 * known before it is written.
 */
#include "Common/X64/x64Emitter.h"

#include "Common/Alert.h"

namespace X64
{
namespace
{
s64 Distance(const void* from, const void* to)
{
  return s64(reinterpret_cast<u64>(to) - reinterpret_cast<u64>(from));
}

// Opcode plus displacement: 1 + 1, 1 + 4 and 2 + 4 bytes.
constexpr int SHORT_JUMP_SIZE = 2;
constexpr int NEAR_JUMP_SIZE = 5;
constexpr int NEAR_CONDITIONAL_JUMP_SIZE = 6;
}  // namespace

// Without the third argument this also clears an earlier overflow.
void X64Emitter::SetCodeRegion(u8* cursor, u8* limit, bool overflowed)
{
  m_cursor = cursor;
  m_limit = limit;
  m_overflowed = overflowed;
}

u8* X64Emitter::AlignCode(std::size_t alignment)
{
  // After an overflow the cursor stays at the limit, aligned or not, so without the second test
  // the loop might never end.
  while (reinterpret_cast<u64>(m_cursor) % alignment != 0 && !m_overflowed)
    INT3();
  return m_cursor;
}

void X64Emitter::CheckFlags()
{
  const bool flags_locked = m_flags_locked;
  ASSERT_MSG(LogType::Recompiler, !flags_locked, "Attempt to modify flags while flags locked!");
}

void X64Emitter::CheckExtension(bool present, const char* name)
{
  if (!present)
  {
    Common::ShowWarning(LogType::Alert,
                        "Trying to use {} on a system that doesn't support it. Bad programmer.",
                        name);
  }
}

PendingJump X64Emitter::FinishPendingJump(Jump kind)
{
  if (kind == Jump::Short)
    Write8(0);
  else
    Write32(0);
  // The end of the instruction is kept, as the displacement both counts from there and lies
  // directly before it.
  return {m_overflowed ? nullptr : m_cursor, kind};
}

PendingJump X64Emitter::J(Jump kind)
{
  Write8(kind == Jump::Short ? 0xEB : 0xE9);
  return FinishPendingJump(kind);
}

PendingJump X64Emitter::J_CC(HostCondition condition, Jump kind)
{
  if (kind == Jump::Near)
    Write8(0x0F);
  // The condition is the low half of the opcode: E, number 4, gives 74 when short and 0F 84 when
  // near.
  Write8((kind == Jump::Short ? 0x70 : 0x80) + u8(condition));
  return FinishPendingJump(kind);
}

PendingJump X64Emitter::CALLPending()
{
  Write8(0xE8);
  return FinishPendingJump(Jump::Near);
}

void X64Emitter::SetJumpTarget(const PendingJump& jump)
{
  if (!jump.end_address)
    return;

  const s64 distance = Distance(jump.end_address, m_cursor);
  if (jump.kind == Jump::Short)
  {
    ASSERT_MSG(LogType::Recompiler, distance >= -0x80 && distance < 0x80,
               "Jump::Short target too far away ({}), needs Jump::Near", distance);
    jump.end_address[-1] = u8(distance);
    return;
  }
  ASSERT_MSG(LogType::Recompiler, distance >= -0x80000000LL && distance < 0x80000000LL,
             "Jump::Near target too far away ({}), needs indirect register", distance);
  const u32 displacement = u32(distance);
  // Copied bytewise because the displacement may lie at any alignment.
  std::memcpy(jump.end_address - sizeof(displacement), &displacement, sizeof(displacement));
}

void X64Emitter::JMP(const void* target, bool pad_to_five)
{
  // Measured before anything is written, while the cursor is still at the start: a target 0x10
  // bytes ahead gives 0x0E. The comparison holds from -128 to 127.
  if (const s64 distance = Distance(m_cursor, target) - SHORT_JUMP_SIZE; distance == s8(distance))
  {
    Write8(0xEB);
    Write8(u8(distance));
    for (int size = SHORT_JUMP_SIZE; pad_to_five && size < NEAR_JUMP_SIZE; ++size)
      INT3();
    return;
  }
  const s64 distance = Distance(m_cursor, target) - NEAR_JUMP_SIZE;
  ASSERT_MSG(LogType::Recompiler, distance >= -0x80000000LL && distance < 0x80000000LL,
             "Jump target too far away ({}), needs indirect register", distance);
  Write8(0xE9);
  Write32(u32(distance));
}

void X64Emitter::J_CC(HostCondition condition, const void* target)
{
  if (const s64 distance = Distance(m_cursor, target) - SHORT_JUMP_SIZE; distance == s8(distance))
  {
    Write8(0x70 + u8(condition));
    Write8(u8(distance));
    return;
  }
  const s64 distance = Distance(m_cursor, target) - NEAR_CONDITIONAL_JUMP_SIZE;
  ASSERT_MSG(LogType::Recompiler, distance >= -0x80000000LL && distance < 0x80000000LL,
             "Jump target too far away ({}), needs indirect register", distance);
  Write8(0x0F);
  Write8(0x80 + u8(condition));
  Write32(u32(distance));
}

void X64Emitter::CALL(const void* target)
{
  // Unsigned, so a backward distance wraps to the top of the range: -5 becomes 0xFFFFFFFFFFFFFFFB,
  // passes the second comparison and is written as FB FF FF FF.
  const u64 distance = u64(Distance(m_cursor, target)) - NEAR_JUMP_SIZE;
  ASSERT_MSG(LogType::Recompiler,
             distance < 0x0000000080000000ULL || distance >= 0xFFFFFFFF80000000ULL,
             "CALL out of range ({} calls {})", static_cast<const void*>(m_cursor), target);
  Write8(0xE8);
  Write32(u32(distance));
}

void X64Emitter::JMPptr(Operand target)
{
  if (target.IsImm())
    ASSERT_MSG(LogType::Recompiler, 0, "JMPptr - Imm argument");
  target.EmitREXPrefix(*this, 0, 0);
  Write8(0xFF);
  // The 4 names no register here: opcode FF takes its operation from the reg field of ModRM, where
  // 4 is a jump and 2, as in CALLptr, a call.
  target.WriteRest(*this, 0, X64Reg(4));
}

void X64Emitter::CALLptr(Operand target)
{
  if (target.IsImm())
    ASSERT_MSG(LogType::Recompiler, 0, "CALLptr - Imm argument");
  target.EmitREXPrefix(*this, 0, 0);
  Write8(0xFF);
  target.WriteRest(*this, 0, X64Reg(2));
}
}  // namespace X64
