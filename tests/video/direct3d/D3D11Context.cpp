// The context of Direct3D 11: every call is a command that runs at once.

#include <algorithm>

#include "video/direct3d/D3D11Objects.h"

namespace Direct3DLayer::Eleven
{
namespace
{
// 16 slots for each kind of object. Bind reaches them through `at`, so a slot past 15 throws.
template <typename Interface>
using Slots = std::array<ComPtr<Interface>, 16>;

/// What is bound, or `otherwise`.
template <typename Value, typename Interface>
Value ValueOf(const ComPtr<Interface>& object, Value otherwise = {})
{
  // By default an empty slot gives a value-initialised Value: zeros for a plain description, an
  // empty list for a vector.
  return object ? Holder<Interface, Value>::Of(object.Get()) : otherwise;
}

template <typename Interface>
View ViewOf(const ComPtr<Interface>& view)
{
  return ValueOf<ViewOfResource>(view).view;
}

template <typename Interface>
std::optional<Bytecode> BytecodeOf(const ComPtr<Interface>& shader)
{
  // Tells a stage without a shader apart from one whose bytecode is all defaults.
  return shader ? std::optional(ValueOf<Bytecode>(shader)) : std::nullopt;
}

// Gives a window into the buffer's own memory, not a copy, from `offset` to the end; the offset
// must not exceed the size. No buffer gives an empty span. For a mapped buffer the complaint is
// made and the bytes are returned all the same.
std::span<const u8> BytesOf(const ComPtr<ID3D11Buffer>& buffer, u32 offset = 0)
{
  if (!buffer)
    return {};
  const Memory& memory = Memory::Of(buffer.Get());
  Require(!memory.mapped, "a draw reads a buffer that is mapped");
  return memory.storage->Bytes().subspan(offset);
}

// The setters store their arguments in m_bound, and few of them check anything. A draw or dispatch
// gathers that state into a DrawCall and passes it to Run, together with this object as the
// Bindings in which constants, textures and samplers are looked up by stage and slot. Clears,
// copies and maps go straight to the memory behind a resource, so their effect is there when the
// call returns.
class Context final : public Child<ID3D11DeviceContext>, Bindings
{
public:
  using Child::Child;

  void IASetVertexBuffers(u32, u32, ID3D11Buffer* const* buffers, const u32* strides,
                          const u32* offsets) override
  {
    // The first entry of each array is taken, whatever slot and count are given, so the arrays
    // need at least one entry.
    Bind(__func__, m_bound.vertex_buffer, buffers[0]);
    m_bound.fixed.stride = strides[0];
    m_bound.vertex_offset = offsets[0];
  }
  void IASetIndexBuffer(ID3D11Buffer* buffer, DXGI_FORMAT format, u32 offset) override
  {
    // A null buffer unbinds and may come with any format. With a buffer, indices have to be 16
    // bits wide.
    Require(!buffer || format == DXGI_FORMAT_R16_UINT, "indices of format {}", u32(format));
    Bind(__func__, m_bound.index_buffer, buffer);
    m_bound.index_offset = offset;
  }
  void IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY topology) override
  {
    Call(__func__);
    m_bound.fixed.topology = topology;
  }
  void RSSetViewports(u32, const D3D_VIEWPORT* viewports) override
  {
    Call(__func__);
    // Judged here, when it is set, and not again in RunDraw.
    Judge(*viewports);
    m_bound.fixed.viewport = viewports[0];
  }
  void RSSetScissorRects(u32, const RECT* rects) override
  {
    Call(__func__);
    m_bound.fixed.scissor = rects[0];
  }

  // clang-format off
  void IASetInputLayout(ID3D11InputLayout* o) override { Bind(__func__, m_bound.input_layout, o); }
  // Null is allowed in these setters and empties the slot.
  void VSSetShader(ID3D11VertexShader* o) override { Bind(__func__, m_bound.vertex_shader, o); }
  void GSSetShader(ID3D11GeometryShader* o) override { Bind(__func__, m_bound.geometry_shader, o); }
  void PSSetShader(ID3D11PixelShader* o) override { Bind(__func__, m_bound.pixel_shader, o); }
  void CSSetShader(ID3D11ComputeShader* o) override { Bind(__func__, m_bound.compute_shader, o); }
  void RSSetState(ID3D11RasterizerState* o) override { Bind(__func__, m_bound.rasterizer, o); }
  // The blend factor and the sample mask are not kept, nor is the stencil reference below: a draw
  // sees the state object alone.
  void OMSetBlendState(ID3D11BlendState* o, const float*, u32) override { Bind(__func__, m_bound.blend, o); }
  void OMSetDepthStencilState(ID3D11DepthStencilState* o, u32) override { Bind(__func__, m_bound.depth, o); }

