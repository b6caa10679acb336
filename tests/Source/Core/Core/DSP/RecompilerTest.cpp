/*
 * Runs the same machine code on the DSP's interpreter and on its recompiler, and demands that both
 * leave the same state behind. The fixture gathers instruction sequences, each closed by HALT, in
 * one image of instruction memory. Once the image is nearly full, or a test has no more to add,
 * both engines load it and run each sequence from random registers which they are given alike.
 * Data memory is filled once and then carried from run to run. The last test instead counts how
 * often compiled code is entered.
 */
#include <random>

#include <fmt/core.h>
#include <fmt/ranges.h>

#include "Core/DSP/Accelerator.h"
#include "Core/DSP/DSPDisassembler.h"
#include "Core/DSP/HwRegisters.h"
#include "Core/DSP/InstructionSet.h"
#include "Core/DSP/Jit/DSPJitEmitter.h"
#include "Source/Core/Core/DSP/Programs.h"
#include "Source/Core/Core/DSP/TestDSP.h"

using namespace DSP;

namespace
{
constexpr u16 HALT = 0x0021, RTI = 0x02FF, LRI = 0x0080;
constexpr u32 REG_ST1 = REG_ST0 + 1, REG_ST2 = REG_ST0 + 2;

std::string Describe(const RegisterFile& registers)
{
  // Clearing the 40-bit mode in the copy keeps reads of an accumulator's middle part from being
  // saturated, so the raw bits are shown. The sr in the text is the unchanged one.
  RegisterFile copy = registers;
  copy.sr &= ~SrFlag::Extend40;
  std::string text = fmt::format("pc={:04x} sr={:04x} stacks={}", registers.pc, registers.sr,
                                 fmt::join(registers.stack_ptr, ","));
  for (u32 number = 0; number < 32; ++number)
    text += fmt::format(" {}={:04x}", RegisterName(number), copy.OpReadRegister(number));
  return text;
}

/// Runs sequences of instructions on both engines from the same random states. Many share a load.
class DSPRecompiler : public testing::Test, public TestDSP
{
protected:
  DSPRecompiler()
  {
    std::array<u16, IROM_SIZE> rom;
    std::array<u16, COEF_SIZE> coefficients;
    std::ranges::generate(rom,
                          [&] { return Value() | 0x4000; });  // no loops, whose ends are marked
    std::ranges::generate(coefficients, [&] { return Value(); });
    std::generate_n(g_dsp.dram, DRAM_SIZE, [&] { return Value(); });
    // Both engines must begin with equal data memory, because no run resets it and Compare looks
    // at all of it.
    std::copy_n(g_dsp.dram, DRAM_SIZE, compiled_state.dram);
    dsp.SetROMs(rom, coefficients);
    compiled.SetROMs(rom, coefficients);
    BeginLoad();
  }

  // From 0 to limit - 1, so the limit must not be 0.
  u32 Below(u32 limit) { return u32(m_random() % limit); }

  /// Often an edge, a mapped address or a hardware register.
  u16 Value()
  {
    constexpr u16 EDGES[] = {0,      0,      1,      0x40,   0x7F,   0x80,   0xFF,
                             0x3FFF, 0x4000, 0x7FFF, 0x8000, 0xC000, 0xFFFF, 0xFFFF};
    // Of eight draws, three give an edge, two a small address, one a hardware register and two any
    // word at all.
    switch (Below(8))
    {
      case 0:
      case 1:
      case 2:
        return EDGES[Below(std::size(EDGES))];
      case 3:
      case 4:
        return u16(Below(0x1400));
      case 5:
        return HwAddress(u8(FORMAT + Below(15)));
      default:
        return u16(m_random());
    }
  }

  /// Only the interpreter can set bit 8 of SR.
  static bool IsComparable(u16 word) { return LookupTemplate(word) && (word & 0xFF07) != 0x1302; }

  /// Each instruction is as likely as any other. Loops pushed by hand stay out.
  u16 RandomWord(bool is_plain)
  {
    while (true)
    {
      const DSPOpcodeTemplate& main = MainTemplates()[Below(u32(MainTemplates().size()))];
      // The mask marks the bits that make the instruction; the others are its operands and are
      // drawn at random. The result may still be a word that has to be turned away, hence the
      // loop.
      const u16 word = u16(main.opcode | (m_random() & ~main.mask));
      const auto disturbs_loops = [&](const ParamDescriptor& param)
      {
        const u32 number = param.IsRegister() ? param.Extract(word, 0) : 0;
        return is_plain ? IsStackRegister(number) : number == REG_ST2;
      };
      // HALT would end the sequence early. Of the other branches one in four is kept, and none
      // where plain words are asked for, which also keeps Add from nesting branches.
      const bool is_unwanted_branch = main.is_branch && (is_plain || word == HALT || Below(4) != 0);
      if (IsComparable(word) && !is_unwanted_branch &&
          std::ranges::none_of(main.Params(), disturbs_loops))
        return word;
    }
  }

