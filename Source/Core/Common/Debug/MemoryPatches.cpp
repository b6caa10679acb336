/*
 * Switches a debugger's patches on and off by swapping bytes with guest memory. The list's order
 * is the order of stacking, and changes of state go through `SetState`, which lifts the later
 * patches, swaps the one in question and puts the others back. Patches of each frame skip the
 * swap: `ApplyEachFrame` writes them again and nothing is restored.
 */
#include "Common/Debug/MemoryPatches.h"

#include <algorithm>
#include <utility>

namespace Common
{
static std::vector<u8> ToBytes(u32 value)
{
  // 0x12345678 becomes the bytes 12 34 56 78.
  return {u8(value >> 24), u8(value >> 16), u8(value >> 8), u8(value)};
}

void MemoryPatchList::AddOnce(const Core::CPUThreadGuard& guard, u32 address, u32 value)
{
  Add(guard, {.address = address, .value = ToBytes(value)});
}

void MemoryPatchList::AddOnce(const Core::CPUThreadGuard& guard, u32 address, std::vector<u8> value)
{
  RemoveAddress(guard, address);
  Add(guard, {.address = address, .value = std::move(value)});
}

void MemoryPatchList::AddEachFrame(const Core::CPUThreadGuard& guard, u32 address, u32 value)
{
  Add(guard, {.address = address, .value = ToBytes(value), .type = MemoryPatch::Type::EachFrame});
}

void MemoryPatchList::AddEachFrame(const Core::CPUThreadGuard& guard, u32 address,
                                   std::vector<u8> value)
{
  RemoveAddress(guard, address);
  Add(guard, {.address = address, .value = std::move(value), .type = MemoryPatch::Type::EachFrame});
}

void MemoryPatchList::Add(const Core::CPUThreadGuard& guard, MemoryPatch patch)
{
  m_patches.push_back(std::move(patch));
  SetState(guard, m_patches.size() - 1, MemoryPatch::State::Enabled);
}

void MemoryPatchList::Enable(const Core::CPUThreadGuard& guard, std::size_t index)
{
  SetState(guard, index, MemoryPatch::State::Enabled);
}

void MemoryPatchList::Disable(const Core::CPUThreadGuard& guard, std::size_t index)
{
  SetState(guard, index, MemoryPatch::State::Disabled);
}

void MemoryPatchList::DisableOnce(const Core::CPUThreadGuard& guard)
{
  // From the top down, so that no patch still lies on the one being taken off and has to be
  // lifted.
  for (std::size_t i = m_patches.size(); i-- > 0;)
  {
    if (m_patches[i].type == MemoryPatch::Type::Once)
      Disable(guard, i);
  }
}

void MemoryPatchList::Exchange(const Core::CPUThreadGuard& guard, MemoryPatch& patch)
{
  // A swap: `value` now holds what memory held, so a second call undoes the first.
  patch.value = WriteBytes(guard, patch, patch.places);
}

void MemoryPatchList::SetState(const Core::CPUThreadGuard& guard, std::size_t index,
                               MemoryPatch::State state)
{
  MemoryPatch& patch = m_patches.at(index);
  patch.state = state;
  if (patch.type == MemoryPatch::Type::EachFrame)
  {
    m_has_each_frame = true;
    return;
  }
  const bool enable = state == MemoryPatch::State::Enabled;
  // Swapping a patch that is in the wanted state already would undo it.
  if (patch.IsInMemory() == enable)
    return;
  if (enable)
    patch.places = FindPlaces(guard, patch);
  // Without places nothing is written, though the state stays `Enabled`; another `Enable` tries
  // again.
  if (!patch.IsInMemory())
    return;

  // What lies on top holds bytes of this one. It goes off first, and back on afterwards.
  std::vector<MemoryPatch*> lifted;
  // Say A wrote 1 over 0 and B, later, 2 over 1. To drop A, B goes off (memory 1), A goes off (0),
  // B comes back (2) and now keeps 0 as what it replaced.
  for (std::size_t i = m_patches.size() - 1; i > index; --i)
  {
    if (!m_patches[i].IsInMemory())
      continue;
    Exchange(guard, m_patches[i]);
    lifted.push_back(&m_patches[i]);
  }
  Exchange(guard, patch);
  if (!enable)
    patch.places.clear();
  // `lifted` has the topmost first, so taking from its end puts them back from the bottom up.
  for (; !lifted.empty(); lifted.pop_back())
    Exchange(guard, *lifted.back());
}

bool MemoryPatchList::HasEnabledAt(u32 address) const
{
  return std::ranges::any_of(
      m_patches, [address](const MemoryPatch& patch)
      { return patch.address == address && patch.state == MemoryPatch::State::Enabled; });
}

void MemoryPatchList::RemoveAt(const Core::CPUThreadGuard& guard, std::size_t index)
{
  // Restores memory while the patch still knows the old bytes; a bad index throws here, before the
  // erasure.
  Disable(guard, index);
  m_patches.erase(m_patches.begin() + std::ptrdiff_t(index));
  m_has_each_frame =
      std::ranges::count(m_patches, MemoryPatch::Type::EachFrame, &MemoryPatch::type) != 0;
}

void MemoryPatchList::RemoveAddress(const Core::CPUThreadGuard& guard, u32 address)
{
  const auto it = std::ranges::find(m_patches, address, &MemoryPatch::address);
  if (it != m_patches.end())
    RemoveAt(guard, std::size_t(it - m_patches.begin()));
}

void MemoryPatchList::Clear(const Core::CPUThreadGuard& guard)
{
  while (!m_patches.empty())
    RemoveAt(guard, m_patches.size() - 1);
}

void MemoryPatchList::ApplyEachFrame(const Core::CPUThreadGuard& guard)
{
  for (std::size_t i = 0; i < m_patches.size(); ++i)
  {
    const MemoryPatch& patch = m_patches[i];
    if (patch.type == MemoryPatch::Type::EachFrame && patch.state == MemoryPatch::State::Enabled)
      WriteStoredBytes(guard, i);
  }
}

void MemoryPatchList::WriteStoredBytes(const Core::CPUThreadGuard& guard, std::size_t index)
{
  const MemoryPatch& patch = m_patches.at(index);
  // Looked up anew at each write, since the address may lead elsewhere by now.
  WriteBytes(guard, patch, FindPlaces(guard, patch));
}
}  // namespace Common