  // These fill the slots from `at` to `at + n - 1` and leave the others as they are: with `at` 2
  // and `n` 3, slots 2, 3 and 4 change.
  void VSSetConstantBuffers(u32 at, u32 n, ID3D11Buffer* const* o) override { Bind(__func__, m_bound.stages[VERTEX].constants, at, n, o); }
  void GSSetConstantBuffers(u32 at, u32 n, ID3D11Buffer* const* o) override { Bind(__func__, m_bound.stages[GEOMETRY].constants, at, n, o); }
  void PSSetConstantBuffers(u32 at, u32 n, ID3D11Buffer* const* o) override { Bind(__func__, m_bound.stages[PIXEL].constants, at, n, o); }
  void CSSetConstantBuffers(u32 at, u32 n, ID3D11Buffer* const* o) override { Bind(__func__, m_bound.stages[COMPUTE].constants, at, n, o); }
  void PSSetShaderResources(u32 at, u32 n, ID3D11ShaderResourceView* const* o) override { Bind(__func__, m_bound.stages[PIXEL].textures, at, n, o); }
  void CSSetShaderResources(u32 at, u32 n, ID3D11ShaderResourceView* const* o) override { Bind(__func__, m_bound.stages[COMPUTE].textures, at, n, o); }
  void PSSetSamplers(u32 at, u32 n, ID3D11SamplerState* const* o) override { Bind(__func__, m_bound.stages[PIXEL].samplers, at, n, o); }
  void CSSetSamplers(u32 at, u32 n, ID3D11SamplerState* const* o) override { Bind(__func__, m_bound.stages[COMPUTE].samplers, at, n, o); }
  void CSSetUnorderedAccessViews(u32 at, u32 n, ID3D11UnorderedAccessView* const* o) override { Bind(__func__, m_bound.stages[COMPUTE].unordered, at, n, o); }
  // clang-format on

  void OMSetRenderTargets(u32 count, ID3D11RenderTargetView* const* targets,
                          ID3D11DepthStencilView* depth) override
  {
    Bind(__func__, m_bound.depth_target, depth);
    // The list is replaced as a whole, so targets of an earlier, longer list don't stay bound. A
    // count of 0 leaves none.
    m_bound.targets = std::vector<ComPtr<ID3D11RenderTargetView>>(targets, targets + count);
    // The pixel stage's unordered views are bound together with the targets, so a call that names
    // none takes the old ones away.
    m_bound.stages[PIXEL].unordered = {};
  }
  void OMSetRenderTargetsAndUnorderedAccessViews(u32 count, ID3D11RenderTargetView* const* targets,
                                                 ID3D11DepthStencilView* depth, u32 uav_slot,
                                                 u32 uav_count,
                                                 ID3D11UnorderedAccessView* const* uavs) override
  {
    // Assigned directly, since Bind would note the call once more; the Bind further down does that
    // for the whole function.
    m_bound.depth_target = ComPtr(depth);
    m_bound.targets = std::vector<ComPtr<ID3D11RenderTargetView>>(targets, targets + count);
    // Starts out empty, so slots outside the given range end up unbound. With `uav_slot` 2 and
    // `uav_count` 1, slot 2 alone can hold a view afterwards.
    Slots<ID3D11UnorderedAccessView> unordered;
    Bind(__func__, unordered, uav_slot, uav_count, uavs);
    m_bound.stages[PIXEL].unordered = unordered;
  }

  void Draw(u32 vertex_count, u32 base_vertex) override
  {
    Call(__func__);
    // No first index tells RunDraw to leave the index buffer alone.
    RunDraw(vertex_count, base_vertex, std::nullopt);
  }
  void DrawIndexed(u32 index_count, u32 base_index, s32 base_vertex) override
  {
    Call(__func__);
    // RunDraw takes the base vertex before the first index, the reverse of the order here.
    RunDraw(index_count, base_vertex, base_index);
  }
  void Dispatch(u32 groups_x, u32 groups_y, u32 groups_z) override
  {
    Call(__func__);
    DrawCall call;
    // Targets, vertices and the other shaders keep their defaults. What the shader reads and
    // writes is found through FindConstants and FindView.
    call.fixed.groups = {groups_x, groups_y, groups_z};
    call.shaders[COMPUTE] = BytecodeOf(m_bound.compute_shader);
    Run(call, *this);
  }

