#pragma once

#include <atomic>
#include <string>
#include <vector>

#include <fmt/core.h>

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/Compiler.h"
#include "video/direct3d/Layer.h"

#define ENTRY_POINT extern "C" __attribute__((visibility("default"))) HRESULT

// What all of the layer shares: the log, the complaints and the objects' lives. Any thread.
namespace Direct3DLayer
{
/// Logs the call, and gives the result that the test has chosen for it.
HRESULT Call(std::string_view name);
void Complain(std::string complaint);
bool IsDeviceRemoved();
void OnDeviceCreated();
void CountObject(const char* kind, bool alive);
void SetPresented(HWND window, Presented presented);
/// Whoever has work waiting says how to run it; an empty function takes that back.
void SetWaitingWork(const void* owner, std::function<void()> run);
u64 Hash(std::span<const u8> bytes, u64 hash = 1);

/// Complains unless the condition holds.
template <typename... Args>
bool Require(bool condition, fmt::format_string<Args...> complaint, Args&&... args)
{
  if (!condition)
    Complain(fmt::format(complaint, std::forward<Args>(args)...));
  return condition;
}

/// For the first line of a method with a result.
#define BEGIN_CALL()                                                        \
  if (const HRESULT chosen = Direct3DLayer::Call(__func__); FAILED(chosen)) \
  return chosen

/// Starts with one reference, and holds one to its parent.
template <typename Interface>
class Object : public Interface
{
public:
  explicit Object(const char* kind, IUnknown* parent = nullptr) : m_kind(kind), m_parent(parent)
  {
    CountObject(m_kind, true);
  }
  virtual ~Object() { CountObject(m_kind, false); }

  HRESULT QueryInterface(IID id, void** out) final
  {
    *out = nullptr;
    if (FAILED(Call("QueryInterface " + std::string(id))))
      return E_NOINTERFACE;
    *out = Find(id);
    return *out ? S_OK : E_NOINTERFACE;
  }
  u32 AddRef() final { return ++m_references; }
  u32 Release() final
  {
    const u32 left = --m_references;
    if (left == 0)
      delete this;
    return left;
  }

protected:
  /// With a reference, or null.
  virtual IUnknown* Find(IID) { return nullptr; }
  IUnknown* ThisIf(bool condition) { return condition ? ComPtr<IUnknown>(this).Detach() : nullptr; }
  IUnknown* GetParent() const { return m_parent.Get(); }

private:
  const char* const m_kind;
  const ComPtr<IUnknown> m_parent;
  std::atomic<u32> m_references = 1;
};

/// What a device makes.
template <typename Interface>
class Child : public Object<Interface>
{
public:
  using Object<Interface>::Object;

  HRESULT SetPrivateData(std::string_view, u32 size, const void* data) final
  {
    BEGIN_CALL();
    OnNamed({static_cast<const char*>(data), size});
    return S_OK;
  }
  /// Only Direct3D 12 has it.
  virtual HRESULT SetName(const char16_t* name)
  {
    BEGIN_CALL();
    const std::u16string_view text(name);
    OnNamed({text.begin(), text.end()});
    return S_OK;
  }

protected:
  IUnknown* Find(IID id) override
  {
    constexpr bool eleven = std::is_base_of_v<ID3D11DeviceChild, Interface>;
    return this->ThisIf(id == Interface::ID ||
                        id == (eleven ? ID3D11DeviceChild::ID : ID3D12DeviceChild::ID));
  }
  virtual void OnNamed(std::string) {}
};

/// A child that only holds a value.
template <typename Interface, typename Value>
struct Holder final : Child<Interface>
{
  Holder(const char* kind, IUnknown* parent, Value value_)
      : Child<Interface>(kind, parent), value(std::move(value_))
  {
  }

  static Value& Of(Interface* object) { return static_cast<Holder*>(object)->value; }

  Value value;
};

ID3DBlob* MakeBlob(const void* bytes, std::size_t size);
}  // namespace Direct3DLayer
