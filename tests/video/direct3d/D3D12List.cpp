// Command lists. What a command names is looked at when it runs, not when it is recorded.

#include <algorithm>
#include <cstring>

#include "video/direct3d/D3D12Objects.h"

namespace Direct3DLayer::Twelve
{
namespace
{
using WeakStorage = std::weak_ptr<Storage>;
/// Is given the samples of all draws of its list so far.
using Command = std::function<void(u64& samples)>;

// Gives the command an owner of the data for as long as it runs. A null named at recording and an
// object released since then both end here as an empty pointer, so callers test the result and
// skip their work.
template <typename Data>
std::shared_ptr<Data> Lock(const std::weak_ptr<Data>& data, std::string_view what)
{
  auto locked = data.lock();
  Require(locked != nullptr, "{} is null or dead when its list runs", what);
  return locked;
}

// Copies the view out of the slot that the handle points at. Callers do this while recording, so
// writing another view to the same slot afterwards does not change a clear or a target that is
// already recorded. A null handle or an empty slot gives a default View.
View ReadDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle)
{
  const auto* const descriptor = reinterpret_cast<const Descriptor*>(handle.ptr);
  return Require(descriptor && *descriptor, "a target's descriptor was never written")
             ? **descriptor
             : View{};
}

/// One side of a copy.
struct CopyLocation
{
  explicit CopyLocation(const D3D12_TEXTURE_COPY_LOCATION& location)
      : storage(DataOf<Storage>(location.Resource, "a copy")), where(location)
  {
  }

  // Checks the state of the resource and gives the rows that the copy may touch. Nothing comes
  // back if the resource is gone or the footprint finds no data in it, and CopyTextureRegion then
  // copies nothing.
  std::optional<Rows> Reach(D3D12_RESOURCE_STATES state) const
  {
    const auto resource = Lock(storage, "a side of a copy");
    if (!resource)
      return std::nullopt;
    RequireState(*resource, state, "a copy");
    if (where.Type == D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX)
      return resource->Subresource(where.SubresourceIndex);

    const D3D12_PLACED_SUBRESOURCE_FOOTPRINT& footprint = where.PlacedFootprint;
    Rows rows =
        Rows::Of(footprint.Format, footprint.Width, footprint.Height, nullptr, footprint.RowPitch);
    // Direct3D 12 wants the pitch of a buffer's rows to be a multiple of 256. Rows of 100 pixels
    // of 4 bytes take 400 bytes, so 512 is the smallest pitch that passes both tests; 400 fails
    // the first and 256 the second.
    Require(footprint.RowPitch % D3D12_TEXTURE_DATA_PITCH_ALIGNMENT == 0 &&
                footprint.RowPitch >= rows.RowSize(),
            "a row pitch of {}", footprint.RowPitch);
    Require(footprint.Offset % D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT == 0, "a footprint at {}",
            footprint.Offset);
    rows.data = resource->Range(footprint.Offset, rows.Extent(), "the rows of a footprint").data();
    return rows.data ? std::optional(rows) : std::nullopt;
  }

  WeakStorage storage;
  // Its resource pointer is for the constructor alone. When the list runs that resource may be
  // gone, so Reach goes through the weak storage instead.
  D3D12_TEXTURE_COPY_LOCATION where;
};

/// A root signature and its arguments.
struct Root
{
  ID3D12RootSignature* object = nullptr;  // only to compare
  std::weak_ptr<Signature> signature{};
  std::map<u32, u64> arguments{};  // an address, a handle or a constant
};

/// The registers of one draw, while it runs.
class RootBindings final : public Bindings
{
public:
  RootBindings(const Signature& signature, const Root& root,
               const std::vector<std::weak_ptr<Descriptors>>& heaps)
      : m_signature(signature), m_root(root), m_heaps(heaps)
  {
  }

  std::optional<std::span<const u8>> FindConstants(StageIndex stage, u32 number) const override
  {
    const auto [parameter, argument] = Find(stage, 'b', number);
    if (!argument)
      return std::nullopt;
    // A root constant lives in the argument itself. The span covers the low four bytes of the
    // stored u64, which hold the u32 on a little-endian machine, and stays valid as long as the
    // Root does.
    if (parameter->ParameterType == D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS)
      return std::span(reinterpret_cast<const u8*>(argument), sizeof(u32));
    if (*argument == 0)
      return std::nullopt;
    Require(*argument % D3D12_CONSTANT_BUFFER_ALIGNMENT == 0, "constants are misaligned");
    return ReadAddress(*argument);
  }

