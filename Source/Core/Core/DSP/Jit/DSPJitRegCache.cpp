/*
 * Tracks where each DSP register lives while a block is compiled, in its home in memory or in a
 * host register, and emits the moves between them. Emitters bracket an access with GetReg and
 * PutReg, or let ReadReg and WriteReg do so. Parts of a wide register have no place of their own:
 * the parent is loaded and rotated until the part is at the bottom. Where paths of generated code
 * meet, a copy of the cache taken at the fork is the state that the other path has to be merged
 * into. Calls to the host go between PushRegs and PopPushedRegs.
 */
#include "Core/DSP/Jit/DSPJitRegCache.h"

#include <algorithm>

#include "Common/Alert.h"
#include "Core/DSP/RegisterFile.h"

namespace DSP
{
using namespace X64;

namespace
{
// In order of preference. Hosts that are static at rest are passed over, which leaves R10 to R14,
// RSI, RDI and RBP to hand out.
constexpr X64Reg ALLOCATION_ORDER[] = {R8,  R9,  R10, R11, R12, R13, R14, R15,
                                       RSI, RDI, RBX, RCX, RDX, RAX, RBP};

/// The emitters' temporaries, the stage of extended loads, the accumulators and the state.
constexpr HostRegisterSet STATIC_HOSTS = HostRegisterSet::Of(RAX, RCX, RDX, RBX, RSP, R8, R9, R15);

constexpr u32 StateAtRest(u32 host)
{
  return STATIC_HOSTS.Contains(host) ? DSP_REG_STATIC : DSP_REG_NONE;
}

constexpr bool IsFullAccumulator(u32 reg)
{
  return reg == DSP_REG_ACC0_FULL || reg == DSP_REG_ACC1_FULL;
}

std::array<DSPCachedReg, CACHED_REGISTER_COUNT> RegistersAtHome()
{
  std::array<DSPCachedReg, CACHED_REGISTER_COUNT> regs;
  const auto whole = [&](u32 reg, std::size_t offset, u64 width_bytes)
  {
    regs[reg].loc = regs[reg].home = StateOperand(offset);
    regs[reg].width_bytes = width_bytes;
  };
  const auto part = [&](u32 reg, u32 parent, std::size_t offset)
  {
    // The parent has to be set up first, since the part's home is computed from it.
    regs[reg].loc = regs[reg].home = regs[parent].home.Offset(s32(offset));
    regs[reg].parentReg = parent;
    // How far right the parent must be rotated to bring this part to the bottom: a part two bytes
    // in has a shift of 16.
    regs[reg].shift = s32(8 * offset);
  };

  for (u32 n = 0; n < 4; ++n)
  {
    whole(REG_AR0 + n, offsetof(RegisterFile, ar) + 2 * n, 2);
    whole(REG_IX0 + n, offsetof(RegisterFile, ix) + 2 * n, 2);
    whole(REG_WR0 + n, offsetof(RegisterFile, wr) + 2 * n, 2);
    whole(REG_ST0 + n, offsetof(RegisterFile, st) + 2 * n, 2);
  }
  whole(REG_CR, offsetof(RegisterFile, cr), 2);
  whole(REG_SR, offsetof(RegisterFile, sr), 2);

  whole(DSP_REG_PROD_FULL, offsetof(RegisterFile, prod), 8);
  part(REG_PROD_L, DSP_REG_PROD_FULL, offsetof(Product, l));
  part(REG_PROD_M1, DSP_REG_PROD_FULL, offsetof(Product, m1));
  part(REG_PROD_H, DSP_REG_PROD_FULL, offsetof(Product, h));
  part(REG_PROD_M2, DSP_REG_PROD_FULL, offsetof(Product, m2));

  for (u32 n = 0; n < 2; ++n)
  {
    whole(DSP_REG_AX0_PAIR + n, offsetof(RegisterFile, ax) + 4 * n, 4);
    part(REG_AX0_L + n, DSP_REG_AX0_PAIR + n, offsetof(ExtraAccumulator, l));
    part(REG_AX0_H + n, DSP_REG_AX0_PAIR + n, offsetof(ExtraAccumulator, h));

    whole(DSP_REG_ACC0_FULL + n, offsetof(RegisterFile, ac) + 8 * n, 8);
    part(REG_AC0_L + n, DSP_REG_ACC0_FULL + n, offsetof(Accumulator, l));
    part(REG_AC0_M + n, DSP_REG_ACC0_FULL + n, offsetof(Accumulator, m));
    part(REG_AC0_H + n, DSP_REG_ACC0_FULL + n, offsetof(Accumulator, h));
  }
  // The accumulators have hosts reserved for them, so they are not evicted to make room for
  // others.
  regs[DSP_REG_ACC0_FULL].static_host = R8;
  regs[DSP_REG_ACC1_FULL].static_host = R9;
  return regs;
}

int BitsOf(const DSPCachedReg& reg)
{
  ASSERT_MSG(LogType::DSP, reg.width_bytes == 2 || reg.width_bytes == 4 || reg.width_bytes == 8,
             "unsupported memory size");
  return int(8 * reg.width_bytes);
}

X64Reg HostOf(const DSPCachedReg& reg)
{
  return reg.loc.GetSimpleReg();
}
}  // namespace

DSPJitRegCache::DSPJitRegCache(X64Emitter& emitter) : m_emitter(emitter)
{
  Reset();
}

// A snapshot for a fork in the generated code. It has to be passed to FlushRegs before it is
// destroyed, which the destructor checks.
DSPJitRegCache::DSPJitRegCache(const DSPJitRegCache& cache)
    : m_regs(cache.m_regs), m_xregs(cache.m_xregs), m_emitter(cache.m_emitter), m_is_temporary(true)
{
}

DSPJitRegCache::~DSPJitRegCache()
{
  ASSERT_MSG(LogType::DSP, !m_is_temporary || m_is_merged, "temporary cache not merged");
}

// Forgets all host registers without storing them, so nothing unsaved may be in one. It emits no
// code.
void DSPJitRegCache::Reset()
{
  m_regs = RegistersAtHome();
  for (u32 host = 0; host < m_xregs.size(); ++host)
    m_xregs[host] = {.guest_reg = StateAtRest(host)};
  use_clock = 0;
}

void DSPJitRegCache::GetReg(u32 reg, X64Operand& out, bool load)
{
  // The other parts have to come along.
  const bool is_part = m_regs[reg].parentReg != DSP_REG_NONE;
  const u32 real_reg = is_part ? m_regs[reg].parentReg : reg;
  // Writing one part into an unloaded host would lose the others when the parent is stored, so a
  // part is loaded even for a write.
  load |= is_part;

  // A register can be held once at a time, and its parts count as the same register. Getting one
  // part while another is held puts a breakpoint into the generated code.
  ASSERT_MSG(LogType::DSP, !m_regs[real_reg].used, "register {} already in use", real_reg);
  if (m_regs[real_reg].used)
    m_emitter.INT3();

  if (!m_regs[real_reg].loc.IsSimpleReg())
  {
    const X64Reg reserved = m_regs[real_reg].static_host;
    if (const X64Reg host = reserved != INVALID_REG ? reserved : PickXRegToFree();
        host != INVALID_REG)
      MovToHostReg(real_reg, host, load);
  }
  ASSERT_MSG(LogType::DSP, m_regs[real_reg].loc.IsSimpleReg(), "did not get host reg for {}", reg);

  // Without a load the old value does not matter, so the new rotation is merely recorded and no
  // instruction is spent on it.
  RotateHostReg(real_reg, is_part ? m_regs[reg].shift : 0, load);
  out = m_regs[real_reg].loc;
  // Set only now, because moving and rotating require that the register is not in use.
  m_regs[real_reg].used = true;

  // A write of the high part leaves bits 48 to 63 as they were.
  if (IsFullAccumulator(reg) && load)
    CutToWidth(reg, out);
}

void DSPJitRegCache::PutReg(u32 reg, bool dirty)
{
  // The parent carries the use, dirty and age records for all of its parts.
  DSPCachedReg& real = m_regs[m_regs[reg].parentReg != DSP_REG_NONE ? m_regs[reg].parentReg : reg];
  real.used = false;
  if (!real.loc.IsSimpleReg())
    return;  // `GetReg` has reported it

  // Done while the part is still rotated to the bottom, since the operations on parts work on the
  // low 16 bits.
  if (dirty)
    CutToWidth(reg, real.loc);
  real.dirty |= dirty;
  real.last_use = s32(use_clock++);
}

void DSPJitRegCache::CutToWidth(u32 reg, const X64Operand& host)
{
  switch (reg)
  {
    case REG_AC0_H:
    case REG_AC1_H:
      // The 16-bit destination leaves the other parts in the host alone. A written 0x0180 becomes
      // 0xFF80, as only eight bits count and the eighth is the sign.
      m_emitter.MOVSX(16, 8, host.GetSimpleReg(), host);
      break;
    case REG_CR:
    case REG_PROD_H:
      m_emitter.MOVZX(16, 8, host.GetSimpleReg(), host);
      break;
    case REG_SR:
      m_emitter.AND(16, host, Imm16(SrFlag::Writable));
      break;
    case DSP_REG_ACC0_FULL:
    case DSP_REG_ACC1_FULL:
      // Keeps 40 bits and copies bit 39 upwards: 0x8000000000 becomes 0xFFFFFF8000000000.
      m_emitter.SHL(64, host, Imm8(24));
      m_emitter.SAR(64, host, Imm8(24));
      break;
  }
}

void DSPJitRegCache::ReadReg(u32 reg, X64Reg dest, DSPRegExtend extend)
{
  X64Operand source;
  GetReg(reg, source);
  // The width is that of the register asked for, not of its parent, so reading a part does not
  // pick up its neighbours.
  const int bits = BitsOf(m_regs[reg]);
  if (extend == DSPRegExtend::SignExtend)
    m_emitter.MOVSX(64, bits, dest, source);
  else if (extend == DSPRegExtend::ZeroExtend)
    m_emitter.MOVZX(64, bits, dest, source);
  else
    m_emitter.MOV(bits, Reg(dest), source);
  PutReg(reg, false);
}

void DSPJitRegCache::WriteReg(u32 reg, const X64Operand& value)
{
  X64Operand destination;
  // The old value is not wanted, though GetReg loads it all the same if this is a part.
  GetReg(reg, destination, false);
  if (!value.IsImm())
    Move(reg, destination, value);
  else if (m_regs[reg].width_bytes == 2)
    Move(reg, destination, Imm16(u16(value.value)));
  else if (m_regs[reg].width_bytes == 4)
    Move(reg, destination, Imm32(u32(value.value)));
  else
    Move(reg, destination, Imm64(value.value));
  PutReg(reg);
}

// Reserves a host register as a temporary, evicting a DSP register if need be. The caller gives it
// back with PutXReg; until then it cannot be picked again.
X64Reg DSPJitRegCache::GetFreeXReg()
{
  const X64Reg reg = PickXRegToFree();
  ASSERT_MSG(LogType::DSP, reg != INVALID_REG, "could not find register");
  if (reg == INVALID_REG)
  {
    m_emitter.INT3();
    return RAX;
  }
  m_xregs[reg].guest_reg = DSP_REG_USED;
  return reg;
}

void DSPJitRegCache::PutXReg(X64Reg reg)
{
  if (m_xregs[reg].guest_reg == DSP_REG_STATIC)
  {
    LogError(LogType::DSP, "Trying to put statically used XReg {}", u32(reg));
    return;
  }
  ASSERT_MSG(LogType::DSP, m_xregs[reg].guest_reg == DSP_REG_USED, "PutXReg without get(Free)XReg");
  m_xregs[reg].guest_reg = DSP_REG_NONE;
}

// Returns a free host register, or empties the one unused for longest. The result is not reserved,
// so the caller must mark it before asking again. INVALID_REG means that every candidate is
// reserved or in use.
X64Reg DSPJitRegCache::PickXRegToFree()
{
  for (const X64Reg host : ALLOCATION_ORDER)
  {
    if (m_xregs[host].guest_reg == DSP_REG_NONE)
      return host;
  }

  // A merge sets the clock back, so an age can be negative. Those count only for want of others.
  X64Reg victim = INVALID_REG;
  s32 greatest_age = 0;
  for (const X64Reg host : ALLOCATION_ORDER)
  {
    const u64 reg = m_xregs[host].guest_reg;
    // States that are not DSP registers, such as static or reserved, are expected to lie beyond
    // the table's size and are skipped here.
    if (reg >= m_regs.size() || m_regs[reg].used)
      continue;
    const s32 age = s32(use_clock) - m_regs[reg].last_use;
    if (age >= greatest_age || victim == INVALID_REG)
    {
      victim = host;
      // Raising a negative age to 0 lets any later candidate with a proper age win. For ages -3, 1
      // and 2 the victim moves from the first to the second and then the third.
      greatest_age = std::max(age, 0);
    }
  }
  if (victim != INVALID_REG)
    MovToMemory(u32(m_xregs[victim].guest_reg));
  return victim;
}

bool DSPJitRegCache::CanMove(u32 reg) const
{
  ASSERT_MSG(LogType::DSP, reg < m_regs.size(), "bad register name {}", reg);
  if (reg >= m_regs.size())
    return false;
  // Parts move with their parent and must not be given a location themselves.
  ASSERT_MSG(LogType::DSP, m_regs[reg].parentReg == DSP_REG_NONE, "register {} is proxy for {}",
             reg, m_regs[reg].parentReg);
  return true;
}

void DSPJitRegCache::Move(u32 reg, const X64Operand& to, const X64Operand& from)
{
  m_emitter.MOV(BitsOf(m_regs[reg]), to, from);
}

void DSPJitRegCache::MarkHost(X64Reg host, u32 guest_reg)
{
  // A static host keeps its state even while its register is in memory, so it is not handed to
  // another.
  if (host != INVALID_REG && m_xregs[host].guest_reg != DSP_REG_STATIC)
    m_xregs[host].guest_reg = guest_reg;
}

void DSPJitRegCache::MovToHostReg(u32 reg, X64Reg host, bool load)
{
  if (!CanMove(reg))
    return;
  ASSERT_MSG(LogType::DSP, !m_regs[reg].used, "moving to host reg in use guest reg {}", reg);

  DSPCachedReg& cached = m_regs[reg];
  // Already there, perhaps rotated; the rotation is kept as it is.
  if (HostOf(cached) == host)
    return;
  // Copied before the records change, because the old location is still needed as the source.
  // Without a load the host holds garbage until the caller writes it.
  if (load)
    Move(reg, Reg(host), cached.loc);
  MarkHost(HostOf(cached), DSP_REG_NONE);
  MarkHost(host, reg);
  cached.loc = Reg(host);
}

void DSPJitRegCache::MovToMemory(u32 reg)
{
  if (!CanMove(reg))
    return;
  ASSERT_MSG(LogType::DSP, !m_regs[reg].used, "moving to memory in use guest reg {}", reg);

  DSPCachedReg& cached = m_regs[reg];
  if (cached.used)
    m_emitter.INT3();
  if (cached.loc.IsMemory())
    return;

  // Memory holds the parts in their natural places, so the rotation has to be undone before the
  // store.
  RotateHostReg(reg, 0, true);
  ASSERT_MSG(LogType::DSP, m_regs[reg].shift == 0, "still shifted??");
  // A clean value still equals its home and needs no store.
  if (cached.dirty)
    Move(reg, cached.home, cached.loc);
  MarkHost(HostOf(cached), DSP_REG_NONE);
  cached.dirty = false;
  cached.last_use = -1;
  cached.loc = cached.home;
}

void DSPJitRegCache::RotateHostReg(u32 reg, int shift, bool emit)
{
  if (!CanMove(reg))
    return;
  ASSERT_MSG(LogType::DSP, m_regs[reg].loc.IsSimpleReg(), "register {} is not a simple reg", reg);
  ASSERT_MSG(LogType::DSP, !m_regs[reg].used, "rotating in use guest reg {}", reg);

  DSPCachedReg& cached = m_regs[reg];
  // Only the difference is rotated: going from 16 to 32 takes a right rotation by 16, and from 32
  // back to 0 a left one by 32.
  if (emit && shift > cached.shift)
    m_emitter.ROR(BitsOf(cached), cached.loc, Imm8(u8(shift - cached.shift)));
  else if (emit && shift < cached.shift)
    m_emitter.ROL(BitsOf(cached), cached.loc, Imm8(u8(cached.shift - shift)));
  cached.shift = shift;
}

void DSPJitRegCache::FlushMemBackedRegs()
{
  for (u32 i = 0; i < m_regs.size(); ++i)
  {
    ASSERT_MSG(LogType::DSP, !m_regs[i].used, "register {} still in use", i);
    if (m_regs[i].used)
      m_emitter.INT3();

    if (m_regs[i].static_host != INVALID_REG)
    {
      // Static registers are brought to their hosts here rather than stored; FlushStaticRegs does
      // that as a second step.
      MovToHostReg(i, m_regs[i].static_host, true);
      RotateHostReg(i, 0, true);
    }
    else if (m_regs[i].parentReg == DSP_REG_NONE)
    {
      MovToMemory(i);
    }
  }
}

void DSPJitRegCache::FlushStaticRegs()
{
  for (u32 i = 0; i < m_regs.size(); ++i)
  {
    if (m_regs[i].static_host != INVALID_REG)
      MovToMemory(i);
    ASSERT_MSG(LogType::DSP, !m_regs[i].loc.IsSimpleReg(), "register {} is still a simple reg", i);
  }
}

// With `emit` false only the records change, for places where the hosts already hold the values or
// the code is never reached.
void DSPJitRegCache::ReloadStaticRegs(bool emit)
{
  for (u32 i = 0; i < m_regs.size(); ++i)
  {
    if (m_regs[i].static_host != INVALID_REG)
      MovToHostReg(i, m_regs[i].static_host, emit);
  }
}

void DSPJitRegCache::FlushRegs()
{
  FlushMemBackedRegs();
  FlushStaticRegs();
  // Also catches temporaries that were not given back, since a reserved host is not at rest.
  for (u32 i = 0; i < m_xregs.size(); ++i)
    ASSERT_MSG(LogType::DSP, m_xregs[i].guest_reg == StateAtRest(i), "wrong xreg state for {}", i);
  use_clock = 0;
}

void DSPJitRegCache::SaveRegs()
{
  FlushRegs();
}

// Brings this cache to the state of the snapshot, emitting the moves on the path just compiled.
// The path that skipped it is in that state already, so both can go on with the same code.
void DSPJitRegCache::FlushRegs(DSPJitRegCache& cache, bool emit)
{
  cache.m_is_merged = true;
  for (u32 i = 0; i < m_regs.size(); ++i)
  {
    // Uses begun on this path are dropped so that the moves are allowed; the snapshot's are put
    // back below.
    m_regs[i].used = false;
    if (m_regs[i].loc.IsSimpleReg() && !cache.m_regs[i].loc.IsSimpleReg())
      MovToMemory(i);
  }

  MoveBetweenHostRegs(cache);

  for (u32 i = 0; i < m_regs.size(); ++i)
  {
    const DSPCachedReg& wanted = cache.m_regs[i];
    if (wanted.loc.IsSimpleReg())
    {
      // Loads what is still in memory, including registers that had to go by way of home.
      MovToHostReg(i, HostOf(wanted), true);
      RotateHostReg(i, wanted.shift, true);
    }
    m_regs[i].used = wanted.used;
    m_regs[i].last_use = wanted.last_use;
    // A spill on this path may have made a register clean, while on the other path its home is
    // still out of date. Being dirty on either path therefore has to count; an extra store of a
    // clean value does no harm.
    m_regs[i].dirty |= wanted.dirty;
  }

  const auto holds_nothing = [](u64 state)
  { return state == DSP_REG_USED || state == DSP_REG_NONE; };
  // Without emission, reservations of temporaries can simply be taken over from the snapshot, as
  // no value has to be moved for them.
  for (u32 i = 0; i < m_xregs.size() && !emit; ++i)
  {
    if (holds_nothing(m_xregs[i].guest_reg) && holds_nothing(cache.m_xregs[i].guest_reg))
      m_xregs[i].guest_reg = cache.m_xregs[i].guest_reg;
  }

  CheckMerged(cache);
  use_clock = cache.use_clock;
}

/// Each move may free the place of another. Those that wait for one another go by way of home.
void DSPJitRegCache::MoveBetweenHostRegs(const DSPJitRegCache& cache)
{
  for (bool moved = true; moved;)
  {
    moved = false;
    for (u32 i = 0; i < m_regs.size(); ++i)
    {
      const X64Reg wanted = HostOf(cache.m_regs[i]);
      // If one register goes from R10 to R11 and another from R11 to a free R12, the second moves
      // first and opens the way. Passes repeat until none can move.
      if (wanted != INVALID_REG && m_xregs[wanted].guest_reg == DSP_REG_NONE)
      {
        MovToHostReg(i, wanted, true);
        moved = true;
      }
    }
  }
  for (u32 i = 0; i < m_regs.size(); ++i)
  {
    // What remains may be a ring, such as two registers that want each other's host. Both go to
    // memory, and FlushRegs loads them again.
    if (m_regs[i].loc.IsSimpleReg() && HostOf(m_regs[i]) != HostOf(cache.m_regs[i]))
      MovToMemory(i);
  }
}

void DSPJitRegCache::CheckMerged(const DSPJitRegCache& cache) const
{
  for (u32 i = 0; i < m_xregs.size(); ++i)
  {
    ASSERT_MSG(LogType::DSP, m_xregs[i].guest_reg == cache.m_xregs[i].guest_reg,
               "cache and current xreg guest_reg mismatch for {}", i);
  }
  for (u32 i = 0; i < m_regs.size(); ++i)
  {
    ASSERT_MSG(LogType::DSP, m_regs[i].loc.GetSimpleReg() == cache.m_regs[i].loc.GetSimpleReg(),
               "cache and current reg loc mismatch for {}", i);
    // One-sided on purpose: the merged state may be dirty where the snapshot is clean, but not the
    // reverse.
    ASSERT_MSG(LogType::DSP, m_regs[i].dirty || !cache.m_regs[i].dirty,
               "cache and current reg dirty mismatch for {}", i);
    ASSERT_MSG(LogType::DSP, m_regs[i].used == cache.m_regs[i].used,
               "cache and current reg used mismatch for {}", i);
    ASSERT_MSG(LogType::DSP, m_regs[i].shift == cache.m_regs[i].shift,
               "cache and current reg shift mismatch for {}", i);
  }
}

// Prepares a call to the host: DSP registers go to memory, where the host can see them, and
// reserved temporaries go on the stack. PopPushedRegs has to follow.
void DSPJitRegCache::PushRegs()
{
  FlushMemBackedRegs();
  FlushStaticRegs();

  // An even number of 8-byte slots keeps the stack's 16-byte alignment: three pushes and this
  // padding make 32 bytes. Counted here because the loop clears the reservations.
  if (std::ranges::count(m_xregs, DSP_REG_USED, &DSPXRegState::guest_reg) % 2 != 0)
    m_emitter.SUB(64, Reg(RSP), Imm8(8));
  for (u32 i = 0; i < m_xregs.size(); ++i)
  {
    if (m_xregs[i].guest_reg == DSP_REG_USED)
    {
      m_emitter.PUSH(X64Reg(i));
      m_xregs[i] = {.guest_reg = DSP_REG_NONE, .saved_on_stack = true};
    }
    ASSERT_MSG(LogType::DSP,
               m_xregs[i].guest_reg == DSP_REG_NONE || m_xregs[i].guest_reg == DSP_REG_STATIC,
               "register {} is still used", i);
  }
}

void DSPJitRegCache::PopPushedRegs()
{
  // Counted before the loop clears the marks, to tell whether PushRegs added padding.
  const auto count = std::ranges::count(m_xregs, true, &DSPXRegState::saved_on_stack);
  // Runs backwards, as the last one pushed is the first to come off.
  for (u32 i = m_xregs.size(); i-- > 0;)
  {
    if (m_xregs[i].saved_on_stack)
    {
      m_emitter.POP(X64Reg(i));
      m_xregs[i] = {.guest_reg = DSP_REG_USED, .saved_on_stack = false};
    }
  }
  if (count % 2 != 0)
    m_emitter.ADD(64, Reg(RSP), Imm8(8));
  // The accumulators come back from memory, so changes that the host made to them there are picked
  // up.
  ReloadStaticRegs();
}
}  // namespace DSP
