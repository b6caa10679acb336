/*
 * Implements the Direct3D 12 entry points and a device whose objects live in ordinary memory. A
 * descriptor handle is the address of a Descriptor in its heap's array, so views are written and
 * copied through plain pointers. A pipeline starts from its root signature, has its shaders
 * checked against it, and is then hashed; that hash is also its cached blob. Resources enter their
 * storage in a table guarded by a lock, from which ReadAddress turns a GPU address back into
 * bytes. The debug layer has to be enabled before the device is created.
 */
#include <algorithm>
#include <cstring>
#include <mutex>

#include "video/direct3d/D3D12Objects.h"

using namespace Direct3DLayer;
using namespace Direct3DLayer::Twelve;

namespace
{
std::atomic<bool> s_debug_layer_enabled = false;  // for the next device

/// A buffer's address has its id in the upper half.
std::mutex s_buffers_lock;
// The pointers are weak so that the table keeps no storage alive. Textures are entered as well as
// buffers, each under its storage's id.
std::map<u64, std::weak_ptr<Storage>> s_buffers;

// Pairs a COM object with data held by a shared pointer, which is the form DataOf hands out for
// locking.
template <typename Interface, typename Data>
struct Owning : Child<Interface>, Owner<Data>
{
  Owning(const char* kind, IUnknown* device, Data value)
      : Child<Interface>(kind, device), Owner<Data>(std::make_shared<Data>(std::move(value)))
  {
  }
};

class ResourceObject final : public Child<ID3D12Resource>, public Owner<Storage>
{
public:
  ResourceObject(IUnknown* device, std::shared_ptr<Storage> storage, u32 flags, bool mappable)
      : Child("resource", device), Owner(std::move(storage)), m_flags(flags), m_mappable(mappable)
  {
    const std::lock_guard lock(s_buffers_lock);
    // Makes the storage findable by ReadAddress from here on, until the destructor takes the entry
    // out.
    s_buffers[data->id] = data;
  }
  // The body runs before Owner releases data, so the entry goes before the storage can.
  // ReadAddress relies on this when it locks the weak pointer and uses it without a check.
  ~ResourceObject() override
  {
    const std::lock_guard lock(s_buffers_lock);
    s_buffers.erase(data->id);
  }

  // Gives the start of the storage itself, whatever subresource or range is asked for. Writes
  // therefore take effect at once, and Unmap has nothing to copy back.
  HRESULT Map(u32, const D3D12_RANGE*, void** bytes) override
  {
    BEGIN_CALL();
    // A removed device is reported ahead of the check for mappable memory, so the caller sees the
    // loss and not a complaint about its arguments.
    if (IsDeviceRemoved())
      return DXGI_ERROR_DEVICE_REMOVED;
    if (!Require(m_mappable, "Map of what the CPU can't reach"))
      return E_INVALIDARG;
    *bytes = data->Bytes().data();
    return S_OK;
  }
  void Unmap(u32, const D3D12_RANGE*) override { Call(__func__); }

  D3D12_RESOURCE_DESC GetDesc() override
  {
    const Storage::Shape& shape = data->shape;
    // Filled by position: here the layers come before the levels, the other way round from the
    // Direct3D 11 description.
    return {data->IsBuffer() ? D3D12_RESOURCE_DIMENSION_BUFFER : D3D12_RESOURCE_DIMENSION_TEXTURE2D,
            shape.width,
            shape.height,
            shape.layers,
            shape.levels,
            shape.format,
            {shape.samples, 0},
            data->IsBuffer() ? D3D12_TEXTURE_LAYOUT_ROW_MAJOR : D3D12_TEXTURE_LAYOUT_UNKNOWN,
            m_flags};
  }
  // The lower 32 bits are left for the offset that a caller adds. An offset of 4 GiB or more would
  // carry into the id and lead to a different buffer.
  D3D12_GPU_VIRTUAL_ADDRESS GetGPUVirtualAddress() override { return data->id << 32; }

private:
  void OnNamed(std::string name) override { data->name = std::move(name); }

