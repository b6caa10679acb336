#pragma once

#include "Core/PowerPC/Instruction.h"
#include "Core/PowerPC/Jit64/JitOptions.h"
#include "Snapshot.h"

namespace RandomSequences
{
/// The interpreter, as the judge of what recompiled code must leave behind.
///
/// Where the recompiler is known to differ by a simple rule, the rule is applied to what the
/// interpreter has done. Where it differs otherwise, the instruction is refused, so that a sequence
/// can be compared in every bit.
class Reference
{
public:
  Reference(Core::System& system, const JitOptions& options) : m_system(system), m_options(options)
  {
  }

  /// Executes `inst` at the pc of `before`, which must be the machine's state. When it returns
  /// false that state is back. A branch has to stay between there and `end`. CPU thread only.
  bool TryStep(PowerPC::Instruction inst, PowerPC::Instruction previous, const Snapshot& before,
               u32 end);

private:
  bool IsCompiledFloat(PowerPC::Instruction inst) const;
  void Execute(PowerPC::Instruction inst);

  Core::System& m_system;
  const JitOptions& m_options;
};
}  // namespace RandomSequences
