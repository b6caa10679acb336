#pragma once

#include <atomic>
#include <utility>

#include "Common/Types.h"

namespace Common
{
/// A linked queue for one producer and one consumer, without a lock; its count can be waited on.
template <typename T>
class WaitableQueue
{
public:
  WaitableQueue() : m_read(new Node), m_write(m_read) {}
  ~WaitableQueue()
  {
    Clear();
    delete m_read;
  }
  WaitableQueue(const WaitableQueue&) = delete;
  WaitableQueue& operator=(const WaitableQueue&) = delete;

  /// Producer.
  void Push(T item)
  {
    // The last node is always empty: filling it and linking a new one publishes the item.
    Node* const next = new Node;
    m_write->item = std::move(item);
    m_write->next.store(next, std::memory_order_release);
    m_write = next;
    m_count.fetch_add(1);
    m_count.notify_all();
  }

  /// Consumer. False when the queue is empty.
  bool Pop(T* item)
  {
    Node* const next = m_read->next.load(std::memory_order_acquire);
    if (!next)
      return false;
    *item = std::move(m_read->item);
    delete std::exchange(m_read, next);
    m_count.fetch_sub(1);
    m_count.notify_all();
    return true;
  }

  /// Consumer.
  void Clear()
  {
    T item;
    while (Pop(&item))
    {
    }
  }

  std::size_t Size() const { return m_count.load(); }
  bool Empty() const { return Size() == 0; }
  void WaitForItem() const { m_count.wait(0); }
  void WaitUntilEmpty() const
  {
    for (std::size_t count = m_count.load(); count != 0; count = m_count.load())
      m_count.wait(count);
  }

private:
  struct Node
  {
    T item{};
    std::atomic<Node*> next = nullptr;
  };

  Node* m_read;   // consumer's
  Node* m_write;  // producer's
  std::atomic<std::size_t> m_count = 0;
};
}  // namespace Common
