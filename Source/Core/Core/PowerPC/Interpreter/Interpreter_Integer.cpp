#include "Core/NotBuilt.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"

void Interpreter::addi(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::addis(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::addic(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::addic_rc(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::subfic(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mulli(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::cmpi(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::cmpli(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::twi(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ori(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::oris(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::xori(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::xoris(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::andi_rc(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::andis_rc(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::rlwimix(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::rlwinmx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::rlwnmx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::addx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::addcx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::addex(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::addmex(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::addzex(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::subfx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::subfcx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::subfex(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::subfmex(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::subfzex(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::negx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mullwx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mulhwx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::mulhwux(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::divwx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::divwux(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::cmp(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::cmpl(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::tw(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::andx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::andcx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::orx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::orcx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::xorx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::nandx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::norx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::eqvx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::extsbx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::extshx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::cntlzwx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::slwx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::srwx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::srawx(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::srawix(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}
