/*
 * Streams data to the GPU in several ways, of which Create picks one by the driver's features and
 * known bugs. A caller maps, writes at the pointer, and unmaps with the size it used; the ring
 * kinds then move m_write_pos on by that much. Kinds that call ReserveSpace divide the ring into
 * slots guarded by fences. There, m_fenced_pos tells how far written data has been dealt with for
 * fencing, and m_free_pos how far the ring may be written without another wait.
 */
#include "VideoBackends/OGL/StreamBuffer.h"

#include <algorithm>
#include <bit>

#include "Common/Align.h"
#include "Common/Memory/Memory.h"
#include "VideoBackends/OGL/Driver/OGLConfig.h"
#include "VideoCommon/Gfx/DriverBugTable.h"

namespace OGL
{
// The size is rounded up to a power of two, so 3000 bytes become 4096. The shift is the exponent
// of a slot's size.
StreamBuffer::StreamBuffer(GLenum target, u32 size)
    : m_target(target),
      m_size(std::bit_ceil(size)),
      m_slot_shift(std::countr_zero(m_size / SLOT_COUNT))
{
}

void StreamBuffer::Align(u32 alignment)
{
  if (alignment > 1)
    m_write_pos = Common::AlignUp(m_write_pos, alignment);
}

// `end` is not included, while the `last` of AwaitSlots is. Both are cut to the slots that exist,
// so a position at or past the buffer's end may be passed.
void StreamBuffer::FenceSlots(u32 first, u32 end)
{
  for (u32 slot = first; slot < std::min(end, SLOT_COUNT); ++slot)
    m_fences[slot] = InsertFence();
}

void StreamBuffer::AwaitSlots(u32 first, u32 last)
{
  for (u32 slot = first; slot <= std::min(last, SLOT_COUNT - 1); ++slot)
    ConsumeFence(m_fences[slot]);
}

// `size` must be smaller than the buffer. With slots of 1024 bytes, take m_fenced_pos at 0, the
// other two positions at 2500, and a size of 1000: slots 0 and 1 get fences, but not slot 2, which
// is still being filled. The end is 3500, so slot 3 is awaited and m_free_pos becomes 3500.
void StreamBuffer::ReserveSpace(u32 size)
{
  // Only now have the draws been sent that read what was written since the last call.
  FenceSlots(GetSlot(m_fenced_pos), GetSlot(m_write_pos));
  m_fenced_pos = m_write_pos;

  const u32 end = m_write_pos + size;
  AwaitSlots(GetSlot(m_free_pos) + 1, GetSlot(end));
  // An Unmap may use less than was reserved, so the new end can lie before what is already free.
  m_free_pos = std::max(m_free_pos, end);
  if (end < m_size)
    return;

  // The block doesn't fit, or would end exactly at the buffer's end, so the tail is left unused
  // and writing starts over at 0. The wait above has gone through the last slot, so the old fences
  // there are consumed before new ones replace them.
  FenceSlots(GetSlot(m_fenced_pos), SLOT_COUNT);
  m_write_pos = m_fenced_pos = 0;
  AwaitSlots(0, GetSlot(size));
  m_free_pos = size;
}

namespace
{
/// Maps each range by itself, and tells the driver not to wait.
class MappingStreamBuffer : public StreamBuffer
{
public:
  MappingStreamBuffer(GLenum target, u32 size) : StreamBuffer(target, size)
  {
    // Mapping, flushing and unmapping name the target and not the buffer, so this buffer must be
    // the one bound there whenever they run.
    glBindBuffer(m_target, m_buffer_name);
    Allocate();
  }

  void Unmap(u32 used_size) override
  {
    // The offset counts from the start of the mapped range, not of the buffer, hence 0.
    glFlushMappedBufferRange(m_target, 0, used_size);
    glUnmapBuffer(m_target);
    m_write_pos += used_size;
  }

protected:
  void Allocate() { glBufferData(m_target, m_size, nullptr, GL_STREAM_DRAW); }