  const u32 m_flags;
  const bool m_mappable;
};

// CPU and GPU handles are the same address here. They are raw pointers into the array, so it must
// keep its size and place for as long as handles are in use.
struct Heap final : Owning<ID3D12DescriptorHeap, Descriptors>
{
  using Owning::Owning;

  D3D12_CPU_DESCRIPTOR_HANDLE GetCPUDescriptorHandleForHeapStart() override
  {
    return {reinterpret_cast<u64>(data->data())};
  }
  D3D12_GPU_DESCRIPTOR_HANDLE GetGPUDescriptorHandleForHeapStart() override
  {
    return {reinterpret_cast<u64>(data->data())};
  }
};

struct PipelineObject final : Owning<ID3D12PipelineState, Pipeline>
{
  PipelineObject(IUnknown* device, Pipeline pipeline, u64 hash_)
      : Owning("pipeline", device, std::move(pipeline)), hash(hash_)
  {
  }

  // The blob is just the 8 bytes of the hash. CreateGraphicsPipelineState compares them with the
  // hash of the pipeline it is asked for.
  HRESULT GetCachedBlob(ID3DBlob** blob) override
  {
    BEGIN_CALL();
    *blob = MakeBlob(&hash, sizeof(hash));
    return S_OK;
  }

  const u64 hash;
};

struct Debug final : Object<ID3D12Debug>
{
  using Object::Object;

  // The flag follows the latest call, so a failed one also clears what an earlier one had set.
  void EnableDebugLayer() override { s_debug_layer_enabled = SUCCEEDED(Call(__func__)); }
};

struct InfoQueue final : Object<ID3D12InfoQueue>
{
  using Object::Object;

  HRESULT SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY, bool) override { return Call(__func__); }
  HRESULT PushStorageFilter(const D3D12_INFO_QUEUE_FILTER*) override { return Call(__func__); }
};

// The index counts descriptors and not bytes. It agrees with a caller's own arithmetic because
// GetDescriptorHandleIncrementSize returns sizeof(Descriptor).
Descriptor& At(D3D12_CPU_DESCRIPTOR_HANDLE handle, u32 index = 0)
{
  return reinterpret_cast<Descriptor*>(handle.ptr)[index];
}

/// False for bytes that are no such shader, and for one that uses what the signature lacks.
bool AddShader(Pipeline& pipeline, StageIndex stage, const D3D12_SHADER_BYTECODE& code)
{
  // Geometry and pixel shaders may be absent, and their slot stays empty; a pipeline without its
  // vertex or compute shader is refused.
  if (code.Length == 0)
    return stage == GEOMETRY || stage == PIXEL;
  // The stage's number picks the letter, so the string has to keep to the order of StageIndex.
  const auto& shader = pipeline.shaders[stage] =
      Bytecode::Read(code.Bytes, code.Length, "vgpc"[stage]);
  // Looks up the two ends of a range of registers: for a first register of 2 and a count of 3,
  // these are 2 and 4.
  const auto is_covered = [&](const Bytecode::Register& used)
  {
    return Require(
        FindParameter(pipeline.signature, stage, used.kind, used.first) &&
            FindParameter(pipeline.signature, stage, used.kind, used.first + used.count - 1),
        "the root signature lacks {}{} of {}", char(used.kind), used.first, shader->profile.data());
  };
  // The test of shader must come first, since the registers can be read only from bytecode that
  // was understood.
  return shader && std::ranges::all_of(std::span(shader->registers).first(shader->register_count),
                                       is_covered);
}

