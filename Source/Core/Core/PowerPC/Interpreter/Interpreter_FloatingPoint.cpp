#include "Core/NotBuilt.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"

void Interpreter::faddx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fsubx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fmulx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fdivx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fmaddx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fmsubx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fnmaddx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fnmsubx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::frsqrtex(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::faddsx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fsubsx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fmulsx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fdivsx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fmaddsx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fmsubsx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fnmaddsx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fnmsubsx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fresx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fcmpu(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fcmpo(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::frspx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fctiwx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fctiwzx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fselx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fmrx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fnegx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fabsx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::fnabsx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mcrfs(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mffsx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mtfsb0x(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mtfsb1x(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mtfsfix(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mtfsfx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}
