#include "Core/PowerPC/Jit64/Jit64.h"

#include <chrono>
#include <new>
#include <utility>

#include "Common/Config/Layers.h"
#include "Common/X64/GeneratedCode.h"
#include "Core/CoreTiming.h"
#include "Core/HW/CPU.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

namespace
{
constexpr std::size_t POOL_SIZE = 0x10000;
constexpr std::size_t ROUTINES_SIZE = 0x10000;
// Each access that may fault has the room for its trampoline set aside. Few ever touch it.
constexpr std::size_t TRAMPOLINES_PER_CODE_BYTE = 4;
// A guest can leave a fake return frame on the host's stack in every cycle, and they are dropped
// only between slices. It takes an overclock to give a slice this many.
constexpr s32 MAX_CYCLES_PER_SLICE = 1 << 17;

u64 ReadHostClock()
{
  return u64(std::chrono::steady_clock::now().time_since_epoch().count());
}
}  // namespace

Jit64::Jit64(Core::System& system, std::function<void(JitOptions&)> adjust_options)
    : EmuCodeBlock(system), m_adjust_options(std::move(adjust_options))
{
}

Jit64::~Jit64()
{
  Shutdown();
}

const char* Jit64::GetName() const
{
  return "JIT64";
}

void Jit64::Init()
{
  ReadOptions();
  const std::size_t code_size = m_options.code_size;
  const std::pair<std::span<u8>*, std::size_t> spaces[] = {
      {&m_pool_space, POOL_SIZE},
      {&m_routine_space, ROUTINES_SIZE},
      {&m_near_space, code_size},
      {&m_far_space, code_size},
      {&m_trampoline_space, code_size * TRAMPOLINES_PER_CODE_BYTE},
  };
  std::size_t total_size = 0;
  for (const auto& [space, size] : spaces)
    total_size += size;
  if (!m_code_space.Allocate(total_size))
    throw std::bad_alloc();
  u8* start = m_code_space.GetData();
  for (const auto& [space, size] : spaces)
    *space = {std::exchange(start, start + size), size};

  m_blocks.Init();
  ClearCodeSpace();
  m_fault_handler.emplace([this](Common::FaultContext& context) { return HandleFault(context); });
  m_settings_callback = Config::AddCpuThreadCallback([this] { ClearCache(); });
}

void Jit64::Shutdown()
{
  if (m_settings_callback)
    Config::RemoveCpuThreadCallback(*std::exchange(m_settings_callback, std::nullopt));
  m_fault_handler.reset();
  ClearBlockCache();
  m_code_space.Release();
}

void Jit64::ReadOptions()
{
  m_options = JitOptions::Read(m_system);
  if (m_adjust_options)
    m_adjust_options(m_options);
}

/// Without blocks the next dispatch returns to `Run`, where no code is in use.
void Jit64::ClearCache()
{
  ClearBlockCache();
  m_clear_due = true;
}

void Jit64::ClearBlockCache()
{
  m_blocks.Clear();
  m_blocks_with_varying_gqrs.clear();
}

/// Never while generated code is on the stack.
void Jit64::ClearCodeSpace()
{
  ClearBlockCache();
  m_back_patches.clear();
  m_last_first_use = m_first_uses = 0;
  m_profiles.clear();
  m_constant_pool.Reset(m_pool_space);

  const bool had_page_views = UsesPageTableMappings();
  ReadOptions();
  if (UsesPageTableMappings() != had_page_views && m_state.spr[PowerPC::SPR_SDR1] != 0)
    m_mmu.RefreshPageTableMappings();

  SetCodeRegion(m_routine_space.data(), m_routine_space.data() + m_routine_space.size());
  GenerateRoutines();
  SetCodeRegion(m_near_space.data(), m_near_space.data() + m_near_space.size());
  m_far_code = FarCode(m_far_space);
  m_trampolines = CodeRegion(m_trampoline_space);
  m_clear_due = false;
}

void Jit64::InvalidateICache(u32 address, u32 size, bool forced)
{
  m_blocks.InvalidateICache(address, size, forced);
}

void Jit64::InvalidateICacheLine(u32 address)
{
  m_blocks.InvalidateICacheLine(address);
}

void Jit64::ForgetPages(std::optional<u32> address)
{
  m_blocks.ForgetPages(address);
}

bool Jit64::UsesPageTableMappings() const
{
  return m_options.fastmem;
}

void Jit64::Run()
{
  using Entry = CALLED_BY_GENERATED_CODE void (*)();

  m_at_breakpoint = false;
  while (IsRunning())
  {
    if (m_clear_due)
      ClearCodeSpace();
    reinterpret_cast<Entry>(m_entry)();

    const bool steps = std::exchange(m_step_due, false);
    if (steps && !(m_options.enable_debugging && CheckBreakPoints()))
      SingleStep();
  }
}

bool Jit64::IsRunning() const
{
  return !m_at_breakpoint && m_system.GetCPU().GetState() == CPU::State::Running;
}

void Jit64::SingleStep()
{
  // Compiled code changes the translation without telling.
  m_state.instruction_cache.ForgetLastLine();
  m_system.GetInterpreter().SingleStep();
}

bool Jit64::AdvanceTime()
{
  // Exits only store the pc, and an interrupt saves the next pc.
  m_state.next_pc = m_state.pc;
  if (!IsRunning())
    return false;
  CoreTiming::CoreTimingManager& timing = m_system.GetCoreTiming();
  const bool goes_on = timing.Advance();
  if (m_state.downcount > MAX_CYCLES_PER_SLICE)
    timing.ShortenCurrentSlice(s64(MAX_CYCLES_PER_SLICE * timing.GetGlobals().ticks_per_downcount));
  return goes_on;
}

const u8* Jit64::FindOrCompileBlock()
{
  m_state.next_pc = m_state.pc;
  if (m_clear_due)
    return nullptr;
  if (const JitBlock* const block = m_blocks.Find(m_state.pc, m_state.mode_flags))
    return block->code;

  const AnalyzedBlock& analyzed = m_analyzer.Analyze(m_state.pc);
  if (analyzed.ops.empty())
  {
    m_step_due = analyzed.hook.type != HLE::HookType::None ||
                 m_mmu.TranslateForInstructionCache(m_state.pc).valid;
    if (m_step_due || (m_options.enable_debugging && CheckBreakPoints()))
      return nullptr;
    // A page fault. Its handler begins in the same slice, like that of any other exception: between
    // two slices a pause would find a guest that pages at the vector, without translation.
    --m_state.downcount;
    m_mmu.RaiseInstructionStorageFault(m_state.pc);
    m_system.GetPowerPC().CheckExceptions();
    return FindOrCompileBlock();
  }
  const bool is_first_block = GetCursor() == m_near_space.data();
  if (const JitBlock* const block = CompileBlock(analyzed))
    return block->code;
  m_clear_due = true;
  m_step_due = is_first_block;  // it would not fit the next time either
  return nullptr;
}

bool Jit64::CheckBreakPoints()
{
  m_at_breakpoint = m_system.GetPowerPC().CheckBreakPoints();
  return m_at_breakpoint;
}

void Jit64::StopAssumingGQRs()
{
  m_blocks_with_varying_gqrs.insert(m_state.pc);
  m_blocks.InvalidateICache(m_state.pc, 4, true);
}

void Jit64::BeginBlockRun(BlockProfile& profile)
{
  ++profile.run_count;
  profile.start_stamp = ReadHostClock();
}

void Jit64::ProfileBlockRun(BlockProfile& profile, u32 cycles)
{
  profile.cycles += cycles;
  profile.ticks += ReadHostClock() - profile.start_stamp;
}
