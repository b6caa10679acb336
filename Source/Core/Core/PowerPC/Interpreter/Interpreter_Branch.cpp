#include "Core/NotBuilt.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"

void Interpreter::bx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::bcx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::bclrx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::bcctrx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mcrf(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::crand(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::crandc(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::creqv(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::crnand(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::crnor(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::cror(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::crorc(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::crxor(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::sc(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::rfi(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::DoNothing(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}
