#pragma once

#include <memory>
#include <optional>

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D12.h"

namespace D3D12
{
/// The places of root parameters. All signatures begin alike.
namespace RootParameter
{
constexpr u32 PixelConstants = 0;  // outside emulated draws, the one block of all stages
constexpr u32 Textures = 1;
constexpr u32 Samplers = 2;

// Of dispatches.
constexpr u32 ComputeImage = 3;

// Of emulated draws.
constexpr u32 VertexConstants = 3;
constexpr u32 VertexConstantsAgain = 4;  // in the register that pixel shaders have them in
constexpr u32 VertexCustomConstants = 5;
constexpr u32 GeometryConstants = 6;  // of the stage that expands lines and points
constexpr u32 VertexBuffer = 7;
constexpr u32 BaseVertex = 8;
constexpr u32 PixelCustomConstants = 9;
}  // namespace RootParameter

/// Where the shaders of a pipeline find their resources.
///
/// Settings shape the one of emulated draws, and pipelines outlive a change of settings. So each
/// pipeline shares in its own, and a draw asks that one, never the settings, where a parameter is.
struct RootSignature
{
  // Null after an alert.
  static std::shared_ptr<const RootSignature> CreateGX();
  static std::shared_ptr<const RootSignature> CreateUtility();
  static std::shared_ptr<const RootSignature> CreateCompute();

  /// On any thread.
  ~RootSignature();

  bool ExpandsInVertexShader() const { return geometry_stage_constants.has_value(); }

  ComPtr<ID3D12RootSignature> object;

  // The parameters of emulated draws whose places vary.
  std::optional<u32> bounding_box;
  u32 pixel_stage_vertex_constants = 0;
  std::optional<u32> geometry_stage_constants;  // when the vertex stage has `GeometryConstants`
};
}  // namespace D3D12