u64 HashPipeline(const Pipeline& pipeline)
{
  const Draw& fixed = pipeline.fixed;
  const D3D_RENDER_TARGET_BLEND_DESC& blend = fixed.blend;
  // Widening each value to a word of its own keeps padding bytes out of the hash; hashing the
  // structs directly could tell equal pipelines apart. A field that isn't listed makes no
  // difference to a cached blob, so new pipeline state has to be added here.
  std::vector<u64> words{pipeline.signature.size(),
                         pipeline.depth_format,
                         pipeline.samples,
                         fixed.rasterizer.CullMode,
                         fixed.depth.DepthEnable,
                         fixed.depth.DepthWriteMask,
                         fixed.depth.DepthFunc,
                         blend.BlendEnable,
                         blend.LogicOpEnable,
                         blend.SrcBlend,
                         blend.DestBlend,
                         blend.BlendOp,
                         blend.SrcBlendAlpha,
                         blend.DestBlendAlpha,
                         blend.BlendOpAlpha,
                         blend.LogicOp,
                         blend.RenderTargetWriteMask};
  // An absent shader still takes up a word, so that the same shader hash in another stage's slot
  // gives other input to the hash.
  for (const auto& shader : pipeline.shaders)
    words.push_back(shader ? shader->hash : 0);
  for (const InputElement& element : fixed.input)
    words.insert(words.end(), {element.index, element.format, element.offset});
  words.insert(words.end(), pipeline.target_formats.begin(), pipeline.target_formats.end());
  return Hash({reinterpret_cast<const u8*>(words.data()), words.size() * sizeof(u64)});
}

class Device final : public Object<ID3D12Device>
{
public:
  Device() : Object("device") {}

  // The structure carries both the question and the answer. Any feature but format support is
  // taken for the multisample question, so data must be of that type then.
  HRESULT CheckFeatureSupport(D3D12_FEATURE feature, void* data, u32) override
  {
    BEGIN_CALL();
    if (feature == D3D12_FEATURE_FORMAT_SUPPORT)
    {
      auto& question = *static_cast<D3D12_FEATURE_DATA_FORMAT_SUPPORT*>(data);
      // A supported format gets all the bits, so a caller finds whichever use it tests for.
      question.Support1 = GetSettings().unsupported_formats.contains(question.Format) ? 0 : ~0u;
    }
    else
    {
      auto& question = *static_cast<D3D12_FEATURE_DATA_MULTISAMPLE_QUALITY_LEVELS*>(data);
      question.NumQualityLevels = GetSettings().sample_counts.contains(question.SampleCount);
    }
    return S_OK;
  }
  // Gives the reason behind the loss, while calls such as Map return the general
  // DXGI_ERROR_DEVICE_REMOVED.
  HRESULT GetDeviceRemovedReason() override
  {
    return IsDeviceRemoved() ? DXGI_ERROR_DEVICE_HUNG : S_OK;
  }

  HRESULT CreateCommandQueue(ID3D12CommandQueue** queue) override
  {
    BEGIN_CALL();
    *queue = MakeQueue(this);
    return S_OK;
  }
  HRESULT CreateFence(u64 value, ID3D12Fence** fence) override
  {
    BEGIN_CALL();
    *fence = MakeFence(this, value);
    return S_OK;
  }
  HRESULT CreateCommandAllocator(ID3D12CommandAllocator** allocator) override
  {
    BEGIN_CALL();
    *allocator = MakeAllocator(this);
    return S_OK;
  }
  HRESULT CreateCommandList(ID3D12CommandAllocator* allocator,
                            ID3D12GraphicsCommandList** list) override
  {
    BEGIN_CALL();
    *list = MakeList(this, allocator);
    return S_OK;
  }
  HRESULT CreateQueryHeap(u32 count, ID3D12QueryHeap** heap) override
  {
    BEGIN_CALL();
    *heap = new Owning<ID3D12QueryHeap, QueryResults>("query heap", this, QueryResults(count));
    return S_OK;
  }

  // Only resources outside the default heap can be mapped.
  HRESULT CreateCommittedResource(D3D12_HEAP_TYPE heap, const D3D12_RESOURCE_DESC* desc,
                                  D3D12_RESOURCE_STATES state, const D3D12_CLEAR_VALUE*,
                                  ID3D12Resource** resource) override
  {
    BEGIN_CALL();
    const bool is_buffer = desc->Dimension == D3D12_RESOURCE_DIMENSION_BUFFER;
    // The width is cut to 32 bits for textures only; a buffer is made from the full desc->Width
    // below.
    const Storage::Shape shape{desc->Format,    u32(desc->Width),       desc->Height,
                               desc->MipLevels, desc->DepthOrArraySize, desc->SampleDesc.Count};
    // The shape has meaning only for a texture, so a buffer is checked for nothing but a size of
    // 0.
    if (is_buffer ? desc->Width == 0 : !Storage::IsPossible(shape))
      return E_INVALIDARG;

    const auto storage =
        is_buffer ? std::make_shared<Storage>(desc->Width) : std::make_shared<Storage>(shape);
    // The initial state is recorded for textures alone; a buffer's storage stays as it was
    // constructed.
    if (!is_buffer)
      storage->state = state;
    *resource = MakeResource(this, storage, desc->Flags, heap != D3D12_HEAP_TYPE_DEFAULT);
    return S_OK;
  }

