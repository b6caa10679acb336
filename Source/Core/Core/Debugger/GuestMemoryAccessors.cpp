#include "Core/Debugger/GuestMemoryAccessors.h"

#include <algorithm>
#include <bit>
#include <string>
#include <string_view>

#include "Common/Swap.h"
#include "Core/Core.h"
#include "Core/HW/DSP.h"
#include "Core/HW/Memmap.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

using Core::CPUThreadGuard;

u16 GuestMemoryAccessors::ReadU16(const CPUThreadGuard& guard, u32 address) const
{
  return u16(ReadU8(guard, address) << 8 | ReadU8(guard, address + 1));
}

void GuestMemoryAccessors::WriteU16(const CPUThreadGuard& guard, u32 address, u16 value)
{
  WriteU8(guard, address, u8(value >> 8));
  WriteU8(guard, address + 1, u8(value));
}

u32 GuestMemoryAccessors::ReadU32(const CPUThreadGuard& guard, u32 address) const
{
  return u32(ReadU16(guard, address)) << 16 | ReadU16(guard, address + 2);
}

void GuestMemoryAccessors::WriteU32(const CPUThreadGuard& guard, u32 address, u32 value)
{
  WriteU16(guard, address, u16(value >> 16));
  WriteU16(guard, address + 2, u16(value));
}

u64 GuestMemoryAccessors::ReadU64(const CPUThreadGuard& guard, u32 address) const
{
  return u64(ReadU32(guard, address)) << 32 | ReadU32(guard, address + 4);
}

void GuestMemoryAccessors::WriteU64(const CPUThreadGuard& guard, u32 address, u64 value)
{
  WriteU32(guard, address, u32(value >> 32));
  WriteU32(guard, address + 4, u32(value));
}

float GuestMemoryAccessors::ReadF32(const CPUThreadGuard& guard, u32 address) const
{
  return std::bit_cast<float>(ReadU32(guard, address));
}

namespace
{
/// The needle's nearest place whose first byte is below `limit`. An empty one is nowhere.
std::optional<u32> FindBytes(std::span<const u8> bytes, u32 start, std::span<const u8> needle,
                             bool forward, std::size_t limit)
{
  const auto to_text = [](std::span<const u8> s)
  { return std::string_view(reinterpret_cast<const char*>(s.data()), s.size()); };
  if (needle.empty() || (!forward && start == 0))
    return std::nullopt;
  const std::string_view text = to_text(bytes);
  const std::size_t found =
      forward ? text.find(to_text(needle), start) : text.rfind(to_text(needle), start - 1);
  return found < limit ? std::optional(u32(found)) : std::nullopt;
}

class EffectiveMemoryAccessors final : public GuestMemoryAccessors
{
public:
  bool IsValidAddress(const CPUThreadGuard& guard, u32 address) const override
  {
    return PowerPC::HostIsRAMAddress(guard, address);
  }
  u8 ReadU8(const CPUThreadGuard& guard, u32 address) const override
  {
    return MMU(guard).HostReadU8(guard, address);
  }
  void WriteU8(const CPUThreadGuard& guard, u32 address, u8 value) override
  {
    MMU(guard).HostWriteU8(guard, value, address);
  }
  // Past the cache four bytes are not the same as a word.
  void WriteU16(const CPUThreadGuard& guard, u32 address, u16 value) override
  {
    MMU(guard).HostWriteU16(guard, value, address);
  }
  void WriteU32(const CPUThreadGuard& guard, u32 address, u32 value) override
  {
    MMU(guard).HostWriteU32(guard, value, address);
  }
  void WriteU64(const CPUThreadGuard& guard, u32 address, u64 value) override
  {
    MMU(guard).HostWriteU64(guard, value, address);
  }