  /// With what it needs before and behind it to go on to the next.
  void Add(u16 word)
  {
    // The word must have a template, as each one that passes IsComparable has.
    const DSPOpcodeTemplate& main = *LookupTemplate(word);
    const std::string_view name = main.name;
    const bool is_loop = name.find("LOOP") != name.npos;
    // 0 stands for no target. It can't be a real position, as the image begins with eight words
    // for the exceptions.
    std::size_t target_at = 0;
    const auto set = [&](u32 number, u16 value) {
      m_code.insert(m_code.end(), {u16(LRI | number), value});
    };

    // The address is cut to 0x0000-0x0FFF or 0x8000-0x8FFF, so that the instruction reads from
    // instruction RAM or ROM.
    if (name.starts_with("ILRR"))
      set(Bits(word, 0, 1), Value() & 0x8FFF);
    // RTI takes SR from this stack, so a value with only writable bits is pushed first.
    if (name.starts_with("RTI"))
      set(REG_ST1, Value() & SrFlag::Writable);
    if (is_loop && main.params[0].IsRegister())
    {
      set(Bits(word, 0, 4), u16(Below(4)));
    }
    else if (name.starts_with("RET") || name.starts_with("RTI") ||
             (main.is_branch && main.params[0].IsRegister()))
    {
      set(main.param_count == 0 ? REG_ST0 : Bits(word, 5, 7), 0);
      // The 0 just set holds the place of the target, which is known only when the instructions
      // behind the branch have been added.
      target_at = m_code.size() - 1;
    }

    m_code.push_back(word);
    if (main.size == 2)
      m_code.push_back(Value());
    if (!main.is_branch)
      return;

    if (main.size == 2)
      target_at = m_code.size() - 1;
    // A branch of two words has up to three plain instructions between itself and the last; one of
    // a single word has just the last, which is all that it can repeat or skip.
    for (u32 more = main.size == 2 ? Below(4) : 0; more > 0; --more)
      Add(RandomWord(true));
    u16 last = RandomWord(true);
    // Add puts an LRI in front of ILRR. A loop would then end at, or repeat, that LRI instead of
    // the instruction meant.
    while (std::string_view(LookupTemplate(last)->name).starts_with("ILRR"))
      last = RandomWord(true);
    const std::size_t last_at = m_code.size();
    Add(last);
    // A loop names its last instruction, a jump the word behind it. With a two-word branch at 8
    // and a single one-word instruction at 10, the loop gets 10 and the jump 11.
    if (target_at != 0)
      m_code[target_at] = u16(is_loop ? last_at : m_code.size());
  }

  void EndSequence(u32 states)
  {
    m_code.push_back(HALT);
    m_starts.push_back(u16(m_code.size()));
    // Nothing checks the size while a sequence grows, so 1200 words are kept free for the next
    // one.
    if (m_code.size() > IRAM_SIZE - 1200)
      CompareSequences(states);
  }

  void CompareSequences(u32 states)
  {
    Load(m_code);
    // Load has just written the code to main RAM, from where the second engine fetches it too; the
    // length is in bytes.
    compiled.LoadCode(CODE_ADDRESS, 0, u16(2 * m_code.size()));
    // With nothing added since the last load there is one start and no pair, so the call compares
    // nothing.
    for (std::size_t i = 0; i + 1 < m_starts.size(); ++i)
    {
      for (u32 run = 0; run < states && !HasFailure(); ++run)
        Compare(m_starts[i], m_starts[i + 1]);
    }
    BeginLoad();
  }

  LowLevelDSP compiled{system, true};
  CoreState& compiled_state = compiled.GetCore().g_dsp;

private:
  void BeginLoad()
  {
    m_code.assign(8, RTI);  // for the exceptions
    m_starts = {8};
  }

  RegisterFile RandomRegisters()
  {
    RegisterFile registers;
    // The extra bit in the loop stack's end address puts it outside instruction RAM and ROM, so no
    // loop can end there by chance.
    for (u32 number = 0; number < 32; ++number)
      registers.OpWriteRegister(number, Value() | (number == REG_ST2 ? 0x4000 : 0));
    // The loop above has written SR as well, perhaps with bits that can't be set, so this must
    // come after it.
    registers.sr = u16(m_random()) & SrFlag::Writable;
    for (u32 n = 0; n < 2; ++n)
    {
      // Half of the accumulators become the sign extension of their low 32 bits: 0x1280000000
      // turns into 0xFF80000000.
      if (Below(2) == 0)
        registers.SetAccLong(n, s32(registers.AccLong(n)));
    }
    return registers;
  }

