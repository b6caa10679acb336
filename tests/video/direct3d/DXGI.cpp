// Factories, adapters and swap chains.

#include "VideoBackends/D3DCommon/Platform/DXGI.h"

#include <algorithm>

#include "video/direct3d/Object.h"
#include "video/direct3d/SwapChainOwner.h"

using namespace Direct3DLayer;

namespace
{
class Adapter final : public Object<IDXGIAdapter>
{
public:
  explicit Adapter(std::u16string name) : Object("adapter"), m_name(std::move(name)) {}

  HRESULT GetDesc(DXGI_ADAPTER_DESC* desc) override
  {
    BEGIN_CALL();
    *desc = {};
    // One element is left out, and the zeroing above keeps it as the terminator; a longer name is
    // cut.
    m_name.copy(desc->Description, std::size(desc->Description) - 1);
    return S_OK;
  }

private:
  const std::u16string m_name;
};

class SwapChain final : public Object<IDXGISwapChain4>
{
public:
  SwapChain(IUnknown* owner, const DXGI_SWAP_CHAIN_DESC& desc, u32 layers)
      : Object("swap chain", owner),
        m_owner(dynamic_cast<SwapChainOwner&>(*owner)),
        m_desc(desc),
        m_layers(layers)
  {
    MakeBuffers();
  }
  ~SwapChain() override
  {
    // DXGI forbids releasing a swap chain in fullscreen. The setting is cleared even after a
    // complaint, so that the next swap chain does not start with it.
    Require(!GetSettings().fullscreen, "a swap chain is released in fullscreen");
    GetSettings().fullscreen = false;
  }

  HRESULT Present(u32 sync_interval, u32 flags) override
  {
    BEGIN_CALL();
    if (IsDeviceRemoved())
      return DXGI_ERROR_DEVICE_REMOVED;
    // Tearing needs a swap chain made with the flag and a sync interval of 0; with an interval of
    // 1 the same flags are complained of.
    Require(!(flags & DXGI_PRESENT_ALLOW_TEARING) ||
                (sync_interval == 0 && (m_desc.Flags & DXGI_SWAP_CHAIN_FLAG_ALLOW_TEARING)),
            "this present may not tear");

    // The view holds the storage weakly, so a present that still waits does not count as a
    // reference to the buffer when ResizeBuffers looks.
    const View buffer{.is_null = false, .storage = m_buffers[m_current]};
    // The window, the colour space and the flags are taken as they are at this call, but the
    // picture is read only when the owner runs the work.
    m_owner.Enqueue(
        [=, window = m_desc.OutputWindow, color_space = m_color_space]
        {
          // Nobody is hurt when a swap chain goes before its last picture is shown.
          const auto storage = buffer.storage.lock();
          if (!storage)
            return;
          RequireState(*storage, 0, "a present");
          const Storage::Shape& shape = storage->shape;
          Presented presented{shape.width, shape.height,  shape.layers, shape.format,
                              {},          sync_interval, flags,        color_space};
          const Rows rows = *storage->Subresource(0);
          for (u32 row = 0; row < rows.rows; row++)
            presented.bytes.insert(presented.bytes.end(), rows.Row(row).begin(),
                                   rows.Row(row).end());
          SetPresented(window, std::move(presented));
          storage->Discard();
        });
    // Moves on at the call and not when the picture is shown. Three buffers go 0, 1, 2, 0; a
    // single one stays at 0.
    m_current = (m_current + 1) % m_buffers.size();
    return S_OK;
  }

  HRESULT GetBuffer(u32 index, IID id, void** buffer) override
  {
    *buffer = nullptr;
    BEGIN_CALL();
    // An owner that is not explicit has one buffer, so for it any index but 0 fails.
    if (index >= m_buffers.size())
      return DXGI_ERROR_INVALID_CALL;
    *buffer = m_owner.WrapBuffer(m_buffers[index], id);
    return *buffer ? S_OK : E_NOINTERFACE;
  }

  HRESULT ResizeBuffers(u32 count, u32 width, u32 height, DXGI_FORMAT format, u32 flags) override
  {
    BEGIN_CALL();
    // m_buffers itself holds one reference, so a count above one means that something else, such
    // as a wrapped buffer, still keeps the storage.
    const auto is_referenced = [](const auto& buffer) { return buffer.use_count() > 1; };
    if (!Require(std::ranges::none_of(m_buffers, is_referenced),
                 "a swap chain is resized while one of its buffers is referenced"))
    {
      return DXGI_ERROR_INVALID_CALL;
    }
    // A format of DXGI_FORMAT_UNKNOWN and a count of 0 keep the old values, and MakeBuffers
    // replaces a size of 0 by the window's. The flags have no such value and are always replaced.
    m_desc.BufferDesc = {width, height,
                         format == DXGI_FORMAT_UNKNOWN ? m_desc.BufferDesc.Format : format};
    m_desc.BufferCount = count == 0 ? m_desc.BufferCount : count;
    m_desc.Flags = flags;
    MakeBuffers();
    return S_OK;
  }

  HRESULT GetDesc(DXGI_SWAP_CHAIN_DESC* desc) override
  {
    BEGIN_CALL();
    *desc = m_desc;
    return S_OK;
  }

