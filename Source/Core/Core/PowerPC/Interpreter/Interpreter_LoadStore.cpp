#include "Core/NotBuilt.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"

void Interpreter::lbz(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lbzu(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lhz(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lhzu(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lha(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lhau(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lwz(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lwzu(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lmw(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stb(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stbu(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::sth(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::sthu(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stw(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stwu(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stmw(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lbzx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lbzux(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lhzx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lhzux(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lhax(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lhaux(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lwzx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lwzux(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lhbrx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lwbrx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stbx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stbux(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::sthx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::sthux(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stwx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stwux(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::sthbrx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stwbrx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lwarx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stwcxd(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lswi(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::lswx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stswi(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::stswx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::eciwx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ecowx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::dcbst(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::dcbf(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::dcbi(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::dcbz(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::dcbz_l(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::dcba(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::icbi(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}
