/*
 * Takes snapshots of the guest system's thread records and gathers them into a list. The
 * constructor copies a record field by field, so the getters go on answering with the old values
 * after the guest has changed it, while the stack mark and the specific texts are read from guest
 * memory at the call. The list starts at the head pointer and grows along the links in both
 * directions, for as long as the records look like threads.
 */
#include "Core/Debugger/GuestThreadView.h"

#include <algorithm>

#include <fmt/format.h>

#include "Core/Core.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/System.h"

using Core::CPUThreadGuard;
using PowerPC::HostIsRAMAddress;

namespace
{
constexpr u32 RECORD_SIZE = 0x318;
constexpr u32 HEAD_THREAD_POINTER = 0x800000DC;
constexpr u32 STACK_END_MARK = 0xDEADBABE;

/// Takes one field of a record after the other.
class FieldReader
{
public:
  FieldReader(const CPUThreadGuard& guard, u32 address) : m_guard(guard), m_address(address) {}

  template <typename T>
  void Read(T& field)
  {
    // Memory is read as an unsigned number of the field's size and then converted, so signed
    // fields get their sign back.
    field = T(m_guard.GetSystem().GetMMU().HostRead<std::make_unsigned_t<T>>(m_guard, m_address));
    m_address += sizeof(T);
  }
  template <typename T, std::size_t N>
  void Read(std::array<T, N>& fields)
  {
    for (T& field : fields)
      Read(field);
  }
  template <typename... T>
  void ReadAll(T&... fields)
  {
    (Read(fields), ...);
  }
  void Skip(u32 size) { m_address += size; }

private:
  const CPUThreadGuard& m_guard;
  u32 m_address;
};
}  // namespace

GuestThreadView::GuestThreadView(const CPUThreadGuard& guard, u32 record_address)
    : m_address(record_address)
{
  FieldReader reader(guard, record_address);
  PartialContext& c = m_context;
  reader.ReadAll(c.gpr, c.cr, c.lr, c.ctr, c.xer, c.ps0, c.fpscr, c.srr0, c.srr1, c.mode, c.state,
                 c.gqr);
  // The fields so far end at offset 0x1C4, and `ps1` starts at 0x1C8.
  reader.Skip(4);
  reader.ReadAll(c.ps1, m_state, m_attributes, m_suspend_count, m_effective_priority,
                 m_base_priority);
  reader.Skip(9 * 4);  // exit value, queues and mutexes
  // These end at offset 0x318, which is `RECORD_SIZE`. A field added or resized above shifts all
  // that follow it.
  reader.ReadAll(m_next, m_previous, m_stack_top, m_stack_bottom, m_error_number, m_specific);
}

bool GuestThreadView::HasIntactStack(const CPUThreadGuard& guard) const
{
  return HostIsRAMAddress(guard, m_stack_bottom) &&
         guard.GetSystem().GetMMU().HostReadU32(guard, m_stack_bottom) == STACK_END_MARK;
}

std::optional<GuestThreadView::PartialContext> GuestThreadView::ReadContext(
    const CPUThreadGuard& guard) const
{
  return HasIntactStack(guard) ? std::optional(m_context) : std::nullopt;
}

std::string GuestThreadView::SpecificText(const CPUThreadGuard& guard) const
{
  std::string text;
  for (const u32 pointer : m_specific)
  {
    if (!HostIsRAMAddress(guard, pointer))
      break;
    text += fmt::format("{:08x} \"{}\"\n", pointer,
                        guard.GetSystem().GetMMU().HostReadString(guard, pointer));
  }
  return text;
}

std::vector<GuestThreadView> ListGuestThreads(const CPUThreadGuard& guard)
{
  std::vector<GuestThreadView> threads;
  /// Follows one kind of link from a thread on, until it ends or leads to what is no thread.
  const auto walk = [&](u32 address, u32 (GuestThreadView::*get_next)() const)
  {
    // An address that is already listed ends the walk, so links that run in a circle can't keep it
    // going for ever.
    while (address != 0 && HostIsRAMAddress(guard, address) &&
           HostIsRAMAddress(guard, address + RECORD_SIZE - 1) &&
           std::ranges::find(threads, address, &GuestThreadView::RecordAddress) == threads.end())
    {
      const GuestThreadView thread(guard, address);
      if (!thread.HasIntactStack(guard))
        return;
      threads.push_back(thread);
      address = (thread.*get_next)();
    }
  };

  if (!HostIsRAMAddress(guard, HEAD_THREAD_POINTER))
    return threads;
  walk(guard.GetSystem().GetMMU().HostReadU32(guard, HEAD_THREAD_POINTER),
       &GuestThreadView::PreviousThread);
  if (threads.empty())
    return threads;
  // Taken before the reversal, while the head is still in front. With threads A, B, C and the head
  // at B, the first walk finds B, A; reversed and continued behind B, that becomes A, B, C.
  const u32 behind_head = threads.front().NextThread();
  std::ranges::reverse(threads);
  walk(behind_head, &GuestThreadView::NextThread);
  return threads;
}