  HRESULT GetFullscreenState(bool* fullscreen) override
  {
    BEGIN_CALL();
    *fullscreen = GetSettings().fullscreen;
    return S_OK;
  }

  HRESULT SetFullscreenState(bool fullscreen) override
  {
    BEGIN_CALL();
    GetSettings().fullscreen = fullscreen;
    return S_OK;
  }

  HRESULT CheckColorSpaceSupport(DXGI_COLOR_SPACE space, u32* support) override
  {
    BEGIN_CALL();
    const bool supported =
        space == DXGI_COLOR_SPACE_RGB_FULL_G22_NONE_P709 || GetSettings().has_hdr;
    *support = supported ? DXGI_COLOR_SPACE_SUPPORT_PRESENT : 0;
    return S_OK;
  }

  HRESULT SetColorSpace1(DXGI_COLOR_SPACE space) override
  {
    BEGIN_CALL();
    m_color_space = space;
    return S_OK;
  }

private:
  IUnknown* Find(IID id) override { return ThisIf(id == IDXGISwapChain4::ID); }

  void MakeBuffers()
  {
    // These are references into m_desc, so the size that was found is also what GetDesc reports. A
    // size of 0 takes the window's and is at least 1: for 0 x 0 and a window of 640 x 0 the
    // buffers are 640 x 1.
    auto& [width, height, format] = m_desc.BufferDesc;
    width = width != 0 ? width : std::max(m_desc.OutputWindow->width, 1);
    height = height != 0 ? height : std::max(m_desc.OutputWindow->height, 1);

    // To Direct3D 11 the buffers look like one.
    m_buffers.assign(m_owner.IsExplicit() ? m_desc.BufferCount : 1, nullptr);
    for (auto& buffer : m_buffers)
    {
      buffer = std::make_shared<Storage>(Storage::Shape{format, width, height, 1, m_layers, 1});
      buffer->name = "back buffer";
      // An explicit owner's lists change states with barriers, so its buffers start with one: 0,
      // which Present also requires.
      if (m_owner.IsExplicit())
        buffer->state = 0;
    }
    m_current = 0;
  }

  SwapChainOwner& m_owner;
  DXGI_SWAP_CHAIN_DESC m_desc;
  const u32 m_layers;
  std::vector<std::shared_ptr<Storage>> m_buffers;
  std::size_t m_current = 0;
  DXGI_COLOR_SPACE m_color_space = DXGI_COLOR_SPACE_RGB_FULL_G22_NONE_P709;
};

class Factory final : public Object<IDXGIFactory5>
{
public:
  Factory() : Object("factory") {}

  HRESULT EnumAdapters(u32 index, IDXGIAdapter** adapter) override
  {
    BEGIN_CALL();
    if (index >= GetSettings().adapters.size())
      return DXGI_ERROR_NOT_FOUND;
    *adapter = new Adapter(GetSettings().adapters[index]);
    return S_OK;
  }

  HRESULT CreateSwapChain(IUnknown* owner, const DXGI_SWAP_CHAIN_DESC* desc,
                          IDXGISwapChain** swap_chain) override
  {
    BEGIN_CALL();
    return Create(owner, *desc, 1, swap_chain);
  }

  HRESULT CreateSwapChainForHwnd(IUnknown* owner, HWND window, const DXGI_SWAP_CHAIN_DESC1* desc,
                                 IDXGISwapChain** swap_chain) override
  {
    BEGIN_CALL();
    // A stereo swap chain gets two layers per buffer, one for each eye.
    return Create(owner,
                  {{desc->Width, desc->Height, desc->Format},
                   desc->SampleDesc,
                   desc->BufferUsage,
                   desc->BufferCount,
                   window,
                   true,
                   desc->SwapEffect,
                   desc->Flags},
                  desc->Stereo ? 2 : 1, swap_chain);
  }

  HRESULT MakeWindowAssociation(HWND, u32) override { return Call(__func__); }

  HRESULT CheckFeatureSupport(DXGI_FEATURE, void* data, u32) override
  {
    BEGIN_CALL();
    *static_cast<s32*>(data) = GetSettings().has_tearing;
    return S_OK;
  }

private:
  IUnknown* Find(IID id) override
  {
    return ThisIf(id == IDXGIFactory::ID || id == IDXGIFactory2::ID || id == IDXGIFactory5::ID);
  }

  static HRESULT Create(IUnknown* owner, const DXGI_SWAP_CHAIN_DESC& desc, u32 layers,
                        IDXGISwapChain** swap_chain)
  {
    // A null owner fails this cast as well. The test comes before the constructor, whose cast to a
    // reference would throw. A missing window gives the same error, but without a complaint.
    if (!Require(dynamic_cast<SwapChainOwner*>(owner), "a swap chain has no owner") ||
        !desc.OutputWindow)
      return DXGI_ERROR_INVALID_CALL;
    *swap_chain = new SwapChain(owner, desc, layers);
    return S_OK;
  }
};
}  // namespace

// The ID is not looked at: the same Factory serves the three factory interfaces that its Find
// knows.
ENTRY_POINT CreateDXGIFactory(IID, void** factory)
{
  BEGIN_CALL();
  *factory = new Factory;
  return S_OK;
}

ENTRY_POINT CreateDXGIFactory2(u32, IID, void** factory)
{
  BEGIN_CALL();
  *factory = new Factory;
  return S_OK;
}
