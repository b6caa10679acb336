#include "Core/HW/Memmap.h"

#include <bit>

#include "Core/HW/MMIO.h"

namespace Memory
{
MemoryManager::MemoryManager(Core::System& system, std::size_t host_page_size)
    : m_host_page_size(u32(host_page_size)),
      m_guest_pages_per_host_page(m_host_page_size / GUEST_PAGE_SIZE),
      m_page_mode(!std::has_single_bit(m_host_page_size) ? PageMode::Unsupported
                  : m_host_page_size > GUEST_PAGE_SIZE   ? PageMode::Grouped
                                                         : PageMode::OneToOne),
      m_system(system)
{
}

MemoryManager::~MemoryManager() = default;
}  // namespace Memory
