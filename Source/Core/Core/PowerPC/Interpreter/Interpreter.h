#pragma once

#include "Common/Types.h"
#include "Core/PowerPC/CPUCoreBase.h"
#include "Core/PowerPC/Instruction.h"

class PPCSymbolDatabase;
namespace Core
{
class System;
}
namespace PowerPC
{
class BranchRecorder;
class MMU;
struct PowerPCState;
}  // namespace PowerPC

class Interpreter : public CPUCoreBase
{
public:
  Interpreter(Core::System& system, PowerPC::PowerPCState& state, PowerPC::MMU& mmu,
              PowerPC::BranchRecorder& branch_recorder, PPCSymbolDatabase& symbols);
  ~Interpreter() override;

  void Init() override;
  void Shutdown() override;
  void ClearCache() override;
  void Run() override;
  void SingleStep() override;
  const char* GetName() const override;

private:
  Core::System& m_system;
  PowerPC::PowerPCState& m_state;
  PowerPC::MMU& m_mmu;
  PowerPC::BranchRecorder& m_branch_recorder;
  PPCSymbolDatabase& m_symbols;

  PowerPC::Instruction m_instruction;  // the last one fetched
  u32 m_last_pc = 0;                   // that of the last one completed
  bool m_end_of_block = false;
  bool m_trace = false;
};
