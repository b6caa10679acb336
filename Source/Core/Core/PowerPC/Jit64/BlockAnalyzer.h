#pragma once

#include <optional>
#include <vector>

#include "Core/HLE/HLE.h"
#include "Core/PowerPC/Jit64/AnalyzedOp.h"
#include "Core/PowerPC/Jit64/JitBlock.h"
#include "Core/PowerPC/Jit64/JitOptions.h"

class JitCoreBase;
namespace PowerPC
{
struct InstructionFetch;
}

/// A run of guest instructions that is compiled as one.
struct AnalyzedBlock
{
  std::vector<AnalyzedOp> ops;  // none when the interpreter has to deal with the address
  std::vector<JitBlock::Line> lines;
  u32 physical_address = 0;
  bool is_paged = false;
  u32 next_address = 0;          // behind the last op
  HLE::Hook hook;                // runs before the first op
  Common::IndexSet steady_gqrs;  // it uses them and does not change them
};

/// Decides where a block ends, and finds out what its emitters may rely on.
class BlockAnalyzer
{
public:
  BlockAnalyzer(Core::System& system, const JitCoreBase& core, const JitOptions& options)
      : m_system(system), m_core(core), m_options(options)
  {
  }

  /// The block that begins at the address, in the guest's current mode. It lasts until the next.
  const AnalyzedBlock& Analyze(u32 address);

  /// The special-purpose registers that compiled code writes with no more than a store or three.
  static bool IsPlainSPR(u32 number);

private:
  void CollectOps(u32 address);
  std::optional<PowerPC::InstructionFetch> Fetch(u32 address) const;
  HLE::Hook LookupHook(u32 address) const;
  AnalyzedOp Decode(u32 address, PowerPC::Instruction inst) const;
  bool EndsBlock(const AnalyzedOp& op) const;
  bool CanFollow(const AnalyzedOp& op) const;

  bool MayGoToInterpreter(const AnalyzedOp& op) const;
  bool MayLeaveAt(const AnalyzedOp& op) const;

  void FindReturnTargets();
  void FindPermissionTests();
  void FindIdleLoop();
  void FindSteadyGQRs();
  void FindFloatFormats();
  void FindLaterUses();

  Core::System& m_system;
  const JitCoreBase& m_core;
  const JitOptions& m_options;
  AnalyzedBlock m_block;
};
