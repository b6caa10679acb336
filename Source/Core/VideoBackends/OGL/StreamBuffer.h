#pragma once

#include <array>
#include <memory>

#include "Common/Types.h"
#include "VideoBackends/OGL/GLObject.h"

namespace OGL
{
/// A ring through which the data of draws reaches the GPU. How it gets there depends on the driver.
/// The buffer is bound to its target at creation, and must be bound there when it is used.
/// Video thread only.
class StreamBuffer
{
public:
  struct Mapping
  {
    u8* pointer;
    u32 offset;  // of that memory in the buffer
  };

  /// With the fastest strategy that works here.
  static std::unique_ptr<StreamBuffer> Create(GLenum target, u32 size);
  virtual ~StreamBuffer() = default;

  /// `size` is less than the buffer's. One `Unmap` follows before the next `Map`.
  virtual Mapping Map(u32 size) = 0;
  /// Hands the first `used_size` bytes of the mapping to later commands.
  virtual void Unmap(u32 used_size) = 0;

  /// Lets the next mapping start at a multiple of `alignment`, which is any number; 0 counts as 1.
  void Align(u32 alignment);

  GLuint GetGLName() const { return m_buffer_name; }
  u32 GetPosition() const { return m_write_pos; }

protected:
  StreamBuffer(GLenum target, u32 size);

  /// For strategies that write while the GPU reads: moves the position to `size` bytes that the GPU
  /// is done with, and waits only when the ring has caught up with it.
  void ReserveSpace(u32 size);

  const GLBuffer m_buffer_name = GLBuffer::Generate();
  const GLenum m_target;
  const u32 m_size;  // a power of two
  u32 m_write_pos = 0;

private:
  static constexpr u32 SLOT_COUNT = 16;

  u32 GetSlot(u32 position) const { return position >> m_slot_shift; }
  void FenceSlots(u32 first, u32 end);
  void AwaitSlots(u32 first, u32 last);

  u32 m_fenced_pos = 0;  // the slots below it have their fences of this lap
  u32 m_free_pos = 0;    // the GPU is known to be done with the last lap up to here
  const u32 m_slot_shift;
  std::array<GLFence, SLOT_COUNT> m_fences;  // none for a slot that the GPU isn't reading
};
}  // namespace OGL
