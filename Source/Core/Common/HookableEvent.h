#pragma once

#include <algorithm>
#include <functional>
#include <iterator>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace Common
{
/// Unregisters its hook when it is destroyed. It may outlive the event.
class HookBase
{
public:
  virtual ~HookBase() = default;
};

/// An event that components attach functions to. Hooks run under the event's lock, in the order of
/// their registration; they may add and remove hooks, themselves included.
template <typename... Args>
class HookableEvent
{
public:
  using Function = std::function<void(Args...)>;

  HookableEvent() : m_storage(std::make_shared<Storage>()) {}

  [[nodiscard]] std::unique_ptr<HookBase> AddHook(Function function)
  {
    auto entry = std::make_shared<Entry>(Entry{std::move(function)});
    std::lock_guard lock(m_storage->mutex);
    m_storage->entries.push_back(entry);
    return std::make_unique<HookImpl>(m_storage, std::move(entry));
  }

  void Trigger(Args... args)
  {
    // The storage stays alive even if a hook destroys the event.
    const std::shared_ptr<Storage> storage = m_storage;
    std::lock_guard lock(storage->mutex);
    const Round round(*storage);
    // By index and with a copy of the pointer: a hook may make the vector grow. Hooks that are
    // added meanwhile run from the next time on.
    const std::size_t count = storage->entries.size();
    for (std::size_t i = 0; i < count; ++i)
    {
      const std::shared_ptr<Entry> entry = storage->entries[i];
      if (!entry->removed)
        entry->function(args...);
    }
  }

private:
  struct Entry
  {
    Function function;
    bool removed = false;
  };

  struct Storage
  {
    std::recursive_mutex mutex;
    std::vector<std::shared_ptr<Entry>> entries;
    bool triggering = false;
  };

  /// Hooks are being called. At the end, also when one of them has thrown, the removed ones go.
  struct Round
  {
    explicit Round(Storage& storage_)
        : storage(storage_), outermost(!std::exchange(storage.triggering, true))
    {
    }
    ~Round()
    {
      if (!outermost)
        return;
      storage.triggering = false;
      // What a hook holds goes after the list is in order again: it may be a handle of this event.
      const auto removed = std::ranges::stable_partition(
          storage.entries, [](const auto& entry) { return !entry->removed; });
      const std::vector<std::shared_ptr<Entry>> leaving(std::make_move_iterator(removed.begin()),
                                                        std::make_move_iterator(removed.end()));
      storage.entries.erase(removed.begin(), removed.end());
    }

    Storage& storage;
    const bool outermost;
  };

  class HookImpl final : public HookBase
  {
  public:
    HookImpl(std::weak_ptr<Storage> storage, std::shared_ptr<Entry> entry)
        : m_storage(std::move(storage)), m_entry(std::move(entry))
    {
    }
    ~HookImpl() override
    {
      const std::shared_ptr<Storage> storage = m_storage.lock();
      if (!storage)
        return;
      std::lock_guard lock(storage->mutex);
      m_entry->removed = true;
      if (!storage->triggering)
        std::erase(storage->entries, m_entry);
    }

  private:
    std::weak_ptr<Storage> m_storage;
    std::shared_ptr<Entry> m_entry;
  };

  std::shared_ptr<Storage> m_storage;
};

/// The process-wide event.
[[nodiscard]] std::unique_ptr<HookBase> AddGlobalEventHook(std::function<void()> function);
void TriggerGlobalEvent();
}  // namespace Common
