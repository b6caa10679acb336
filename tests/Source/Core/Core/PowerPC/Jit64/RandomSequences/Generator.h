#pragma once

#include <random>
#include <span>
#include <vector>

#include "Core/PowerPC/InstructionTable.h"
#include "Snapshot.h"

namespace RandomSequences
{
/// Makes up states and instructions, with a liking for what emitters treat specially.
class Generator
{
public:
  Generator(u32 seed, bool translated);

  /// Chooses the registers and the families of instructions of the next sequence, and returns how
  /// many words it is to have.
  u32 BeginSequence();
  /// Everything but the pc and the MSR. LR and CTR may point to a word from `first` to `last`.
  Snapshot MakeState(u32 first, u32 last);

  /// Often one that looks at what `previous` has left.
  const PowerPC::OpInfo& ChooseOp(PowerPC::Instruction previous);
  /// With new operands at each call. A branch goes at most `words_left` ahead.
  PowerPC::Instruction MakeInstruction(const PowerPC::OpInfo& op, PowerPC::Instruction previous,
                                       const Snapshot& state, u32 words_left);
  /// Now and then, the words that make a register a known constant.
  std::vector<u32> MaybeLoadConstant();

private:
  u32 Below(std::size_t limit) { return u32(m_random() % limit); }
  bool OneIn(u32 count) { return Below(count) == 0; }
  template <typename List>
  auto Pick(const List& list)
  {
    return list[Below(std::size(list))];
  }

  u32 Register();
  u32 Integer();
  u32 Address();
  u64 Double();
  u32 Quantization();
  void ChooseMask(PowerPC::Instruction& inst);
  void ChooseDisplacement(PowerPC::Instruction& inst, const PowerPC::OpInfo& op,
                          const Snapshot& state);
  void ChooseBranch(PowerPC::Instruction& inst, u32 field, u32 words_left);
  void ChooseSpecialFields(PowerPC::Instruction& inst, std::string_view name, u32 field);

  std::mt19937 m_random;
  const bool m_translated;
  bool m_all_registers = false;
  std::span<const PowerPC::OpInfo* const> m_ops;
};
}  // namespace RandomSequences