  HRESULT CreateRootSignature(const void* serialized, std::size_t size,
                              ID3D12RootSignature** signature) override
  {
    BEGIN_CALL();
    // The bytes are the bare parameter array that D3D12SerializeRootSignature wrote, so the size
    // alone gives the count: a blob of three times the parameter's size holds three.
    const auto* const parameters = static_cast<const D3D12_ROOT_PARAMETER*>(serialized);
    *signature = new Owning<ID3D12RootSignature, Signature>(
        "root signature", this, Signature(parameters, parameters + size / sizeof(*parameters)));
    return S_OK;
  }

  HRESULT CreateGraphicsPipelineState(const D3D12_GRAPHICS_PIPELINE_STATE_DESC* desc,
                                      ID3D12PipelineState** out) override
  {
    BEGIN_CALL();
    // The signature has to be in place before AddShader, which looks up the shader's registers in
    // it.
    Pipeline pipeline = StartPipeline(desc->RootSignature);
    if (!AddShader(pipeline, VERTEX, desc->VS) || !AddShader(pipeline, GEOMETRY, desc->GS) ||
        !AddShader(pipeline, PIXEL, desc->PS) || !IsPossible(desc->BlendState.RenderTarget[0]))
      return E_INVALIDARG;
    pipeline.fixed.blend = desc->BlendState.RenderTarget[0];
    pipeline.fixed.depth = desc->DepthStencilState;
    pipeline.fixed.rasterizer = desc->RasterizerState;
    pipeline.fixed.input = CopyInput(desc->InputLayout.Elements, desc->InputLayout.NumElements);
    pipeline.target_formats.assign(desc->RTVFormats, desc->RTVFormats + desc->NumRenderTargets);
    pipeline.depth_format = desc->DSVFormat;
    pipeline.samples = desc->SampleDesc.Count;

    // Taken after the last field is filled in and before the pipeline is moved away.
    const u64 hash = HashPipeline(pipeline);
    // A cached blob is optional, but one that is given must be exactly this pipeline's hash. A
    // stale or cut-off blob fails the creation, and the caller can try again without it.
    const D3D12_CACHED_PIPELINE_STATE& cached = desc->CachedPSO;
    if (cached.Length != 0 &&
        (cached.Length != sizeof(hash) || std::memcmp(cached.Bytes, &hash, sizeof(hash)) != 0))
      return E_INVALIDARG;
    *out = new PipelineObject(this, std::move(pipeline), hash);
    return S_OK;
  }

  // The pipeline is copied into the object and not moved, because its hash is computed in the same
  // argument list and C++ doesn't fix which argument comes first.
  HRESULT CreateComputePipelineState(const D3D12_COMPUTE_PIPELINE_STATE_DESC* desc,
                                     ID3D12PipelineState** out) override
  {
    BEGIN_CALL();
    Pipeline pipeline = StartPipeline(desc->RootSignature);
    if (!AddShader(pipeline, COMPUTE, desc->CS))
      return E_INVALIDARG;
    *out = new PipelineObject(this, pipeline, HashPipeline(pipeline));
    return S_OK;
  }

