// The queue and the fence. No thread stands behind them: work runs when a wait needs it.

#include <deque>

#include "video/direct3d/D3D12Objects.h"
#include "video/direct3d/SwapChainOwner.h"

namespace Direct3DLayer::Twelve
{
namespace
{
// Runs work strictly in the order it was added. With prompt_fences, Add runs it at once; otherwise
// it waits until a fence, the end of the queue or the callback that the queue registers asks for
// it.
class Timeline
{
public:
  void Add(std::function<void()> work)
  {
    m_waiting.push_back(std::move(work));
    while (GetSettings().prompt_fences && RunNext())
    {
    }
  }

  /// False when nothing waits.
  bool RunNext()
  {
    if (IsDeviceRemoved())
      m_waiting.clear();
    if (m_waiting.empty())
      return false;
    // Work leaves the deque before it runs, so work that calls back into the timeline does not
    // meet itself again. It is destroyed on return, which lets go of what it held, such as its
    // allocator.
    const std::function<void()> work = std::move(m_waiting.front());
    m_waiting.pop_front();
    work();
    return true;
  }

  void RunAll()
  {
    while (RunNext())
    {
    }
  }

private:
  std::deque<std::function<void()>> m_waiting;
};

struct FenceState
{
  u64 value = 0;
  std::weak_ptr<Timeline> signalled_by;
};

/// A program can't go on after such a failure.
HRESULT RemoveDeviceIfFailed(HRESULT result)
{
  if (FAILED(result))
    RemoveDevice();
  return result;
}

class Fence final : public Child<ID3D12Fence>, public Owner<FenceState>
{
public:
  Fence(IUnknown* device, u64 value) : Child("fence", device), Owner(std::make_shared<FenceState>())
  {
    data->value = value;
  }

  // The highest value on a removed device ends any loop that waits for a number.
  u64 GetCompletedValue() override { return IsDeviceRemoved() ? ~u64{0} : data->value; }

  HRESULT SetEventOnCompletion(u64 value, FenceEvent* event) override
  {
    if (const HRESULT result = RemoveDeviceIfFailed(Call(__func__)); FAILED(result))
      return result;
    const auto timeline = data->signalled_by.lock();
    // Runs only as much as the wait needs. With list A, signal 2, list B, signal 3 and list C
    // waiting, a wait for 3 runs the first four and leaves C. The event is set even if the work
    // runs out first, so the caller does not hang.
    while (GetCompletedValue() < value && timeline && timeline->RunNext())
    {
    }
    Require(GetCompletedValue() >= value, "a wait for a fence value that nobody signals");
    event->Set();
    return S_OK;
  }
};

class Queue final : public Child<ID3D12CommandQueue>, public SwapChainOwner
{
public:
  explicit Queue(IUnknown* device) : Child("queue", device)
  {
    SetWaitingWork(this, [this] { m_timeline->RunAll(); });
  }
  /// A GPU would go on as well, and find what is gone.
  ~Queue() override
  {
    // The callback captures this queue, so it has to go before the queue does.
    SetWaitingWork(this, {});
    m_timeline->RunAll();
  }

  void ExecuteCommandLists(u32 count, ID3D12GraphicsCommandList* const* lists) override
  {
    Call(__func__);
    for (ID3D12GraphicsCommandList* list : std::span(lists, count))
    {
      if (!IsDeviceRemoved())
        m_timeline->Add(Submit(list));
    }
  }

  HRESULT Signal(ID3D12Fence* fence, u64 value) override
  {
    if (const HRESULT result = RemoveDeviceIfFailed(Call(__func__)); FAILED(result))
      return result;
    if (const auto state = DataOf<FenceState>(fence, __func__).lock())
    {
      state->signalled_by = m_timeline;
      // Holds the state itself, so the fence may be released before its signal runs.
      m_timeline->Add([state, value] { state->value = value; });
    }
    return S_OK;
  }

private:
  bool IsExplicit() const override { return true; }
  IUnknown* WrapBuffer(std::shared_ptr<Storage> buffer, IID id) override
  {
    if (id != ID3D12Resource::ID)
      return nullptr;
    return MakeResource(GetParent(), std::move(buffer), D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET,
                        false);
  }
  void Enqueue(std::function<void()> work) override { m_timeline->Add(std::move(work)); }

  const std::shared_ptr<Timeline> m_timeline = std::make_shared<Timeline>();
};
}  // namespace

ID3D12CommandQueue* MakeQueue(IUnknown* device)
{
  return new Queue(device);
}

ID3D12Fence* MakeFence(IUnknown* device, u64 value)
{
  return new Fence(device, value);
}
}  // namespace Direct3DLayer::Twelve
