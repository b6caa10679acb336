/*
 * Implements D3D11CreateDevice and a Direct3D 11 device whose objects live in ordinary memory.
 * Buffers and textures are blocks of Storage with their bind and CPU access flags beside them,
 * while shaders, states, views and queries are values kept in Holder objects. Those values go
 * through Create, which makes an object only if Call succeeds. Descriptions that the device can't
 * honour are refused with E_INVALIDARG, and what it supports, such as feature level, formats and
 * logic operations, comes from GetSettings.
 */
#include <algorithm>
#include <cstring>

#include "video/direct3d/D3D11Objects.h"
#include "video/direct3d/SwapChainOwner.h"

using namespace Direct3DLayer;
using namespace Direct3DLayer::Eleven;

namespace
{
// Puts Memory beside the COM interface in one object, which is what lets Memory::Of cross from an
// ID3D11Resource pointer to the storage with a dynamic_cast.
template <typename Interface>
class ResourceObject : public Child<Interface>, public Memory
{
public:
  ResourceObject(IUnknown* device, std::shared_ptr<Storage> storage_, u32 bind_flags_,
                 u32 cpu_access_)
      : Child<Interface>("resource", device)
  {
    storage = std::move(storage_);
    bind_flags = bind_flags_;
    cpu_access = cpu_access_;
  }

private:
  // The name goes to the storage, so whoever shares that storage sees it too.
  void OnNamed(std::string name) override { storage->name = std::move(name); }
};

class Texture final : public ResourceObject<ID3D11Texture2D>
{
public:
  using ResourceObject::ResourceObject;

  void GetDesc(D3D11_TEXTURE2D_DESC* desc) override
  {
    // The usage isn't stored but derived: any CPU access flag makes this a staging texture, and 0
    // makes it a default one.
    const Storage::Shape& shape = storage->shape;
    *desc = {shape.width,
             shape.height,
             shape.levels,
             shape.layers,
             shape.format,
             {shape.samples, 0},
             cpu_access ? D3D11_USAGE_STAGING : D3D11_USAGE_DEFAULT,
             bind_flags,
             cpu_access,
             0};
  }
};

class InfoQueue final : public Object<ID3D11InfoQueue>
{
public:
  using Object::Object;

  HRESULT SetBreakOnSeverity(D3D11_MESSAGE_SEVERITY, bool) override { return Call(__func__); }
  HRESULT AddStorageFilterEntries(const D3D11_INFO_QUEUE_FILTER*) override
  {
    return Call(__func__);
  }
};

class Debug final : public Object<ID3D11Debug>
{
public:
  using Object::Object;

  HRESULT ReportLiveDeviceObjects(u32) override { return Call(__func__); }

private:
  // The info queue is reached through the debug interface, so a device created without the debug
  // flag offers neither.
  IUnknown* Find(IID id) override
  {
    return id == ID3D11InfoQueue::ID ? new InfoQueue("info queue", this) : nullptr;
  }
};

class Device final : public Object<ID3D11Device1>, public SwapChainOwner
{
public:
  explicit Device(bool debug) : Object("device"), m_debug(debug) {}

  HRESULT CreateBuffer(const D3D11_BUFFER_DESC* desc, const D3D11_SUBRESOURCE_DATA* data,
                       ID3D11Buffer** buffer) override
  {
    BEGIN_CALL();
    const bool for_constants = desc->BindFlags & D3D11_BIND_CONSTANT_BUFFER;
    // Constant buffers come in whole registers of 16 bytes: 20 bytes are refused for constants but
    // fine for vertices, and 32 are fine for both. A size of 0 is refused for either.
    if (!Require(desc->ByteWidth != 0 && (!for_constants || desc->ByteWidth % 16 == 0),
                 "a buffer of {} bytes", desc->ByteWidth))
    {
      return E_INVALIDARG;
    }
    const auto storage = std::make_shared<Storage>(desc->ByteWidth);
    // Initial data is optional. If given, it must hold at least ByteWidth bytes, since that many
    // are copied whatever its pitches say.
    if (data)
      std::memcpy(storage->Bytes().data(), data->Data, desc->ByteWidth);
    *buffer =
        new ResourceObject<ID3D11Buffer>(this, storage, desc->BindFlags, desc->CPUAccessFlags);
    return S_OK;
  }

  HRESULT CreateTexture2D(const D3D11_TEXTURE2D_DESC* desc, ID3D11Texture2D** texture) override
  {
    BEGIN_CALL();
    // The values are matched by position, so their order has to follow the members of
    // Storage::Shape.
    const Storage::Shape shape{desc->Format,    desc->Width,     desc->Height,
                               desc->MipLevels, desc->ArraySize, desc->SampleDesc.Count};
    if (!Storage::IsPossible(shape))
      return E_INVALIDARG;
    *texture =
        new Texture(this, std::make_shared<Storage>(shape), desc->BindFlags, desc->CPUAccessFlags);
    return S_OK;
  }

