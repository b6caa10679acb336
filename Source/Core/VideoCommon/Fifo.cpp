/*
 * Sets up the FIFO manager with its auxiliary buffer allocated from the start.
 */
#include "VideoCommon/Fifo.h"

namespace Fifo
{
FifoManager::FifoManager(Core::System& system)
    : m_aux_buffer(std::make_unique<u8[]>(AUX_BUFFER_SIZE)), m_system(system)
{
}

FifoManager::~FifoManager() = default;
}  // namespace Fifo
