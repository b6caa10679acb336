/*
 * Turns a draw or dispatch, with its views and bindings, into one Draw that a test can inspect,
 * and complains about wrong use on the way. Run describes the targets first, then copies the
 * geometry, then judges each stage that has a shader, as a stage's textures are compared with the
 * targets. Most failed checks only leave their part of the Draw empty, so one bad binding doesn't
 * hide the next. At the end the Draw goes to `on_draw`, and the number of covered samples goes
 * back to the caller.
 */
#include "video/direct3d/Drawing.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "VideoBackends/D3DCommon/Platform/D3D12.h"
#include "video/direct3d/Object.h"

namespace Direct3DLayer
{
namespace
{
// Indexed by StageIndex, so the order must be the same.
constexpr const char* STAGE_NAMES[] = {"vertex", "geometry", "pixel", "compute"};
// Cuts a strip and names no vertex, so it must not count as the highest index.
constexpr u16 RESTART = 0xFFFF;

/// With the state that its use requires, if that is known.
Resource Describe(const View& view, std::string_view use, std::optional<u32> required_state)
{
  // Lock itself complains about a dead view. A null view passes quietly and gives an empty
  // Resource with id 0.
  const auto storage = view.Lock(use);
  if (!storage)
    return {};
  if (required_state)
    RequireState(*storage, *required_state, use);

  const Storage::Shape& shape = storage->shape;
  // Filled by position, so the order must follow the fields of Resource. The hash stays 0 here,
  // and JudgeStage sets it for textures.
  Resource resource{storage->id,
                    storage->name,
                    view.format,
                    shape.width,
                    shape.height,
                    view.levels,
                    view.layers,
                    shape.samples,
                    storage->state.value_or(0),
                    0,
                    {}};
  if (storage->IsBuffer())
  {
    // Elements become bytes: with 4 bytes each, first element 4 and 8 elements give offset 16 and
    // size 32. Range gives an empty span if they don't fit.
    const u64 element = GetBlockBytes(view.format);
    resource.buffer = storage->Range(view.first_element * element, view.elements * element, use);
  }
  return resource;
}

// Each row's hash is the seed of the next, so the order of the rows counts too.
u64 HashTexels(const View& view)
{
  // Locked without a complaint, as Describe has already made it for the same view.
  const auto storage = view.storage.lock();
  if (!storage || storage->IsBuffer() || !GetSettings().on_draw)
    return 0;
  const Rows rows = *storage->Subresource(0);
  u64 hash = 1;
  for (u32 row = 0; row < rows.rows; row++)
    hash = Hash(rows.Row(row), hash);
  return hash;
}

// Null views share id 0, so without the first test a null texture would match a null target.
bool IsTarget(const Draw& draw, u64 id)
{
  return id != 0 &&
         (id == draw.depth_target.id || std::ranges::count(draw.targets, id, &Resource::id));
}

// Walks the registers that the shader uses, not those that are bound, so leftovers in other slots
// are neither judged nor recorded. `draw` must have its targets by now.
Stage JudgeStage(StageIndex index, const Bytecode& shader, const Bindings& bindings,
                 const Draw& draw)
{
  Stage stage;
  stage.shader_hash = shader.hash;
  for (const Bytecode::Register& used : std::span(shader.registers).first(shader.register_count))
  {
    for (u32 number = used.first; number < used.first + used.count; number++)
    {
      // Register 3 of kind 't' in the pixel stage becomes "pixel t3", which starts each complaint
      // below.
      const std::string name = fmt::format("{} {}{}", STAGE_NAMES[index], char(used.kind), number);
      if (used.kind == 'b')
      {
        const auto bytes = bindings.FindConstants(index, number);
        if (Require(bytes.has_value(), "{} is not set", name))
        {
          // Only what the shader reads is recorded: of 256 bound bytes and 64 used ones, 64. A
          // shorter binding is copied to its end.
          const auto read = bytes->first(std::min<std::size_t>(bytes->size(), used.bytes));
          stage.constants[number].assign(read.begin(), read.end());
        }
        continue;
      }

      const auto view = bindings.FindView(index, used.kind, number);
      if (!Require(view.has_value(), "{} is not set", name))
        continue;
      // An array is in use as a whole, while most of its slots hold leftovers.
      const auto unless_array = [&](u32 state)
      { return used.count == 1 ? std::optional(state) : std::nullopt; };
      if (used.kind == 's')
      {
        stage.samplers[number] = view->sampler;
      }
      else if (used.kind == 'u')
      {
        stage.unordered[number] =
            Describe(*view, name, unless_array(D3D12_RESOURCE_STATE_UNORDERED_ACCESS));
        // A null view may fill a slot of an array, but not a register that stands alone.
        Require(!view->is_null || used.count > 1, "{} is null", name);
      }
      else
      {
        Resource& texture = stage.textures[number] =
            Describe(*view, name, unless_array(D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE));
        texture.texels_hash = HashTexels(*view);
        Require(used.count > 1 || !IsTarget(draw, texture.id), "{} is also a target", name);
      }
    }
  }
  return stage;
}

// Copies just the indices and vertices that the draw uses. The count must not be 0, because the
// first index is addressed even for an empty copy; Run sees to that.
void ReadGeometry(const DrawCall& call, Draw& draw)
{
  u64 vertex_count = draw.count;
  if (call.first_index)
  {
    // Indices have 2 bytes: 3 of them from index 6 on need a buffer of 18 bytes. The sum is made
    // in 64 bits so that it can't wrap.
    if (!Require((u64(*call.first_index) + draw.count) * 2 <= call.index_buffer.size(),
                 "the indices of a draw leave their buffer"))
    {
      return;
    }
    draw.indices.resize(draw.count);
    std::memcpy(draw.indices.data(), &call.index_buffer[*call.first_index * 2], draw.count * 2);
    // With indices, the highest one decides how many vertices are needed: 0, 2, 0xFFFF, 5 gives 6.
    vertex_count = 0;
    for (const u16 index : draw.indices)
      vertex_count = std::max<u64>(vertex_count, index == RESTART ? 0 : index + 1);
  }

  if (!draw.input.empty() &&
      Require(draw.base_vertex >= 0 && draw.stride != 0 &&
                  (draw.base_vertex + vertex_count) * draw.stride <= call.vertex_buffer.size(),
              "the vertices of a draw leave their buffer"))
  {
    // Base vertex 10, 6 vertices and a stride of 16 take 96 bytes from offset 160, so the buffer
    // needs 256.
    const auto used =
        call.vertex_buffer.subspan(u64(draw.base_vertex) * draw.stride, vertex_count * draw.stride);
    draw.vertices.assign(used.begin(), used.end());
  }
}

// No shape is drawn, so the draw counts as covering all of the viewport that lies within the
// scissor and the target. A null target has no size and gives 0.
u64 CountSamples(const Draw& draw)
{
  const Resource& target = draw.targets.empty() ? draw.depth_target : draw.targets.front();
  const auto shared = [](double from, double size, s32 low, s32 high, u32 limit)
  {
    // From 10.4 with size 100, scissor 0 to 64 and limit 640: first is 10, end is 64, and 54
    // pixels are shared.
    const double first = std::max({std::round(from), double(low), 0.0});
    const double end = std::min({std::round(from + size), double(high), double(limit)});
    // Ranges that don't meet would give a negative number, which u64 can't take.
    return end > first ? u64(end - first) : 0;
  };
  const D3D_VIEWPORT& viewport = draw.viewport;
  return shared(viewport.TopLeftX, viewport.Width, draw.scissor.left, draw.scissor.right,
                target.width) *
         shared(viewport.TopLeftY, viewport.Height, draw.scissor.top, draw.scissor.bottom,
                target.height) *
         target.samples;
}
}  // namespace

std::vector<InputElement> CopyInput(const D3D_INPUT_ELEMENT_DESC* elements, u32 count)
{
  std::vector<InputElement> input;
  // The semantic becomes a string of its own, so the caller's names needn't outlive this call.
  for (const D3D_INPUT_ELEMENT_DESC& e : std::span(elements, count))
    input.push_back({e.SemanticName, e.SemanticIndex, e.Format, e.AlignedByteOffset});
  return input;
}

bool IsPossible(const D3D_RENDER_TARGET_BLEND_DESC& blend)
{
  constexpr std::array OF_COLOURS{D3D_BLEND_SRC_COLOR, D3D_BLEND_INV_SRC_COLOR,
                                  D3D_BLEND_DEST_COLOR, D3D_BLEND_INV_DEST_COLOR};
  // Looks at both alpha factors even if blending is off.
  return std::ranges::none_of(
      OF_COLOURS, [&](D3D_BLEND factor)
      { return factor == blend.SrcBlendAlpha || factor == blend.DestBlendAlpha; });
}

void Judge(const D3D_VIEWPORT& viewport)
{
  const float longest = GetSettings().feature_level >= D3D_FEATURE_LEVEL_11_0 ? 16384 : 8192;
  // With 16384 the range is -32768 to 32767, so a start of 32000 allows a size of 767 but not 768.
  // A NaN fails the comparisons and is complained about.
  const auto is_possible = [&](float start, float size)
  { return size >= 0 && start >= -2 * longest && start + size <= 2 * longest - 1; };
  const auto [x, y, width, height, nearest, farthest] = viewport;
  // The nearest depth may be greater than the farthest, as reversed depth needs.
  Require(is_possible(x, width) && is_possible(y, height) && nearest >= 0 && nearest <= 1 &&
              farthest >= 0 && farthest <= 1,
          "a viewport of {} x {} at {}, {} with depths from {} to {}", width, height, x, y, nearest,
          farthest);
}

u64 Run(const DrawCall& call, const Bindings& bindings)
{
  Draw draw = call.fixed;
  const bool is_dispatch = draw.groups != std::array<u32, 3>{};
  // The one check that ends the run early: `on_draw` isn't called and no sample counts.
  if (!Require(call.shaders[is_dispatch ? COMPUTE : VERTEX].has_value(), "a draw has no shader"))
    return 0;

  if (!is_dispatch)
  {
    for (const View& target : call.targets)
      draw.targets.push_back(Describe(target, "a target", D3D12_RESOURCE_STATE_RENDER_TARGET));
    draw.depth_target =
        Describe(call.depth_target, "the depth target", D3D12_RESOURCE_STATE_DEPTH_WRITE);
    Require(draw.topology != D3D_PRIMITIVE_TOPOLOGY_UNDEFINED, "a draw has no topology");
    if (draw.count != 0)
      ReadGeometry(call, draw);
  }

  Stage* const stages[] = {&draw.vertex, &draw.geometry, &draw.pixel, &draw.compute};
  for (const StageIndex index : {VERTEX, GEOMETRY, PIXEL, COMPUTE})
  {
    // A dispatch fills only the compute stage, a draw only the others. What is skipped keeps a
    // shader hash of 0.
    if (call.shaders[index] && (index == COMPUTE) == is_dispatch)
      *stages[index] = JudgeStage(index, *call.shaders[index], bindings, draw);
  }

  if (GetSettings().on_draw)
    GetSettings().on_draw(draw);
  return CountSamples(draw);
}
}  // namespace Direct3DLayer