  // The four view methods read desc, so it must not be null. Each passes the one bind flag that
  // its kind of view needs.
  HRESULT CreateShaderResourceView(ID3D11Resource* resource,
                                   const D3D11_SHADER_RESOURCE_VIEW_DESC* desc,
                                   ID3D11ShaderResourceView** view) override
  {
    return CreateView(__func__, resource, D3D11_BIND_SHADER_RESOURCE, *desc, view);
  }
  HRESULT CreateUnorderedAccessView(ID3D11Resource* resource,
                                    const D3D11_UNORDERED_ACCESS_VIEW_DESC* desc,
                                    ID3D11UnorderedAccessView** view) override
  {
    return CreateView(__func__, resource, D3D11_BIND_UNORDERED_ACCESS, *desc, view);
  }
  HRESULT CreateRenderTargetView(ID3D11Resource* resource,
                                 const D3D11_RENDER_TARGET_VIEW_DESC* desc,
                                 ID3D11RenderTargetView** view) override
  {
    return CreateView(__func__, resource, D3D11_BIND_RENDER_TARGET, *desc, view);
  }
  HRESULT CreateDepthStencilView(ID3D11Resource* resource,
                                 const D3D11_DEPTH_STENCIL_VIEW_DESC* desc,
                                 ID3D11DepthStencilView** view) override
  {
    return CreateView(__func__, resource, D3D11_BIND_DEPTH_STENCIL, *desc, view);
  }

  // The letter given to Read is the stage that the bytecode must be for. Bytes that don't fit give
  // an empty optional, which CreateShader turns into E_INVALIDARG.
  HRESULT CreateVertexShader(const void* bytes, std::size_t size,
                             ID3D11VertexShader** shader) override
  {
    return CreateShader(__func__, Bytecode::Read(bytes, size, 'v'), shader);
  }
  HRESULT CreateGeometryShader(const void* bytes, std::size_t size,
                               ID3D11GeometryShader** shader) override
  {
    return CreateShader(__func__, Bytecode::Read(bytes, size, 'g'), shader);
  }
  HRESULT CreatePixelShader(const void* bytes, std::size_t size,
                            ID3D11PixelShader** shader) override
  {
    return CreateShader(__func__, Bytecode::Read(bytes, size, 'p'), shader);
  }
  HRESULT CreateComputeShader(const void* bytes, std::size_t size,
                              ID3D11ComputeShader** shader) override
  {
    return CreateShader(__func__, Bytecode::Read(bytes, size, 'c'), shader);
  }

  HRESULT CreateInputLayout(const D3D_INPUT_ELEMENT_DESC* elements, u32 count, const void* bytes,
                            std::size_t size, ID3D11InputLayout** layout) override
  {
    const auto is_unknown = [](const auto& element)
    { return element.Format == DXGI_FORMAT_UNKNOWN; };
    // The vertex shader's bytecode only has to be readable; the layout keeps a copy of the
    // elements and nothing of the shader.
    if (!Bytecode::Read(bytes, size, 'v') || std::any_of(elements, elements + count, is_unknown))
      return E_INVALIDARG;
    return Create(__func__, "input layout", CopyInput(elements, count), layout);
  }

  HRESULT CreateBlendState(const D3D_BLEND_DESC* desc, ID3D11BlendState** state) override
  {
    // Works on a copy because this older call has no logic operations: a LogicOpEnable that the
    // caller left set must not reach the state. Only the first render target's blending is used.
    D3D_RENDER_TARGET_BLEND_DESC blend = desc->RenderTarget[0];
    if (!IsPossible(blend))
      return E_INVALIDARG;
    blend.LogicOpEnable = false;
    return Create(__func__, "state", blend, state);
  }
  HRESULT CreateBlendState1(const D3D_BLEND_DESC* desc, ID3D11BlendState** state) override
  {
    const D3D_RENDER_TARGET_BLEND_DESC& blend = desc->RenderTarget[0];
    // Logic operations exclude blending on the same target, so a description that enables both is
    // refused even where the settings allow logic operations.
    if (!IsPossible(blend) ||
        (blend.LogicOpEnable && (blend.BlendEnable || !GetSettings().has_logic_ops)))
      return E_INVALIDARG;
    return Create(__func__, "state", blend, state);
  }
  HRESULT CreateDepthStencilState(const D3D_DEPTH_STENCIL_DESC* desc,
                                  ID3D11DepthStencilState** state) override
  {
    return Create(__func__, "state", *desc, state);
  }
  HRESULT CreateRasterizerState(const D3D_RASTERIZER_DESC* desc,
                                ID3D11RasterizerState** state) override
  {
    return Create(__func__, "state", *desc, state);
  }
  HRESULT CreateSamplerState(const D3D_SAMPLER_DESC* desc, ID3D11SamplerState** state) override
  {
    return Create(__func__, "state", *desc, state);
  }
  HRESULT CreateQuery(D3D11_QUERY, ID3D11Query** query) override
  {
    return Create(__func__, "query", Query{}, query);
  }