  HRESULT CreateDescriptorHeap(const D3D12_DESCRIPTOR_HEAP_DESC* desc,
                               ID3D12DescriptorHeap** heap) override
  {
    BEGIN_CALL();
    *heap = new Heap("descriptor heap", this, Descriptors(desc->NumDescriptors));
    return S_OK;
  }
  // One size serves all heap types, since samplers and views are stored in the same Descriptor
  // type.
  u32 GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE) override
  {
    return sizeof(Descriptor);
  }

  // Asks for no resource flag, unlike the three view methods below.
  void CreateShaderResourceView(ID3D12Resource* resource,
                                const D3D12_SHADER_RESOURCE_VIEW_DESC* desc,
                                D3D12_CPU_DESCRIPTOR_HANDLE at) override
  {
    WriteView(__func__, resource, 0, *desc, at);
  }
  void CreateUnorderedAccessView(ID3D12Resource* resource,
                                 const D3D12_UNORDERED_ACCESS_VIEW_DESC* desc,
                                 D3D12_CPU_DESCRIPTOR_HANDLE at) override
  {
    WriteView(__func__, resource, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS, *desc, at);
  }
  void CreateRenderTargetView(ID3D12Resource* resource, const D3D12_RENDER_TARGET_VIEW_DESC* desc,
                              D3D12_CPU_DESCRIPTOR_HANDLE at) override
  {
    WriteView(__func__, resource, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET, *desc, at);
  }
  void CreateDepthStencilView(ID3D12Resource* resource, const D3D12_DEPTH_STENCIL_VIEW_DESC* desc,
                              D3D12_CPU_DESCRIPTOR_HANDLE at) override
  {
    WriteView(__func__, resource, D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL, *desc, at);
  }
  // A sampler is stored as a View with only its sampler set, so heaps and copies treat it like any
  // other descriptor.
  void CreateSampler(const D3D_SAMPLER_DESC* desc, D3D12_CPU_DESCRIPTOR_HANDLE at) override
  {
    Call(__func__);
    At(at) = std::make_shared<View>(View{.sampler = *desc});
  }

  void CopyDescriptors(u32 count, D3D12_CPU_DESCRIPTOR_HANDLE dst,
                       const D3D12_CPU_DESCRIPTOR_HANDLE* sources,
                       D3D12_DESCRIPTOR_HEAP_TYPE) override
  {
    Call(__func__);
    // Sources are single descriptors from anywhere, while the destination is one run. Copying
    // stops at the first null source: with three sources and the second null, only the first is
    // written.
    for (u32 i = 0; i < count && Require(sources[i].ptr != 0, "a null descriptor is copied"); i++)
      At(dst, i) = At(sources[i]);
  }
  // Both sides are runs here, so one check of the start is enough. The destination must not begin
  // inside the source run, or the copy would read descriptors it has already replaced.
  void CopyDescriptorsSimple(u32 count, D3D12_CPU_DESCRIPTOR_HANDLE dst,
                             D3D12_CPU_DESCRIPTOR_HANDLE src, D3D12_DESCRIPTOR_HEAP_TYPE) override
  {
    Call(__func__);
    if (Require(src.ptr != 0, "a null descriptor is copied"))
      std::copy_n(&At(src), count, &At(dst));
  }

private:
  IUnknown* Find(IID id) override
  {
    return id == ID3D12InfoQueue::ID && m_debug ? new InfoQueue("info queue", this) : nullptr;
  }

  // If the root signature can't be had, the pipeline keeps an empty one, and AddShader then
  // refuses shaders that use registers.
  static Pipeline StartPipeline(ID3D12RootSignature* root)
  {
    Pipeline pipeline;
    if (const auto signature = DataOf<Signature>(root, "a pipeline with a root signature").lock())
      pipeline.signature = *signature;
    return pipeline;
  }

  // Puts a fresh View in the slot and leaves the old one alone, so descriptors copied earlier keep
  // what they had. A null resource is allowed and gives a view without storage.
  template <typename Description>
  static void WriteView(const char* call, ID3D12Resource* resource, u32 required_flags,
                        const Description& desc, D3D12_CPU_DESCRIPTOR_HANDLE at)
  {
    Call(call);
    // The method returns nothing, so a missing flag is reported through Require and the view is
    // written all the same. With required flags of 0 the test holds for any resource.
    Require(!resource || (resource->GetDesc().Flags & required_flags) == required_flags,
            "{} of a resource that doesn't allow it", call);
    if (Require(at.ptr != 0, "{} without a descriptor", call))
      At(at) = std::make_shared<View>(
          View::Of(resource ? DataOf<Storage>(resource, call).lock() : nullptr, desc));
  }

  // Reading the flag also clears it, so enabling the debug layer counts for one device only.
  const bool m_debug = s_debug_layer_enabled.exchange(false);
};
}  // namespace