  void Compare(u16 start, u16 end)
  {
    const RegisterFile before = RandomRegisters();
    for (LowLevelDSP* const engine : {&dsp, &compiled})
    {
      CoreState& core_state = engine->GetCore().g_dsp;
      // This overwrites pc too, so StartAt has to follow.
      static_cast<RegisterFile&>(core_state) = before;
      core_state.accelerator->Reset();
      core_state.hw_regs[AMDM] = 1;
      engine->StartAt(start);
      engine->Run(1000000);
    }

    const RegisterFile& expected = g_dsp;
    if (dsp.IsHalted() && expected == compiled_state && g_dsp.hw_regs == compiled_state.hw_regs &&
        g_dsp.mbox == compiled_state.mbox &&
        std::equal(g_dsp.dram, g_dsp.dram + DRAM_SIZE, compiled_state.dram))
    {
      return;
    }
    std::string listing;
    // Each call appends one instruction and moves pc behind it.
    for (u16 pc = start; pc < end && DSPDisassembler().DisassembleOne(m_code, pc, listing);)
      listing += '\n';
    ADD_FAILURE() << listing << "before:      " << Describe(before)
                  << "\ninterpreted: " << Describe(g_dsp)
                  << "\ncompiled:    " << Describe(compiled_state);
  }

  // The fixed seed gives the same sequences in every run, so a failure can be repeated.
  std::mt19937 m_random{5};
  std::vector<u16> m_code;
  std::vector<u16> m_starts;  // and the end of the last
};
}  // namespace

TEST_F(DSPRecompiler, AgreesWithTheInterpreterOnEveryWord)
{
  for (u32 word = 0; word <= 0xFFFF && !HasFailure(); ++word)
  {
    if (!IsComparable(u16(word)))
      continue;
    Add(u16(word));
    EndSequence(1);
  }
  // Compares what was added since the image was last full.
  CompareSequences(1);
}

TEST_F(DSPRecompiler, AgreesWithTheInterpreterOnRandomSequences)
{
  for (int sequence = 0; sequence < 4000 && !HasFailure(); ++sequence)
  {
    // One sequence in forty is long; the others have 1 to 12 instructions before those that Add
    // puts around them.
    for (u32 length = sequence % 40 == 0 ? 200 : 1 + Below(12); length > 0; --length)
      Add(RandomWord(false));
    EndSequence(4);
  }
  CompareSequences(4);
}

TEST_F(DSPRecompiler, StartsAfreshWhenItsCodeSpaceIsFull)
{
  // The first holds a few of the blocks, the second not even one.
  for (const std::size_t size : {0x4000, 0x1000})
  {
    // The new emitter must be in place before the sequences are run, which happens at the latest
    // in CompareSequences.
    compiled.GetCore().jit = std::make_unique<DSPJitEmitter>(compiled.GetCore(), size);
    for (int sequence = 0; sequence < 6; ++sequence)
    {
      for (int length = 0; length < 80; ++length)
        Add(RandomWord(false));
      EndSequence(2);
    }
    CompareSequences(2);
  }
}

TEST(DSPDispatcher, IsSeldomEnteredByWaitsLoopsAndJumps)
{
  const struct
  {
    const char* what;
    std::vector<u16> code;
    u64 most_entries;
  } cases[] = {
      {"waiting for mail", {std::begin(MAIL_PROGRAM), std::end(MAIL_PROGRAM)}, 2},
      {"a loop", Assemble("lri AR0, 10000; bloop AR0, last; inc ACC0; last: inc ACC1; halt"), 2},
      // Three blocks in five cycles, and one link among them.
      {"a link", Assemble("jmp b; a: inc ACC0; jmp c; b: inc ACC0; jmp a; c: jmp b"), 2000},
  };
  for (const auto& c : cases)
  {
    TestDSP t({.dsp_recompiler = true});
    t.Load(c.code);
    // The loop would need far more cycles than this, so it may not halt. The jumps make about 819
    // rounds of three blocks, 2457 in all; with one of three linked, some 1638 entries remain,
    // below the 2000 allowed.
    t.dsp.Run(4096);
    EXPECT_FALSE(t.dsp.IsHalted()) << c.what;
    EXPECT_THAT(t.dsp.GetCore().jit->GetEntryCount(),
                testing::AllOf(testing::Ge(1u), testing::Le(c.most_entries)))
        << c.what;
  }
}