  /// Page by page, since neighbours in the guest's eyes are none in memory. It does not wrap.
  std::optional<u32> Search(const CPUThreadGuard& guard, u32 start, std::span<const u8> needle,
                            bool forward) const override
  {
    if (needle.empty() || (!forward && start == 0))
      return std::nullopt;
    // A page-relative backward start is one behind the last candidate.
    u32 page = (forward ? start : start - 1) & ~PAGE_MASK;
    u32 offset = start - page;
    const u32 last_page = forward ? ~PAGE_MASK : 0;
    while (true)
    {
      const std::vector<u8> bytes = ReadPages(guard, page, PAGE_SIZE + needle.size() - 1);
      if (const std::optional<u32> found = FindBytes(bytes, offset, needle, forward, PAGE_SIZE))
        return page + *found;
      if (page == last_page)
        return std::nullopt;
      page += forward ? PAGE_SIZE : -PAGE_SIZE;
      offset = forward ? 0 : PAGE_SIZE;
    }
  }

private:
  static constexpr u32 PAGE_SIZE = Memory::GUEST_PAGE_SIZE;
  static constexpr u32 PAGE_MASK = PAGE_SIZE - 1;

  static PowerPC::MMU& MMU(const CPUThreadGuard& guard) { return guard.GetSystem().GetMMU(); }

  /// Whether main or extra RAM is there.
  static bool IsSearched(const CPUThreadGuard& guard, u32 page)
  {
    constexpr u32 FAKE_VMEM_ADDRESS = 0x7E000000;
    if (!PowerPC::HostIsRAMAddress(guard, page))
      return false;
    const bool translated = guard.GetSystem().GetPowerPC().GetState().msr & PowerPC::MSR_DR;
    return (translated ? MMU(guard).HostTranslateDataAddress(page) : page) < FAKE_VMEM_ADDRESS;
  }

  /// Up to the size, less where the memory ends before.
  static std::vector<u8> ReadPages(const CPUThreadGuard& guard, u32 first_page, std::size_t size)
  {
    std::vector<u8> bytes;
    for (u32 page = first_page; bytes.size() < size && IsSearched(guard, page); page += PAGE_SIZE)
    {
      const std::size_t end = std::min(size, bytes.size() + PAGE_SIZE);
      for (u32 address = page; bytes.size() < end; address += 8)
      {
        const u64 value = MMU(guard).HostReadU64(guard, address);
        bytes.resize(bytes.size() + 8);
        Common::WriteBigEndian<u64>(bytes.data() + bytes.size() - 8, value);
      }
      if (page == ~PAGE_MASK)
        break;
    }
    return bytes;
  }
};

/// A memory that the host has in one piece.
class BlockMemoryAccessors : public GuestMemoryAccessors
{
public:
  std::span<u8> GetBytes(const CPUThreadGuard& guard) const override = 0;

  bool IsValidAddress(const CPUThreadGuard& guard, u32 address) const final
  {
    return address < GetBytes(guard).size();
  }
  u8 ReadU8(const CPUThreadGuard& guard, u32 address) const final
  {
    return IsValidAddress(guard, address) ? GetBytes(guard)[address] : 0;
  }
  void WriteU8(const CPUThreadGuard& guard, u32 address, u8 value) final
  {
    if (IsValidAddress(guard, address))
      GetBytes(guard)[address] = value;
  }
  std::optional<u32> Search(const CPUThreadGuard& guard, u32 start, std::span<const u8> needle,
                            bool forward) const final
  {
    const std::span<u8> bytes = GetBytes(guard);
    if (start >= bytes.size())
      return std::nullopt;
    return FindBytes(bytes, start, needle, forward, bytes.size());
  }
};

class RegionMemoryAccessors final : public BlockMemoryAccessors
{
public:
  using Getter = const Memory::Region& (Memory::MemoryManager::*)() const;

  explicit RegionMemoryAccessors(Getter getter) : m_getter(getter) {}

