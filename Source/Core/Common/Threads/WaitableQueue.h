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
    // The last node is always empty. Counting publishes the item and the node behind it.
    Node* const next = new Node;
    m_write->item = std::move(item);
    m_write->next = next;
    m_write = next;
    m_count.fetch_add(1);
    m_count.notify_all();
  }

  /// Consumer. False when the queue is empty.
  bool Pop(T* item)
  {
    if (m_count.load() == 0)
      return false;
    *item = std::move(m_read->item);
    delete std::exchange(m_read, m_read->next);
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
    for (u32 count = m_count.load(); count != 0; count = m_count.load())
      m_count.wait(count);
  }

private:
  struct Node
  {
    T item{};
    Node* next = nullptr;
  };

  Node* m_read;   // consumer's
  Node* m_write;  // producer's
  std::atomic<u32> m_count = 0;
};
}  // namespace Common