  Mapping MapRange(u32 size)
  {
    // Unsynchronized means that the driver doesn't guard data still being read. The derived
    // classes have to do it, by fences or by new storage.
    constexpr GLbitfield ACCESS =
        GL_MAP_WRITE_BIT | GL_MAP_FLUSH_EXPLICIT_BIT | GL_MAP_UNSYNCHRONIZED_BIT;
    return {static_cast<u8*>(glMapBufferRange(m_target, m_write_pos, size, ACCESS)), m_write_pos};
  }
};

/// Needs no fences: at the end it leaves the memory to the GPU and asks for new.
class MapAndOrphanStreamBuffer final : public MappingStreamBuffer
{
public:
  using MappingStreamBuffer::MappingStreamBuffer;

  Mapping Map(u32 size) override
  {
    if (m_write_pos + size >= m_size)
    {
      // The old storage lives on in the driver until the draws that read it are done. With 4096
      // bytes, a position of 4000 and a size of 96 already lead here.
      Allocate();
      m_write_pos = 0;
    }
    return MapRange(size);
  }
};

// Keeps one storage and waits by fences for the part that is about to be written.
class MapAndSyncStreamBuffer final : public MappingStreamBuffer
{
public:
  using MappingStreamBuffer::MappingStreamBuffer;

  Mapping Map(u32 size) override
  {
    ReserveSpace(size);
    return MapRange(size);
  }
};

/// The GPU sees what is written at once, so a mapping costs no call at all.
class SharedMemoryStreamBuffer : public StreamBuffer
{
public:
  Mapping Map(u32 size) override
  {
    ReserveSpace(size);
    return {m_host_pointer + m_write_pos, m_write_pos};
  }

  // The memory stays mapped, so there is nothing to flush, and moving the position is enough.
  void Unmap(u32 used_size) override { m_write_pos += used_size; }

protected:
  using StreamBuffer::StreamBuffer;

  u8* m_host_pointer = nullptr;
};

/// The driver's memory, mapped until the buffer is deleted.
class PersistentStorageStreamBuffer final : public SharedMemoryStreamBuffer
{
public:
  PersistentStorageStreamBuffer(GLenum target, u32 size) : SharedMemoryStreamBuffer(target, size)
  {
    // Persistent allows draws while the buffer is mapped; coherent makes writes visible without a
    // flush. The storage and the mapping must agree on these flags.
    constexpr GLbitfield ACCESS = GL_MAP_WRITE_BIT | GL_MAP_PERSISTENT_BIT | GL_MAP_COHERENT_BIT;
    glBindBuffer(m_target, m_buffer_name);
    glBufferStorage(m_target, m_size, nullptr, ACCESS);
    m_host_pointer = static_cast<u8*>(glMapBufferRange(m_target, 0, m_size, ACCESS));
  }
};

/// Our own memory, which the GPU reads in place.
class PinnedMemoryStreamBuffer final : public SharedMemoryStreamBuffer
{
public:
  PinnedMemoryStreamBuffer(GLenum target, u32 size) : SharedMemoryStreamBuffer(target, size)
  {
    constexpr u32 PAGE = 4096;
    // Pinned memory has to start on a page and fill whole pages. m_size is a power of two, so from
    // 4096 up it does already, and 256 becomes 4096.
    const u32 whole_pages = std::max(m_size, PAGE);
    m_host_pointer = static_cast<u8*>(Common::AllocateAligned(whole_pages, PAGE));
    glBindBuffer(GL_EXTERNAL_VIRTUAL_MEMORY_BUFFER_AMD, m_buffer_name);
    // On this target GL takes the pointer itself as the buffer's storage instead of copying from
    // it, so the memory must outlive the buffer's use by the GPU.
    glBufferData(GL_EXTERNAL_VIRTUAL_MEMORY_BUFFER_AMD, whole_pages, m_host_pointer,
                 GL_STREAM_COPY);
    glBindBuffer(GL_EXTERNAL_VIRTUAL_MEMORY_BUFFER_AMD, 0);
    glBindBuffer(m_target, m_buffer_name);
  }