  void ClearRenderTargetView(ID3D11RenderTargetView* view, const float colour[4]) override
  {
    // Note has complained about a null view by then, and the clear is skipped.
    if (Note(__func__, view))
      ViewOf(ComPtr(view)).Clear(colour, {});
  }
  void ClearDepthStencilView(ID3D11DepthStencilView* view, u32, float depth, u8) override
  {
    // The depth travels as the first of four components, so 1 becomes {1, 0, 0, 0}. The flags and
    // the stencil value are ignored.
    if (Note(__func__, view))
      ViewOf(ComPtr(view)).Clear(std::array{depth, 0.0f, 0.0f, 0.0f}.data(), {});
  }

  HRESULT Map(ID3D11Resource* resource, u32 subresource, D3D11_MAP type, u32,
              D3D11_MAPPED_SUBRESOURCE* mapped) override
  {
    *mapped = {};
    // The result was emptied before this, so each failure below leaves the caller a null pointer
    // and not an old one.
    BEGIN_CALL();
    if (IsDeviceRemoved())
      return DXGI_ERROR_DEVICE_REMOVED;
    if (!Require(resource, "Map of nothing"))
      return E_INVALIDARG;

    Memory& memory = Memory::Of(resource);
    const u32 access = (type <= D3D11_MAP_READ_WRITE ? D3D11_CPU_ACCESS_READ : 0) |
                       (type != D3D11_MAP_READ ? D3D11_CPU_ACCESS_WRITE : 0);
    const auto rows = memory.storage->Subresource(subresource);
    // Refuses a subresource that doesn't exist, access the resource wasn't made for, and a second
    // Map before the Unmap. The flag is for the whole resource, so one mapped subresource blocks
    // the others too.
    if (!rows || !Require((memory.cpu_access & access) == access && !memory.mapped,
                          "this resource can't be mapped so now"))
    {
      return E_INVALIDARG;
    }
    // Comes after the checks, so a refused Map leaves the contents as they were.
    if (type == D3D11_MAP_WRITE_DISCARD)
      memory.storage->Discard();
    // Until Unmap clears this, BytesOf and Reach complain when a draw or a copy touches the
    // resource.
    memory.mapped = true;
    *mapped = {rows->data, u32(rows->pitch)};
    return S_OK;
  }
  void Unmap(ID3D11Resource* resource, u32) override
  {
    // The exchange clears the flag while testing it, so a second Unmap in a row is complained
    // about.
    if (Note(__func__, resource))
      Require(std::exchange(Memory::Of(resource).mapped, false), "Unmap of what is not mapped");
  }

  void UpdateSubresource(ID3D11Resource* resource, u32 subresource, const D3D_BOX* box,
                         const void* data, u32 row_pitch, u32) override
  {
    const auto to = Note(__func__, resource) ? Reach(resource, subresource) : std::nullopt;
    if (!to)
      return;
    // Rows holds a pointer that can be written through, hence the cast. These rows serve as the
    // source of the copy alone.
    u8* const bytes = static_cast<u8*>(const_cast<void*>(data));
    // Without a box the data covers the whole subresource, so it has the same extent and block
    // layout.
    Rows from{bytes, row_pitch, to->columns, to->rows, to->block_side, to->block_bytes};
    // The data begins at the corner of the box, not at that of the texture. A box from (8, 4) to
    // (24, 12) makes a source of 16 x 8, which lands at (8, 4).
    if (box)
      from = Rows::Of(Memory::Of(resource).storage->shape.format, box->right - box->left,
                      box->bottom - box->top, bytes, row_pitch);
    CopyRows(*to, box ? box->left : 0, box ? box->top : 0, from, nullptr);
  }
  void CopySubresourceRegion(ID3D11Resource* destination, u32 destination_subresource, u32 x, u32 y,
                             u32, ID3D11Resource* source, u32 source_subresource,
                             const D3D_BOX* box) override
  {
    if (!Note(__func__, destination && source))
      return;
    // Both sides are looked up before either is tested, so a complaint about one doesn't hide one
    // about the other.
    const auto to = Reach(destination, destination_subresource),
               from = Reach(source, source_subresource);
    if (to && from)
      CopyRows(*to, x, y, *from, box);
  }
  void CopyResource(ID3D11Resource* destination, ID3D11Resource* source) override
  {
    if (!Note(__func__, destination && source))
      return;
    const auto to = Memory::Of(destination).storage->Bytes(),
               from = Memory::Of(source).storage->Bytes();
    // The memory is copied as one run of bytes. Without this check a larger source would be
    // written past the end of the destination.
    if (Require(to.size() == from.size(), "CopyResource between different sizes"))
      std::ranges::copy(from, to.begin());
  }
  void ResolveSubresource(ID3D11Resource* destination, u32 destination_subresource,
                          ID3D11Resource* source, u32 source_subresource, DXGI_FORMAT) override
  {
    if (Note(__func__, destination && source))
      Memory::Of(destination)
          .storage->Resolve(destination_subresource, *Memory::Of(source).storage,
                            source_subresource);
  }