  std::span<u8> GetBytes(const CPUThreadGuard& guard) const override
  {
    const Memory::Region& region = (guard.GetSystem().GetMemory().*m_getter)();
    return {region.data, region.data ? region.size : 0};
  }

private:
  Getter m_getter;
};

/// Only a GameCube has it.
class AuxiliaryMemoryAccessors final : public BlockMemoryAccessors
{
public:
  std::span<u8> GetBytes(const CPUThreadGuard& guard) const override
  {
    const Core::System& system = guard.GetSystem();
    u8* const data = system.IsWii() ? nullptr : system.GetDSP().GetAuxiliaryRAM();
    return {data, data ? DSP::DSPManager::AUXILIARY_RAM_SIZE : 0};
  }
};

/// Several memories, each from its own address on. The first one that has an address serves it.
class CompositeMemoryAccessors final : public GuestMemoryAccessors
{
public:
  struct Member
  {
    u32 base;
    GuestMemoryAccessors* accessors;
  };

  explicit CompositeMemoryAccessors(std::vector<Member> members) : m_members(std::move(members)) {}

  bool IsValidAddress(const CPUThreadGuard& guard, u32 address) const override
  {
    return Find(guard, address) != nullptr;
  }
  u8 ReadU8(const CPUThreadGuard& guard, u32 address) const override
  {
    const Member* const member = Find(guard, address);
    return member ? member->accessors->ReadU8(guard, address - member->base) : 0;
  }
  void WriteU8(const CPUThreadGuard& guard, u32 address, u8 value) override
  {
    if (const Member* const member = Find(guard, address))
      member->accessors->WriteU8(guard, address - member->base, value);
  }
  std::optional<u32> Search(const CPUThreadGuard& guard, u32 start, std::span<const u8> needle,
                            bool forward) const override
  {
    const Member* const member = Find(guard, start);
    if (!member)
      return std::nullopt;
    const std::optional<u32> found =
        member->accessors->Search(guard, start - member->base, needle, forward);
    return found ? std::optional(member->base + *found) : std::nullopt;
  }

private:
  const Member* Find(const CPUThreadGuard& guard, u32 address) const
  {
    const auto it = std::ranges::find_if(
        m_members, [&](const Member& member)
        { return member.accessors->IsValidAddress(guard, address - member.base); });
    return it == m_members.end() ? nullptr : &*it;
  }

  std::vector<Member> m_members;
};

class NullMemoryAccessors final : public GuestMemoryAccessors
{
public:
  bool IsValidAddress(const CPUThreadGuard&, u32) const override { return false; }
  u8 ReadU8(const CPUThreadGuard&, u32) const override { return 0; }
  void WriteU8(const CPUThreadGuard&, u32, u8) override {}
  std::optional<u32> Search(const CPUThreadGuard&, u32, std::span<const u8>, bool) const override
  {
    return std::nullopt;
  }
};
}  // namespace

GuestMemoryAccessors& GetGuestMemoryAccessors(GuestMemory memory)
{
  using Memory::MemoryManager;
  static auto& effective = *new EffectiveMemoryAccessors;
  static auto& ram = *new RegionMemoryAccessors(&MemoryManager::GetRAM);
  static auto& extra_ram = *new RegionMemoryAccessors(&MemoryManager::GetExtraRAM);
  static auto& fake_vmem = *new RegionMemoryAccessors(&MemoryManager::GetFakeVMEM);
  static auto& auxiliary = *new AuxiliaryMemoryAccessors;
  static auto& physical = *new CompositeMemoryAccessors(
      {{0, &ram}, {0x10000000, &extra_ram}, {0x7E000000, &fake_vmem}});
  static auto& none = *new NullMemoryAccessors;
  switch (memory)
  {
    case GuestMemory::None:
      return none;
    case GuestMemory::Physical:
      return physical;
    case GuestMemory::RAM:
      return ram;
    case GuestMemory::ExtraRAM:
      return extra_ram;
    case GuestMemory::FakeVMEM:
      return fake_vmem;
    case GuestMemory::Auxiliary:
      return auxiliary;
    case GuestMemory::Effective:
      break;
  }
  return effective;
}
