/*
 * Builds the root signatures for emulated draws, utility shaders and compute. Each is a list of
 * parameters, and a parameter's position in it is the index that commands bind by, so the lists
 * must keep to the order of the `RootParameter` constants. The list for emulated draws also
 * depends on the active settings: optional parameters go after the fixed ones, and the signature
 * records where they landed. A list is serialized through the loaded entry points and then turned
 * into an object by the context's device, so both must exist first.
 */
#include "VideoBackends/D3D12/Device/RootSignature.h"

#include <vector>

#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoBackends/D3D12/Device/DeviceResultFormatter.h"
#include "VideoBackends/D3DCommon/Shader.h"
#include "VideoCommon/VideoSettings.h"

namespace D3D12
{
namespace
{
constexpr auto ALL = D3D12_SHADER_VISIBILITY_ALL;
constexpr auto VERTEX = D3D12_SHADER_VISIBILITY_VERTEX;
constexpr auto GEOMETRY = D3D12_SHADER_VISIBILITY_GEOMETRY;
constexpr auto PIXEL = D3D12_SHADER_VISIBILITY_PIXEL;
constexpr auto SRV = D3D12_DESCRIPTOR_RANGE_TYPE_SRV;
constexpr auto UAV = D3D12_DESCRIPTOR_RANGE_TYPE_UAV;
constexpr auto SAMPLER = D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER;

constexpr u32 NUM_UTILITY_TEXTURES = 8;

constexpr D3D12_ROOT_PARAMETER ConstantBuffer(D3D12_SHADER_VISIBILITY stage, u32 number)
{
  return {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV,
          .ShaderRegister = number,
          .ShaderVisibility = stage};
}

// A root constant is a single 32-bit value set directly by a command, with no buffer behind it.
constexpr D3D12_ROOT_PARAMETER Constant(D3D12_SHADER_VISIBILITY stage, u32 number)
{
  return {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS,
          .ShaderRegister = number,
          .Count = 1,
          .ShaderVisibility = stage};
}

// Covers the registers from `first` to `first + count - 1`: 8 textures from 0 take t0 to t7.
constexpr D3D12_ROOT_PARAMETER Table(D3D12_SHADER_VISIBILITY stage,
                                     D3D12_DESCRIPTOR_RANGE_TYPE type, u32 first, u32 count)
{
  return {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
          .RangeType = type,
          .ShaderRegister = first,
          .Count = count,
          .ShaderVisibility = stage};
}

std::shared_ptr<RootSignature> BuildRootSignature(
    const std::vector<D3D12_ROOT_PARAMETER>& parameters)
{
  // This only points into `parameters`, which must stay alive until serialization is done.
  // Geometry access is not denied, because emulated draws can have constants there.
  const D3D12_ROOT_SIGNATURE_DESC desc{
      .NumParameters = u32(parameters.size()),
      .Parameters = parameters.data(),
      .Flags = D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT |
               D3D12_ROOT_SIGNATURE_FLAG_DENY_HULL_SHADER_ROOT_ACCESS |
               D3D12_ROOT_SIGNATURE_FLAG_DENY_DOMAIN_SHADER_ROOT_ACCESS,
  };
  ComPtr<ID3DBlob> serialized, errors;
  HRESULT hr = DX12Context::GetEntryPoints()->serialize_root_signature(
      &desc, D3D_ROOT_SIGNATURE_VERSION_1, serialized.Out(), errors.Out());
  if (FAILED(hr))
  {
    Common::ShowWarning(LogType::Video, "Failed to serialize root signature: {}\n{}",
                        D3DCommon::GetBlobText(errors.Get()), DeviceResultFormatter::format(hr));
    return nullptr;
  }

  auto signature = std::make_shared<RootSignature>();
  hr = g_dx_context->GetDevice()->CreateRootSignature(
      serialized->GetBufferPointer(), serialized->GetBufferSize(), signature->object.Out());
  return VERIFY_RESULT(hr, "Failed to create root signature: {}") ? signature : nullptr;
}
}  // namespace

std::shared_ptr<const RootSignature> RootSignature::CreateGX()
{
  const bool expands = g_active_video_settings.ExpandsLinesAndPointsInVertexShader();
  // These ten are fixed at places 0 to 9. Place 6 changes its stage and register with the setting,
  // but not its position, so `GeometryConstants` holds either way.
  std::vector parameters{
      ConstantBuffer(PIXEL, 0),
      Table(PIXEL, SRV, 0, NUM_TEXTURE_SLOTS),
      Table(PIXEL, SAMPLER, 0, NUM_TEXTURE_SLOTS),
      ConstantBuffer(VERTEX, 0),
      ConstantBuffer(VERTEX, 1),
      ConstantBuffer(VERTEX, 2),
      expands ? ConstantBuffer(VERTEX, 3) : ConstantBuffer(GEOMETRY, 0),
      Table(VERTEX, SRV, 3, 1),
      Constant(VERTEX, 4),
      ConstantBuffer(PIXEL, 2),
  };
  // Gives the place that the parameter got, or nothing if it is not wanted. With a bounding box
  // and expansion in the vertex shader the calls below give 10, 11 and 12; without the box the
  // last two become 10 and 11.
  const auto append = [&](bool wanted, const D3D12_ROOT_PARAMETER& parameter) -> std::optional<u32>
  {
    if (!wanted)
      return std::nullopt;
    parameters.push_back(parameter);
    return u32(parameters.size() - 1);
  };
  const auto box = append(g_active_video_settings.bounding_box_enabled, Table(PIXEL, UAV, 2, 1));
  // Per-pixel lighting reads them, and so does any custom code.
  const auto vertex_constants = append(true, ConstantBuffer(PIXEL, 1));
  // Stereo has a geometry shader whichever stage expands.
  const auto geometry_constants = append(expands, ConstantBuffer(GEOMETRY, 0));

  const std::shared_ptr<RootSignature> signature = BuildRootSignature(parameters);
  if (signature)
  {
    signature->bounding_box = box;
    signature->pixel_stage_vertex_constants = *vertex_constants;
    signature->geometry_stage_constants = geometry_constants;
  }
  return signature;
}

std::shared_ptr<const RootSignature> RootSignature::CreateUtility()
{
  return BuildRootSignature({
      ConstantBuffer(ALL, 0),
      Table(PIXEL, SRV, 0, NUM_UTILITY_TEXTURES),
      Table(PIXEL, SAMPLER, 0, NUM_UTILITY_TEXTURES),
  });
}

// The image table has to come fourth, at `ComputeImage`. Compute has no shader visibility of its
// own, so everything is visible to all stages.
std::shared_ptr<const RootSignature> RootSignature::CreateCompute()
{
  return BuildRootSignature({
      ConstantBuffer(ALL, 0),
      Table(ALL, SRV, 0, NUM_UTILITY_TEXTURES),
      Table(ALL, SAMPLER, 0, NUM_UTILITY_TEXTURES),
      Table(ALL, UAV, 0, 1),
  });
}

// Runs when the last owner lets go, at which point submitted commands may still use the object, so
// its destruction is left to the context.
RootSignature::~RootSignature()
{
  // The last ones go with the context, when the GPU is idle.
  if (g_dx_context)
    g_dx_context->DeferResourceDestruction(object.Get());
}
}  // namespace D3D12
