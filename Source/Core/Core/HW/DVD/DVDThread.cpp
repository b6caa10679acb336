/*
 * Hands read requests to a worker and collects the results by number. Only m_results is filled by
 * the worker; m_finished and m_unfinished belong to the calling thread and need no lock. Results
 * may be fetched in another order than they were requested.
 */
#include "Core/HW/DVD/DVDThread.h"

DVDThread::~DVDThread()
{
  Stop();
}

void DVDThread::Start(Reader reader)
{
  Stop();
  m_worker.Start("DVD thread",
                 [this, reader = std::move(reader)](const ReadRequest& request)
                 {
                   std::vector<u8> data(request.length);
                   if (reader(request.offset, &data))
                     m_results.Push({request.id, std::move(data)});
                   else
                     m_results.Push({request.id, std::nullopt});
                 });
}

void DVDThread::Stop()
{
  // First of all: until it ends, the worker pushes results.
  m_worker.Shutdown();
  // The numbering goes on across a stop, so an old number can't match a later request.
  m_results.Clear();
  m_finished.clear();
  m_unfinished = 0;
}

u64 DVDThread::StartRead(u64 offset, u32 length)
{
  const u64 id = m_next_id++;
  // A refused request still gets a number, but nothing is queued or counted; FinishRead then
  // returns nothing for it.
  if (length <= LONGEST_READ && m_worker.IsRunning())
  {
    m_worker.Push({id, offset, length});
    ++m_unfinished;
  }
  return id;
}

std::optional<std::vector<u8>> DVDThread::FinishRead(u64 id)
{
  // Results for other requests are put aside in m_finished until asked for. The count ends the
  // wait for a number that will never arrive.
  while (m_unfinished != 0 && !m_finished.contains(id))
  {
    m_results.WaitForItem();
    ReadResult result;
    m_results.Pop(&result);
    m_finished.emplace(result.id, std::move(result.data));
    --m_unfinished;
  }
  // Taking the entry out means that a second call with the same number returns nothing.
  const auto finished = m_finished.extract(id);
  return finished ? std::move(finished.mapped()) : std::nullopt;
}
