#pragma once

#include <concepts>
#include <utility>

#include "VideoBackends/D3DCommon/Platform/Base.h"

/// Gives up the reference in `member` and returns the object's remaining count, 0 without one.
/// The member is null before the object can die, so that nothing finds it there on the way.
template <typename T>
u32 ComPtrReset(T*& member)
{
  T* const held = std::exchange(member, nullptr);
  return held ? held->Release() : 0;
}

/// Owns one reference to an object of the platform, or none.
template <typename T>
class ComPtr
{
public:
  ComPtr() = default;
  ComPtr(std::nullptr_t) {}
  /// Takes a new reference.
  explicit ComPtr(T* object) : m_object(object)
  {
    if (m_object)
      m_object->AddRef();
  }
  ComPtr(const ComPtr& other) : ComPtr(other.m_object) {}
  ComPtr(ComPtr&& other) noexcept : m_object(other.Detach()) {}
  template <std::derived_from<T> Derived>
  ComPtr(ComPtr<Derived> other) : m_object(other.Detach())
  {
  }
  ~ComPtr() { Reset(); }

  ComPtr& operator=(ComPtr other) noexcept
  {
    Reset();
    m_object = other.Detach();
    return *this;
  }

  T* Get() const { return m_object; }
  T* operator->() const { return m_object; }
  explicit operator bool() const { return m_object != nullptr; }
  bool operator==(const ComPtr&) const = default;

  /// Returns the object's remaining count.
  u32 Reset() { return ComPtrReset(m_object); }
  /// Hands the reference to the caller.
  T* Detach() { return std::exchange(m_object, nullptr); }

  /// Where a creation call writes its object. What was held is released first.
  T** Out()
  {
    Reset();
    return &m_object;
  }
  /// The same for a call that is told `T::ID`.
  void** OutVoid() { return reinterpret_cast<void**>(Out()); }

  /// Asks the object for another of its interfaces.
  template <typename Other>
  HRESULT As(ComPtr<Other>* out) const
  {
    return m_object->QueryInterface(Other::ID, out->OutVoid());
  }

private:
  T* m_object = nullptr;
};
