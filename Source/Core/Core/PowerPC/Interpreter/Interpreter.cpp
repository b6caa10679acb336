#include "Core/PowerPC/Interpreter/Interpreter.h"

#include "Core/NotBuilt.h"

Interpreter::Interpreter(Core::System& system, PowerPC::PowerPCState& state, PowerPC::MMU& mmu,
                         PowerPC::BranchRecorder& branch_recorder, PPCSymbolDatabase& symbols)
    : m_system(system),
      m_state(state),
      m_mmu(mmu),
      m_branch_recorder(branch_recorder),
      m_symbols(symbols)
{
}

Interpreter::~Interpreter() = default;

void Interpreter::Init() {}

void Interpreter::Shutdown() {}

void Interpreter::ClearCache() {}

void Interpreter::Run()
{
  NotBuilt();
}

void Interpreter::SingleStep()
{
  NotBuilt();
}

const char* Interpreter::GetName() const
{
  return "Interpreter64";
}

void Interpreter::unknown_instruction(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}
