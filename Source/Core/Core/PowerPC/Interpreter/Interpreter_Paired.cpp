#include "Core/NotBuilt.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"

void Interpreter::ps_add(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_sub(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_mul(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_muls0(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_muls1(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_div(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_sum0(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_sum1(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_madd(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_madds0(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_madds1(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_msub(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_nmadd(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_nmsub(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_res(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_rsqrte(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_cmpu0(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_cmpo0(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_cmpu1(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_cmpo1(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_sel(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_mr(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_neg(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_abs(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_nabs(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_merge00(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_merge01(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_merge10(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}

void Interpreter::ps_merge11(Interpreter&, PowerPC::Instruction)
{
  NotBuilt();
}
