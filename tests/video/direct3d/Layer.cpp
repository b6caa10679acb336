/*
 * Keeps what the test and the layer's objects share: settings, planned failures, the log,
 * complaints, live objects, pictures and waiting work. The objects report through Call, Complain,
 * CountObject and the setters, and the test steers and collects through the rest. A single mutex
 * guards all but the settings and the removed flag, and it is never held while waiting work runs.
 */
#include "video/direct3d/Layer.h"

#include <mutex>
#include <utility>

#include <xxhash.h>

#include "video/direct3d/Object.h"

namespace Direct3DLayer
{
namespace
{
struct Failure
{
  std::string call;
  // Counted down first; `times` starts to fall only when this is 0.
  u32 calls_to_pass;
  u32 times;
  HRESULT result;
};

Settings s_settings;
std::atomic<bool> s_removed = false;

std::mutex s_lock;  // guards all below; nothing is locked inside it
std::vector<Failure> s_failures;
std::vector<std::string> s_calls;
std::string s_complaints;
std::multiset<std::string> s_live_objects;
std::map<HWND, Presented> s_presented;
// One entry for each owner, so a later call of SetWaitingWork replaces the earlier work.
std::map<const void*, std::function<void()>> s_waiting_work;

class Blob final : public Object<ID3DBlob>
{
public:
  Blob(const u8* bytes, std::size_t size) : Object("blob"), m_bytes(bytes, bytes + size) {}

  const void* GetBufferPointer() override { return m_bytes.data(); }
  std::size_t GetBufferSize() override { return m_bytes.size(); }

private:
  const std::vector<u8> m_bytes;
};
}  // namespace

// Live objects stay, because each destructor still looks for its own entry. Complaints and waiting
// work stay as well.
void Reset()
{
  const std::lock_guard lock(s_lock);
  s_settings = {};
  s_removed = false;
  s_failures.clear();
  s_calls.clear();
  s_presented.clear();
}

Settings& GetSettings()
{
  return s_settings;
}

void Fail(std::string_view call, u32 nth, u32 times, HRESULT result)
{
  const std::lock_guard lock(s_lock);
  // `nth` counts from 1: with nth 3 and times 2, two calls pass and the third and fourth fail.
  s_failures.push_back({std::string(call), nth - 1, times, result});
}

void StopFailing()
{
  const std::lock_guard lock(s_lock);
  s_failures.clear();
}

void RemoveDevice()
{
  s_removed = true;
}

std::vector<std::string> TakeCalls()
{
  const std::lock_guard lock(s_lock);
  return std::exchange(s_calls, {});
}

std::string TakeComplaints()
{
  const std::lock_guard lock(s_lock);
  return std::exchange(s_complaints, {});
}

std::multiset<std::string> GetLiveObjects()
{
  const std::lock_guard lock(s_lock);
  return s_live_objects;
}

void RunSubmitted()
{
  std::unique_lock lock(s_lock);
  // Copied so that the work runs unlocked: it may call Complain or SetWaitingWork, which take the
  // same mutex and change the map.
  const auto waiting_work = s_waiting_work;
  lock.unlock();
  for (const auto& [owner, run] : waiting_work)
    run();
}

Presented GetPresented(HWND window)
{
  // Must come before the lock, which it takes itself.
  RunSubmitted();
  const std::lock_guard lock(s_lock);
  return s_presented[window];
}

HRESULT Call(std::string_view name)
{
  const std::lock_guard lock(s_lock);
  s_calls.emplace_back(name);
  HRESULT result = S_OK;
  // Every matching failure counts this call, and if several are due the last one gives the result.
  for (Failure& failure : s_failures)
  {
    // "QueryInterface IDXGIFactory2" meets a failure of that full name or of "QueryInterface"
    // alone.
    if (name != failure.call && name.substr(0, name.find(' ')) != failure.call)
      continue;
    if (failure.calls_to_pass > 0)
    {
      failure.calls_to_pass--;
    }
    else if (failure.times > 0)
    {
      failure.times--;
      result = failure.result;
    }
  }
  return result;
}

void Complain(std::string complaint)
{
  const std::lock_guard lock(s_lock);
  // A fault of every draw needs telling only once.
  complaint = "Direct3D: " + complaint + "\n";
  // The prefix and the line's end are part of the search, so a complaint isn't lost for being the
  // start of a longer one.
  if (s_complaints.find(complaint) == s_complaints.npos)
    s_complaints += complaint;
}

bool IsDeviceRemoved()
{
  return s_removed;
}

void OnDeviceCreated()
{
  s_removed = false;
}

void CountObject(const char* kind, bool alive)
{
  const std::lock_guard lock(s_lock);
  // Erased by iterator, since erasing by value would drop all objects of the kind.
  if (alive)
    s_live_objects.insert(kind);
  else
    s_live_objects.erase(s_live_objects.find(kind));
}

void SetPresented(HWND window, Presented presented)
{
  const std::lock_guard lock(s_lock);
  s_presented[window] = std::move(presented);
}

void SetWaitingWork(const void* owner, std::function<void()> run)
{
  const std::lock_guard lock(s_lock);
  if (run)
    s_waiting_work[owner] = std::move(run);
  else
    s_waiting_work.erase(owner);
}

u64 Hash(std::span<const u8> bytes, u64 hash)
{
  return XXH3_64bits_withSeed(bytes.data(), bytes.size(), hash);
}

ID3DBlob* MakeBlob(const void* bytes, std::size_t size)
{
  // The blob copies the bytes and starts with one reference, which is the caller's.
  return new Blob(static_cast<const u8*>(bytes), size);
}
}  // namespace Direct3DLayer