  std::optional<View> FindView(StageIndex stage, u32 kind, u32 number) const override
  {
    const auto [parameter, argument] = Find(stage, kind, number);
    if (!argument)
      return std::nullopt;
    for (const auto& weak_heap : m_heaps)
    {
      const auto heap = Lock(weak_heap, "a descriptor heap");
      if (!heap)
        continue;
      // The argument is the address of a table's first descriptor, so its distance from the heap's
      // start gives a slot. For a table that starts at register 2 and at slot 5, register 4 is
      // slot 5 + 4 - 2 = 7. An address below this heap wraps round to a huge slot and fails the
      // size test, and the next heap is tried.
      const u64 first = (*argument - reinterpret_cast<u64>(heap->data())) / sizeof(Descriptor);
      const u64 index = first + number - parameter->ShaderRegister;
      // The slot is read when the draw runs, so descriptors written after recording are seen. An
      // empty one comes out as no view.
      if (first < heap->size() && index < heap->size() && (*heap)[index])
        return *(*heap)[index];
    }
    return std::nullopt;
  }

private:
  // Both pointers are null when no parameter covers the register or its argument was never set.
  // Otherwise they point into the signature and the root's map, which do not change while the draw
  // runs.
  std::pair<const D3D12_ROOT_PARAMETER*, const u64*> Find(StageIndex stage, u32 kind,
                                                          u32 number) const
  {
    const std::optional<u32> index = FindParameter(m_signature, stage, kind, number);
    if (!index || !m_root.arguments.contains(*index))
      return {};
    return {&m_signature[*index], &m_root.arguments.at(*index)};
  }

  const Signature& m_signature;
  const Root& m_root;
  const std::vector<std::weak_ptr<Descriptors>>& m_heaps;
};

/// All that a list has set.
struct ListState
{
  /// `call` has the counts and nothing else.
  u64 Run(DrawCall call) const
  {
    // Draws pass zero for all three group counts, so a count that is not zero marks a dispatch,
    // which uses its own root signature and arguments.
    const bool is_dispatch = call.fixed.groups != std::array<u32, 3>{};
    const Root& root = is_dispatch ? compute : graphics;
    const auto state = Lock(pipeline, "a pipeline");
    const auto signature = Lock(root.signature, "a root signature");
    if (!state || !signature)
      return 0;
    // Contents are compared, not objects, so a second signature with the same parameters will do.
    // The sizes come first because memcmp reads as many bytes as the list's signature has, which
    // would run past a shorter one.
    Require(signature->size() == state->signature.size() &&
                std::memcmp(signature->data(), state->signature.data(),
                            std::span(*signature).size_bytes()) == 0,
            "a pipeline is used with another root signature than its own");

    call.shaders = state->shaders;
    if (!is_dispatch)
      Complete(call, *state);
    return Direct3DLayer::Run(call, RootBindings(*signature, root, heaps));
  }

  // Starts from what the pipeline fixes and lays the list's own settings over it. The counts have
  // to be taken from the call before its fixed part is replaced.
  void Complete(DrawCall& call, const Pipeline& state) const
  {
    Draw draw = state.fixed;
    draw.count = call.fixed.count;
    draw.base_vertex = call.fixed.base_vertex;
    draw.topology = topology;
    draw.viewport = viewport;
    draw.scissor = scissor;
    draw.stride = vertices.StrideInBytes;
    call.fixed = draw;
    call.targets = targets;
    call.depth_target = depth_target;

    // ReadAddress runs to the end of the buffer, so the span is cut to the view. A view of 300
    // bytes with 256 left is complained of and then shortened to 256, because first must not be
    // asked for more than there is.
    const auto read = [](u64 address, u32 size)
    {
      const auto bytes = ReadAddress(address);
      Require(size <= bytes.size(), "a view leaves its buffer");
      return bytes.first(std::min<std::size_t>(size, bytes.size()));
    };
    if (!draw.input.empty())
      call.vertex_buffer = read(vertices.BufferLocation, vertices.SizeInBytes);
    if (call.first_index)
      call.index_buffer = read(indices.BufferLocation, indices.SizeInBytes);

    const auto fits = [&](const View& view, DXGI_FORMAT format)
    {
      const auto storage = view.storage.lock();
      return view.format == format && (!storage || storage->shape.samples == state.samples);
    };
    Require(std::ranges::equal(targets, state.target_formats, fits) &&
                fits(depth_target, state.depth_format),
            "a pipeline's formats or samples are not those of its targets");
  }

