/*
 * Tracks for each texture unit which two regions of texture memory it takes and whether its
 * texture can stay there. OnUnitChanged records the regions, Bind gives them their sizes and
 * judges the fit, and FinalizeBinds demotes units whose regions collide. IsCached is therefore
 * final only after FinalizeBinds. All of it works on the one array s_units.
 */
#include "VideoCommon/Textures/TextureMemoryState.h"

#include <array>

#include "VideoCommon/Registers/BPMemory.h"

namespace TextureMemoryState
{
namespace
{
enum class State : u32
{
  Invalid = 0,
  Valid = 1,
  Cached = 2,
};

struct Unit
{
  BankConfig even;
  BankConfig odd;
  State state = State::Invalid;

  bool Overlaps(const Unit& other) const
  {
    return even.Overlaps(other.even) || even.Overlaps(other.odd) || odd.Overlaps(other.even) ||
           odd.Overlaps(other.odd);
  }
};

std::array<Unit, NUM_TEXTURE_UNITS> s_units;

u32 GetCapacity(const BankConfig& bank)
{
  // Codes of 3 and 3 give 512 << 6 = 32768 bytes.
  return 512u << (bank.width_code + bank.height_code);
}

BankConfig ReadBank(TexImageBank image)
{
  return {image.width_code, image.height_code, image.ByteOffset(), 0};
}
}  // namespace

bool BankConfig::Overlaps(const BankConfig& other) const
{
  // The ends are exclusive: a bank of 32768 bytes at 0 does not overlap one that starts at 32768.
  return size != 0 && other.size != 0 && base < other.base + other.size && other.base < base + size;
}

void Init()
{
  s_units = {};
}

void InvalidateAll()
{
  for (Unit& unit : s_units)
    unit.state = State::Invalid;
}

void OnUnitChanged(u32 unit)
{
  const TextureUnit registers = bpmem.Texture(unit);
  s_units[unit] = {ReadBank(registers.image1), ReadBank(registers.image2), State::Invalid};
}

void Bind(u32 index, u32 blocks_wide, u32 blocks_high, bool mipmapped, bool is_32_bit)
{
  Unit& unit = s_units[index];
  // An RGBA8 block has 64 bytes but puts 32 in each bank, so this is the need per bank for every
  // format.
  const u32 texture_size = blocks_wide * blocks_high * 32;
  const bool uses_odd_bank = mipmapped || is_32_bit;

  // Computed afresh from the codes, so the doubling below does not pile up when a unit is bound
  // repeatedly.
  unit.even.size = GetCapacity(unit.even);
  unit.odd.size = uses_odd_bank ? GetCapacity(unit.odd) : 0;
  const bool fits =
      texture_size <= unit.even.size && (!uses_odd_bank || texture_size <= unit.odd.size);
  unit.state = fits ? State::Cached : State::Valid;

  // The smaller levels lie behind the base level.
  if (mipmapped)
    unit.even.size *= 2;
  if (mipmapped && is_32_bit)
    unit.odd.size *= 2;
}

void FinalizeBinds(std::bitset<8> used_units)
{
  for (u32 i = 0; i < s_units.size(); ++i)
  {
    Unit& unit = s_units[i];
    if (!used_units[i] || unit.state == State::Invalid)
      continue;

    if (unit.even.Overlaps(unit.odd))
      unit.state = State::Valid;
    for (Unit& other : s_units)
    {
      // The other unit need not be used by this draw. Both lose their place, and only a new Bind
      // can make them cached again.
      if (&other != &unit && other.state != State::Invalid && unit.Overlaps(other))
        unit.state = other.state = State::Valid;
    }
  }
}

bool IsValid(u32 unit)
{
  return s_units[unit].state != State::Invalid;
}

bool IsCached(u32 unit)
{
  return s_units[unit].state == State::Cached;
}
}  // namespace TextureMemoryState