  void Begin(ID3D11Query* query) override
  {
    // Stores the running total as the starting point, which End subtracts.
    if (Note(__func__, query))
      QueryOf(query) = {.samples = m_samples};
  }
  void End(ID3D11Query* query) override
  {
    // Turns the starting point into a difference: 100 samples at Begin and 350 now give 250. The
    // old value is read before the assignment replaces the query.
    if (Note(__func__, query))
      QueryOf(query) = {m_samples - QueryOf(query).samples, GetSettings().polls_until_ready, true};
  }
  HRESULT GetData(ID3D11Query* query, void* data, u32, u32) override
  {
    BEGIN_CALL();
    if (IsDeviceRemoved())
      return DXGI_ERROR_DEVICE_REMOVED;
    if (!Require(query && QueryOf(query).ended, "GetData of a query that has not ended"))
      return DXGI_ERROR_INVALID_CALL;
    // Makes the caller wait as a GPU would: with 2 polls set, two calls return S_FALSE and leave
    // `data` alone, and the third writes the result, which takes 8 bytes.
    if (QueryOf(query).polls_left > 0)
    {
      QueryOf(query).polls_left--;
      return S_FALSE;
    }
    *static_cast<u64*>(data) = QueryOf(query).samples;
    return S_OK;
  }

  void ClearState() override
  {
    Call(__func__);
    // Unbinds everything and resets the fixed state. The sample total stays, so a query that has
    // begun still gets the right difference.
    m_bound = {};
  }
  // There is nothing to send off, as no command waits.
  void Flush() override { Call(__func__); }

private:
  /// Logs a call that needs its objects.
  static bool Note(const char* call, bool has_objects)
  {
    Call(call);
    return Require(has_objects, "{} of nothing", call);
  }

  static Query& QueryOf(ID3D11Query* query) { return Holder<ID3D11Query, Query>::Of(query); }

  /// For the GPU's side.
  static std::optional<Rows> Reach(ID3D11Resource* resource, u32 subresource)
  {
    const Memory& memory = Memory::Of(resource);
    // A complaint doesn't stop the copy. The callers stop when the result is empty, which means
    // that there is no such subresource.
    Require(!memory.mapped, "a copy touches a resource that is mapped");
    return memory.storage->Subresource(subresource);
  }

  template <typename Interface>
  static void Bind(const char* call, ComPtr<Interface>& slot, Interface* object)
  {
    Call(call);
    slot = ComPtr(object);
  }

  template <typename Interface>
  static void Bind(const char* call, Slots<Interface>& slots, u32 first, u32 count,
                   Interface* const* objects)
  {
    Call(call);
    // A range that runs past the last slot throws midway, with the slots before it already set.
    for (u32 i = 0; i < count; i++)
      slots.at(first + i) = ComPtr(objects[i]);
  }