  std::weak_ptr<Pipeline> pipeline;
  std::vector<std::weak_ptr<Descriptors>> heaps;
  Root graphics, compute;
  std::vector<View> targets;
  View depth_target;
  D3D_VIEWPORT viewport{};
  RECT scissor{};
  D3D12_VERTEX_BUFFER_VIEW vertices{};
  D3D12_INDEX_BUFFER_VIEW indices{};
  D3D_PRIMITIVE_TOPOLOGY topology = D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
};

/// Lists that wait hold one of these for their allocator.
struct Busy
{
};

// The allocator and each submitted function share the Busy object, and its use count tells whether
// work still waits. Recording does not count, since a List only points at it weakly.
class Allocator final : public Child<ID3D12CommandAllocator>, public Owner<Busy>
{
public:
  explicit Allocator(IUnknown* device) : Child("allocator", device), Owner(std::make_shared<Busy>())
  {
  }
  ~Allocator() override { RequireIdle(); }

  HRESULT Reset() override
  {
    RequireIdle();
    return Call("ResetAllocator");
  }

private:
  void RequireIdle() const
  {
    Require(data.use_count() == 1 || IsDeviceRemoved(),
            "an allocator is reset or released while its list waits");
  }
};

// Records calls as functions in a shared vector. A list starts open, takes commands until Close,
// can be submitted after that, and takes commands again after Reset. The settings in m_state are
// followed at recording time, and each draw takes a copy of them.
class List final : public Child<ID3D12GraphicsCommandList>
{
public:
  List(IUnknown* device, ID3D12CommandAllocator* allocator)
      : Child("list", device), m_allocator(DataOf<Busy>(allocator, "CreateCommandList"))
  {
  }

  std::function<void()> Submit() const
  {
    Require(m_closed, "an open list is submitted");
    // The vector is shared, not copied. That is enough because a closed list adds nothing to it
    // and Reset puts a new vector in its place, so work that waits keeps its commands. The
    // commands do not use the List itself, which may be released before they run.
    return [commands = m_commands, busy = m_allocator.lock()]
    {
      u64 samples = 0;
      for (const Command& command : *commands)
        command(samples);
    };
  }

  HRESULT Close() override
  {
    Require(!std::exchange(m_closed, true) || IsDeviceRemoved(), "a list is closed twice");
    Require(std::exchange(m_open_queries, 0) == 0, "a query is open when its list is closed");
    const HRESULT result = Call(__func__);
    if (FAILED(result))
      RemoveDevice();
    return result;
  }

  HRESULT Reset(ID3D12CommandAllocator* allocator) override
  {
    Require(std::exchange(m_closed, false) || IsDeviceRemoved(), "an open list is reset");
    m_allocator = DataOf<Busy>(allocator, __func__);
    // A new vector and not a cleared one: submitted work may still share the old one.
    m_commands = std::make_shared<std::vector<Command>>();
    m_state = {};
    return Call(__func__);
  }

  void ResourceBarrier(u32 count, const D3D12_RESOURCE_BARRIER* barriers) override
  {
    for (const D3D12_RESOURCE_BARRIER& barrier : std::span(barriers, count))
    {
      // The state is checked and changed when the list runs, so barriers of several lists take
      // effect in the order of execution, whatever order they were recorded in.
      Record(__func__,
             [barrier, weak = DataOf<Storage>(barrier.Resource, __func__)](u64&)
             {
               const auto storage = Lock(weak, "the resource of a barrier");
               if (!storage || !storage->state)
                 return;
               RequireState(*storage, barrier.StateBefore, "a barrier");
               Require(barrier.StateBefore != barrier.StateAfter, "a barrier changes nothing");
               storage->state = barrier.StateAfter;
             });
    }
  }