  ~PinnedMemoryStreamBuffer() override
  {
    glBindBuffer(m_target, 0);
    glFinish();  // the GPU may still be reading it
    Common::FreeAligned(m_host_pointer);
  }
};

/// Uploads a copy, always to offset 0; so it also serves draws that can't name a base vertex.
class CopyingStreamBuffer : public StreamBuffer
{
public:
  CopyingStreamBuffer(GLenum target, u32 size)
      : StreamBuffer(target, size), m_host_pointer(std::make_unique_for_overwrite<u8[]>(m_size))
  {
    glBindBuffer(m_target, m_buffer_name);
  }

  // The requested size isn't looked at, so callers must stay within the buffer's size. Each
  // mapping hands out the same memory and overwrites the last one's.
  Mapping Map(u32) override { return {m_host_pointer.get(), 0}; }

protected:
  const std::unique_ptr<u8[]> m_host_pointer;
};

class SubDataStreamBuffer final : public CopyingStreamBuffer
{
public:
  SubDataStreamBuffer(GLenum target, u32 size) : CopyingStreamBuffer(target, size)
  {
    glBufferData(m_target, size, nullptr, GL_STATIC_DRAW);
  }

  void Unmap(u32 used_size) override
  {
    // GL keeps the order of calls, so draws sent earlier still read the old bytes.
    glBufferSubData(m_target, 0, used_size, m_host_pointer.get());
  }
};

class DataStreamBuffer final : public CopyingStreamBuffer
{
public:
  using CopyingStreamBuffer::CopyingStreamBuffer;

  void Unmap(u32 used_size) override
  {
    // Replaces the storage at each upload with one of exactly the used size, so nothing is written
    // into a buffer that is in use.
    glBufferData(m_target, used_size, m_host_pointer.get(), GL_STREAM_DRAW);
  }
};

using DriverBugTable::Bug;
using DriverBugTable::HasBug;

std::unique_ptr<StreamBuffer> CreateCopyingBuffer(GLenum target, u32 size)
{
  if (HasBug(Bug::BrokenBufferStreaming))
    return std::make_unique<DataStreamBuffer>(target, size);
  return std::make_unique<SubDataStreamBuffer>(target, size);
}

bool CanMapPersistently(GLenum target)
{
  // Each of the two bugs rules out one target, so a uniform buffer depends on the driver's support
  // alone.
  return g_ogl_config.bSupportsBufferStorage &&
         !(target == GL_ARRAY_BUFFER && HasBug(Bug::BrokenBufferStorage)) &&
         !(target == GL_ELEMENT_ARRAY_BUFFER && HasBug(Bug::BrokenPersistentMapping));
}
}  // namespace

std::unique_ptr<StreamBuffer> StreamBuffer::Create(GLenum target, u32 size)
{
  // The order of the checks matters. Without base vertex, data must lie at offset 0, which the
  // copying kinds provide. Without sync objects there are no fences, so orphaning is what remains.
  // After that come the two kinds that stay mapped, and last the one that maps each time, unless
  // unsynchronized mapping is broken.
  if (!g_ogl_config.bSupportsBaseVertex)
    return CreateCopyingBuffer(target, size);
  if (!g_ogl_config.bSupportsSync)
    return std::make_unique<MapAndOrphanStreamBuffer>(target, size);
  if (g_ogl_config.bSupportsPinnedMemory && !HasBug(Bug::BrokenPinnedMemory))
    return std::make_unique<PinnedMemoryStreamBuffer>(target, size);
  if (CanMapPersistently(target))
    return std::make_unique<PersistentStorageStreamBuffer>(target, size);
  if (HasBug(Bug::BrokenUnsynchronizedMapping))
    return CreateCopyingBuffer(target, size);
  return std::make_unique<MapAndSyncStreamBuffer>(target, size);
}
}  // namespace OGL