  // Support is all or nothing: a format in the unsupported set gets 0, and any other gets the
  // texture bit alone.
  HRESULT CheckFormatSupport(DXGI_FORMAT format, u32* support) override
  {
    BEGIN_CALL();
    *support =
        GetSettings().unsupported_formats.contains(format) ? 0 : D3D11_FORMAT_SUPPORT_TEXTURE2D;
    return S_OK;
  }
  // The bool becomes a count of levels: 1 for a sample count in the settings, 0 for one that isn't
  // there.
  HRESULT CheckMultisampleQualityLevels(DXGI_FORMAT, u32 samples, u32* levels) override
  {
    BEGIN_CALL();
    *levels = GetSettings().sample_counts.contains(samples);
    return S_OK;
  }
  // The feature isn't looked at, so data must point to D3D11_FEATURE_DATA_D3D11_OPTIONS. Logic
  // operations are reported only together with ID3D11Device1, because CreateBlendState1 is a
  // method of that interface.
  HRESULT CheckFeatureSupport(D3D11_FEATURE, void* data, u32) override
  {
    BEGIN_CALL();
    *static_cast<D3D11_FEATURE_DATA_D3D11_OPTIONS*>(data) = {
        GetSettings().has_logic_ops && GetSettings().has_device1, {}};
    return S_OK;
  }
  HRESULT GetDeviceRemovedReason() override
  {
    return IsDeviceRemoved() ? DXGI_ERROR_DEVICE_HUNG : S_OK;
  }

private:
  // Optional interfaces are withheld here: debugging depends on the creation flag, and
  // ID3D11Device1 on the settings.
  IUnknown* Find(IID id) override
  {
    if (id == ID3D11Debug::ID && m_debug)
      return new Debug("debug interface", this);
    return ThisIf(id == ID3D11Device1::ID && GetSettings().has_device1);
  }

  bool IsExplicit() const override { return false; }
  // The texture takes the swap chain's storage itself and not a copy of it, so what is drawn to
  // the texture lands in the buffer.
  IUnknown* WrapBuffer(std::shared_ptr<Storage> buffer, IID id) override
  {
    return id == ID3D11Texture2D::ID
               ? new Texture(this, std::move(buffer), D3D11_BIND_RENDER_TARGET, 0)
               : nullptr;
  }
  // Runs the work before returning, since this device has no queue to put it on.
  void Enqueue(std::function<void()> work) override { work(); }

  // Call comes first so that its failure is returned before anything is allocated; out is then
  // left as it was.
  template <typename Interface, typename Value>
  HRESULT Create(const char* call, const char* kind, Value value, Interface** out)
  {
    const HRESULT result = Call(call);
    if (SUCCEEDED(result))
      *out = new Holder<Interface, Value>(kind, this, std::move(value));
    return result;
  }

  // Unreadable bytecode returns before Create, so Call isn't reached for it.
  template <typename Interface>
  HRESULT CreateShader(const char* call, const std::optional<Bytecode>& bytecode, Interface** out)
  {
    return bytecode ? Create(call, "shader", *bytecode, out) : E_INVALIDARG;
  }

  template <typename Description, typename Interface>
  HRESULT CreateView(const char* call, ID3D11Resource* resource, u32 bind_flag,
                     const Description& desc, Interface** out)
  {
    // Has to come before Memory::Of, which dereferences the pointer.
    if (!Require(resource, "{} of nothing", call))
      return E_INVALIDARG;
    const Memory& memory = Memory::Of(resource);
    // A texture created with D3D11_BIND_SHADER_RESOURCE alone gets a shader view but is refused a
    // render target view.
    if (!(memory.bind_flags & bind_flag))
      return E_INVALIDARG;
    // The view holds the resource as well as its storage, so the resource outlives the caller's
    // own reference to it.
    return Create(call, "view", ViewOfResource{ComPtr(resource), View::Of(memory.storage, desc)},
                  out);
  }

  const bool m_debug;
};
}  // namespace

ENTRY_POINT D3D11CreateDevice(IDXGIAdapter*, D3D_DRIVER_TYPE, u32 flags,
                              const D3D_FEATURE_LEVEL* levels, u32 level_count, u32,
                              ID3D11Device** device, D3D_FEATURE_LEVEL* level,
                              ID3D11DeviceContext** context)
{
  BEGIN_CALL();
  // Takes the first acceptable level and not the highest, so callers list the best one first. With
  // support up to 11_0, a list of 11_1, 11_0, 10_1 skips 11_1 and settles on 11_0. An empty list
  // finds nothing and fails.
  const auto* const found =
      std::find_if(levels, levels + level_count,
                   [](D3D_FEATURE_LEVEL wanted) { return wanted <= GetSettings().feature_level; });
  if (found == levels + level_count)
    return E_INVALIDARG;

  // Reached only once a level is found, so a refused creation isn't reported as a device and
  // leaves the outputs untouched.
  OnDeviceCreated();
  *device = new Device(flags & D3D11_CREATE_DEVICE_DEBUG);
  // The level and the context are optional outputs and may be null; the device is not.
  if (level)
    *level = *found;
  if (context)
    *context = MakeContext(*device);
  return S_OK;
}