  void CopyBufferRegion(ID3D12Resource* dst, u64 dst_offset, ID3D12Resource* src, u64 src_offset,
                        u64 size) override
  {
    Record(__func__,
           [=, weak_to = DataOf<Storage>(dst, __func__),
            weak_from = DataOf<Storage>(src, __func__)](u64&)
           {
             const auto to = Lock(weak_to, "a side of a copy"),
                        from = Lock(weak_from, "a side of a copy");
             if (to && from && !to->Range(dst_offset, size, "the bytes of a copy").empty())
               std::ranges::copy(from->Range(src_offset, size, "the bytes of a copy"),
                                 &to->Bytes()[dst_offset]);
           });
  }

  void CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* dst, u32 x, u32 y, u32,
                         const D3D12_TEXTURE_COPY_LOCATION* src, const D3D_BOX* box) override
  {
    // The box is copied, since the caller's pointer need not outlive this call. Reach runs for
    // both sides before either is tested, so a bad source is looked at even when the destination
    // is bad too.
    Record(__func__,
           [x, y, destination = CopyLocation(*dst), source = CopyLocation(*src),
            part = box ? std::optional(*box) : std::nullopt](u64&)
           {
             const auto to = destination.Reach(D3D12_RESOURCE_STATE_COPY_DEST);
             const auto from = source.Reach(D3D12_RESOURCE_STATE_COPY_SOURCE);
             if (to && from)
               CopyRows(*to, x, y, *from, part ? &*part : nullptr);
           });
  }

  void ResolveSubresource(ID3D12Resource* dst, u32 dst_subresource, ID3D12Resource* src,
                          u32 src_subresource, DXGI_FORMAT) override
  {
    Record(__func__,
           [=, weak_to = DataOf<Storage>(dst, __func__),
            weak_from = DataOf<Storage>(src, __func__)](u64&)
           {
             const auto to = Lock(weak_to, "a side of a resolve"),
                        from = Lock(weak_from, "a side of a resolve");
             if (!to || !from)
               return;
             RequireState(*to, D3D12_RESOURCE_STATE_RESOLVE_DEST, "a resolve");
             RequireState(*from, D3D12_RESOURCE_STATE_RESOLVE_SOURCE, "a resolve");
             to->Resolve(dst_subresource, *from, src_subresource);
           });
  }

  void DiscardResource(ID3D12Resource* resource, const D3D12_DISCARD_REGION*) override
  {
    Record(__func__,
           [weak = DataOf<Storage>(resource, __func__)](u64&)
           {
             const auto storage = Lock(weak, "what is discarded");
             if (!storage)
               return;
             if (storage->state != D3D12_RESOURCE_STATE_DEPTH_WRITE)
               RequireState(*storage, D3D12_RESOURCE_STATE_RENDER_TARGET, "a discard");
             storage->Discard();
           });
  }

