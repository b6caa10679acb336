/*
 * Emits code that leaves a hardware register's value in a destination host register, widened to 32
 * bits by zero or sign extension. The visited read method decides the form: a constant becomes an
 * immediate, a direct read becomes a load with a mask where one is needed, and a complex one
 * becomes a host call.
 */
#pragma once

#include <type_traits>

#include "Common/X64/GeneratedCode.h"
#include "Core/HW/MMIO.h"
#include "Core/PowerPC/Jit64/EmuCodeBlock.h"

/// Compiles the read of a hardware register whose address is known.
template <typename T>
class MMIOReadInliner final : public MMIO::ReadMethodVisitor<T>
{
public:
  MMIOReadInliner(Core::System& system, EmuCodeBlock& code, HostRegisterSet in_use,
                  X64Reg destination, u32 address, bool sign_extend)
      : m_system(system),
        m_code(code),
        m_in_use(in_use),
        m_destination(destination),
        m_address(address),
        m_sign_extend(sign_extend)
  {
  }

  void VisitConstant(T value) override
  {
    // With sign extension a u8 of 0x80 becomes 0xFFFFFF80, without it 0x80.
    const u32 extended = m_sign_extend ? u32(std::make_signed_t<T>(value)) : value;
    m_code.MOV(32, X64::Reg(m_destination), X64::Imm32(extended));
  }

  void VisitDirect(const T* address, u32 mask) override
  {
    m_code.MOV(64, X64::Reg(SCRATCH_REG), X64::AddressOf(address));
    if (T(mask) == T(~0u))
      return Extend(X64::Mem(SCRATCH_REG));
    // The load is zero-extended and the sign is spread after the mask; the other way round, the
    // mask could cut off the copied sign bits.
    m_code.MOVZX(32, BITS, m_destination, X64::Mem(SCRATCH_REG));
    m_code.AND(32, X64::Reg(m_destination), X64::Imm32(mask));
    if (m_sign_extend)
      Extend(X64::Reg(m_destination));
  }

  void VisitComplex(const MMIO::ReadFunction<T>* function) override
  {
    m_code.EmitStoreCurrentPC();
    {
      // The registers in use are saved around the call. The destination is written after the frame
      // has closed, so restoring them cannot overwrite the result.
      const EmuCodeBlock::HostCallFrame frame(m_code, m_in_use);
      m_code.CallHostPtrPtrImm(CallReadFunction, function, &m_system, m_address);
    }
    Extend(X64::Reg(X64::EAX));
  }

private:
  static constexpr int BITS = 8 * sizeof(T);

  CALLED_BY_GENERATED_CODE static u32 CallReadFunction(const MMIO::ReadFunction<T>& function,
                                                       Core::System& system, u32 address) noexcept
  {
    return function(system, address);
  }

  void Extend(const X64Operand& value)
  {
    // A 32-bit value that is already in place needs no widening.
    if (BITS == 32 && value.IsSimpleReg(m_destination))
      return;
    if (m_sign_extend)
      m_code.MOVSX(32, BITS, m_destination, value);
    else
      m_code.MOVZX(32, BITS, m_destination, value);
  }

  Core::System& m_system;
  EmuCodeBlock& m_code;
  const HostRegisterSet m_in_use;
  const X64Reg m_destination;
  const u32 m_address;  // physical
  const bool m_sign_extend;
};
