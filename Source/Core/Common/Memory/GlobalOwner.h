#pragma once

#include <memory>
#include <utility>

namespace Common
{
/// A `std::unique_ptr` for a global variable: it leaves its object alone when the program ends.
///
/// The end comes at any time, on any thread, and that thread may hold a lock: Xlib calls `exit`
/// when its connection breaks. Whoever then waits for another thread may wait for ever, and drivers
/// are being taken down themselves. Other static objects that a thread of ours may use are made
/// with `new` and never deleted, for the same reason.
template <typename T>
class GlobalOwner
{
public:
  constexpr GlobalOwner() = default;
  GlobalOwner(const GlobalOwner&) = delete;
  GlobalOwner& operator=(const GlobalOwner&) = delete;
  GlobalOwner& operator=(std::unique_ptr<T> object)
  {
    const std::unique_ptr<T> old(std::exchange(m_object, object.release()));
    return *this;
  }
  void reset() { *this = nullptr; }

  T* get() const { return m_object; }
  T* operator->() const { return m_object; }
  T& operator*() const { return *m_object; }
  explicit operator bool() const { return m_object != nullptr; }

private:
  T* m_object = nullptr;
};
}  // namespace Common