  void ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view, const float c[4], u32 count,
                             const RECT* rects) override
  {
    // The colour and the rectangles are copied here because the caller's arrays may be gone when
    // the list runs. A count of zero gives an empty vector.
    RecordClear(__func__, view, {c[0], c[1], c[2], c[3]}, {rects, rects + count},
                D3D12_RESOURCE_STATE_RENDER_TARGET);
  }
  void ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view, u32, float depth, u8, u32 count,
                             const RECT* rects) override
  {
    RecordClear(__func__, view, {depth}, {rects, rects + count}, D3D12_RESOURCE_STATE_DEPTH_WRITE);
  }

  void SetPipelineState(ID3D12PipelineState* pipeline) override
  {
    Change(__func__).pipeline = DataOf<Pipeline>(pipeline, __func__);
  }
  void SetDescriptorHeaps(u32 count, ID3D12DescriptorHeap* const* heaps) override
  {
    Change(__func__).heaps.clear();
    for (ID3D12DescriptorHeap* heap : std::span(heaps, count))
      m_state.heaps.push_back(DataOf<Descriptors>(heap, __func__));
  }
  void OMSetRenderTargets(u32 count, const D3D12_CPU_DESCRIPTOR_HANDLE* targets,
                          const D3D12_CPU_DESCRIPTOR_HANDLE* depth) override
  {
    Change(__func__).targets.clear();
    for (const D3D12_CPU_DESCRIPTOR_HANDLE target : std::span(targets, count))
      m_state.targets.push_back(ReadDescriptor(target));
    m_state.depth_target = depth ? ReadDescriptor(*depth) : View{};
  }
  void RSSetViewports(u32, const D3D_VIEWPORT* viewports) override
  {
    Judge(*viewports);
    Change(__func__).viewport = *viewports;
  }
  void RSSetScissorRects(u32, const RECT* rects) override { Change(__func__).scissor = *rects; }
  void IASetVertexBuffers(u32, u32, const D3D12_VERTEX_BUFFER_VIEW* views) override
  {
    Change(__func__).vertices = *views;
  }
  void IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view) override
  {
    Change(__func__).indices = view ? *view : D3D12_INDEX_BUFFER_VIEW{};
  }
  void IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY topology) override
  {
    Change(__func__).topology = topology;
  }

  void SetGraphicsRootSignature(ID3D12RootSignature* signature) override
  {
    SetSignature(Change(__func__).graphics, signature);
  }
  void SetComputeRootSignature(ID3D12RootSignature* signature) override
  {
    SetSignature(Change(__func__).compute, signature);
  }
  void SetGraphicsRootConstantBufferView(u32 parameter, D3D12_GPU_VIRTUAL_ADDRESS at) override
  {
    SetArgument(Change(__func__).graphics, parameter, D3D12_ROOT_PARAMETER_TYPE_CBV, at);
  }
  void SetComputeRootConstantBufferView(u32 parameter, D3D12_GPU_VIRTUAL_ADDRESS at) override
  {
    SetArgument(Change(__func__).compute, parameter, D3D12_ROOT_PARAMETER_TYPE_CBV, at);
  }
  void SetGraphicsRootDescriptorTable(u32 parameter, D3D12_GPU_DESCRIPTOR_HANDLE first) override
  {
    SetArgument(Change(__func__).graphics, parameter, D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
                first.ptr);
  }
  void SetComputeRootDescriptorTable(u32 parameter, D3D12_GPU_DESCRIPTOR_HANDLE first) override
  {
    SetArgument(Change(__func__).compute, parameter, D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
                first.ptr);
  }
  void SetGraphicsRoot32BitConstant(u32 parameter, u32 value, u32) override
  {
    SetArgument(Change(__func__).graphics, parameter, D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS,
                value);
  }

  void DrawInstanced(u32 vertex_count, u32, u32 first_vertex, u32) override
  {
    // There are no indices, so the first vertex takes the place of the base vertex, and the empty
    // first index tells Complete to read no index buffer.
    RecordDraw(__func__, vertex_count, first_vertex, std::nullopt, {});
  }
  void DrawIndexedInstanced(u32 index_count, u32, u32 first_index, s32 base_vertex, u32) override
  {
    RecordDraw(__func__, index_count, base_vertex, first_index, {});
  }
  void Dispatch(u32 groups_x, u32 groups_y, u32 groups_z) override
  {
    RecordDraw(__func__, 0, 0, std::nullopt, {groups_x, groups_y, groups_z});
  }

  void BeginQuery(ID3D12QueryHeap* heap, u32 index) override
  {
    // Begin stores the list's sample count so far and End replaces it by the difference. With 30
    // samples before Begin and 12 drawn in between, the slot holds 30 and then 42 - 30 = 12. Both
    // must be in the same list, because the count starts again in each.
    m_open_queries++;
    RecordQuery(__func__, heap,
                [index](QueryResults& results, u64 samples) { results.at(index) = samples; });
  }
  void EndQuery(ID3D12QueryHeap* heap, u32 index) override
  {
    if (Require(m_open_queries > 0, "a query ends that has not begun in this list"))
      m_open_queries--;
    RecordQuery(__func__, heap,
                [index](QueryResults& results, u64 samples)
                { results.at(index) = samples - results.at(index); });
  }
  void ResolveQueryData(ID3D12QueryHeap* heap, u32 first, u32 count, ID3D12Resource* dst,
                        u64 dst_offset) override
  {
    RecordQuery(__func__, heap,
                [=, weak = DataOf<Storage>(dst, __func__)](QueryResults& results, u64)
                {
                  const auto storage = Lock(weak, "the buffer of queries");
                  // The sum is made in 64 bits so that a large first and count can't wrap round
                  // and pass.
                  if (!storage ||
                      !Require(u64(first) + count <= results.size(), "queries leave their heap"))
                    return;
                  const auto bytes = storage->Range(dst_offset, count * sizeof(u64), "queries");
                  std::copy_n(reinterpret_cast<const u8*>(results.data() + first), bytes.size(),
                              bytes.data());
                });
  }

