/*
 * Ties a register lock in the cache to the life of a handle. A guest register's handle has to be
 * realized before its operand is asked for, and moving a handle leaves the source empty, so that
 * the lock is released once.
 */
#include "Core/PowerPC/Jit64/RegCache/RCHandles.h"

#include <utility>

#include "Common/Alert.h"
#include "Core/PowerPC/Jit64/RegCache/JitRegCache.h"

RCHandle::RCHandle(JitRegCache* cache, Kind kind, u32 contents)
    : m_cache(cache), m_kind(kind), m_contents(contents)
{
}

RCHandle::RCHandle(RCHandle&& other) noexcept
{
  *this = std::move(other);
}

RCHandle& RCHandle::operator=(RCHandle&& other) noexcept
{
  // The lock held so far goes first, or nothing would be left to release it.
  Unlock();
  m_cache = std::exchange(other.m_cache, nullptr);
  m_kind = std::exchange(other.m_kind, Kind::Empty);
  m_contents = other.m_contents;
  return *this;
}

void RCHandle::Realize()
{
  if (m_kind == Kind::GuestRegister)
    m_cache->RealizeConstraint(m_contents);
}

X64Operand RCHandle::Location() const
{
  switch (m_kind)
  {
    case Kind::GuestRegister:
    {
      // By the names that the alert shows.
      const JitRegCache* const rc = m_cache;
      const u32* const preg = &m_contents;
      ASSERT(LogType::Recompiler, rc->IsRealized(*preg));
      return rc->CurrentOperand(*preg);
    }
    case Kind::HostRegister:
      return X64::Reg(X64Reg(m_contents));
    case Kind::Immediate:
      return X64::Imm32(m_contents);
    case Kind::Empty:
      break;
  }
  ASSERT(LogType::Recompiler, false);
  return {};
}

void RCHandle::Unlock()
{
  // Immediates and plain host registers have no cache, so nothing is released for them.
  if (m_kind == Kind::GuestRegister)
    m_cache->UnlockGuestRegister(m_contents);
  else if (m_cache)
    m_cache->UnlockHostRegister(X64Reg(m_contents));
  m_cache = nullptr;
  m_kind = Kind::Empty;
}
