#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "video/direct3d/Bytecode.h"
#include "video/direct3d/Layer.h"
#include "video/direct3d/Storage.h"

namespace Direct3DLayer
{
enum StageIndex
{
  VERTEX,
  GEOMETRY,
  PIXEL,
  COMPUTE,
};
using Shaders = std::array<std::optional<Bytecode>, 4>;

/// Where the shaders' registers lead. Each version has its own way.
class Bindings
{
public:
  /// Nothing where none is set.
  virtual std::optional<std::span<const u8>> FindConstants(StageIndex stage, u32 number) const = 0;
  /// Of the kinds 't', 's' and 'u'.
  virtual std::optional<View> FindView(StageIndex stage, u32 kind, u32 number) const = 0;

protected:
  ~Bindings() = default;
};

/// What a draw or a dispatch has beside its bindings.
struct DrawCall
{
  Draw fixed;  // states, viewport, counts and input: what is recorded as it is
  Shaders shaders;
  std::vector<View> targets;
  View depth_target;
  std::span<const u8> vertex_buffer, index_buffer;
  std::optional<u32> first_index;
};

std::vector<InputElement> CopyInput(const D3D_INPUT_ELEMENT_DESC* elements, u32 count);

/// A slot for alpha takes no factor of a colour.
bool IsPossible(const D3D_RENDER_TARGET_BLEND_DESC& blend);

/// As long as the largest texture at most, and within twice as far.
void Judge(const D3D_VIEWPORT& viewport);

/// Judges what the shaders use, and tells the test. Returns the samples that a query counts.
u64 Run(const DrawCall& call, const Bindings& bindings);
}  // namespace Direct3DLayer
