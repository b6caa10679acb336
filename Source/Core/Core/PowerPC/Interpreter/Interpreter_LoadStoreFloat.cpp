/*
 * Carries out the PowerPC floating-point loads and stores for the interpreter. Except for stfiwx,
 * a handler works out an address and hands it to one of four shared helpers, which check
 * alignment, go through the MMU and return whether the access happened. The plain forms ignore
 * that result. The update forms go through AccessAndUpdate, which needs it to decide whether RA
 * may change. A refused or failed load therefore leaves both its target and RA as they were.
 */
#include "Core/PowerPC/Interpreter/FloatingPoint.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/MMU/MMU.h"

using namespace PowerPC;

// Each returns whether the access has happened, so that the update forms may write their address.

bool Interpreter::LoadSingle(Instruction inst, u32 address)
{
  if (RefuseMisaligned(address))
    return false;
  const u32 single = m_mmu.Read<u32>(address);
  // The value stays in a local until the outcome of the read is known, so a failed read leaves FD
  // unchanged.
  if (AccessFailed())
    return false;
  // A single fills both halves of FD, whereas LoadDouble replaces ps0 and keeps ps1.
  const u64 value = ConvertSingleBitsToDouble(single);
  m_state.ps[inst.FD] = {value, value};
  return true;
}

bool Interpreter::LoadDouble(Instruction inst, u32 address)
{
  if (RefuseMisaligned(address))
    return false;
  const u64 value = m_mmu.Read<u64>(address);
  if (AccessFailed())
    return false;
  m_state.ps[inst.FD].ps0 = value;
  return true;
}

bool Interpreter::StoreSingle(Instruction inst, u32 address)
{
  if (RefuseMisaligned(address))
    return false;
  // The register holds the bits of a double, so ps0 is narrowed to 32 bits first; StoreDouble
  // writes them as they are.
  m_mmu.Write<u32>(ConvertDoubleToSingleBits(m_state.ps[inst.FS].ps0), address);
  return !AccessFailed();
}

bool Interpreter::StoreDouble(Instruction inst, u32 address)
{
  if (RefuseMisaligned(address))
    return false;
  m_mmu.Write<u64>(m_state.ps[inst.FS].ps0, address);
  return !AccessFailed();
}

// Takes the helper as a member pointer, so loads and stores share one rule: RA changes after the
// access, and only if it happened. Writing RA earlier would lose the old base, which the
// instruction needs if it is run again after a fault.
void Interpreter::AccessAndUpdate(bool (Interpreter::*access)(Instruction, u32), Instruction inst,
                                  u32 address)
{
  if ((this->*access)(inst, address))
    m_state.gpr[inst.RA] = address;
}

void Interpreter::lfs(Interpreter& cpu, Instruction inst)
{
  cpu.LoadSingle(inst, cpu.GetDisplacedAddress(inst));
}

void Interpreter::lfsx(Interpreter& cpu, Instruction inst)
{
  cpu.LoadSingle(inst, cpu.GetIndexedAddress(inst));
}

void Interpreter::lfsu(Interpreter& cpu, Instruction inst)
{
  cpu.AccessAndUpdate(&Interpreter::LoadSingle, inst, cpu.GetDisplacedUpdateAddress(inst));
}

void Interpreter::lfsux(Interpreter& cpu, Instruction inst)
{
  cpu.AccessAndUpdate(&Interpreter::LoadSingle, inst, cpu.GetIndexedUpdateAddress(inst));
}

void Interpreter::lfd(Interpreter& cpu, Instruction inst)
{
  cpu.LoadDouble(inst, cpu.GetDisplacedAddress(inst));
}

void Interpreter::lfdx(Interpreter& cpu, Instruction inst)
{
  cpu.LoadDouble(inst, cpu.GetIndexedAddress(inst));
}

void Interpreter::lfdu(Interpreter& cpu, Instruction inst)
{
  cpu.AccessAndUpdate(&Interpreter::LoadDouble, inst, cpu.GetDisplacedUpdateAddress(inst));
}

void Interpreter::lfdux(Interpreter& cpu, Instruction inst)
{
  cpu.AccessAndUpdate(&Interpreter::LoadDouble, inst, cpu.GetIndexedUpdateAddress(inst));
}

void Interpreter::stfs(Interpreter& cpu, Instruction inst)
{
  cpu.StoreSingle(inst, cpu.GetDisplacedAddress(inst));
}

void Interpreter::stfsx(Interpreter& cpu, Instruction inst)
{
  cpu.StoreSingle(inst, cpu.GetIndexedAddress(inst));
}

void Interpreter::stfsu(Interpreter& cpu, Instruction inst)
{
  cpu.AccessAndUpdate(&Interpreter::StoreSingle, inst, cpu.GetDisplacedUpdateAddress(inst));
}

void Interpreter::stfsux(Interpreter& cpu, Instruction inst)
{
  cpu.AccessAndUpdate(&Interpreter::StoreSingle, inst, cpu.GetIndexedUpdateAddress(inst));
}

void Interpreter::stfd(Interpreter& cpu, Instruction inst)
{
  cpu.StoreDouble(inst, cpu.GetDisplacedAddress(inst));
}

void Interpreter::stfdx(Interpreter& cpu, Instruction inst)
{
  cpu.StoreDouble(inst, cpu.GetIndexedAddress(inst));
}

void Interpreter::stfdu(Interpreter& cpu, Instruction inst)
{
  cpu.AccessAndUpdate(&Interpreter::StoreDouble, inst, cpu.GetDisplacedUpdateAddress(inst));
}

void Interpreter::stfdux(Interpreter& cpu, Instruction inst)
{
  cpu.AccessAndUpdate(&Interpreter::StoreDouble, inst, cpu.GetIndexedUpdateAddress(inst));
}

// Stores the low 32 bits of ps0 without converting them: 0xFFF8000000000005 puts 0x00000005 in
// memory. No register depends on the outcome, so AccessFailed isn't asked.
void Interpreter::stfiwx(Interpreter& cpu, Instruction inst)
{
  const u32 address = cpu.GetIndexedAddress(inst);
  if (!cpu.RefuseMisaligned(address))
    cpu.m_mmu.Write<u32>(u32(cpu.m_state.ps[inst.FS].ps0), address);
}
