#include "Core/NotBuilt.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"

void Interpreter::psq_l(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::psq_lu(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::psq_lx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::psq_lux(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::psq_st(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::psq_stu(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::psq_stx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::psq_stux(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}