std::optional<u32> Twelve::FindParameter(const Signature& signature, StageIndex stage, u32 kind,
                                         u32 number)
{
  // Indexed by stage, in the order of StageIndex. Compute has no visibility of its own, so its
  // entry is the one for all stages.
  constexpr D3D12_SHADER_VISIBILITY VISIBILITIES[] = {
      D3D12_SHADER_VISIBILITY_VERTEX, D3D12_SHADER_VISIBILITY_GEOMETRY,
      D3D12_SHADER_VISIBILITY_PIXEL, D3D12_SHADER_VISIBILITY_ALL};
  for (u32 i = 0; i < signature.size(); i++)
  {
    const D3D12_ROOT_PARAMETER& parameter = signature[i];
    const bool is_table = parameter.ParameterType == D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE;
    const bool visible = parameter.ShaderVisibility == D3D12_SHADER_VISIBILITY_ALL ||
                         parameter.ShaderVisibility == VISIBILITIES[stage];
    // The subtraction is unsigned, which makes one comparison cover both ends. For a table with
    // base 2 and count 3, register 4 gives 2 and fits, 5 gives 3 and doesn't, and 1 wraps round to
    // 4294967295 and doesn't either. A parameter that isn't a table covers a single 'b' register.
    if (visible && char(kind) == (is_table ? "tus"[parameter.RangeType] : 'b') &&
        number - parameter.ShaderRegister < (is_table ? parameter.Count : 1))
    {
      return i;
    }
  }
  return std::nullopt;
}

// The span doesn't own its bytes, and the lock is released on return, so the resource has to stay
// alive while they are read.
std::span<const u8> Twelve::ReadAddress(D3D12_GPU_VIRTUAL_ADDRESS address)
{
  const std::lock_guard lock(s_buffers_lock);
  // Undoes GetGPUVirtualAddress: 0x300000040 is looked up as id 3, and the bytes start at offset
  // 0x40.
  const auto found = s_buffers.find(address >> 32);
  const auto bytes = found != s_buffers.end() ? found->second.lock()->Bytes() : std::span<u8>();
  // An unknown id gives an empty span, so this one test catches it as well as an offset at or past
  // the end, such as 256 in a buffer of 256 bytes.
  if (!Require(u32(address) < bytes.size(), "an address is in no buffer when its list runs"))
    return {};
  return bytes.subspan(u32(address));
}

// Takes storage that already exists, so a resource can be laid over bytes made elsewhere.
ID3D12Resource* Twelve::MakeResource(IUnknown* device, std::shared_ptr<Storage> storage, u32 flags,
                                     bool mappable)
{
  return new ResourceObject(device, std::move(storage), flags, mappable);
}

ENTRY_POINT D3D12CreateDevice(IDXGIAdapter*, D3D_FEATURE_LEVEL level, ID3D12Device** device)
{
  BEGIN_CALL();
  // The level is the least that the caller accepts, so only one above the supported level is
  // refused.
  if (level > GetSettings().feature_level)
    return E_INVALIDARG;
  OnDeviceCreated();
  *device = new Device;
  return S_OK;
}

// Needs no device, because the layer has to be enabled before one is created.
ENTRY_POINT D3D12GetDebugInterface(ID3D12Debug** debug)
{
  BEGIN_CALL();
  *debug = new Debug("debug interface");
  return S_OK;
}

// Writes the parameters byte for byte, the form CreateRootSignature reads back. The last output,
// for error text, is left untouched.
ENTRY_POINT D3D12SerializeRootSignature(const D3D12_ROOT_SIGNATURE_DESC* desc, u32,
                                        ID3DBlob** serialized, ID3DBlob**)
{
  BEGIN_CALL();
  *serialized = MakeBlob(desc->Parameters, desc->NumParameters * sizeof(*desc->Parameters));
  return S_OK;
}
