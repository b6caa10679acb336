#include "Core/NotBuilt.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"

void Interpreter::lfs(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lfsu(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lfsx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lfsux(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lfd(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lfdu(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lfdx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lfdux(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stfs(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stfsu(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stfsx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stfsux(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stfd(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stfdu(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stfdx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stfdux(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stfiwx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}
