#include "Core/NotBuilt.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"

void Interpreter::mfspr(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mtspr(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mfmsr(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mtmsr(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mfcr(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mtcrf(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mcrxr(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mfsr(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mfsrin(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mtsr(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mtsrin(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::tlbie(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::tlbsync(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}