private:
  // Setters and Record pass through here. On a closed list a setter still changes the state, which
  // no recorded draw sees and the next Reset clears.
  ListState& Change(const char* call)
  {
    Call(call);
    Require(!m_closed || IsDeviceRemoved(), "{} on a closed list", call);
    return m_state;
  }

  void Record(const char* call, Command command)
  {
    Change(call);
    // A closed list's vector may already be shared with submitted work, so it must not grow.
    if (!m_closed)
      m_commands->push_back(std::move(command));
  }

  void RecordClear(const char* call, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                   std::array<float, 4> colour, std::vector<RECT> rects,
                   D3D12_RESOURCE_STATES state)
  {
    Record(call,
           [=, view = ReadDescriptor(handle)](u64&) { view.Clear(colour.data(), rects, state); });
  }

  void RecordDraw(const char* name, u32 count, s32 base_vertex, std::optional<u32> first_index,
                  std::array<u32, 3> groups)
  {
    // The whole state is copied into the command. Later setters change m_state and would otherwise
    // change draws that are already recorded. The objects that the state names are still held
    // weakly and looked up when the draw runs.
    Record(name,
           [=, state = m_state](u64& samples)
           {
             DrawCall call;
             call.fixed.count = count;
             call.fixed.base_vertex = base_vertex;
             call.fixed.groups = groups;
             call.first_index = first_index;
             samples += state.Run(std::move(call));
           });
  }

  void RecordQuery(const char* call, ID3D12QueryHeap* heap,
                   std::function<void(QueryResults&, u64)> step)
  {
    Record(call,
           [step, weak = DataOf<QueryResults>(heap, call)](u64& samples)
           {
             if (const auto results = Lock(weak, "a query heap"))
               step(*results, samples);
           });
  }

  static void SetSignature(Root& root, ID3D12RootSignature* signature)
  {
    // Setting the same signature again keeps its arguments; another one drops them. The test for
    // expiry catches a new signature that was made at the address of a released one, which the
    // pointer alone can't tell apart.
    if (signature != root.object || root.signature.expired())
      root = {signature, DataOf<Signature>(signature, "setting a root signature")};
  }

  static void SetArgument(Root& root, u32 parameter, D3D12_ROOT_PARAMETER_TYPE type, u64 value)
  {
    // The signature has to be set before its arguments. A parameter out of range or of another
    // type is complained of and stores nothing, so a former argument stays.
    const auto signature = root.signature.lock();
    if (Require(signature && parameter < signature->size() &&
                    (*signature)[parameter].ParameterType == type,
                "the root signature has no parameter {} of type {}", parameter, u32(type)))
    {
      root.arguments[parameter] = value;
    }
  }

  std::weak_ptr<Busy> m_allocator;
  std::shared_ptr<std::vector<Command>> m_commands = std::make_shared<std::vector<Command>>();
  ListState m_state;
  u32 m_open_queries = 0;
  bool m_closed = false;
};
}  // namespace

ID3D12CommandAllocator* MakeAllocator(IUnknown* device)
{
  return new Allocator(device);
}

ID3D12GraphicsCommandList* MakeList(IUnknown* device, ID3D12CommandAllocator* allocator)
{
  return new List(device, allocator);
}

std::function<void()> Submit(ID3D12GraphicsCommandList* list)
{
  // The cast is unchecked: the list must come from MakeList.
  return static_cast<List*>(list)->Submit();
}
}  // namespace Direct3DLayer::Twelve