  // `first_index` decides between an indexed draw and a plain one. An index of 0 is a valid start,
  // which is why the lack of one is a separate state.
  void RunDraw(u32 count, s32 base_vertex, std::optional<u32> first_index)
  {
    // The fixed state is copied, so what is filled in below doesn't leak into the next draw.
    // Without an input layout the vertex buffer isn't looked at, even if it is bound or mapped;
    // the same goes for the index buffer in a plain draw.
    DrawCall call{
        .fixed = m_bound.fixed,
        .shaders = {BytecodeOf(m_bound.vertex_shader), BytecodeOf(m_bound.geometry_shader),
                    BytecodeOf(m_bound.pixel_shader), std::nullopt},
        .targets = {},
        .depth_target = ViewOf(m_bound.depth_target),
        .vertex_buffer = m_bound.input_layout
                             ? BytesOf(m_bound.vertex_buffer, m_bound.vertex_offset)
                             : std::span<const u8>(),
        .index_buffer = first_index ? BytesOf(m_bound.index_buffer, m_bound.index_offset)
                                    : std::span<const u8>(),
        .first_index = first_index};
    // A null entry becomes a default View instead of being skipped, so the targets behind it keep
    // their numbers.
    for (const auto& target : m_bound.targets)
      call.targets.push_back(ViewOf(target));
    call.fixed.count = count;
    call.fixed.base_vertex = base_vertex;
    call.fixed.input = ValueOf<std::vector<InputElement>>(m_bound.input_layout);
    call.fixed.blend = ValueOf<D3D_RENDER_TARGET_BLEND_DESC>(m_bound.blend);
    call.fixed.depth = ValueOf<D3D_DEPTH_STENCIL_DESC>(m_bound.depth);
    call.fixed.rasterizer = ValueOf<D3D_RASTERIZER_DESC>(m_bound.rasterizer);
    // What Run returns is added to the total from which Begin and End work out a query's result.
    m_samples += Run(call, *this);
  }

  std::optional<std::span<const u8>> FindConstants(StageIndex stage, u32 number) const override
  {
    // Nothing bound gives nullopt, which differs from a buffer without bytes. A number past 15
    // throws.
    const auto& buffer = m_bound.stages[stage].constants.at(number);
    return buffer ? std::optional(BytesOf(buffer)) : std::nullopt;
  }

  /// An empty slot reads as zeros.
  std::optional<View> FindView(StageIndex index, u32 kind, u32 number) const override
  {
    const auto& stage = m_bound.stages[index];
    // The stages before PIXEL have no setters for views, and past the last slot there is nothing
    // to find. Both give nullopt, while an empty slot gives a default View.
    if (index < PIXEL || number >= stage.textures.size())
      return std::nullopt;
    // A sampler's description travels inside an otherwise empty View, so one return type serves
    // the three kinds.
    if (kind == 's')
      return View{.sampler = ValueOf<D3D_SAMPLER_DESC>(stage.samplers[number])};
    // What is neither 's' nor 't' is looked up among the unordered views.
    return kind == 't' ? ViewOf(stage.textures[number]) : ViewOf(stage.unordered[number]);
  }

  struct Bound
  {
    struct Stage
    {
      Slots<ID3D11Buffer> constants;
      Slots<ID3D11ShaderResourceView> textures;
      Slots<ID3D11SamplerState> samplers;
      Slots<ID3D11UnorderedAccessView> unordered;
    };

    // Stride, topology, viewport and scissor live here between draws. RunDraw fills in the rest in
    // its copy.
    Direct3DLayer::Draw fixed;
    // Indexed by StageIndex, as are the shaders of a DrawCall.
    std::array<Stage, 4> stages;
    ComPtr<ID3D11VertexShader> vertex_shader;
    ComPtr<ID3D11GeometryShader> geometry_shader;
    ComPtr<ID3D11PixelShader> pixel_shader;
    ComPtr<ID3D11ComputeShader> compute_shader;
    ComPtr<ID3D11InputLayout> input_layout;
    ComPtr<ID3D11Buffer> vertex_buffer, index_buffer;
    u32 vertex_offset = 0, index_offset = 0;
    ComPtr<ID3D11RasterizerState> rasterizer;
    ComPtr<ID3D11BlendState> blend;
    ComPtr<ID3D11DepthStencilState> depth;
    // As long as the count of the last call that set targets, null entries included.
    std::vector<ComPtr<ID3D11RenderTargetView>> targets;
    ComPtr<ID3D11DepthStencilView> depth_target;
  };

  Bound m_bound;
  u64 m_samples = 0;  // of all draws so far
};
}  // namespace

ID3D11DeviceContext* MakeContext(IUnknown* device)
{
  return new Context("context", device);
}
}  // namespace Direct3DLayer::Eleven
